/*
 * Runs the lookup of plots, artwork, sagas and actors against played services and checks three
 * things: what is answered, what stays in the store `S`, and how many requests went out. Before
 * each test the globals are stubbed and the modules loaded anew, so `synopsis` and `S` belong
 * together and start empty. A test then makes chosen services fail, looks something up, and
 * compares the length of `outside.asked()` before and after to tell a kept answer from a new
 * request. Where the exact reply of a source matters, a test puts its own `webGet` in place of the
 * played one.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { startOutside } from "../../../test/outside";
import { type Visit, visit } from "../../../test/outside/remote";
import { titleOf } from "../../../test/provider/catalogue";

/* The sources are played on loopback; each test is a device of its own that remembers nothing. */

const services = await startOutside({ control: true });
afterAll(services.close);

let outside: Visit;
/**
 * Only the type is imported here. A static import of the module would load it once, before the
 * globals are stubbed, and share its state between tests.
 */
let synopsis: typeof import("./synopsis");
let S: typeof import("../../js/store")["S"];
/**
 * Gives each visit a name of its own, so that failures set and requests counted in one test don't
 * show up in another.
 */
let visits = 0;

// The order counts: globals first, then the reset, then the imports. Both imports follow the same
// reset, so the `S` that a test writes to is the very one that `synopsis` reads.
beforeEach(async () => {
  outside = visit(services, `v${visits++}`);
  vi.stubGlobal("appx", { webGet: outside.webGet, log: () => {} });
  vi.stubGlobal("dispatchEvent", () => true);
  vi.resetModules();
  synopsis = await import("./synopsis");
  ({ S } = await import("../../js/store"));
});
// Also takes away the `appx` that some tests put in place of the first one, and gives back the
// real clock after those that set it forward.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The services asked so far, each once. */
const hosts = async () => [...new Set((await outside.asked()).map((q) => q.address.split("/")[0]))];
/**
 * Written as a provider would: a language in front, the year, and a quality tag. The lookup has to
 * get the bare title and 2001 out of it.
 */
const FILM = `FR - ${titleOf(2)} (2001) [4K]`;
const NOBODY = "Le Phare introuvable (2003)";

// iTunes answers 300 ms late and still wins over Allociné, which was asked too. The other sources
// aren't asked at all. The second `find` must come from what is kept, hence the unchanged number
// of requests.
test("the best source's plot wins, however late it comes, and is kept", async () => {
  await outside.fail({ how: "slow", ms: 300, at: "itunes" });
  const found = await synopsis.find(FILM);
  expect(found).toMatchObject({ src: "iTunes", year: "2001", genres: "Comédie", why: "" });
  expect(found.plot).toMatch(/^Dans une vallée/);
  expect(await hosts()).toEqual(["itunes.apple.com", "www.allocine.fr"]);
  const { length } = await outside.asked();
  expect(await synopsis.find(FILM)).toEqual(found);
  expect([synopsis.has(FILM), synopsis.cached(FILM)]).toEqual([true, found]);
  expect((await outside.asked()).length).toBe(length);
});

// `toBe` asks for the same object, not just an equal one: the second call joins the lookup under
// way, and iTunes gets a single request.
test("who asks while a title is looked up gets the same answer", async () => {
  const [a, b] = await Promise.all([synopsis.find(FILM), synopsis.find(FILM)]);
  expect(a).toBe(b);
  expect((await outside.asked()).filter((q) => q.address.startsWith("itunes"))).toHaveLength(1);
});

// Each row lists the sources to fail, separated by bars. The first four would give a French plot,
// so TVMaze's English one is left. With Google's translation refused, another service still
// translates. In the last row no translator is left, so the plot stays English and its source
// loses the "traduit".
test.each([
  ["unknown", "itunes|allocine|themoviedb|fr.wikipedia", "TVMaze · traduit", "Une géologue remonte"],
  [
    "refuse",
    "itunes|allocine|themoviedb|fr.wikipedia|translate.google",
    "TVMaze · traduit",
    "Une géologue remonte",
  ],
  ["refuse", "itunes|allocine|themoviedb|fr.wikipedia|translate", "TVMaze", "A geologist brings"],
] as const)("an English plot is translated as long as somebody can: %s %s", async (how, at, src, plot) => {
  for (const part of at.split("|")) await outside.fail({ how, at: part, status: 200 } as never);
  const found = await synopsis.find("La Montagne des marées", { serie: true });
  expect([found.src, found.plot.slice(0, plot.length)]).toEqual([src, plot]);
});

// The language is changed between lookups of one title. The English answer must not replace the
// French one, which comes back equal at the end. While the language is English, `fr` hands a text
// back as it is.
test("only who reads French has plots translated, and each finds his own again", async () => {
  const serie = () => synopsis.find("La Montagne des marées", { serie: true });
  for (const at of ["itunes", "allocine", "themoviedb", "fr.wikipedia"])
    await outside.fail({ how: "unknown", at } as never);
  const french = await serie();
  Object.assign(S.o, { lang: "en" });
  const english = await serie();
  expect([french.src, english.src]).toEqual(["TVMaze · traduit", "TVMaze"]);
  expect(english.plot).toMatch(/^A geologist brings/);
  expect(await synopsis.fr(english.plot)).toBe(english.plot);
  Object.assign(S.o, { lang: "fr" });
  expect(await serie()).toEqual(french);
});

// Only `Date` is faked, since the requests need real timers to finish. Here `has` is true while
// `cached` gives null: it is known that nothing is known. After 25 hours, more than the day, `has`
// is false again.
test("a title that nobody knows is believed so for a day", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const found = await synopsis.find(NOBODY);
  expect(found.why).toBe(
    "iTunes : aucun résultat · Allociné : aucun résultat · TMDB (site) : aucun résultat · Wikipédia : aucun résultat · TVMaze : aucun résultat · Wikipédia EN : aucun résultat · Web : aucun résultat",
  );
  expect([found.tmp, synopsis.has(NOBODY), synopsis.cached(NOBODY)]).toEqual([undefined, true, null]);
  vi.setSystemTime(Date.now() + 25 * 3_600_000);
  expect(synopsis.has(NOBODY)).toBe(false);
});

// One source fails in each row, while the title is unknown to the others. That makes the whole
// answer temporary: `tmp` is set, nothing goes into `S.syn`, and `why` names the source with
// another reason than "aucun résultat". The reason must not contain web addresses either. The
// brackets in names such as "TMDB (site)" are escaped, as the name becomes part of a pattern.
test.each([
  ["iTunes", "itunes", "page"],
  ["iTunes", "itunes", "changed"],
  ["Allociné", "allocine.fr/film", "page"],
  ["Allociné", "allocine.fr/rech", "consent"],
  ["TMDB (site)", "themoviedb.org/search", "changed"],
  ["TMDB (site)", "themoviedb.org/movie", "page"],
  ["Wikipédia", "fr.wikipedia", "changed"],
  ["Wikipédia EN", "en.wikipedia", "hangup"],
  ["Web", "bing", "consent"],
  ["Web", "duckduckgo", "refuse"],
] as const)("%s (%s: %s) is not taken for a source that doesn't know the title", async (name, at, how) => {
  await outside.fail({ how, at, status: 202 } as never);
  const found = await synopsis.find(NOBODY);
  expect(found).toMatchObject({ plot: "", tmp: true });
  expect(found.why).toMatch(new RegExp(`(^| · )${name.replace(/[()]/g, "\\$&")} : (?!aucun résultat)`));
  expect(found.why).not.toMatch(/https?:|\.(com|org|fr)/);
  expect([synopsis.has(NOBODY), Object.keys(S.syn)]).toEqual([false, []]);
});

// The services are well again before the second call, yet it sends nothing and only says to wait.
// With `fresh` the wait is skipped, and as every source now answers, the result is no longer
// temporary.
test("after a failure a title is left alone for a while, unless the user asks again", async () => {
  await outside.fail({ how: "hangup", at: "wikipedia" });
  await synopsis.find(NOBODY);
  await outside.heal();
  const { length } = await outside.asked();
  expect(await synopsis.find(NOBODY)).toMatchObject({
    tmp: true,
    why: expect.stringContaining("quelques minutes"),
  });
  expect((await outside.asked()).length).toBe(length);
  expect((await synopsis.find(NOBODY, { fresh: true })).tmp).toBeUndefined();
});

test("a provider's plot is translated once, in pieces that the service takes, and 500 entries are kept", async () => {
  await outside.fail({ how: "hangup", at: "translate.google" });
  const sentence =
    "After the death of her father, Lise comes back to the harbour that she had sworn to forget.";
  // Twelve sentences of 91 characters and the spaces between them make 1,103 characters, too many
  // for one request. Three requests are expected below although `fr` is called twice at once, so
  // the calls share one translation.
  const plot = Array(12).fill(sentence).join(" ");
  const [french] = await Promise.all([synopsis.fr(plot), synopsis.fr(plot)]);
  expect(french).toBe(
    Array(12)
      .fill("À la mort de son père, Lise revient dans le port qu'elle avait juré d'oublier.")
      .join(" "),
  );
  expect(await synopsis.fr(plot)).toBe(french);
  expect((await outside.asked()).filter((q) => q.address.includes("mymemory"))).toHaveLength(3);
  expect(await synopsis.fr("Un homme et son chien.")).toBe("Un homme et son chien.");

  // These 500 entries are dated 1 to 500, and the film looked up next is one more. The oldest has
  // to go: `m:0|` is dropped, while `m:2|` stays.
  for (let i = 0; i < 500; i++) S.syn[`m:${i}|`] = { plot: "x", at: i + 1 };
  await synopsis.find(FILM);
  expect([Object.keys(S.syn).length, "m:0|" in S.syn, "m:2|" in S.syn]).toEqual([500, false, true]);
});

// The plot has 743 characters and needs more than one request, but only the first is translated. A
// half-French text must not be shown, so the whole plot comes back unchanged. Nor may that be
// kept: once `left` allows more, the same call translates.
test("a plot of which the day's last translations cover but a part stays as it is, and is asked for again", async () => {
  const plot = Array(12).fill("After the death of her father, she comes back to the harbour.").join(" ");
  let left = 1;
  const webGet = async (url: string) => {
    if (!url.includes("mymemory")) return { ok: false, status: 503, body: "" };
    // The used-up quota comes as a successful answer, with the warning where the translation
    // should be. Only its wording tells it apart.
    const translatedText =
      left-- > 0 ? "À la mort de son père, elle revient." : "MYMEMORY WARNING: YOU USED ALL";
    return { ok: true, status: 200, body: JSON.stringify({ responseData: { translatedText } }) };
  };
  vi.stubGlobal("appx", { webGet });
  expect(await synopsis.fr(plot)).toBe(plot);
  left = 9;
  expect(await synopsis.fr(plot)).toMatch(/^À la mort/);
});

// iTunes calls the series "Le Phare, Saison 2 (VOST)", and it must still match "Le Phare". On
// Allociné the first hit is another film without a plot, so the source has to go on to the second.
test("a season's remarks don't hide the series, nor a page without a text the film behind it", async () => {
  const plot = "Une gardienne de phare reçoit une lettre écrite dans cent ans.";
  const season = { collectionName: "Le Phare, Saison 2 (VOST)", longDescription: plot, releaseDate: "2020" };
  const sheet = (n: number) => `/film/fichefilm_gen_cfilm=${n}.html`;
  const pages: Record<string, string> = {
    "/search": JSON.stringify({ results: [season] }),
    "/rechercher/": `<a href="${sheet(1)}"></a><a href="${sheet(2)}"></a>`,
    [sheet(1)]: "<title>Marée haute</title>",
    [sheet(2)]: `<title>Le Phare</title><div class="content-txt">${plot}</div>`,
  };
  const webGet = async (url: string) => ({ ok: true, status: 200, body: pages[new URL(url).pathname] ?? "" });
  vi.stubGlobal("appx", { webGet });
  // The sources are called directly, so neither their ranking nor kept answers play a part.
  const { allocine, itunes } = await import("./synopsis/sources");
  const title = { title: "Le Phare", variants: ["Le Phare"], year: "2020", key: "" };
  expect(await itunes({ ...title, serie: true })).toMatchObject({ plot });
  expect(await allocine({ ...title, serie: false })).toMatchObject({ plot });
});

const [wanted, other] = [
  "Deux sœurs se disputent la garde d'un phare au bord du monde.",
  "Un marin revient au port après vingt ans d'absence et de silence.",
];
// The year asked for is 2019. The first hit leads to `other`, the second to `wanted`. A film one
// year off, 2018 or 2020, is accepted; one of 1962 isn't, even as the only hit. A series of 1962
// is accepted all the same. The 1984 in "Môle 1984" belongs to the name and must not be read as
// its year.
test.each([
  ["Allociné", "Le Môle", ["Le Môle - film 1962 - AlloCiné", "Le Môle - film 2018 - AlloCiné"], wanted],
  ["Allociné", "Le Môle", ["Le Môle - film 1962 - AlloCiné"], undefined],
  ["Allociné", "Môle 1984", ["Môle 1984 - film 1962 - AlloCiné", "Môle 1984 - AlloCiné"], wanted],
  ["Allociné", "Le Môle", ["Le Môle - Série TV 1962 - AlloCiné"], other, true],
  ["TMDB", "Le Môle", ["Le Môle (1962) — TMDB", "Le Môle (2020) — TMDB"], wanted],
  ["Wikipédia", "Le Môle", ["Le Môle (film, 1962)", "Le Môle (film, 2019)"], wanted],
  ["Wikipédia", "Môle 1984", ["Môle 1984"], other],
  ["Wikipédia", "Le Môle", ["Le Môle (film)"], undefined],
] as const)("%s knows « %s » of 2019 among %j by its year", async (src, name, titles, plot, serie?) => {
  const plots = [other, wanted];
  const sheet = serie ? "series/ficheserie_gen_cserie" : "film/fichefilm_gen_cfilm";
  // Plays all three sites. `pageids` and `srsearch` are Wikipedia's article and search; otherwise
  // a number in the path means a title's page, and a path without one is a search that lists
  // links. The numbers are places in `titles` and `plots`.
  const answer = ({ pathname: path, searchParams: query }: URL): string => {
    const id = query.get("pageids");
    // This title gives no year, so the article's text does: 1962, which rules the film out.
    const told = titles[0] === "Le Môle (film)" ? "Un film sorti en 1962.\n\n== Synopsis ==\n" : "";
    if (id) return JSON.stringify({ query: { pages: { [id]: { extract: told + plots[Number(id)] } } } });
    if (query.has("srsearch"))
      return JSON.stringify({ query: { search: titles.map((title, pageid) => ({ title, pageid })) } });
    const n = Number(/\d+/.exec(path)?.[0] ?? -1);
    return n < 0
      ? titles.map((_, i) => `<a href="/movie/${i}-mole"></a><a href="/${sheet}=${i}.html"></a>`).join("")
      : `<title>${titles[n]}</title><link href="${path}"><p class="overview">${plots[n]}</p><p class="content-txt">${plots[n]}</p>`;
  };
  const webGet = async (url: string) => ({ ok: true, status: 200, body: answer(new URL(url)) });
  vi.stubGlobal("appx", { webGet });
  const { allocine, tmdbWeb, wiki } = await import("./synopsis/sources");
  const source = { Allociné: allocine, TMDB: tmdbWeb, Wikipédia: wiki("fr") }[src];
  const found = await source({ title: name, variants: [name], year: "2019", key: "", serie: !!serie });
  expect(found?.plot).toBe(plot);
});

test("a number at the end of a name is taken for a part of the title first, then for its year", async () => {
  const known = [
    {
      trackName: "Ostreval 1984",
      releaseDate: "2020-01-01",
      longDescription: "Une géologue remonte. ".repeat(3),
    },
    { trackName: "Élonne", releaseDate: "2019-01-01", longDescription: "Un gardien de phare. ".repeat(3) },
  ];
  const webGet = async (url: string) => {
    const term = new URL(url).searchParams.get("term");
    // Only the exact term finds something, so the result shows what was asked. "Ostreval 1984" is
    // found as it stands, though its film is of 2020. "Élonne 2019" finds nothing until 2019 is
    // taken off and used as the year.
    const results = known.filter(({ trackName }) => trackName === term);
    return { ok: true, status: 200, body: JSON.stringify({ results }) };
  };
  vi.stubGlobal("appx", { webGet });
  const found = [await synopsis.find("Ostreval 1984 HD"), await synopsis.find("Élonne 2019 HD")];
  expect(found.map(({ year, src }) => [year, src])).toEqual([
    ["2020", "iTunes"],
    ["2019", "iTunes"],
  ]);
});

// Artwork

const SAGA = "Le Phare des cigales (2013)";
const MEDIA = "https://media.themoviedb.org/t/p";
const searches = async () =>
  (await outside.asked()).filter((q) => q.address.startsWith("www.themoviedb.org/search")).length;

// The four are asked at once and all need the title's number, yet the search page is asked for it
// once. Asked again, they send nothing. The number is kept under title and year together, so the
// name without its year has none.
test("artwork, logo, saga and stills come from one search for the title's number, and are kept", async () => {
  const all = () =>
    Promise.all([
      synopsis.tmdbWebArt(SAGA),
      synopsis.tmdbWebLogo(SAGA),
      synopsis.tmdbWebColl(SAGA),
      synopsis.tmdbStills(SAGA, { season: "2" }),
    ]);
  const [art, logo, saga, stills] = await all();
  expect(art).toMatchObject({ bd: `${MEDIA}/w1280/fondF1000.jpg`, po: `${MEDIA}/w500/afficheF1000.jpg` });
  expect(logo).toBe(`${MEDIA}/w500/titreF1000_en.png`);
  expect(saga).toHaveLength(8);
  expect(saga.slice(2, 4)).toEqual([
    { t: "Le Phare de pierre", y: "1980", serie: false },
    { t: "the lighthouse of stone", y: "1980", serie: false },
  ]);
  expect(Object.entries(stills)[0]).toEqual(["1", `${MEDIA}/w454_and_h254_face/sceneS5000_2_1.jpg`]);
  expect(await searches()).toBe(1);
  const { length } = await outside.asked();
  expect(await all()).toEqual([art, logo, saga, stills]);
  expect((await outside.asked()).length).toBe(length);
  expect([synopsis.tmdbKnownId(SAGA), synopsis.tmdbKnownId("Le Phare des cigales")]).toEqual(["1000", ""]);
});

// `tmdbWebArt` turns the failure into an empty answer with `at: 0`, while `tmdbWebId` passes it on
// as an error. Nothing may be left in `S.tart`, or the title would count as one without artwork.
test.each(["page", "changed", "hangup"] as const)(
  "artwork that can't be asked for (%s) isn't taken for a title without any",
  async (how) => {
    await outside.fail({ how, at: "themoviedb" });
    expect(await synopsis.tmdbWebArt(SAGA)).toEqual({ bd: "", po: "", at: 0 });
    await expect(synopsis.tmdbWebId(SAGA)).rejects.toThrow();
    expect(S.tart).toEqual({});
  },
);

test("a saga whose page can't be read isn't taken for one without films", async () => {
  await outside.fail({ how: "changed", at: "themoviedb.org/collection" });
  expect([await synopsis.tmdbWebColl(SAGA), S.tcoll]).toEqual([[], {}]);
});

// Unlike a failure, this is a real answer: the number is an empty text rather than an error, and
// the empty artwork is kept under the year 1990.
test("a namesake of another year is not the title", async () => {
  expect(await synopsis.tmdbWebId("Le Phare des cigales (1990)")).toBe("");
  expect(await synopsis.tmdbWebArt("Le Phare des cigales (1990)")).toMatchObject({ bd: "", po: "" });
  expect(Object.keys(S.tart!)).toEqual(["a2|m:le phare des cigales|1990"]);
});

// Entries under the older key forms go, `v2|` in `tid` and those without `a2|` in `tart`; others
// stay. The second `init` leaves a `tlogo` entry of the old form alone, which shows that the
// cleaning isn't repeated.
test("what older versions found without looking at the year is dropped, once", async () => {
  S.tid = { "v2|m:x|": "1", "v3|m:x|": "2", other: "3" };
  S.tart = { "m:x|": { at: 1 }, "a2|m:x|": { at: 1 } };
  synopsis.init();
  S.tlogo = { "m:x|": { at: 1 } };
  synopsis.init();
  expect([S.tid, Object.keys(S.tart), Object.keys(S.tlogo)]).toEqual([
    { "v3|m:x|": "2", other: "3" },
    ["a2|m:x|"],
    ["m:x|"],
  ]);
});

// Actors

const names = ["Élise Vauquelin", "Marc Tiberghien", "Nora Benzine"];

// Samir Oulhadj isn't on the cast page, so his photo comes from an encyclopedia. The second call
// doesn't name him and still gets him: the whole list is kept for the title, not for the names
// asked.
test("actors' photos come from the cast page, and from encyclopedias for those who aren't on it", async () => {
  const found = await synopsis.castPhotos(SAGA, { names: [...names, "Samir Oulhadj"] });
  const photo = (name: string) => found.find((p) => p.name === name)?.photo;
  expect(photo("Élise Vauquelin")).toBe(`${MEDIA}/w185_and_h185_face/visage500.jpg`);
  expect(photo("Samir Oulhadj")).toContain("/P509.jpg/200px");
  const { length } = await outside.asked();
  expect(await synopsis.castPhotos(SAGA, { names })).toEqual(found);
  expect((await outside.asked()).length).toBe(length);
});

// A wrong number is put into the store beforehand. When its cast has none of the wanted names, the
// number itself is dropped, so that the next lookup searches for it anew.
test("a cast without any of the wanted actors is another title's", async () => {
  S.tid = { "v4|m:le phare des cigales|2013": "1001" };
  await outside.fail({ how: "unknown", at: "wikipedia" });
  expect(await synopsis.castPhotos(SAGA, { names: ["Quelqu'un d'autre"] })).toEqual([]);
  expect(S.tid).toEqual({});
});

// Nine minutes on, the encyclopedias' photos are still used although TMDB answers again. Two more
// make eleven, past the ten, and TMDB's take their place.
test("photos that were refused are looked for again ten minutes later", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  await outside.fail({ how: "refuse", status: 403, at: "themoviedb" });
  const found = await synopsis.castPhotos(SAGA, { names });
  expect(found.map((p) => p.name)).toEqual(names);
  await outside.heal();
  vi.setSystemTime(Date.now() + 9 * 60_000);
  expect((await synopsis.castPhotos(SAGA, { names }))[0]!.photo).toContain("wikimedia");
  vi.setSystemTime(Date.now() + 2 * 60_000);
  expect((await synopsis.castPhotos(SAGA, { names }))[0]!.photo).toContain("themoviedb");
});

// Names in Arabic letters can't match the wanted ones in Latin letters, which must not make this
// another title's cast. `at: 0` also shows that photos once found don't age.
test("photos of actors whose names are in another script stay apart", async () => {
  const L = ["عادل إمام", "يسرا"].map((name) => ({ name, photo: `http://p/${name}` }));
  S.cph = { "v4|m:le phare des cigales|2013": { L, nm: true, ok: true, at: 0 } };
  expect(await synopsis.castPhotos(SAGA, { names })).toEqual(expect.arrayContaining(L));
});

// Entries of one and three hours lie on either side of the limit: the first is believed, the
// second makes the photos be looked for again.
test("that a title has no photos at all is believed for two hours", async () => {
  const none = (hours: number) => ({ L: [], nm: false, ok: true, at: Date.now() - hours * 3_600_000 });
  S.cph = { "v4|m:le phare des cigales|2013": none(1) };
  expect(await synopsis.castPhotos(SAGA)).toEqual([]);
  S.cph = { "v4|m:le phare des cigales|2013": none(3) };
  expect(await synopsis.castPhotos(SAGA)).not.toEqual([]);
});
