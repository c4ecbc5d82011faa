/*
 * Tries backups, restoring, playlist export and the search for silent channels, against a host
 * whose backup folder is the map `kept`. Where an action asks something, the test starts it
 * without awaiting it, answers its dialogs with `choose`, then looks at `S`, `D`, the toast or the
 * mocks. The folder, the code and the page are reset before each test, while options, sources and
 * additions to `appx` carry over from one to the next.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { choose } from "../../test/choose";
import { read } from "../../test/read";
import { tell } from "../js/changes";
import { newPin } from "../js/lib/pin";
import { HOUR } from "../js/lib/units";
import type { CatalogItem, Source } from "../js/types/catalog";
import type { Android } from "../js/types/host";
import { $, draw, html } from "../js/util";
import { C } from "./ctx";
import { D, opt, reindex, S } from "./data";
import { backupNow, deadScan, exportM3U, installBackups, restore } from "./maint";
import { cur } from "./profiles";
import { recRefresh } from "./rec";
import { Screen, setBase } from "./ui";

const item = (id: string, url: string): CatalogItem => ({ id, name: id, group: "", logo: "", tvg: "", url });
const SOURCE: Source = { id: "a", kind: "m3u", name: "", url: "http://tv.test/l.m3u", at: 0 };
/** The codes that the viewer gives, in turn; after that he goes back. */
const typed: string[] = [];
const kept = new Map<string, string>();
const write = vi.fn(async (text: string) => {
  // The name is counted before the entry is added, and the map is emptied before each test, so the
  // first backup is `auto-0.json`.
  kept.set(`auto-${kept.size}.json`, text);
  return { ok: true };
});
const save = vi.fn(async (_name: string, _text: string, _type?: string) => "Téléchargements");
const said = () => read($("#toast"));

beforeAll(() => {
  globalThis.VynAndroid = {
    prompt: (id: string) => void setTimeout(() => globalThis.__andPrompt(id, typed.shift() ?? null)),
  } as unknown as typeof globalThis.VynAndroid;
  globalThis.android = { env: () => ({}) } as unknown as Android;
  globalThis.appx = {
    backupWrite: write,
    backupList: async () => [...kept].map(([name, text]) => ({ name, size: text.length })),
    backupRead: async (name) => kept.get(name) ?? null,
    saveText: save,
  };
});
beforeEach(() => {
  // The page would start anew.
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "Date", "performance"], shouldAdvanceTime: true });
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  kept.clear();
  S.pin = "";
  // Vitest runs the returned function after each test. Pending timers are dropped first, among
  // them the reload that a restore plans 1200 ms ahead.
  return () => {
    vi.clearAllTimers();
    vi.useRealTimers();
  };
});

/** The whole list is still to be read. */
function startsWith(whole: CatalogItem[]): void {
  D.quick = true;
  D.loadFull = async () => {
    D.quick = false;
    S.ch = whole;
    reindex();
  };
}

async function bring(name: string): Promise<void> {
  // Not awaited yet: `restore` waits for the two dialogs answered below, the choice and the
  // confirmation, and would never end.
  const done = restore();
  await choose(name);
  await choose("Restaurer");
  await done;
}

test("a backup brings all of it back, and a file that is none changes nothing", async () => {
  Object.assign(S.o, {
    devId: "this",
    gProfiles: [{ id: "p7", name: "Zoé", color: "#3da9ff" }],
    gProf: "p7",
  });
  const pin = await newPin("1234");
  Object.assign(S, { srcs: [SOURCE], fav: ["a"], tvh: ["a"], tvPd: { p0: { fav: ["b"], pos: {} } }, pin });
  await backupNow();
  Object.assign(S, { srcs: [], pin: "" });
  // An empty copy would take the place of the day's good one.
  expect([await backupNow(), kept.size]).toEqual([false, 1]);
  // Nor does one without the code, which would open the recordings.
  S.srcs = [SOURCE];
  tell("profile");
  expect(await backupNow()).toBe(false);
  S.srcs = [];
  // Makes another television of it: this `devId` has to outlive the restore, while the profiles
  // and favourites have to give way.
  Object.assign(S.o, { devId: "other", gProfiles: [], gProf: "p0", tvSize: "xl" });
  Object.assign(S, { fav: ["c"], tvh: [], tvPd: {} });

  // Forty characters short, the copy is no longer JSON; the other file is valid JSON without a
  // backup's shape. `readBackup` takes neither, so `takeBackup` isn't reached.
  kept.set("cut.json", kept.get("auto-0.json")!.slice(0, -40));
  kept.set("foreign.json", '{"settings":{"theme":"dark"}}');
  for (const name of ["cut.json", "foreign.json"]) {
    await bring(name);
    expect([said(), S.fav]).toEqual(["Restauration impossible : fichier non reconnu", ["c"]]);
  }
  // This television has forgotten its code. Its copies haven't.
  await bring("auto-0.json");
  expect(S.fav).toEqual(["c"]);
  typed.push("1234");
  await bring("auto-0.json");
  expect(said()).toBe("Sauvegarde restaurée : redémarrage…");
  expect([S.fav, S.tvh, S.tvPd, S.pin, cur().name]).toMatchObject([
    ["a"],
    ["a"],
    { p0: { fav: ["b"], pos: {} } },
    pin,
    "Zoé",
  ]);
  // Nobody offers this television the backup of another one now.
  expect([opt("devId"), opt("boxAsked")]).toEqual(["other", 1]);
});

test("a PC's backup brings its profiles, and the one whose favourites stand in front", async () => {
  Object.assign(S.o, { gProfiles: [{ id: "p7", name: "Zoé", color: "#3da9ff" }], gProf: "p7" });
  const profiles = ["p0", "p1"].map((id) => ({ id, name: `PC ${id}`, color: "#3da9ff" }));
  kept.set(
    "pc.json",
    JSON.stringify({ v: 3, settings: { o: { skip: 30 }, profiles, prof: "p1", fav: ["x"] } }),
  );
  // `takeBackup` leaves this television's `gProfiles` out of the options it keeps and takes
  // `gProf` from the file's `prof`, so Zoé gives way to p1.
  await bring("pc.json");
  expect([cur().name, S.fav, S.o.skip]).toEqual(["PC p1", ["x"], 30]);
});

test("planned recordings come back to a host that has lost them", async () => {
  const now = Date.now();
  const plan = { cid: "a", url: "http://tv.test/1.ts", name: "Une", title: "", e: now + 2 * HOUR };
  // Its last run ended 23 hours ago, but it repeats: `comingOcc` moves it on by a day, to start at
  // `now`, and it is planned.
  const day = { ...plan, s: now - 24 * HOUR, e: now - 23 * HOUR, rep: "day" };
  const schedAdd = vi.fn(async () => ({ ok: true }));
  // r1 lies ahead and goes back unchanged but for its id. r3 is left out because of `on`, and r4
  // because it ended an hour ago and doesn't repeat.
  const sched = async () => [
    { ...plan, id: "r1", s: now + HOUR },
    { ...day, id: "r2" },
    { ...plan, id: "r3", s: now - HOUR, on: 1 },
    { ...plan, id: "r4", s: now - 2 * HOUR, e: now - HOUR },
  ];
  globalThis.rec = { start: vi.fn(), list: async () => [], sched, schedAdd } as unknown as typeof rec;
  S.srcs = [SOURCE];
  await recRefresh();
  await backupNow();
  await bring("auto-0.json");
  globalThis.rec = undefined;
  // Neither what is over nor what is being recorded.
  expect(schedAdd.mock.calls).toEqual([
    [expect.objectContaining({ s: now, rep: "day" })],
    [{ ...plan, s: now + HOUR }],
  ]);
});

test("the daily backup comes by itself, once a day, as long as there is anything to keep", async () => {
  write.mockClear();
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0 }];
  // 23 hours and the first half hour make 23.5, still under `DAY`. Two hours more make 25.5, so an
  // hourly check has found the copy over a day old.
  S.o = { ...S.o, bkAt: Date.now() - 23 * HOUR };
  installBackups();
  await vi.advanceTimersByTimeAsync(HOUR / 2);
  expect(write).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2 * HOUR);
  expect(write).toHaveBeenCalledOnce();
  // The new copy set `bkAt` one or two hours into the test, so even the last check in this span
  // finds it no more than a day old.
  await vi.advanceTimersByTimeAsync(23 * HOUR);
  expect(write).toHaveBeenCalledOnce();
  S.srcs = [];
  // By now the copy is over a day old, and the empty list of sources is what prevents another.
  await vi.advanceTimersByTimeAsync(23 * HOUR);
  expect(write).toHaveBeenCalledOnce();
});

test("a playlist for others holds no password", async () => {
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  // `exportable` leaves out the second, whose address is no web link, hence "1 chaîne" in the
  // toast.
  const whole = [item("Une", "http://tv.test/live/bob/secret/1.ts"), item("Deux", "stalker:7")];
  // The television has just started.
  S.ch = [];
  reindex();
  startsWith(whole);
  const done = exportM3U();
  await choose("Toutes les chaînes");
  await choose("Sans identifiants");
  await done;
  const [name, text] = save.mock.lastCall!;
  expect([name, text.includes("/live/***/***/1.ts"), /secret|stalker/.test(text)]).toEqual([
    "vyn-tv-chaines.m3u",
    true,
    false,
  ]);
  expect(said()).toBe("1 chaîne exportée · Téléchargements");
});

test("channels that send nothing are hidden when the viewer says so, and never when all are silent", async () => {
  const names = ["Une", "Deux", "Trois", "Quatre", "Cinq"];
  let silent = ["Deux"];
  C.previewStop = () => {};
  const netTest = async (url: string) => ({ ok: !silent.some((name) => url.endsWith(name)), bytes: 5000 });
  Object.assign(globalThis.appx!, { netTest });
  S.srcs = [SOURCE];
  S.ch = [];
  reindex();
  startsWith(names.map((name) => item(name, `http://tv.test/${name}`)));
  const check = async () => {
    const done = deadScan();
    await choose("Toutes les chaînes (300 au plus)");
    // Wrapped in an object because an async function waits for a promise it returns: `check` would
    // then hang on the dialog that its caller answers.
    return { done };
  };
  const { done } = await check();
  await choose("Masquer cette chaîne");
  await done;
  await vi.waitFor(() => expect(D.live.map((c) => c.name)).toEqual(["Une", "Trois", "Quatre", "Cinq"]));

  // `netTest` reads `silent` at each call, so it now fails for all. Four are left to check, since
  // Deux is hidden.
  silent = names;
  await check();
  await vi.waitFor(() => expect(read($(".layer:not([inert])"))).toContain("Aucune des 4 chaînes vérifiées"));
});
