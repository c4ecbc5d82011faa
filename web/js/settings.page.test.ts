import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { answer, desktop, item, reset, show, texts } from "../../test/desktop";
import { looks } from "../../test/looks";
import { read } from "../../test/read";
import type { Ctx } from "./app/ctx";
import { st } from "./app/state";
import { V } from "./app/video";
import { drawNow, tell } from "./changes";
import { cloud } from "./devices";
import { catchUp, ready } from "./i18n";
import { newPin } from "./lib/pin";
import { content } from "./settings/draw";
import type { AnyValueRow } from "./settings/rows";
import { SECTIONS } from "./settings/table";
import { type Key, stored } from "./settings/values";
import { decPw, S, type State, saveNow, setOpt } from "./store";
import { KEY } from "./store/db";
import { MAIN_KEYS, ROWS } from "./store/options";
import { build } from "./store/state";
import type { HostConfig } from "./types/host";
import { $, $$, draw } from "./util";

let ctx: Ctx;
/** What the host keeps. */
const config: HostConfig = {};

beforeAll(async () => {
  // The hours of the night mode.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 4, 12, 23) });
  const done = async () => {};
  globalThis.appx = {
    cfgSet: async (map) => void Object.assign(config, map),
    epgGet: async () => ({ ok: false, status: 404, body: new Blob() }),
    imgStats: async () => ({ n: 12, bytes: 3 << 20 }),
    imgClear: done,
    secEnc: (text) => `v1:${text}`,
    secDec: (text) => text.slice(3),
    backupWrite: async () => ({ ok: true }),
    backupList: async () => [],
    backupOpen: done,
    logOpen: done,
    relaunch: done,
  };
  globalThis.tx = { log: async () => [] };
  globalThis.rec = {
    list: async () => [],
    space: async () => ({ free: 1, dir: "/home/moi/Vidéos" }),
    convert: async () => ({ ok: true }),
  };
  ctx = await desktop();
});

const added = new Date(2026, 4, 9).getTime();
const channels = ["UNE 4K", "UNE HD", "UNE SD", "DEUX", "FR | AUTRE", "SEXE"].map((name, i) =>
  item(`x${i}`, name, {
    group: i > 4 ? "Abo : XXX" : "Abo : Infos",
    added,
    url: `http://tv/${i}`,
    num: i + 1,
  }),
);
const radio = item("r1", "Radio Une", { group: "Abo : Radios", url: "http://tv/r" });
const films = ["Le Film 4K (2020)", "Le Film FHD (2020)"].map((name, i) =>
  item(`v${i}`, name, { type: "film", group: "Abo : Films", rating: 7, added, url: `http://tv/film/${i}` }),
);

beforeEach(async () => {
  reset({
    srcs: [{ id: "a", kind: "xt", name: "", at: 1, on: true }],
    ch: [...channels, radio, ...films],
    pin: await newPin("1234"),
  });
  void setOpt("setAdv", true);
  // A test that failed may have left another.
  void setOpt("lang", "fr");
});

const control = (k: string) => $<HTMLInputElement>(`#setpane [data-k="${k}"]`)!;

async function open(section: string): Promise<void> {
  ctx.openSettings(section);
  const rows = () => $$("#setpane .set-cell");
  await vi.waitFor(() => {
    expect($<HTMLDialogElement>("#dSet")?.open).toBe(true);
    expect($("#setnav [aria-current]")?.dataset["s"]).toBe(section);
    expect(rows().length).toBeGreaterThan(0);
    // Those below the screen come a moment later.
    expect($("#setpane .set-cell:empty")).toBeNull();
  });
}

// Every row

/** What can be seen of the page behind the settings. */
function picture(): string {
  drawNow();
  const { zoom } = document.documentElement.style;
  return [
    ...["#tabs", "#gl", "#chs"].map((part) => $(part)!.innerHTML),
    ...[document.documentElement, V, $("#subs")!].map((el) => el.style.cssText),
    [document.body.className, $("#subs")!.className, zoom, V.volume],
  ].join("\n");
}

/** What is told to change the lists or the look, and yet can't be seen here. */
const UNSEEN = new Set<Key>(["audioLang", "epgMatch", "keepAwake"]);
const POSTERS = new Set<Key>(["posterMeta", "mergeVod", "prefQuality", "newBadge", "newDays"]);
const FIELDS = new Set<Key>(["acc", "bg", "tx", "z", "sort", "lockAuto", "vol", "nightMode"]);

function isSeen(k: Key): boolean {
  const { tells = [] } = (ROWS as Record<string, { tells?: readonly string[] }>)[k] ?? {};
  return FIELDS.has(k) || (!UNSEEN.has(k) && (tells.includes("look") || tells.includes("catalogue")));
}

const TYPED: { [K in Key]?: string } = { curfewFrom: "20:15", curfewTo: "6:30" };

/** Another value than the one that a control has. */
function another(k: Key, el: HTMLInputElement | HTMLSelectElement): string {
  if (el instanceof HTMLSelectElement) return el.options[(el.selectedIndex + 1) % el.options.length]!.value;
  if (el.type === "range") return el.value === el.min ? el.max : el.min;
  return el.type === "color" ? "#123456" : (TYPED[k] ?? "http://un.example/x");
}

const rowOf = (k: Key) =>
  SECTIONS.flatMap(({ groups }) => groups.flatMap(({ rows }) => rows)).find(
    (row) => "k" in row && row.k === k,
  ) as AnyValueRow;

/** Uses a control as a person does, who gives the code when he is asked for it. */
async function turn(k: Key, to?: string): Promise<void> {
  const el = control(k);
  const before = stored(k);
  if (el.type === "checkbox") el.click();
  else {
    el.value = to ?? another(k, el);
    el.dispatchEvent(new Event("change", { bubbles: true }));
  }
  await vi.waitUntil(async () => {
    if ($<HTMLDialogElement>("#dAsk")!.open) await answer("1234");
    return stored(k) !== before;
  });
}

/** Where a key is kept that is none of its own. */
const home = (k: Key): string => (k.startsWith("sy.") ? "syncNo" : k);

/** The value that the next start finds. */
function atNextStart(k: Key): unknown {
  saveNow();
  const state = build(JSON.parse(localStorage.getItem(KEY)!)) as State & Record<string, unknown>;
  if (home(k) !== k) return !state.o.syncNo?.[k.slice(3)];
  const kept = (MAIN_KEYS as string[]).includes(k) ? config[k] : undefined;
  if (typeof kept === "string") return decPw(kept);
  return kept ?? (state.o as Record<string, unknown>)[k] ?? state[k];
}

const sources = import.meta.glob<string>(
  ["./**/*.ts", "../common/**/*.ts", "../../host/**/*.ts", "!**/*.test.ts", "!./settings/**"],
  {
    query: "?raw",
    import: "default",
    eager: true,
  },
);
const isRead = (k: Key): boolean => {
  const here = new RegExp(`opt\\("${home(k)}"\\)|\\bS\\.${k}\\b|\\bo\\.${k}\\b`);
  const host = new RegExp(`\\b${k}\\b`);
  return Object.entries(sources).some(([file, text]) => (file.includes("/host/") ? host : here).test(text));
};

/** Without these there is nothing to be changed. */
const FIRST: { [K in Key]?: object } = {
  showVer: { merge: "hide" },
  sdHide: { merge: "show" },
  prefQuality: { mergeVod: true },
};

test("every row does what it says at once, after a restart too, and can be put back", async () => {
  await open("general");
  // The mouse may stand anywhere, since another test: what it is over looks otherwise until it is drawn anew.
  const { style } = $("#setpane")!;
  style.pointerEvents = "none";
  onTestFinished(() => void (style.pointerEvents = ""));
  const sections = $$("#setnav [data-s]").map((el) => el.dataset["s"]!);
  expect(sections.length).toBeGreaterThan(12);
  for (const section of sections) {
    await open(section);
    await vi.waitFor(() => expect($$("#setpane .set-cell:empty"), section).toEqual([]));
    for (const k of $$("#setpane [data-k]").map((el) => el.dataset["k"] as Key)) {
      const tab = POSTERS.has(k) ? "film" : "live";
      Object.assign(S.o, FIRST[k]);
      if (FIRST[k] || st.tab !== tab) show(S.ch, { tab });
      const before = stored(k);
      const seen = isSeen(k) && picture();
      await turn(k);
      // Another language, of all things, comes a moment later.
      await ready();
      drawNow();
      const cell = control(k).closest(".set-cell")!;
      const followed = looks(cell);
      draw(cell, content(rowOf(k)));
      catchUp();
      expect(followed, `${k} looks as if drawn anew`).toBe(looks(cell));
      expect(atNextStart(k), `${k} after a restart`).toEqual(stored(k));
      expect(isRead(k), `${k} is obeyed`).toBe(true);
      if (seen) expect(picture() !== seen, `${k} can be seen`).toBe(true);
      await turn(k, String(before));
      expect(stored(k), k).toEqual(before);
    }
  }
});

// Finding one

test.each([
  ["mon son est en retard", "Synchronisation du son"],
  ["je ne veux plus voir ces chaînes", "Masquer des chaînes ou des catégories"],
  ["cacher des chaînes", "Masquer des chaînes ou des catégories"],
  ["j'entends mal les voix", "Son"],
  ["l'image saccade", "Mémoire tampon"],
  ["ça coupe tout le temps", "Mémoire tampon"],
  ["écriture trop petite", "Taille de l'interface"],
  ["sous-titres plus gros", "Taille des sous-titres"],
  ["films en double", "Regrouper les versions d'un même film ou d'une même série"],
  ["mode sombre", "Thème automatique"],
  ["mot de passe oublié", "Code PIN"],
  ["heure du coucher", "Couvre-feu : début"],
  ["les horaires du programme sont faux", "Décalage horaire du guide"],
  ["changer d'abonnement", "Gérer les sources"],
  ["vpn", "Adresse du proxy"],
  ["4K", "Chaînes en double (HD / FHD / 4K…)"],
])("« %s » finds « %s »", async (typed, label) => {
  await open("general");
  const field = $<HTMLInputElement>("#setq")!;
  field.value = typed;
  field.dispatchEvent(new Event("input"));
  await vi.waitFor(() => expect(texts("#setpane .set-row b")).toContain(label));
  // Nobody reads through them all.
  expect(texts("#setpane .set-row b").length).toBeLessThan(13);
});

test("after another language was chosen, a setting is found by its words", async () => {
  await open("general");
  const find = (typed: string) => {
    const field = $<HTMLInputElement>("#setq")!;
    field.value = typed;
    field.dispatchEvent(new Event("input"));
    return !!control("subSize");
  };
  expect([find("taille des sous-titres"), find("subtitle size")]).toEqual([true, false]);
  void setOpt("lang", "en");
  await vi.waitFor(() => expect(find("subtitle size")).toBe(true));
  void setOpt("lang", "fr");
});

// What protects, and what can't be

const asked = () => $<HTMLDialogElement>("#dAsk")!.open;
const said = () => texts("#toasts span").at(-1);

/** Types into a field of the settings, and gives the code if he is asked for it. */
async function type(k: Key, text: string): Promise<void> {
  // Rows far down come a moment later.
  const el = await vi.waitUntil(() => control(k));
  el.value = text;
  el.dispatchEvent(new Event("change", { bubbles: true }));
  await vi.waitFor(() => expect(asked() || control(k).value !== text || stored(k) === text).toBe(true));
  if (asked()) await answer("1234");
}

test("children's limits want the code, once while the settings are open", async () => {
  await open("content");
  control("curfew").click();
  await vi.waitFor(() => expect(asked()).toBe(true));
  $("#askC")!.click();
  await vi.waitFor(() => expect(control("curfew").checked).toBe(false));
  expect(stored("curfew")).toBe(false);

  await turn("curfew");
  control("lockStart").click();
  await vi.waitFor(() => expect(stored("lockStart")).toBe(true));
  $<HTMLDialogElement>("#dSet")!.close();
  await open("content");
  control("lockStart").click();
  await vi.waitFor(() => expect(asked()).toBe(true));
  $("#askC")!.click();
});

test("only a time of day makes a curfew", async () => {
  await open("content");
  for (const [typed, kept] of [
    ["25:00", "21:00"],
    ["9h", "21:00"],
    ["9:05", "09:05"],
  ] as const) {
    await type("curfewFrom", typed);
    await vi.waitFor(() => expect([control("curfewFrom").value, stored("curfewFrom")]).toEqual([kept, kept]));
  }
  expect(texts("#toasts span")).toContain("Format attendu : 21:00");
});

test("a child stays in his mode, and an adult gets out of it with the code", async () => {
  void setOpt("kidsMode", true);
  S.profiles = [{ id: "p0", name: "Léa", color: "#fff", kids: true }];
  tell("profile");
  await open("general");
  control("kidsMode").click();
  await vi.waitFor(() => expect(said()).toBe("Code PIN requis pour quitter le Mode Enfants"));
  await vi.waitFor(() => expect(control("kidsMode").checked).toBe(true));
  expect([stored("kidsMode"), asked()]).toEqual([true, false]);
  S.profiles = [{ id: "p0", name: "Ann", color: "#fff" }];
  tell("profile");
  await turn("kidsMode");
  expect(stored("kidsMode")).toBe(false);
});

// Buttons

const run = (label: string) =>
  $$("#setpane [data-run]")
    .find((b) => b.ariaLabel!.startsWith(label))!
    .click();

test("what takes more than it seems to says so, and nothing is lost by a click", async () => {
  const asked = async (label: string) => {
    run(label);
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
    const text = read($("#askM"))!;
    $("#askC")!.click();
    return text;
  };
  S.pos = { "http://film": { t: 60, d: 90, at: 1 } };
  await open("data");
  expect(await asked("Vider le cache")).toContain("positions de lecture et votre historique");
  await open("general");
  const empty = () => asked("Vider l'historique");
  expect(await empty()).toBe("Toutes vos positions de lecture et votre historique seront effacés.");
  void setOpt("syncDir", "/partage");
  expect(await empty()).toContain("aussi de vos autres appareils");
  void setOpt("syncDir", "");
  expect(S.pos).toHaveProperty(["http://film"]);

  await open("data");
  const reset = () => asked("Réinitialiser les réglages");
  const others = "tous vos appareils";
  expect(await reset()).not.toContain(others);
  const signedIn = vi.spyOn(cloud, "user").mockReturnValue({});
  expect(await reset()).toContain(others);
  void setOpt("syncSet", false);
  expect(await reset()).not.toContain(others);
  signedIn.mockRestore();
});

/** What no reset may change: accounts, what was to stay on this device, when recordings begin, what is heard now. */
const lasting = {
  ...{ gClient: "c", gSecret: "s", traktId: "i", traktSecret: "t" },
  ...{ syncSrcs: false, syncSet: false, syncNo: { theme: true }, syncDir: "/partage" },
  ...{ epgAuto: -60, epgZone: "Europe/Paris", epgKept: 3, epgShortIds: { x1: 1 } },
  ...{ vol: 0.4, muted: true },
};

test("a light theme lends its accent, and the next dark one brings the user's back", async () => {
  S.acc = "#ff5fa2";
  await open("appearance");
  const wear = (name: string) => {
    $$(".set-looks button")
      .find((b) => read(b) === name)!
      .click();
    return S.acc;
  };
  expect([wear("Clair"), wear("Ciel"), wear("Rétro")]).toEqual(["#e8590c", "#2b7de9", "#ff5fa2"]);
  wear("Clair");
  $<HTMLElement>('.set-dots [title="Vert"]')!.click();
  expect([S.acc, wear("Rétro")]).toEqual(["#3ecf8e", "#3ecf8e"]);
});

test("a child doesn't see the proxy's password, until an adult shows it", async () => {
  void setOpt("proxyHost", "http://moi:secret@proxy:8080");
  S.profiles = [{ ...S.profiles[0]!, kids: true }];
  tell("profile");
  await open("net");
  expect([control("proxyHost"), $("#setpane")!.innerHTML.includes("secret")]).toEqual([null, false]);
  $("#setpane [data-show]")!.click();
  await answer("1234");
  await vi.waitFor(() => expect(control("proxyHost")?.value).toBe("http://moi:secret@proxy:8080"));
  expect(document.activeElement).toBe(control("proxyHost"));
  // The adult has left.
  $<HTMLDialogElement>("#dSet")!.close();
  await open("net");
  expect(control("proxyHost")).toBeNull();
});

test("a reset asks for the code, tells the host, and leaves done what was done once", async () => {
  Object.assign(S.o, { shared: { a: 1 }, trakt: { token: "t" }, seenVer: "1.0.0" });
  Object.assign(S.o, { likes: { x1: 1 }, homeHide: ["x"], kidsAge: 12, epgOffset: 2, ...lasting });
  void setOpt("proxyHost", "http://proxy");
  S.ei = 24;
  await open("data");
  run("Réinitialiser les réglages");
  await answer();
  await answer("1234");
  await vi.waitFor(() => expect(S.ei).toBe(6));
  const { o } = build(JSON.parse(JSON.stringify(S)));
  expect(o).toMatchObject({
    shared: { a: 1 },
    wizardDone: true,
    seenVer: "1.0.0",
    merge: "hide",
    startTab: "home",
    likes: { x1: 1 },
    // Said, so that the account's other devices hear of it.
    homeHide: [],
    kidsAge: 0,
    epgOffset: 0,
    ...lasting,
  });
  expect(o).not.toHaveProperty("trakt");
  expect(config["proxyHost"]).toBe("");
});

test.each([
  [null, "Vérification impossible pour le moment (guide pas encore chargé ou fournisseur injoignable)"],
  [{ sure: false }, "Guide vérifié : pas assez de programmes communs pour être sûr"],
  [{ sure: true, off: 90, bad: 0 }, "Guide synchronisé : décalage corrigé de +1.5 h"],
  [{ sure: true, off: -60, bad: 2 }, "Guide synchronisé : décalage corrigé de -1 h · 2 chaînes recalées"],
  [{ sure: true, off: 0, bad: 0 }, "Guide synchronisé : heures exactes"],
])("the guide's check %j", async (check, text) => {
  ctx.epgVerify = async () => check;
  await open("guide");
  run("Synchroniser le guide avec mon fournisseur");
  await vi.waitFor(() => expect(said()).toBe(text));
});

test("cleared pictures have new addresses: the browser keeps what the old ones gave", async () => {
  const logo = () => ctx.imgSrc("http://tv/logo.png");
  const before = logo();
  await open("net");
  run("Vider le cache d'images");
  await vi.waitFor(() => expect(logo()).not.toBe(before));
});

test("who has to help finds what runs here, and what the engine said", async () => {
  globalThis.tx = { log: async () => ["GET http://tv/live/joe/s3cret/1.ts : 403"] };
  await open("diag");
  await vi.waitFor(() => expect(texts(".diag-facts dt")).toContain("Moteur audio – derniers messages"));
  expect(read($(".diag-facts dd:last-child"))).toBe("GET http://tv/live/***/***/1.ts : 403");
});

test("what was watched is told by day, title and category", async () => {
  const day = Object.fromEntries(Array.from({ length: 20 }, (_, i) => [`2026-04-${10 + i}`, 600]));
  S.stats = { ch: { x0: 7500, gone: 9000, "g:live|Abo | Infos": 40 }, day };
  await open("usage");
  expect(read($(".set-usage .note"))).toBe("2 h 20 regardées sur les 14 derniers jours.");
  expect(texts(".set-usage li")).toEqual(["UNE 4KInfos2 h 05", "Abo | InfosChaînes1 min"]);
});

test("the settings stay closed behind a lock", async () => {
  $<HTMLDialogElement>("#dSet")!.close();
  const lock = document.body.appendChild(Object.assign(document.createElement("div"), { id: "alock" }));
  ctx.openSettings("data");
  await new Promise((done) => setTimeout(done, 50));
  expect($<HTMLDialogElement>("#dSet")!.open).toBe(false);
  lock.remove();
});

test.each([
  ["a PC", undefined, ["hoverPrev", "keys"]],
  ["a phone", { tv: false }, ["bgAudio", "plOrient", "dataSaver"]],
  ["an Android television", { tv: true }, ["bgAudio", "keys"]],
])("%s has its own rows", async (_, android, own) => {
  globalThis.android = android && { ...android, env: () => ({}), play() {}, stop() {}, exit() {} };
  const found: string[] = [];
  for (const section of ["appearance", "playback", "content"]) {
    await open(section);
    found.push(...["hoverPrev", "bgAudio", "plOrient", "dataSaver"].filter(control));
  }
  if ($("#setnav [data-s=keys]")) found.push("keys");
  globalThis.android = undefined;
  expect(found).toEqual(own);
});
