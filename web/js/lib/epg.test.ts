/*
 * Checks the guide from its addresses to its search: which guides and channels to ask for, how
 * parsed guides merge and are stored, how a channel finds its list, and how a comparison with the
 * provider corrects the times. Programmes are built in hours around a fixed `NOW`, so no result
 * depends on the real clock. Steps written as generators are run to their end by `finish` or by
 * hand. Keys such as `constructor` and `__proto__` recur because ids come from outside and must
 * not meet what plain objects inherit.
 */
import { expect, it } from "vitest";
import type { CatalogItem } from "../types/catalog";
import type { GuideMaps, Programme } from "../types/guide";
import {
  archived,
  conclude,
  covers,
  decodeShort,
  epgKey,
  epgUrls,
  guideAccount,
  guideEnd,
  guideOffset,
  guideTime,
  guideWant,
  hasAny,
  inParts,
  isMisled,
  keepPast,
  linkKey,
  listAt,
  mergeGuides,
  needsReread,
  redactUrl,
  sampleGuide,
  searchGuide,
  shiftList,
  shownTime,
  storedGuide,
  titleFinder,
} from "./epg";
import { applyLogos, iconUrl } from "./epglogos";
import { finish } from "./steps";
import { HOUR } from "./units";

const NOW = 1_700_000_000_000;
/**
 * One programme of an hour, starting `h` hours from `NOW`; consecutive numbers therefore touch
 * without overlapping.
 */
const show = (h: number, t: string): Programme => ({ s: NOW + h * HOUR, e: NOW + (h + 1) * HOUR, t });
const channel = (id: string, name = id, tvg = "", more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name,
  tvg,
  logo: "",
  group: "",
  ...more,
});
const maps = (E: GuideMaps["E"], N = {}, I = {}): GuideMaps => ({ E, N, I });
const titles = (list?: Programme[]) => list?.map((p) => p.t);

it("shows guide times by the offset chosen by hand, else by the one found", () => {
  const sure = { epgSync: { at: 0, off: 0, sure: true, bad: 0, checked: 0, matched: 0 } };
  // `epgAuto` counts minutes and `epgOffset` hours, so 90 comes out as 1.5 and -2 as -2. The past
  // to keep follows the found offset only when the check was sure and nothing was set by hand;
  // otherwise it is 3 hours.
  const both = (o: object) => [Number(guideOffset(o)) / HOUR, keepPast(o) / HOUR];
  expect(both({})).toEqual([0, 3]);
  expect(both({ epgAuto: 90, ...sure })).toEqual([1.5, 1.5]);
  expect(both({ epgAuto: 90, epgOffset: -2 })).toEqual([-2, 3]);
  expect(both({ epgAuto: -60, ...sure })).toEqual([-1, 0]);
  const list = [show(0, "A")];
  expect(shiftList(list, HOUR)).toEqual([{ ...list[0], s: NOW + HOUR, e: NOW + 2 * HOUR }]);
  // The same list and offset must give the very same array, not just an equal one.
  expect(shiftList(list, HOUR)).toBe(shiftList(list, HOUR));
});

const utc = (t: string) => Date.parse(`${t}Z`);

it("knows the hour of guides that go by a zone's clock, on both sides of its changes", () => {
  const zone = guideOffset({ epgAuto: -120, epgZone: "Europe/Paris" });
  // Paris leaves summer time at 01:00 UTC on 25 October 2026 and returns to it at 01:00 UTC on 28
  // March 2027. A stated 02:40 in autumn happens twice and is read as the first, at 00:40 UTC.
  for (const [stated, real] of [
    ["2026-10-24T21:00", "2026-10-24T19:00"],
    ["2026-10-25T02:40", "2026-10-25T00:40"],
    ["2026-10-25T03:00", "2026-10-25T02:00"],
    ["2026-10-25T21:00", "2026-10-25T20:00"],
    ["2027-03-28T01:59", "2027-03-28T00:59"],
    ["2027-03-28T03:00", "2027-03-28T01:00"],
    ["2027-03-28T21:00", "2027-03-28T19:00"],
  ] as const) {
    expect([stated, shownTime(utc(stated), zone)]).toEqual([stated, utc(real)]);
    expect([stated, guideTime(utc(real), zone)]).toEqual([stated, utc(stated)]);
  }
  // The hour that comes twice: what the provider itself says of it is exact, and stays so.
  const again = ["2026-10-25T01:00", "2026-10-25T01:07:30", "2026-10-25T01:59:59"].map(utc);
  const held = again.map((t) => guideTime(t, zone));
  // From 01:00 to 02:00 UTC the Paris clock repeats 02:00 to 03:00. Plain local time would lead
  // back to the hour before, so these moments get guide times of their own that convert back
  // exactly.
  expect(held.map((t) => shownTime(t, zone))).toEqual(again);
  // Those times fit between the stated 02:59 and 03:00, so a list sorted in guide time stays in
  // the right order.
  expect([...held, utc("2026-10-25T02:59"), utc("2026-10-25T03:00")].sort((a, b) => a - b)).toEqual([
    utc("2026-10-25T02:59"),
    ...held,
    utc("2026-10-25T03:00"),
  ]);
  // An offset set by hand wins over the zone and gives a plain number.
  expect(guideOffset({ epgZone: "Europe/Paris", epgOffset: 1 })).toBe(HOUR);
});

it("lists the guides of the user and of the accounts", () => {
  const source = (kind: "xt" | "m3u", on: boolean) => ({
    id: "a",
    name: "",
    at: 0,
    kind,
    on,
    h: "http://h",
    u: "u",
    p: "a&b",
  });
  const typed =
    "http://one/x.xml?p=a,b.c/d;c, HTTPS://two/y,b.example/z;http://one/x.xml?p=a,b.c/d;c\nguide ftp://no";
  const account = source("xt", true);
  const urls = epgUrls(typed, [account, source("xt", false), source("m3u", true)]);
  // The comma and semicolon within the first address stay part of it, its repeat is dropped, and
  // so are `guide` and the ftp address. The password is encoded, or its `&` would start another
  // parameter.
  expect(urls).toEqual([
    "http://one/x.xml?p=a,b.c/d;c",
    "HTTPS://two/y",
    "http://h/xmltv.php?username=u&password=a%26b",
  ]);
  // Also by the key under which its failures are kept.
  const whose = [...urls, linkKey(urls[2]!)].map((url) => guideAccount(url, [account]));
  expect(whose).toEqual([undefined, undefined, account, account]);
});

// Each row holds an address, a part of its key and a part of what is shown. The key keeps the user
// name, so two accounts on one server stay apart; the shown form hides that too. In the last row
// the `@` belongs to the path and marks no login.
it.each([
  [
    "http://h/xmltv.php?username=joe&Password=a%26b#x",
    "?username=joe&Password=…#x",
    "?username=…&Password=…#x",
  ],
  ["https://joe:pw@h/g.xml", "https://joe:…@h", "https://…@h"],
  ["http://h:8080/@home?password=", "http://h:8080/@home?password=…", "http://h:8080/@home?password=…"],
])("stores and shows %s without what opens the account", (url, key, shown) => {
  expect(linkKey(url)).toContain(key);
  expect(redactUrl(url)).toContain(shown);
});

it("asks for the programmes of the user's channels, by id and by name", () => {
  const channels = [
    channel("1", "|FR| TF1 1080p", "TF1.fr"),
    channel("2", "قناة"),
    channel("3", "Film", "f", { type: "film" }),
  ];
  const links = { 2: "Arab.TV" };
  const wanted = finish(guideWant(channels, links));
  // Ids are put in lower case, and the link made by hand gives channel 2 its id. Its Arabic name
  // leaves nothing to match by, so it adds no name; the film adds nothing at all.
  expect(wanted).toEqual({ want: ["tf1.fr", "arab.tv"], wnames: ["tf1"] });
  expect(finish(guideWant(channels, links))).toBe(wanted);
  // Equal links in another object count as a change, so links edited in place would not be noticed
  // by this comparison of identity.
  expect(finish(guideWant(channels, { ...links }))).not.toBe(wanted);
  const replayed = channels.map((c) => ({ ...c, arch: 1 }));
  expect(finish(archived(replayed.slice(0, 2), links))).toEqual({
    ar: ["tf1.fr", "arab.tv"],
    arnames: ["tf1"],
  });
});

it("finds a channel's guide by hand, by id, then by name", () => {
  // The link of channel 2 leads to `gone`, which `E` lacks, so the search must go on to the
  // channel's own id.
  const ways = {
    E: { a: [], b: [], "tf1.fr": [] },
    N: { tf1: "tf1.fr", 1: "b" },
    links: { 1: "b", 2: "gone" },
    found: new Map(),
  };
  const key = (c: CatalogItem, byName = true) => epgKey(c, { ...ways, byName });
  expect(key(channel("1", "TF1", "A"))).toBe("b");
  expect(key(channel("2", "TF1", "A"))).toBe("a");
  expect(key(channel("3", "|FR| TF1 HD", "X"))).toBe("tf1.fr");
  // With names ruled out, the channel's own id comes back in lower case although the guide has no
  // such list.
  expect(key(channel("3", "|FR| TF1 HD", "X"), false)).toBe("x");
  expect(key(channel("3", "constructor", "__proto__"))).toBe("__proto__");
  // The digit alone must not count as the name, or this channel would get the guide `b` that `N`
  // holds under 1.
  expect(key(channel("4", "قناة 1"))).toBe("");
});

it("merges guides, and keeps what was there where a guide is missing or cut", () => {
  // Stepped by hand because the merged guide is the generator's return value, which a `for...of`
  // loop would discard.
  const run = (guides: GuideMaps[], before?: GuideMaps) => {
    const steps = mergeGuides(guides, before, NOW - HOUR);
    let step = steps.next();
    while (!step.done) step = steps.next();
    return step.value;
  };
  // The brackets make `__proto__` a key of its own; written plainly it would set the object's
  // prototype.
  const one = maps(
    { a: [show(0, "A0"), show(1, "A1")], b: [], ["__proto__"]: [show(0, "P")] },
    { n: "a" },
    { a: "1" },
  );
  const two = maps({ a: [show(0, "again"), show(2, "A2")], b: [show(0, "B0")] }, { n: "b" }, { a: "2" });
  const both = run([one, two]);
  // The first guide wins where two overlap, so "again" is dropped and only A2 fills in. For names
  // and logos the later guide wins.
  expect(titles(both.E["a"])).toEqual(["A0", "A1", "A2"]);
  expect(titles(both.E["b"])).toEqual(["B0"]);
  expect([both.N["n"], both.I["a"]]).toEqual(["b", "2"]);

  const before = maps(
    { a: [show(1, "old"), show(3, "A3")], c: [show(-9, "past"), show(0, "C0")] },
    { n: "c", c: "c" },
  );
  const mended = run([one], before);
  // "old" gives way to A1 at the same hour, while A3 lies after the new list's end and is kept.
  // "past" ended 8 hours ago, before the limit of one hour, and goes.
  expect([titles(mended.E["a"]), titles(mended.E["c"])]).toEqual([["A0", "A1", "A3"], ["C0"]]);
  expect(mended.N).toEqual({ n: "a", c: "c" });
});

it("tidies a list at its first reading", () => {
  const E = { a: [show(1, "B"), show(0, "A")], b: [show(0, "No information"), show(1, "")], c: [] };
  const any = () => ["a", "b", "c", "d", "constructor"].filter((key) => hasAny(E, key));
  // `b` has programmes, but none with a title that says something, so it counts as having none.
  expect(any()).toEqual(["a"]);
  const list = listAt(E, "a");
  expect(any()).toEqual(["a"]);
  expect(titles(list)).toEqual(["A", "B"]);
  // The second reading returns the same array, so callers can compare lists by identity.
  expect(listAt(E, "a")).toBe(list);
  expect([listAt(E, ""), listAt(E, "constructor")]).toEqual([undefined, undefined]);
});

it("reads what every version stored, and takes it across in parts", () => {
  const old = storedGuide({ "TF1.fr": [show(0, "A")], "tf1.fr": [show(1, "B")], "pub:x": [show(0, "C")] });
  // The older form is a bare map of lists. Ids that differ only in case become one list, and the
  // `pub:` entry is left out.
  expect(Object.entries(old.E).map(([id, list]) => [id, titles(list)])).toEqual([["tf1.fr", ["A", "B"]]]);
  expect(storedGuide({ v: 2, E: { a: [] }, N: { n: "a" } })).toEqual(maps({ a: [] }, { n: "a" }));
  expect(storedGuide(null)).toEqual(maps({}));

  const long = Array.from({ length: 2000 }, (_, i) => show(i, "A"));
  const E = { a: long, b: long, c: [], d: long, e: [] };
  const parts = [...inParts(E)];
  // Parts are cut by the number of programmes, not of channels: `a` and `b` hold 4,000 together,
  // and the empty lists travel along with `d`.
  expect(parts.map((part) => Object.keys(part).join(""))).toEqual(["ab", "cde"]);
  expect(Object.assign({}, ...parts)).toEqual(E);
});

it("tells whether the guide fits the channels, and until when it lasts", () => {
  const channels = Array.from({ length: 500 }, (_, i) => channel(`${i}`));
  const firstOf = (n: number) => covers(channels, (c) => Number(c.id) < n);
  // Here 60 of 500 channels, 12 percent, are enough and 59 are not. Without channels there is
  // nothing to miss, so the guide fits.
  expect([firstOf(59), firstOf(60), covers([], () => false)]).toEqual([false, true, true]);
  // A single channel with a long guide doesn't decide: the latest end is 40, yet the answer is 30.
  expect(guideEnd(channels.slice(0, 5), (c) => [0, 30, 10, 40, 20][Number(c.id)]!)).toBe(30);
  expect(guideEnd(channels, () => 0)).toBe(0);
});

it("reads a provider's short guide, also one that isn't encoded", () => {
  // `btoa` takes only characters up to 255, so the text is first turned into UTF-8 bytes, which
  // `decodeShort` reads back.
  const encoded = btoa(String.fromCharCode(...new TextEncoder().encode("Été")));
  const entry = {
    start_timestamp: "1700000000",
    stop_timestamp: 1700003600,
    title: encoded,
    description: "Un soir",
  };
  // A null stop time becomes 0 and a null entry gives NaN; neither passes the test for times above
  // 0.
  const answer = { epg_listings: [entry, { ...entry, stop_timestamp: null }, null] };
  expect(decodeShort(answer)).toEqual([{ ...show(0, "Été"), d: "Un soir" }]);
  // Plain titles that happen to be valid Base64.
  for (const title of ["Film", "NCIS", "Info"])
    expect(decodeShort({ epg_listings: [{ ...entry, title }] })).toMatchObject([show(0, title)]);
  expect([null, "<html>", { epg_listings: {} }].map((a) => decodeShort(a))).toEqual([[], [], []]);
});

it("checks the guide against the provider and says what to change", async () => {
  const late = (id: string) => [show(1, `Un ${id}`), show(2, `Deux ${id}`)];
  const asked: string[] = [];
  const all = Array.from({ length: 20 }, (_, i) => channel(`${i}`));
  // Channel 5 comes twice, as when the most watched are put before the full list, and must be
  // asked once.
  const samples = await sampleGuide([all[5]!, ...all], {
    canAsk: (c) => c.id !== "0",
    listOf: (c) => (c.id === "1" ? [show(0, "one")] : late(c.id)),
    async ask(c) {
      asked.push(c.id);
      if (c.id === "2") throw new Error("refused");
      return c.id === "3"
        ? [show(0, "Autre"), show(1, "Encore")]
        : [show(0, `Un ${c.id}`), show(1, `Deux ${c.id}`)];
    },
    rest: async () => {},
  });
  // Channel 0 can't be asked and 1 has a single programme, too little to compare. The refusal of 2
  // still uses up one of the 10 questions, which leaves 9 samples.
  expect(asked).toEqual(["5", "2", "3", "4", "6", "7", "8", "9", "10", "11"]);
  const o = conclude(samples, { epgKept: 0, epgShortIds: { old: 1, recent: NOW - HOUR } }, NOW);
  // The mark of `old` has run out and is dropped, `recent` is still in force, and 3 is added
  // because its titles match nothing.
  expect(o.epgShortIds).toEqual({ recent: NOW - HOUR, 3: NOW });
  expect(o).toMatchObject({
    epgAuto: -60,
    epgSync: { off: -60, sure: true, bad: 1, checked: 9 },
  });
  // The mark lasts less than 72 hours: at exactly 72 it no longer holds.
  expect([
    isMisled(o, "3", NOW + 71 * HOUR),
    isMisled(o, "3", NOW + 72 * HOUR),
    isMisled(o, "4", NOW),
  ]).toEqual([true, false, false]);
  // Without samples the check isn't sure, so it reports the known offset of 30 but leaves
  // `epgAuto` out of the changes.
  expect(conclude([], { epgAuto: 30 }, NOW)).toEqual({
    epgSync: { at: NOW, off: 30, sure: false, bad: 0, checked: 0, matched: 0, stale: false },
  });
});

it("finds that a guide states its provider's local time, which no single offset can put right", () => {
  const now = utc("2026-10-24T18:00");
  const zone = "Europe/Paris";
  // Tonight, and tomorrow on the other side of the change.
  const sample = (id: string, hours: number) => {
    const api = [2, 26].map((h) => ({ s: now + h * HOUR, e: now + (h + 1) * HOUR, t: `Film ${h}` }));
    // The guide is 2 hours ahead tonight and 1 hour ahead tomorrow, as Paris time read as UTC
    // would be across the change.
    const xml = api.map((p, i) => ({ ...p, s: p.s + (hours - i) * HOUR, e: p.e + (hours - i) * HOUR }));
    return { id, xml, api };
  };
  const check = (hours: number, o: object, at = now, tz = zone) =>
    conclude([sample("a", hours), sample("b", hours)], o, at, [{ on: true, tz }, { on: true }]);
  expect(check(2, {})).toMatchObject({ epgAuto: -120, epgZone: zone, epgSync: { sure: true, off: -120 } });
  expect(check(2, {}, now, "Mars/Olympus").epgZone).toBeFalsy();
  // Another guide came, which is right.
  const right = [sample("a", 0), sample("b", 0)].map((s) => ({ ...s, xml: s.api }));
  // The empty zone has to be part of the result, or the old one would stay in the options and
  // shift a guide that is now right.
  expect(conclude(right, { epgZone: zone }, now, [{ on: true, tz: zone }])).toMatchObject({
    epgAuto: 0,
    epgZone: "",
  });
  // While London's clock shows UTC, only what was known before tells its time from it.
  const london = [{ on: true, tz: "Europe/London" }];
  const winter = utc("2026-12-01T12:00");
  const then = right.map((s) => {
    const later = s.api.map((p) => ({ ...p, s: p.s + winter - now, e: p.e + winter - now }));
    return { ...s, xml: later, api: later };
  });
  // In winter London's offset is 0, so a guide in local time and one in UTC look alike. The zone
  // is kept if it was known and not assumed if it wasn't.
  expect(["", "Europe/London"].map((epgZone) => conclude(then, { epgZone }, winter, london).epgZone)).toEqual(
    ["", "Europe/London"],
  );
});

it("wants the guide again when it is stale or was read with too little past", () => {
  const epgSync = { at: 0, off: 0, sure: true, bad: 0, checked: 0, matched: 0 };
  const stale = { epgSync: { ...epgSync, stale: true } };
  expect(needsReread(stale, NOW - HOUR, NOW)).toBe("stale");
  // A guide that came 15 minutes ago is not loaded again; the wait is 20 minutes, which prevents a
  // loop when the source itself is stale.
  expect(needsReread(stale, NOW - HOUR / 4, NOW)).toBeNull();
  // An offset of -60 or less past would not matter; this one moves programmes an hour later, so an
  // hour of past is needed and none was kept.
  expect(needsReread({ epgSync, epgAuto: 60, epgKept: 0 }, 0, NOW)).toBe("past");
  expect(needsReread({ epgSync, epgAuto: 60, epgKept: HOUR }, 0, NOW)).toBeNull();
  // An offset set by hand rules out a reload for the past, even with nothing kept.
  expect(needsReread({ epgSync, epgAuto: 60, epgOffset: 1 }, 0, NOW)).toBeNull();
});

it("searches the titles of the week, whatever their accents", () => {
  // With the offset of one hour the first programme ends exactly at `NOW` and is over, and the
  // last starts after 201 hours, beyond the week of 168. Two remain, one of them with its accents
  // as separate characters.
  const week = [
    show(-2, "L'été passé"),
    show(1, "L'ÉTÉ (1/2)"),
    show(0, "Un e\u0301te\u0301"),
    show(200, "Été"),
  ];
  const list = [week[0]!, week[2]!, week[1]!, week[3]!];
  const channels = [channel("1"), channel("2")];
  const search = (text: string, ways = {}) =>
    finish(searchGuide(channels, text, { listOf: () => list, now: NOW, off: HOUR, ...ways }));
  // Both channels share one list, so `once` leaves the hits of the first; without it there are 2
  // for each, 4 in all.
  const found = search("Ete", { once: true });
  expect(found.map(({ c, p }) => [c.id, p.t, (p.s - NOW) / HOUR])).toEqual([
    ["1", "Un e\u0301te\u0301", 1],
    ["1", "L'ÉTÉ (1/2)", 2],
  ]);
  expect(search("été")).toHaveLength(4);
  // `enough` lets the channel at hand finish, hence 2 hits, while `max` cuts at the exact number.
  expect(search("été", { enough: 1 })).toHaveLength(2);
  expect(search("été", { max: 3 })).toHaveLength(3);
  expect(search("ét")).toEqual([]);
  // Who knows all lists learns sooner that none has it.
  expect(search("été", { lists: [[], list] })).toHaveLength(4);
  // `lists` is looked through first: `listOf` would still give matches, but is not reached when no
  // list has the title.
  expect(search("été", { lists: [[show(1, "Un jour d'hiver")]] })).toEqual([]);
});

it.each([
  ["coeur", "Cœur à cœur"],
  ["canal plus", "Le CANAL+ de l'été"],
  ["россия", "Россия сегодня"],
])("%s is found in the title %s", (typed, title) => {
  // "Jurassic" must drop out, which shows that the finder doesn't simply accept every title.
  expect([title, "Jurassic"].filter(titleFinder(typed)!)).toEqual([title]);
});

it("lends the guide's logo to channels without one of their own", () => {
  const items = [
    channel("none"),
    channel("lent", "", "", { logo: "old", _le: 1 }),
    channel("own", "", "", { logo: "own" }),
    channel("film", "", "", { type: "film" }),
    channel("constructor"),
  ];
  // `_le` marks a logo as lent, so "old" may be replaced while "own" may not. The film stays
  // without one, and `constructor` must not pick up the function that the logo table inherits.
  expect(applyLogos(items, (c) => c.id, { none: "new", lent: "new", own: "new", film: "new" })).toBe(2);
  expect(items.map((c) => c.logo)).toEqual(["new", "new", "own", "", ""]);
  expect(applyLogos(items, () => "x", undefined)).toBe(0);
  expect([" HTTPS://x/a.png ", "http://a b", "javascript:alert(1)", ""].map(iconUrl)).toEqual([
    "HTTPS://x/a.png",
    "",
    "",
    "",
  ]);
});
