/*
 * Drives the backup functions on a drawn page against a host faked in `globalThis.appx`, and reads
 * the results from `S`, the notices and the menus. What the host is given lands in `written`, what
 * a download link hands out lands in `saved`, and `ok`, `today` and `newest` steer the host's
 * answers. Before each test all of these but `today` go back to their defaults along with the
 * device's state, so a test that sets `today` must put it back itself. A function that stops at a
 * question is started without `await`: the test answers, then awaits it or polls for its effect.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { answer, desktop, item, press, reset, show, texts } from "../../test/desktop";
import { st } from "./app/state";
import * as Backups from "./backups";
import { tell } from "./changes";
import { encrypt } from "./lib/crypt";
import { toM3U } from "./lib/favm3u";
import { localTime } from "./lib/localtime";
import { newPin } from "./lib/pin";
import { boot, exportData, S } from "./store";
import type { Source } from "./types/catalog";
import { $ } from "./util";

const source: Source = {
  id: "a",
  kind: "xt",
  name: "",
  h: "http://tv",
  u: "ann",
  p: "secret",
  at: 0,
  on: true,
};
const CHANNEL = item("x1", "Une", { url: "http://tv/live/ann/secret/1.ts" });
const FILM = item("v1", "Le Film", { type: "film", url: "http://tv/movie/ann/secret/1.mkv" });
/**
 * The address is no http link: an export of everything ends up with 2 of the 3 items, without this
 * one.
 */
const PORTAL = item("x2", "Deux", { url: "stalker:ch/2" });

const written: string[] = [];
let ok = true;
/** The host has a copy of today. */
let today = false;
/** The host's newest copy, when it is another one than this device would make now. */
let newest = "";
/** Files that the page hands to its user. */
const saved: { name: string; text: string }[] = [];

beforeAll(async () => {
  globalThis.appx = {
    backupWrite: async (text) => {
      // Noted before the answer, so a refused copy counts as well: `written.length` is the number
      // of attempts.
      written.push(text);
      return { ok };
    },
    // The menu shows whole megabytes, at least 1: 2,400,000 bytes read "2 Mo", and 10 bytes read
    // "1 Mo".
    backupList: async () => [
      { name: `auto-${today ? localTime().slice(0, 10) : "2026-03-02"}.json`, size: 2_400_000 },
      { name: "avant-maj-2026-03-01-v6.4.6.json", size: 10 },
      { name: "autre.txt", size: 1 },
    ],
    // The swapped favourite makes a restore visible: the device has x9, its copy comes back with
    // x1.
    backupRead: async (name) =>
      name.startsWith("auto") ? newest || exportData().replace('"x9"', '"x1"') : null,
  };
  await desktop();
  Backups.start();
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(async function (this: HTMLAnchorElement) {
    const entry = { name: this.download, text: "" };
    // Pushed before its text is read, so the number of files is right at once, while the text has
    // to be waited for.
    saved.push(entry);
    entry.text = await (await fetch(this.href)).text();
  });
});
beforeEach(async () => {
  // A device that took in a backup loads its sources.
  await vi.waitUntil(() => !st.loading, 20_000);
  // Emptied in place, because the fake host and the click mock push to these same arrays.
  written.length = saved.length = 0;
  ok = true;
  newest = "";
  // The day of the last copy. Left there, it would make `autoBackup` believe that today's is done.
  localStorage.removeItem("vyn_bk");
  reset({ srcs: [source], ch: [CHANNEL, FILM, PORTAL], fav: ["x9"] });
});

const notices = () => texts("#toasts span");

test("an encrypted backup needs its word, and a lost one changes nothing", async () => {
  const text = await encrypt(exportData(true), "phrase");
  // The favourites go after the export, so only an import that works brings x9 back.
  S.fav = [];
  for (const [word, fav, said] of [
    ["", [], undefined],
    ["autre", [], "Import impossible : mot de passe incorrect"],
    ["phrase", ["x9"], "Sauvegarde importée – actualisez les sources pour recharger les chaînes"],
  ] as const) {
    const done = Backups.importFile(new Blob([text]));
    await answer(word);
    await done;
    // The empty word ends the import without any notice; the wrong one has to say so, and still
    // leave the favourites empty.
    expect([S.fav, notices().at(-1)]).toEqual([fav, said]);
  }
  expect(S.srcs[0]?.p).toBe("secret");
  await Backups.importFile(new Blob(['{"theme":1}']));
  expect(notices().at(-1)).toBe("Import impossible : fichier invalide");
});

test("a new device has the channels of a backup at once", async () => {
  reset({ srcs: [{ ...source, ...inject("provider").account, u: "demo-s40-backup", at: Date.now() }] });
  const text = exportData(true);
  reset();
  await Backups.importFile(new Blob([text]));
  // With no channels here and a source in the backup, `importFile` starts the loading by itself
  // and doesn't wait for it, hence the polling.
  await vi.waitFor(() => expect(S.ch).toHaveLength(40), 20_000);
});

test("nobody gets round the code with a backup that has none", async () => {
  // Taken before the code is set, so the text has none to bring.
  const free = exportData();
  S.pin = await newPin("1234");
  const done = Backups.importFile(new Blob([free]));
  await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
  $("#askC")!.click();
  await done;
  expect(S.pin).not.toBe("");
});

test("the host's copies keep the code that this device has forgotten, and the user's own export doesn't", async () => {
  // Both date from before the code. The first has the form of the host's copies, for which
  // `importFile` asks for the code even without `kept`; the second is the user's own.
  const [before, own] = [exportData(), exportData(true)];
  S.pin = await newPin("1234");
  // The copy that this morning's start made knows no code yet.
  tell("profile");
  // `start` registered `renew` for a new code: it finds copies in the host's list and writes
  // another, whatever the day's mark says.
  await vi.waitFor(() => expect(written).toHaveLength(1));
  // From here on the host reads back a copy that knows the code, which the device is about to
  // lose.
  newest = written[0]!;
  const code = S.pin;

  reset({ ch: [CHANNEL] });
  const done = Backups.importFile(new Blob([before]));
  await answer("4321");
  await vi.waitFor(() => expect(notices().at(-1)).toBe("Code incorrect (4 essais restants)"));
  // A wrong code replaces nothing and leaves the import pending: the same call goes on with the
  // next answer.
  expect(S.srcs).toEqual([]);
  await answer("1234");
  await done;
  expect(S.srcs).toHaveLength(1);

  // Here it is the same code: it is asked for once.
  S.pin = code;
  const again = Backups.importFile(new Blob([before]));
  await answer("1234");
  await again;
  reset({ ch: [CHANNEL] });
  // There is no `answer` here: a question would keep this call from ending.
  await Backups.importFile(new Blob([own]));
  expect(S.srcs).toHaveLength(1);
});

test.each([
  ["of a new computer", "", true, "/films"],
  ["of a computer without it", "", false, ""],
  ["of a computer that has its own", "/mien", true, "/mien"],
])("the recordings folder %s after a backup", async (_, rdir, usable, folder) => {
  const use = vi.fn(async () => usable);
  globalThis.rec = { use } as unknown as typeof globalThis.rec;
  S.rdir = "/films";
  const text = exportData(true);
  // The channel keeps `importFile` from taking this for a bare device, whose sources it would load
  // at once.
  reset({ ch: [CHANNEL], rdir });
  await Backups.importFile(new Blob([text]));
  // A folder of the device's own stays, and `use` isn't called. Without one, "/films" from the
  // backup is tried, and given up for "" when `use` answers false.
  expect([S.rdir, use.mock.calls]).toEqual([folder, rdir ? [] : [["/films"]]]);
  expect(notices().some((said) => said.includes("dossier habituel"))).toBe(!usable);
  globalThis.rec = undefined;
});

test("the host's backups are offered by their day, and one of them is put back", async () => {
  void Backups.restoreAuto();
  await vi.waitFor(() =>
    expect(texts(".pop button")).toEqual([
      "02/03/2026 · sauvegarde du jour · 2 Mo",
      "01/03/2026 · avant la mise à jour 6.4.6 · 1 Mo",
      "autre.txt · 1 Mo",
    ]),
  );
  press("02/03/2026 · sauvegarde du jour · 2 Mo", $(".pop")!);
  await answer();
  await vi.waitFor(() => expect(S.fav).toEqual(["x1"]));
});

test("the day's copy is made once, when nothing plays, and again after a failure", async () => {
  // Answers the running total, so an unchanged number means that this call wrote nothing.
  const copy = async () => {
    await Backups.autoBackup();
    return written.length;
  };
  globalThis.__andPlaying = true;
  expect(await copy()).toBe(0);
  globalThis.__andPlaying = false;
  ok = false;
  expect(await copy()).toBe(1);
  ok = true;
  // The refused copy left no mark of the day, so the next call tries again. That one sets the
  // mark, and the last call stops at it.
  expect([await copy(), await copy()]).toEqual([2, 2]);
  expect(localStorage.getItem("vyn_bk")).toBe(new Date().toISOString().slice(0, 10));
  // One that was erased, and has its subscription again, leaves the good copy of this morning.
  localStorage.removeItem("vyn_bk");
  // The mark is gone, so only the copy of today in the host's list can hold a new one back.
  today = true;
  expect(await copy()).toBe(2);
  today = false;
  // It may be there, too, when the host can't tell.
  const list = vi.spyOn(globalThis.appx!, "backupList").mockRejectedValue(new Error("silent"));
  expect(await copy()).toBe(2);
  await Backups.restoreAuto();
  expect(texts("#toasts span")).toContain("Le dossier des sauvegardes est injoignable");
  list.mockRestore();
  // A device that has forgotten everything keeps the copies of better days.
  localStorage.removeItem("vyn_bk");
  // No mark, no copy of today and a host that answers again: only the lack of sources is left as a
  // reason.
  S.srcs = [];
  expect(await copy()).toBe(2);
});

test.each([
  ["Avec identifiants", "ann/secret"],
  ["Sans identifiants", "***/***"],
])("a playlist for other players, %s", async (choice, account) => {
  void Backups.exportFavs();
  press("Tout (chaînes, films, séries)", $(".pop")!);
  await vi.waitFor(() => expect(texts(".pop button")).toContain(choice));
  press(choice, $(".pop")!);
  await vi.waitFor(() => expect(saved[0]?.text).toBeTruthy());
  // The addresses are at 2 and 4, each after a line that describes it. The single empty rest comes
  // from the last line break, and shows that no third item follows.
  const [, , live, , film, ...rest] = saved[0]!.text.split("\n");
  expect([saved[0]!.name, live, film, rest]).toEqual([
    "vyn-tv-tout.m3u",
    `http://tv/live/${account}/1.ts`,
    `http://tv/movie/${account}/1.mkv`,
    [""],
  ]);
  expect(notices()).toContain("2 éléments exportés");
});

test("the file of a list keeps the letters of its name", async () => {
  // Each run of other characters becomes one hyphen: " : " turns into "-", and the accented
  // letters stay.
  S.lists = [{ id: "l1", name: "Été : soirée", ids: ["v1"] }];
  void Backups.exportFavs();
  press("Liste « Été : soirée »", $(".pop")!);
  await vi.waitFor(() => expect(texts(".pop button")).toContain("Sans identifiants"));
  press("Sans identifiants", $(".pop")!);
  await vi.waitFor(() => expect(saved[0]?.text).toBeTruthy());
  expect(saved[0]!.name).toBe("vyn-tv-Été-soirée.m3u");
});

test("a playlist whose question is closed isn't written", async () => {
  void Backups.exportFavs();
  press("Tout (chaînes, films, séries)", $(".pop")!);
  // Two buttons can only be the question about the links, since the first menu has at least three.
  await vi.waitFor(() => expect(texts(".pop button")).toHaveLength(2));
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect($(".pop")).toBeNull());
  expect([saved, notices()]).toEqual([[], []]);
});

test("favourites of a playlist wait for the whole catalogue, and those that were there aren't called added", async () => {
  // The short catalogue has neither entry of the playlist: matched too early, both would count as
  // not found.
  reset({ srcs: [source], ch: [PORTAL], fav: ["x1"] });
  boot.partial = true;
  // Takes the place of the file dialog: the click that would open it fills the input and reports
  // the change.
  vi.spyOn(HTMLInputElement.prototype, "click").mockImplementationOnce(function (this: HTMLInputElement) {
    const files = new DataTransfer();
    files.items.add(new File([toM3U([CHANNEL, FILM])], "favoris.m3u"));
    this.files = files.files;
    this.dispatchEvent(new Event("change"));
  });
  const done = Backups.importFavs();
  setTimeout(() => {
    // The items are there before the flag falls, because the matching goes on from that flag. Both
    // entries are found, x1 is a favourite already, and only v1 is added.
    show([CHANNEL, FILM, PORTAL]);
    boot.partial = false;
  }, 300);
  await done;
  expect([S.fav, notices().at(-1)]).toEqual([["x1", "v1"], "1 favori ajouté · 1 déjà là"]);
});

test("an encrypted export wants a word that is worth it", async () => {
  // "court" has 5 characters, one below the minimum of 6, so no file is made.
  for (const [word, files] of [
    ["court", 0],
    ["assez long", 1],
  ] as const) {
    const done = Backups.exportSealed();
    await answer(word);
    await done;
    expect(saved).toHaveLength(files);
  }
  await vi.waitFor(() => expect(saved[0]?.text).toContain("enc1"));
  expect(saved[0]!.text).not.toContain("secret");
  expect(notices().at(-1)).toBe("Téléchargement de la sauvegarde lancé");
});

test.each([
  [
    "Téléchargements/x.json",
    ["Sauvegarde exportée · Téléchargements/x.json"],
    "Sauvegarde chiffrée exportée",
  ],
  ["", [], undefined],
])("a phone that saved at « %s » says no more than that", async (where, plain, sealed) => {
  globalThis.android = {} as never;
  // The notice depends on this answer alone: a place is named after what was done, an empty one
  // gives no notice.
  Object.assign(globalThis.appx!, { saveText: async () => where });
  await Backups.exportAll();
  expect(notices()).toEqual(plain);
  const done = Backups.exportSealed();
  await answer("assez long");
  await done;
  globalThis.android = undefined;
  expect(notices().at(-1)?.split(" · ")[0]).toBe(sealed);
});
