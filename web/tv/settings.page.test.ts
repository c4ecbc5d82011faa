/*
 * Drives the settings screen with the keys of a remote and checks what is stored, shown and said.
 * A host made of globals keeps what it is given in `config`, refuses when `refusal` holds a text,
 * and answers each prompt from the `typed` queue. So a test queues its answers before the key that
 * opens a field, then waits for the option, the row or the toast to change. The shell is installed
 * once; layers, lists and locks are reset before each test, but options set with `setOpt` carry
 * over, so the order of the tests matters.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { read } from "../../test/read";
import { tell } from "../js/changes";
import { ready, set } from "../js/i18n";
import { newPin } from "../js/lib/pin";
import type { OptionKey } from "../js/store";
import { KEY } from "../js/store/db";
import { MAIN_KEYS, ROWS } from "../js/store/options";
import { build } from "../js/store/state";
import type { CatalogItem } from "../js/types/catalog";
import type { HostConfig } from "../js/types/host";
import { $, $$, draw, html, sleep } from "../js/util";
import { C } from "./ctx";
import { opt, reindex, S, saveNow, setOpt } from "./data";
import { installChanged } from "./main/changed";
import { getPage, go, installShell } from "./main/shell";
import { TWICE } from "./press";
import { installProfiles } from "./profiles";
import { Settings } from "./settings/screen";
import { installTheme } from "./theme";
import { depth, popLayer } from "./ui";

/** What the host keeps, and why it refuses more. */
const config: HostConfig = {};
/**
 * Any text here makes `cfgSet` and `imgClear` throw it as their error; empty lets both through. It
 * is emptied before each test, while `config` keeps what it was given.
 */
let refusal = "";
/** What is typed into the next fields. */
const typed: string[] = [];

/**
 * `more` is spread last, so it wins over the defaults: a row may bring its own group, and the
 * film, which brings none, stays in "FR | Infos".
 */
const item = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  ...{ id, name, group: "FR | Infos", logo: "", tvg: "", url: `http://tv.test/${id}` },
  ...more,
});
/**
 * The index gives the first ids: c0 is "UNE 4K" and c3 is "DEUX", the two that the test of
 * favourites uses. One channel in three qualities and five groups give the settings about doubles
 * and categories something to act on.
 */
const CATALOGUE = [
  ...["UNE 4K", "UNE HD", "UNE SD", "DEUX"].map((name, i) => item(`c${i}`, name)),
  ...["Sport", "Cinéma", "Musique"].map((group) => item(group, `Autre ${group}`, { group: `FR | ${group}` })),
  item("c6", "Nuit", { group: "FR | XXX" }),
  item("f1", "Le Film 4K (2020)", { type: "film", rating: 7 }),
];

beforeAll(async () => {
  draw(
    document.body,
    html`<nav id="rail"></nav><main id="view"></main><div id="clock"></div><div id="layers"></div>
      <div id="numov"></div><div id="toast"></div>`,
  );
  // What is accepted is merged into `config`, where `atNextStart` reads the options that the host
  // keeps.
  globalThis.appx = {
    async cfgSet(values) {
      if (refusal) throw new Error(refusal);
      Object.assign(config, values);
    },
    voice: async () => ({ ok: false }),
    menuVoice: async () => {},
    favRow: async () => {},
    imgClear: async () => {
      if (refusal) throw new Error(refusal);
    },
    zoom: vi.fn(),
  };
  Object.assign(globalThis, {
    android: { env: () => ({ sdk: 30 }) },
    yt: async () => [],
    gsync: { status: async () => ({ signedIn: false, configured: true }) },
    rec: { start: async () => ({ ok: true }), schedAdd: async () => ({ ok: true }) },
    VynAndroid: {
      // The answer comes in a later task, after `prompt` has returned, and carries the id that was
      // asked with. Answers leave the queue oldest first; with none left the field gets null.
      prompt: (id: string) => setTimeout(() => globalThis.__andPrompt(id, typed.shift() ?? null)),
    },
  });
  Object.assign(C, { preview: vi.fn(), previewStop: vi.fn(), previewHold: vi.fn(), syncNow: vi.fn() });
  installTheme();
  installShell();
  installChanged();
  installProfiles();
});

let page: Settings;
// The bottom layer stays, whatever windows a failed test left open above it. Options are not
// touched here: a test that changes one puts it back itself where a later test would mind.
beforeEach(async () => {
  while (depth() > 1) popLayer();
  refusal = "";
  Object.assign(S, { pin: "", fav: [], lock: [], tvHidK: [] });
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true }];
  S.ch = CATALOGUE;
  reindex();
  go("settings");
  page = (await getPage("settings")) as Settings;
  // `go` isn't awaited and the module of the screen is loaded on demand, so keys pressed before
  // this could reach another page.
  await vi.waitUntil(() => document.body.dataset["page"] === "settings");
});

/**
 * The keys follow each other with no wait between them. Where a key starts something that takes
 * time, the test has to wait before it presses the next.
 */
const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
/**
 * Asked anew at each call, because a change may draw the list again and leave an older element out
 * of the page.
 */
const rows = () => $$(".set-rows .it");
/**
 * Non-breaking spaces become plain ones, so that the names in the tests can be written with an
 * ordinary space.
 */
const label = (row?: Element | null) => $("b", row ?? undefined)?.textContent?.replaceAll("\u00a0", " ");
const said = () => read($("#toast"));

/** Goes to a section, and shows everything in it. */
async function open(id: string): Promise<void> {
  // The rows that most people do without stand behind "Plus de réglages" until it is pressed. In a
  // section without that row the wait is over at once.
  page.show(id);
  page.focus("opts");
  if (rowOf("Plus de réglages")) use("Plus de réglages");
  await vi.waitUntil(() => !rowOf("Plus de réglages"));
}
/**
 * A row goes by its visible label or by the key of its option: "Proxy" and "curfewFrom" both work.
 * The first match counts.
 */
const rowOf = (name: string) => rows().find((row) => [label(row), row.dataset["k"]].includes(name));
/** Presses OK on a row. */
function use(name: string): void {
  // The selection is put on the row directly, rather than walked there with the arrows, so only
  // the OK is a real key.
  page.z["opts"]!.i = rows().indexOf(rowOf(name)!);
  press("ok");
}

// Every row

/** What can be seen of the television, but for the settings. */
async function picture(): Promise<string> {
  // Two of these texts are compared to tell whether a setting shows. The classes of the body are
  // sorted, since one that is taken off and put back moves to the end and would look like a
  // change.
  const { style } = document.documentElement;
  const classes = [...document.body.classList].sort();
  const parts = [style.cssText, classes.join(" "), $("#clock")!.hidden];
  for (const id of ["live", "film"]) {
    const screen = await getPage(id);
    // One out of sight is drawn in pieces.
    screen.el.classList.add("vis");
    // Draws now, even though the settings are the page in front. Channels are `.ct` where the
    // screen is a grid and `.ch` in a list, hence the choice of selector below.
    screen.refresh();
    const tiles = screen.el.classList.contains("lgrid");
    parts.push($(".inf", screen.el)?.className ?? "");
    for (const el of $$(`.cat, .card, .kick, ${tiles ? ".ct" : ".ch"}`, screen.el)) parts.push(el.outerHTML);
  }
  // Cards that are used again name their classes without spaces to spare.
  return parts.join("\n").replace(/ +"/g, '"');
}

/** Told to change what is listed, and yet seen elsewhere only: in homes and sheets, or once pictures have loaded. */
const UNSEEN = new Set<OptionKey>([
  "audioLang",
  "tvAmbiance",
  "tvProgImg",
  "tvNewGenres",
  "subSize",
  "prefQuality",
]);
/**
 * Options that tell "look" or "catalogue" are expected to change the picture, but for those in
 * `UNSEEN`. One without `tells` counts as not seen.
 */
const isSeen = (k: OptionKey): boolean => {
  const { tells = [] } = ROWS[k] as { tells?: readonly string[] };
  return !UNSEEN.has(k) && (tells.includes("look") || tells.includes("catalogue"));
};

/**
 * The files come as text and are not run. The settings' own files and the tests are left out,
 * because an option named there proves nothing about its being obeyed.
 */
const sources = import.meta.glob<string>(
  [
    "./**/*.ts",
    "../common/**/*.ts",
    "../js/subs.ts",
    "../js/lib/epg/*.ts",
    "../js/player/*.ts",
    "../../host/**/*.ts",
    "!./settings/**",
    "!./setting.ts",
    "!./profiles/rows.ts",
    "!**/*.test.ts",
  ],
  { query: "?raw", import: "default", eager: true },
);
/**
 * For `zapFast`, a file here must contain `opt("zapFast")` or `o.zapFast`; under `/host/` the bare
 * word is enough. The word boundaries keep a longer name from counting for a shorter one.
 */
const isRead = (k: OptionKey): boolean => {
  const here = new RegExp(`\\bopt\\("${k}"\\)|\\bo\\.${k}\\b`);
  const host = new RegExp(`\\b${k}\\b`);
  return Object.entries(sources).some(([file, text]) => (file.includes("/host/") ? host : here).test(text));
};

/** The value that the next start finds. */
function atNextStart(k: OptionKey): unknown {
  // What waits to be written must be in `localStorage` before it is read back. An option that is
  // stored nowhere falls to its default, as it would at a start.
  saveNow();
  const { o } = build(JSON.parse(localStorage.getItem(KEY)!));
  return (MAIN_KEYS.includes(k) ? (config as Record<string, unknown>)[k] : o[k]) ?? ROWS[k].def;
}

/** Changes a setting as a person does; `to` names the choice. */
async function turn(k: OptionKey, to?: string): Promise<string> {
  // Returns the label of the choice that held before, which the caller passes as `to` to go back.
  // A switch opens no window and ignores `to`: another press turns it back.
  const before = opt(k);
  // The hours of the curfew are typed, not chosen, so their answer is queued before the press.
  // `curfew` itself is a boolean and is left out by the type check.
  if (k.startsWith("curfew") && typeof before === "string") typed.push(to ?? "20:15");
  use(k);
  let was = String(before);
  if (depth() > 1) {
    const now = $(".layer.in .cur, .layer:last-child .cur")!;
    was = label(now)!;
    // With a name, it walks until that label has the focus; without one, until the focus has left
    // the current choice.
    const way = to ? () => label($(".layer:last-child .f")) !== to : () => $(".layer:last-child .f") === now;
    press("down");
    // From the last of A, B, C the first "down" goes nowhere and "up" gives B. Going back, "down"
    // from B finds C at once. Had it been A, "down" leads to C, and "up" then passes B to reach A.
    while (way()) press(now.nextElementSibling && !to ? "down" : "up");
    press("ok");
  }
  await vi.waitUntil(() => opt(k) !== before);
  return was;
}

test("every row does what it says at once, after a restart too, and can be put back", async () => {
  const walked = new Set<OptionKey>();
  await setOpt("curfew", true);
  for (const id of ["kids", "par", "look", "play", "epg", "view", "net"]) {
    await open(id);
    // The keys are listed once per section, before anything changes, and `use` looks each row up
    // again. Rows that change no option have no key and drop out.
    for (const k of rows().flatMap((row) => (row.dataset["k"] || []) as OptionKey)) {
      const seen = isSeen(k) && (await picture());
      const before = opt(k);
      const was = await turn(k);
      expect(atNextStart(k), `${k} after a restart`).toEqual(opt(k));
      expect(isRead(k), `${k} is obeyed`).toBe(true);
      // The card of a channel waits for a moment in which nothing changes.
      const other = async () => expect((await picture()) !== seen, `${k} can be seen`).toBe(true);
      if (seen) await vi.waitFor(other, { interval: 300, timeout: 20_000 });
      // Each option goes back before the next is tried, so every picture is compared with one that
      // differs by a single setting.
      await turn(k, was);
      expect(opt(k), k).toEqual(before);
      if (seen) await vi.waitFor(async () => expect(await picture()).toBe(seen), { interval: 300 });
      walked.add(k);
    }
  }
  // Without this a walk that found no rows would pass.
  expect(walked.size).toBeGreaterThan(50);
});

// Finding one

/** Looks for a setting as a person does, and tells what is found. */
async function find(words: string): Promise<(string | undefined)[]> {
  // The field is the first row, so OK opens it and takes the queued words. Once its label holds
  // them the results stand below, and `slice(1)` leaves the field out.
  page.show("find");
  page.focus("opts");
  typed.push(words);
  press("ok");
  await vi.waitUntil(() => label(rows()[0])!.includes(words));
  return rows().slice(1).map(label);
}

test.each([
  ["mon son est en retard", "Synchronisation du son"],
  ["je ne veux plus voir ces chaînes", "Catégories – Direct"],
  ["j'entends mal les voix", "Son"],
  ["l'image saccade", "Décodage vidéo"],
  ["écriture trop petite", "Taille de l'interface"],
  ["les horaires du programme sont faux", "Décalage horaire du guide"],
  ["mot de passe oublié", "Définir un code PIN"],
  ["thème", "Thème"],
  ["theme", "Thème"],
  ["4K", "Chaînes en double (HD / FHD / 4K…)"],
  ["veille", "Économiseur d'écran"],
  ["vpn", "Proxy"],
  ["compte google", "Se connecter avec Google"],
])("« %s » finds « %s »", async (words, name) => {
  const found = await find(words);
  expect(found.slice(0, 4)).toContain(name);
  // The focus has moved from the field to the first result, ready for an OK.
  expect(label($(".set-rows.on .f"))).toBe(found[0]);
});

// A lone space counts as no words: the field stays and the line that says nothing was found goes.
test("a word that nothing goes by says so, and none at all shows the field alone", async () => {
  expect(await find("xyzzy")).toEqual(["Aucun réglage trouvé"]);
  typed.push(" ");
  press("ok");
  await vi.waitUntil(() => rows().length === 1);
});

test("in another language a setting is found by the words that are shown", async () => {
  set("nl");
  await ready();
  // French is set again before the expectation, so that a wrong result doesn't leave Dutch to the
  // tests that follow.
  const found = await find("ondertitels grootte");
  set("fr");
  expect(found[0]).toMatch(/^(Taille des sous-titres|Grootte)/);
});

// More than another value

const chosen = () => label($(".layer:last-child .f"));
/** Takes a choice of the window that is open, or about to. */
async function choose(name: string): Promise<void> {
  const choices = () => $$(".layer:last-child .it").map(label);
  await vi.waitUntil(() => choices().includes(name));
  // The way is worked out again at each step from the two positions. The limit of 40 ends the walk
  // when the name can't be reached.
  for (let tries = 0; chosen() !== name && tries < 40; tries++)
    press(choices().indexOf(chosen()) < choices().indexOf(name) ? "down" : "up");
  press("ok");
}

// `tvAnim` isn't among the marked rows of this section, yet the same press puts it back to "auto":
// the recommended values reach beyond the section that is open.
test("what differs from the recommended is marked, and goes back in one press", async () => {
  await setOpt("zapFast", "on");
  await setOpt("tvAnim", "lite");
  await setOpt("epgOffset", -2);
  const fresh = new Settings();
  fresh.show("play");
  const shown = $$(".set-rows .it", fresh.el);
  expect([label(shown[0]), label(shown.at(-1))]).toEqual(["Réglages recommandés", "Plus de réglages"]);
  expect($$(".mod", fresh.el).map(label)).toEqual(["Zapping instantané"]);

  page.show("play");
  page.focus("opts");
  press("ok");
  await choose("Appliquer");
  // The row of recommended values goes once nothing differs, and the next one becomes the first.
  await vi.waitUntil(() => label(rows()[0]) === "Aperçu vidéo dans Direct");
  // The guide's hour is no matter of taste.
  expect([opt("zapFast"), opt("tvAnim"), opt("epgOffset")]).toEqual(["off", "auto", -2]);
  await setOpt("epgOffset", 0);
});

test("what changes elsewhere is seen without a key", async () => {
  page.show("view");
  page.focus("opts");
  await setOpt("trakt", { at: "a", rt: "r", exp: 0 });
  await vi.waitUntil(() => rowOf("Compte Trakt")!.textContent!.includes("· vos films et épisodes"));
  // Options outlive a test, so the account is taken away by hand.
  await setOpt("trakt", undefined);
});

test("success is told only when the host accepted", async () => {
  await open("net");
  refusal = "disque plein";
  // Both refusals take the host's own words to the toast: the proxy's as the reason that `setOpts`
  // gives back, the images' as an error that is caught.
  use("Proxy");
  await choose("Aucun (connexion directe)");
  await vi.waitUntil(() => said() === "Échec : disque plein");
  await open("about");
  use("Vider le cache des images");
  await vi.waitUntil(() => said() === "Échec : disque plein");

  refusal = "";
  await open("net");
  typed.push("socks5://proxy:1080");
  use("Proxy");
  await choose("Proxy personnalisé…");
  await vi.waitUntil(() => said() === "Proxy appliqué");
  // The mode and its address must both have reached the host, and the row must show the two
  // together.
  expect(config).toMatchObject({ proxyMode: "custom", proxyHost: "socks5://proxy:1080" });
  expect(rowOf("Proxy")!.textContent).toContain("Proxy personnalisé… · socks5://proxy:1080");
});

test("only a time of day makes a curfew", async () => {
  await setOpt("curfewFrom", "21:00");
  await open("kids");
  const prompt = vi.spyOn(globalThis.VynAndroid!, "prompt");
  // What is refused stays in the field.
  typed.push("25:00", "21h", "730");
  // One OK uses up all three answers. "25:00" and "21h" are refused, and each time the field opens
  // again with that text and a hint; "730" is taken as 07:30.
  use("curfewFrom");
  await vi.waitUntil(() => opt("curfewFrom") === "07:30");
  const asked = prompt.mock.calls.map(([, json]) => JSON.parse(json));
  expect(asked.map(({ value, hint }) => [value, hint])).toEqual([
    ["21:00", ""],
    ["25:00", "Format attendu : 21:00"],
    ["21h", "Format attendu : 21:00"],
  ]);
  prompt.mockRestore();
});

test("a code that was sent with two presses of OK changes its setting once", async () => {
  S.pin = await newPin("1234");
  await setOpt("curfew", false);
  tell("profile");
  await open("par");
  typed.push("1234");
  // With the clock standing still, the second OK falls at the same instant as the first. Were it
  // taken as a new press, `curfew` would go from true back to false.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now());
  use("curfew");
  await vi.waitUntil(() => opt("curfew"));
  press("ok");
  expect(opt("curfew")).toBe(true);
  clock.mockRestore();
});

test("categories that only another device has stay locked", async () => {
  // The test before has just given its code: another OK would be the same one, pressed twice.
  await sleep(TWICE);
  S.pin = "x";
  S.lock = ["Ailleurs", "FR | Sport"];
  tell("profile");
  await open("par");
  // "Ailleurs" is in no group of this catalogue, so the row counts one category although two are
  // locked.
  expect(rowOf("Catégories verrouillées")!.textContent).toContain("1 catégorie ·");
  S.pin = "";
  use("Catégories verrouillées");
  await vi.waitUntil(() => $(".cmr"));
  const locked = $$(".cmr:not(.off) b").map((b) => b.textContent);
  expect(locked).toEqual(["FR | Sport"]);
  // The first OK locks one more category, and the last one keeps the choice. "Ailleurs", "FR |
  // Sport" and the new one make 3, while the toast counts the 2 that are known here.
  press("ok", "up", "right", "ok");
  await vi.waitUntil(() => S.lock.length === 3);
  expect([S.lock[0], said()]).toEqual(["Ailleurs", "2 catégories verrouillées"]);
});

test("adult categories can be locked by hand once nothing locks them", async () => {
  await sleep(TWICE);
  const { ch } = S;
  // A new array is made, so that `ch` still holds the old one to put back at the end. `lockAuto`
  // has to be put back too, as nothing resets it between tests.
  S.ch = [...ch, { ...ch[0]!, id: "xxx", group: "XXX" }];
  Object.assign(S, { pin: "x", lock: ["XXX"], lockAuto: false });
  tell("profile");
  await open("par");
  S.pin = "";
  use("Catégories verrouillées");
  await vi.waitUntil(() => $(".cmr"));
  expect($$(".cmr:not(.off) b").map((b) => b.textContent)).toEqual(["XXX"]);
  expect($(".layer")!.textContent).not.toContain("automatiquement");
  Object.assign(S, { ch, lock: [], lockAuto: true });
});

test("favourites that were all removed are removed on the other devices too", async () => {
  S.fav = ["c0", "c3"];
  await open("view");
  // With a folder to share through, the question must warn about the other devices. Each id must
  // then stand in `gFavDel`, since an empty list alone wouldn't tell them what was removed.
  await setOpt("syncDir", "/partage");
  use("Vider les favoris");
  await vi.waitUntil(() => $(".layer")?.textContent.includes("aussi de vos autres appareils"));
  await choose("Vider");
  await vi.waitUntil(() => !S.fav.length);
  expect(Object.keys(opt("gFavDel")).sort()).toEqual(["c0", "c3"]);
});
