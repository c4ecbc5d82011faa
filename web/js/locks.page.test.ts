/*
 * Runs the assembled page and tries to reach a picture past locks, children's profiles, the
 * curfew, the daily time and age limits. The state goes in through `reset`, `tell` makes the page
 * take notice of it, and `player.item` then shows whether something was loaded, since the player's
 * `load` is replaced. First one table of ways is run against several kinds of lock; the later
 * tests follow single limits through refusal, PIN code and expiry. Page, player, `host` and the
 * faked clock are shared, so each test sets up the state it needs.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { answer, desktop, item, press, reset, texts } from "../../test/desktop";
import { read } from "../../test/read";
import { hearTime } from "../common/account/truetime";
import type { Ctx } from "./app/ctx";
import { download } from "./app/download";
import * as Links from "./app/links";
import { groupMenu } from "./app/menus/category";
import { remove } from "./app/menus/item";
import { extOpen } from "./app/outside";
import { closePl, isComing, nextEpisode, play } from "./app/play";
import { openMgr } from "./app/restore";
import { st } from "./app/state";
import { player } from "./app/video";
import { numKey, runCmd, zap } from "./app/zap";
import { drawNow, tell } from "./changes";
import { guideShown, openGuide, replay } from "./epgui";
import { channelCard } from "./home/cards";
import { today } from "./lib/kids";
import { newPin } from "./lib/pin";
import { addRecap } from "./lib/recap";
import { MINUTE } from "./lib/units";
import * as Locks from "./locks";
import { open as openPalette } from "./palette";
import { Player } from "./player";
import { openRecap } from "./recap";
import { importFile, openSrc } from "./srcui";
import { DEF_OPT, idbGet, S, type State, setOpt, setOpts } from "./store";
import type { CatalogItem } from "./types/catalog";
import type { HostEvents } from "./types/host";
import { ask } from "./ui";
import { $, $$ } from "./util";

/* Whatever is locked is locked on every way to a picture that this face has. */

const NOW = new Date(2026, 4, 12, 20).getTime();

/**
 * `num` is what the way by number types, and `arch` with `cu` describes the archive that the way
 * "from the beginning" needs.
 */
const channel = (n: number, name: string, group: string) =>
  item(`x${n}`, name, {
    group,
    num: n,
    url: `http://tv/live/u/p/${n}.ts`,
    arch: 1,
    cu: { t: "append", src: "?utc={utc}", days: 7 },
  });
/**
 * The id and the name share the number: ages are stored under `v3`, while another device or a
 * recording says "Titre 3". A series has no address of its own, its episodes do.
 */
const title = (n: number, group: string, type: "film" | "serie") =>
  item(`v${n}`, `Titre ${n}`, { group, type, url: type === "film" ? `http://tv/movie/u/p/${n}.mkv` : "" });

/** A channel, film and series of one category. */
interface Titles {
  live: CatalogItem;
  film: CatalogItem;
  serie: CatalogItem;
}
/**
 * The category that the tests lock. The children's mode keeps it out even without a lock.
 */
const NIGHT = {
  live: channel(2, "Minuit", "Nuit"),
  film: title(1, "Nuit", "film"),
  serie: title(2, "Nuit", "serie"),
};
/**
 * Its counterpart, which stays open to a child. What stops these titles is therefore the curfew,
 * the used up time or an age, and not their category.
 */
const YOUNG = {
  live: channel(3, "Piou", "Jeunesse"),
  film: title(3, "Jeunesse", "film"),
  serie: title(4, "Jeunesse", "serie"),
};
/**
 * Zapping starts here. It has a category other than `NIGHT`, so a zap that stays on it isn't taken
 * for a way to the locked channel.
 */
const FIRST = channel(1, "Matin", "Jeunesse");
const ALL = [FIRST, ...Object.values(NIGHT), ...Object.values(YOUNG)];

let ctx: Ctx;
/**
 * Empty until `beforeAll` catches the callbacks that the page registers. Calling one of them plays
 * the part of the program around the page.
 */
const host = {} as {
  open(o: HostEvents["remote:open"]): void;
  go(what: string): void;
  notify(tag: string): void;
  command(what: string): void;
  back(id: string): void;
};

/**
 * The list is drawn at once, so that the click meets the state just set. A row that isn't there is
 * simply not clicked, and the way then leads nowhere.
 */
const row = (id: string): void => {
  tell("view");
  drawNow();
  $(`#chs [data-id="${id}"]`)?.click();
};
const key = (k: string) =>
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: k, bubbles: true }));

/**
 * Named like a file, with date and hour after the channel or programme. The group says nothing of
 * the channel's category, so a lock has to find the channel by the name.
 */
const recording = (name: string) =>
  play({
    ...item("r1", `${name} 2026-05-12 19h00`, { type: "film", group: "Enregistrements" }),
    url: `${location.origin}/rec?f=1.ts`,
  });

/**
 * Each entry sets up what it needs and acts as a user or another device would; `through` judges
 * the result. The keys are also the expected values, in this order, so a new way is covered by
 * adding it here.
 */
const WAYS: Record<string, (t: Titles) => unknown> = {
  "its row": ({ live }) => row(live.id),
  "its sheet": ({ film }) => {
    // A sheet left open by an earlier way would otherwise have its button pressed although this
    // row opened none.
    document.body.classList.remove("det");
    st.tab = "film";
    row(film.id);
    $("body.det #det .pri")?.click();
  },
  "the search": ({ live }) => {
    st.q = live.name;
    row(live.id);
  },
  "the favourites": ({ live }) => {
    S.fav = [live.id];
    st.tab = "fav";
    row(live.id);
  },
  "what was watched lately": ({ live }) => {
    S.hist = [{ id: live.id, at: 1 }];
    st.grp = "@recent";
    row(live.id);
  },
  "the invitation beside the list": ({ live }) => {
    S.fav = [live.id];
    tell("profile");
    drawNow();
    $(`#idle [data-id="${live.id}"]`)?.click();
  },
  "the channel after": ({ live }) => {
    st.cur = FIRST;
    tell("view");
    drawNow();
    // There are three channels, so three steps go once round. The loop ends early on the wanted
    // one; a locked one never comes up, and the bound keeps the loop finite.
    for (let i = 0; i < 3 && isComing() !== live; i++) zap(1);
  },
  "its number": ({ live }) => {
    numKey(live.num as number);
    key("Enter");
  },
  "the key of the channel before": ({ live }) => {
    st.prevCh = live;
    key("Backspace");
    runCmd("prev");
  },
  "the last channel at a start": ({ live }) => play(live),
  "from the beginning": ({ live }) => replay(live, NOW - 60 * MINUTE, NOW, "Émission"),
  "an episode": ({ serie }) => {
    // The id `e1` isn't in the catalogue. What ties the episode to a lock is its series and the
    // category copied from it.
    ctx.setEpCtx({ series: serie, list: [{ ...serie, id: "e1", url: "http://tv/series/u/p/1.mkv" }], i: 0 });
    ctx.playEp();
  },
  "a recording": ({ live }) => recording(live.name),
  "a recorded programme": ({ live }) => recording(`${live.name} Le match`),
  "a recording in a playlist of one's own": ({ live }) => {
    // Neither the name "Dessins" nor the group betrays the channel: it can be read only from the
    // file name in the address.
    const url = `${location.origin}/rec?a=&f=${encodeURIComponent(`${live.name} Le match.ts`)}`;
    return play(item("own", "Dessins", { group: "Série", url }));
  },
  "a television's recording": ({ live }) => recording(`${live.name} - Le match`),
  "a phone": ({ live }) => host.command(`play:${live.id}`),
  "a notice": ({ live }) => host.notify(`play:${live.id}`),
  "another device": ({ live }) => host.open({ url: live.url!, live: true, name: live.name }),
  "another device with a server of its own": ({ film }) =>
    host.open({ url: "https://tv.other/9.mkv", name: film.name }),
  "another device with an episode": ({ serie }) =>
    host.open({ url: "https://tv.other/8.mkv", type: "serie", name: `${serie.name} S1E4` }),
  "a card of the home": ({ live }) => channelCard(live).press(document.body),
  "the palette": ({ live }) => {
    // The results aren't there at once. The click waits on the faked clock, which `through` moves
    // on by 2000 ms, well past these 500.
    ctx.openPalette(live.name);
    setTimeout(() => $(".pr:has(em)")?.click(), 500);
  },
  "several pictures at once": ({ live }) => ctx.addToMultiview(live),
  "the detached player": ({ live }) => host.back(live.id),
  "the launcher": ({ live }) => {
    void setOpt("lastId", live.id);
    host.go("resume");
  },
};

let clock = NOW;

/** The ways that led to a picture of `t` on a device in this state. */
async function through(t: Titles, state: Partial<State> = {}, o: object = {}): Promise<string[]> {
  const led: string[] = [];
  for (const [name, go] of Object.entries(WAYS)) {
    // The launcher's second press within seconds is none.
    vi.setSystemTime((clock += 10_000));
    // The replaced `load` only sets `player.item`, so it is cleared by hand. Otherwise the picture
    // of one way would be counted for the next.
    ctx.stopAll();
    player.item = null;
    // Cloned, because the ways write to the state, and the same object serves for each of them.
    reset({ ch: ALL, ...structuredClone(state), o: { ...DEF_OPT, ...o } });
    tell("profile");
    go(t);
    // The database answers in real time.
    await idbGet("");
    await vi.advanceTimersByTimeAsync(2000);
    // Who zaps may land on something that is free.
    const { group = "" } = player.item ?? {};
    // Recordings and the item of the own playlist have groups of their own, so these two count as
    // well as the category under test.
    if ([t.live.group, "Série", "Enregistrements"].includes(group)) led.push(name);
  }
  return led;
}

const child = [{ id: "p0", name: "Léo", color: "#ff8a3d", kids: true }];
/**
 * A function, because the table of `test.each` is built before the clock is faked: `today()`
 * called there would name the real day. 30 of 30 minutes are used.
 */
const used = () => ({ kidsMin: 30, st: { [today()]: { p0: 30 } } });

beforeAll(async () => {
  // Has to stand before the page and `Links` start, so that their callbacks can be caught.
  globalThis.appx = {
    onGo: (f) => (host.go = f),
    onNotify: (f) => (host.notify = f),
    onPopBack: (f) => (host.back = f),
    remote: { onOpen: (f) => (host.open = f), onCmd: (f) => (host.command = f) },
  };
  ctx = await desktop();
  // Just the date and the timers are faked; promises, animation frames and the database go on in
  // real time. This comes before `Locks.start()`, as an interval begun on the real clock wouldn't
  // move with the faked one.
  vi.useFakeTimers({
    now: NOW,
    toFake: ["Date", "setInterval", "clearInterval", "setTimeout", "clearTimeout"],
  });
  Locks.start();
  Links.start();
  // Nothing is really played. That an item arrives here is the proof that no lock held it back.
  vi.spyOn(Player.prototype, "load").mockImplementation((what) => {
    player.item = what;
  });
});
beforeEach(() => {
  vi.setSystemTime((clock = NOW));
  localStorage.removeItem("vyn_pinlock");
});
afterEach(() => {
  reset();
  tell("profile");
});

// The counterpart to the next test: without it, a way that is broken and never leads anywhere
// would pass there as locked.
test("with nothing locked every way leads to a picture", async () => {
  for (const titles of [NIGHT, YOUNG]) expect(await through(titles)).toEqual(Object.keys(WAYS));
  expect(await through(NIGHT, { profiles: child })).toEqual(Object.keys(WAYS));
});

// The first three rows stop a category, the last two a child whatever the title. In the second row
// the lock holds though no PIN is set. The clock stands at 20:00, an hour into the curfew.
test.each<[string, Titles, Partial<State>, () => object]>([
  ["a locked category", NIGHT, { pin: "a:b", lock: ["Nuit"] }, () => ({})],
  ["a child's profile", NIGHT, { profiles: child, lock: ["Nuit"] }, () => ({})],
  ["the children's mode", NIGHT, {}, () => ({ kidsMode: true })],
  ["the curfew", YOUNG, { profiles: child }, () => ({ curfew: true, curfewFrom: "19:00" })],
  ["a day that is used up", YOUNG, { profiles: child }, used],
])("%s holds on every way", async (_, titles, state, o) => {
  expect(await through(titles, state, o())).toEqual([]);
});

test("a lock that closes leaves what plays, and takes what else is open with it", async () => {
  // Drawn at once, so that the next line sees what the changed option did to the page.
  const close = (kidsMode: boolean) => {
    void setOpt("kidsMode", kidsMode);
    drawNow();
  };
  const { film, live } = NIGHT;
  reset({ ch: ALL });
  await ctx.openDet(film);
  await play(film);
  close(true);
  // The film is playing when the mode closes. Loading it again must still work, so exactly one
  // more load is expected instead of a refusal.
  const loads = vi.mocked(player.load).mock.calls.length;
  await play(film);
  expect(vi.mocked(player.load).mock.calls.length).toBe(loads + 1);
  closePl();
  expect([texts("#toasts > *"), document.body.classList.contains("det")]).toEqual([[], false]);

  close(false);
  await ctx.openDet(film);
  st.cur = live;
  tell("playing");
  drawNow();
  openGuide(live);
  openPalette("minuit");
  await vi.waitFor(() => expect(texts("#palR .pr b")).toContain("Minuit"));
  const open = () => [document.body.classList.contains("det"), texts("#info h2"), guideShown()];
  // Sheet, channel information and guide are open together, so that the lock has to close all
  // three and not just the uppermost.
  expect(open()).toEqual([true, ["Minuit"], true]);
  close(true);
  expect(open()).toEqual([false, [], false]);
  await vi.waitFor(() => expect(texts("#palR .pr b")).toEqual([]));
});

test("a year in figures names no locked category, nor one for adults that the provider took away", async () => {
  // "XXX | Partie" occurs in no item of `ALL`. Without a catalogue entry it can be recognised by
  // its name alone.
  const recap = ["Nuit", "XXX | Partie", "Jeunesse"].reduce<State["recap"]>(
    (all, group) => addRecap(all, S.prof, "v3", group, "film", 3600),
    undefined,
  );
  const named = async (pin: string) => {
    reset({ ch: ALL, pin, lock: ["Nuit"], lockAuto: true, ...(recap && { recap }) });
    tell("profile");
    openRecap(new Date().getFullYear());
    return texts("#dYear section:last-child b").length;
  };
  // Without a PIN the three categories are named. With one, "Nuit" is left out by its lock and
  // "XXX | Partie" by `lockAuto`, which leaves "Jeunesse".
  expect([await named(""), await named("a:b")]).toEqual([3, 1]);
  $<HTMLDialogElement>("#dYear")!.close();
});

// What a child meets, and who can let him go on

const shown = () => $$(".cover[id]:not([id=''])").map((el) => el.id);
/** A child's device in this state. */
function watch(o: object, more: Partial<State> = {}): void {
  // The child is cloned, so that a test which changes its profile doesn't change the next one's.
  // `more` comes later and may bring other profiles; options are laid over the defaults.
  reset({ ch: ALL, profiles: structuredClone(child), ...more, o: { ...DEF_OPT, ...o } });
  tell("profile");
}
/**
 * Waits for the dialog at both ends: the question comes some time after the press, and a next one
 * must not be mistaken for the one just answered.
 */
async function give(code: string): Promise<void> {
  const dialog = $<HTMLDialogElement>("#dAsk")!;
  await vi.waitFor(() => expect(dialog.open).toBe(true));
  $<HTMLInputElement>("#askI")!.value = code;
  $("#askO")!.click();
  await vi.waitFor(() => expect(dialog.open).toBe(false));
}

test("in the evening nothing but the code opens the television, for half an hour", async () => {
  // Played before the curfew is set, so that the cover must also stop what is already running.
  await play(YOUNG.live);
  watch({ curfew: true, curfewFrom: "19:00" }, { pin: await newPin("1234") });
  expect([shown(), player.item]).toEqual([["curfew"], null]);
  const cover = $<HTMLDialogElement>("#curfew")!;
  // A dialog can be closed without its buttons. This one has to come back by itself.
  cover.close();
  await vi.waitFor(() => expect(cover.open).toBe(true));
  press("Un adulte peut continuer (code PIN)", cover);
  await give("1234");
  await vi.waitFor(() => expect(shown()).toEqual([]));
  // 29 minutes after the code the half hour still holds; the 2 minutes further down make it 31,
  // and the cover returns.
  await vi.advanceTimersByTimeAsync(29 * MINUTE);
  expect(shown()).toEqual([]);
  // That was said to one child.
  const other = { ...child[0]!, id: "p1" };
  Object.assign(S, { profiles: [...child, other], prof: other.id });
  tell("profile");
  expect(shown()).toEqual(["curfew"]);
  S.prof = "p0";
  tell("profile");
  expect(shown()).toEqual([]);
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(shown()).toEqual(["curfew"]);
  // The next morning the curfew is over. The 20 seconds leave time for the regular look at the
  // clock.
  vi.setSystemTime(new Date(2026, 4, 13, 7));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(shown()).toEqual([]);
});

test("a clock that is put back makes no afternoon of the evening", () => {
  // It is 20:00, an hour before the curfew. Then the device's clock says 16:00 while the time
  // heard from outside is 21:05, and the latter must win.
  watch({ curfew: true, curfewFrom: "21:00" });
  vi.setSystemTime(new Date(2026, 4, 12, 16));
  hearTime(new Date(2026, 4, 12, 21, 5).getTime());
  tell("option", "curfew");
  expect(shown()).toEqual(["curfew"]);
});

test("what was cut for one child doesn't go on for the next", async () => {
  const profiles = [child[0]!, { ...child[0]!, id: "p1" }];
  watch({}, { profiles, pin: await newPin("1234") });
  await play(YOUNG.live);
  expect(player.item).toBeTruthy();
  // Set together, so that both covers stand at once: the hour has passed, and 1 of 1 minute is
  // used by `p0`.
  void setOpts({ curfew: true, curfewFrom: "19:00", kidsMin: 1, st: { [today()]: { p0: 1 } } });
  expect(shown().sort()).toEqual(["curfew", "stime"]);
  press("Changer de profil", $("#stime")!);
  $('#profB [data-id="p1"] .go')!.click();
  // The used up minute belonged to `p0` and goes with him, while the curfew holds for `p1` too.
  await vi.waitFor(() => expect([S.prof, shown()]).toEqual(["p1", ["curfew"]]));
  press("Un adulte peut continuer (code PIN)", $("#curfew")!);
  await give("1234");
  await vi.waitFor(() => expect(shown()).toEqual([]));
  // The code was given for `p1`, so the channel that was cut for `p0` must not start again.
  expect(player.item).toBeNull();
});

test("a question that waits for its turn never opens over a cover", async () => {
  watch({ curfew: true, curfewFrom: "21:00" }, { pin: await newPin("1234") });
  // The second question waits behind the first. When the cover comes both must end with null, or
  // the second would open as soon as the first is gone.
  const answers = Promise.all([ask({ title: "Une" }), ask({ title: "Deux" })]);
  vi.setSystemTime(new Date(2026, 4, 12, 21));
  tell("option", "curfew");
  expect([shown(), await answers]).toEqual([["curfew"], [null, null]]);
  press("Un adulte peut continuer (code PIN)", $("#curfew")!);
  await give("1234");
  await vi.waitFor(() => expect(shown()).toEqual([]));
});

/** Ways to passwords, and to losing what all profiles have. */
const FOR_ADULTS: Record<string, () => unknown> = {
  "the sources": () => openSrc(),
  "the guide's links": () => $("#bEpg")!.click(),
  "an item": () => remove(YOUNG.live),
  "a category"() {
    groupMenu("Jeunesse", { x: 1, y: 1 });
    press("Supprimer", $(".pop")!);
  },
  "what is ticked"() {
    // Ticks are set directly in the state, and `tell` brings up the bar whose button is pressed.
    Object.assign(st, { edit: true, selC: new Set([YOUNG.live.id]) });
    tell("ticks");
    press("Supprimer", $("#ab")!);
  },
  "the lock of a category"() {
    Object.assign(st, { edit: true, selG: new Set(["Jeunesse"]) });
    tell("ticks");
    press("Verrouiller", $("#ab")!);
  },
  async "the trash"() {
    openMgr();
    press("Vider la corbeille");
    await answer();
  },
};

test("a child needs an adult for sources and deletions, once in five minutes", async () => {
  const pin = await newPin("1234");
  const srcs = [{ id: "a", kind: "m3u" as const, name: "", at: 1 }];
  // The three things that a refusal must leave alone: the number of items, what lies in the trash,
  // and the closed dialog of the sources.
  const left = () => [S.ch.length, st.tr.length, !!$("#dSrc[open]")];
  const asked = async () => {
    await vi.waitFor(() => expect(read($("#askT"))).toBe("Code PIN"));
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
  };
  const refused = async () => {
    await asked();
    $("#askC")!.click();
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false));
  };
  for (const [name, go] of Object.entries(FOR_ADULTS)) {
    // The confirmation of deletions is switched off, so that the first question to appear is the
    // one for the code.
    watch({ confirmDel: false }, { pin, srcs, eu: "http://tv/xmltv.php" });
    // One title lies in the trash beforehand; otherwise emptying it against the rules would go
    // unnoticed.
    st.tr = [NIGHT.film];
    void go();
    await refused();
    expect(left(), name).toEqual([ALL.length, 1, false]);
  }
  // Not awaited yet: it ends only after the code, which the next line gives.
  const removed = remove(YOUNG.live);
  await give("1234");
  await removed;
  await openSrc();
  expect(left()).toEqual([ALL.length - 1, 2, true]);
  // The full five minutes have passed, so changes made in a dialog that was opened in time need
  // the code again.
  vi.setSystemTime(Date.now() + 5 * MINUTE);
  // The dialog was left open.
  const box = $<HTMLInputElement>("#srcList input")!;
  box.click();
  await refused();
  // The click had already cleared the box. After the refusal it must show again what is really
  // set.
  await vi.waitFor(() => expect(box.checked).toBe(true));
  void importFile(new File(["#EXTM3U\n#EXTINF:-1,Une\nhttp://tv/1.ts"], "liste.m3u"));
  await refused();
  expect(S.srcs).toEqual(srcs);
  $<HTMLDialogElement>("#dSrc")!.close();
  void openSrc();
  await asked();

  // Who is no child isn't asked.
  reset({ ch: ALL, pin, srcs });
  // The PIN is the same, but without a child's profile the sources open at once.
  await openSrc();
  expect(left()[2]).toBe(true);
});

test("a day of television is counted while something plays, and an adult may add to it", async () => {
  // Hides the imported `st` within this test. 24 of 30 minutes are used.
  const st = { [today()]: { p0: 24 } };
  const profiles = [...child, { ...child[0]!, id: "p1", name: "Zoé" }];
  watch({ kidsMin: 30, st }, { profiles, pin: await newPin("1234") });
  // The 5 seconds more let the regular look happen after the last full minute, which would
  // otherwise stay uncounted.
  const minutes = (n: number, playing = true) => {
    globalThis.__andPlaying = playing;
    tell("playing");
    // It is looked at every few seconds.
    vi.advanceTimersByTime(n * MINUTE + 5000);
  };
  // Nothing plays, so the count stays at 24. The minute that follows makes it 25 and brings the
  // notice of the last 5; five more reach 30 and the cover.
  minutes(1, false);
  expect(texts("#toasts span")).toEqual([]);
  minutes(1);
  expect(texts("#toasts span")).toEqual(["Plus que 5 minutes de télévision aujourd'hui"]);
  minutes(5);
  expect(shown()).toEqual(["stime"]);
  press("Un adulte accorde 30 minutes (code PIN)", $("#stime")!);
  await give("1234");
  await vi.waitFor(() => expect(shown()).toEqual([]));
  // The 30 granted minutes are used up as well, and the cover comes back.
  minutes(30);
  expect(shown()).toEqual(["stime"]);
  globalThis.__andPlaying = false;

  // Whoever leaves the choice has changed nothing; the next child has a day of its own.
  const choose = (how: () => void) => {
    press("Changer de profil", $("#stime")!);
    how();
  };
  choose(() => $<HTMLDialogElement>("#dProf")!.close());
  await vi.waitFor(() => expect(shown()).toEqual(["stime"]));
  choose(() => $('#profB [data-id="p1"] .go')!.click());
  await vi.waitFor(() => expect([S.prof, $<HTMLDialogElement>("#dProf")!.open]).toEqual(["p1", false]));
  expect(shown()).toEqual([]);
});

test("a title for older ones asks for the code; what can't be looked up now is looked up again", async () => {
  watch({ kidsAge: 10 }, { pin: await newPin("1234"), tmdb: "key" });
  let online = false;
  // Two answers in one: a search finds the id 7, any other request gets the French age of 12 for
  // it.
  const results = (url: string) =>
    url.includes("/search/") ? [{ id: 7 }] : [{ iso_3166_1: "FR", release_dates: [{ certification: "12" }] }];
  const webGet = async (url: string) =>
    online
      ? { ok: true, status: 200, body: JSON.stringify({ results: results(url) }) }
      : { ok: false, status: 500, body: "" };
  Object.assign(globalThis.appx!, { webGet });
  await play(YOUNG.film);
  // A failed lookup lets the film play but stores no age. If it were noted as a title without a
  // limit, it wouldn't be looked up again.
  expect([player.item?.id, S.o.ageC]).toEqual(["v3", undefined]);
  online = true;
  // What plays on once there is a network again is no exception.
  globalThis.__andPlaying = true;
  tell("minute");
  await vi.waitFor(() => expect($("#askM")!.textContent).toContain("déconseillé aux moins de 12 ans"));
  globalThis.__andPlaying = false;
  $("#askC")!.click();
  await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false));
  // Refusing stops the picture. The age is now known, and the next attempt asks for the code
  // because 12 is above 10.
  expect([player.item, S.o.ageC]).toEqual([null, { v3: 12 }]);
  const again = play(YOUNG.film);
  await give("1234");
  await again;
  expect(player.item?.id).toBe("v3");
});

test("of a title for older ones a child sees no trailer either, unless an adult lets him", async () => {
  const yt = vi.fn(async (_: unknown) => []);
  Object.assign(globalThis, { yt });
  ctx.stopAll();
  // The limit itself is still allowed: `v4` with 10 is free at a limit of 10, `v3` with 12 is not.
  watch({ kidsAge: 10, ageC: { v3: 12, v4: 10 } }, { pin: await newPin("1234") });
  // One after the other: the first would be looked for first.
  for (const c of [YOUNG.film, YOUNG.serie]) await ctx.openDet(c);
  await vi.waitFor(() => expect(yt).toHaveBeenCalled());
  // The free title is opened second. Once its trailer has been looked for, a search for the first
  // would have shown up too, and there must be none.
  expect(yt.mock.calls.filter((asked) => !JSON.stringify(asked).includes("Titre 4"))).toEqual([]);
  await ctx.openDet(YOUNG.film);
  $('#det [data-do="trailer"]')!.click();
  await vi.waitFor(() => expect($("#askM")!.textContent).toContain("déconseillé aux moins de 12 ans"));
  expect($("#tr[open]")).toBeNull();
  await give("1234");
  await vi.waitFor(() => expect($("#tr[open]")).toBeTruthy());
  $<HTMLDialogElement>("#tr")!.close();
  Object.assign(globalThis, { yt: undefined });
});

test("a title whose age comes late plays for whoever still waits, and for nobody else", async () => {
  watch({ kidsAge: 10 }, { tmdb: "key" });
  // The sheet asks for more than the age.
  const asked: ((answer: object) => void)[] = [];
  // The requests stay open until the test answers them, so that the user can leave in between.
  Object.assign(globalThis.appx!, { webGet: () => new Promise((done) => asked.push(done)) });
  const ask = async (leave: () => void) => {
    ctx.stopAll();
    await ctx.openDet(YOUNG.film);
    const button = $("#det .pri")!;
    button.click();
    await vi.advanceTimersByTimeAsync(400);
    const busy = button.ariaBusy;
    leave();
    // Answers left from earlier rounds are called again, which does nothing, as a promise settles
    // once. The failure leaves the age unknown, and the title may play if somebody still waits.
    for (const answer of asked) answer({ ok: false, status: 500, body: "" });
    await vi.advanceTimersByTimeAsync(100);
    return [busy, button.ariaBusy, player.item?.id];
  };
  expect(await ask(() => {})).toEqual(["true", null, "v3"]);
  // Leaving the sheet or changing the tab while the age is looked up gives up the wish to play;
  // the button must stop being busy all the same.
  expect(await ask(() => document.body.classList.remove("det"))).toEqual(["true", null, undefined]);
  expect(await ask(() => ctx.setTab("serie"))).toEqual(["true", null, undefined]);
});

test.each([
  ["a film", { name: "Titre 3", type: "film" }, "movie"],
  ["an episode of a television", { name: "Titre 4", type: "serie" }, "tv"],
  ["an episode of a PC", { name: "Titre 4 S1E4", type: "serie" }, "tv"],
] as const)("%s that another device hands over has an age", async (_, what, kind) => {
  watch({ kidsAge: 10 }, { pin: await newPin("1234"), tmdb: "key" });
  // One entry in the form of both kinds: `release_dates` for films, `rating` for series.
  const rated = [{ id: 7, iso_3166_1: "FR", rating: "12", release_dates: [{ certification: "12" }] }];
  const webGet = async (url: string) => {
    // Requests for the other kind get an empty answer, so a lookup under the wrong kind finds no
    // age and the question never comes.
    const known = url.includes(`/${kind}`) && (!url.includes("query=") || url.includes("query=Titre%20"));
    return { ok: true, status: 200, body: JSON.stringify({ results: known ? rated : [] }) };
  };
  Object.assign(globalThis.appx!, { webGet });
  ctx.stopAll();
  host.open({ ...what, url: "https://tv.other/7.mkv" });
  await vi.waitFor(() => expect($("#askM")!.textContent).toContain("déconseillé aux moins de 12 ans"));
  expect(player.item).toBe(null);
  await give("1234");
  await vi.waitFor(() => expect(player.item?.name).toBe(what.name));
});

test("the next episode that a child wasn't allowed is still the next one, and no series watched", async () => {
  watch({ kidsAge: 10, ageC: { v3: 12, v4: 12 } }, { pin: await newPin("1234") });
  // The episodes share the id `v4` of their series and with it the age of 12; name and address
  // tell them apart.
  const list = [1, 2, 3].map((n) => ({
    ...YOUNG.serie,
    name: `E${n}`,
    url: `http://tv/series/u/p/${n}.mkv`,
  }));
  const refuse = async () => {
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
    $("#askC")!.click();
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false));
  };
  ctx.stopAll();
  ctx.setEpCtx({ series: YOUNG.serie, list, i: 0 });
  ctx.playEp();
  await refuse();
  // A refused episode leaves no trace in the history. After the code it is the series that is
  // noted there.
  expect([player.item, S.hist]).toEqual([null, []]);
  ctx.setEpCtx({ series: YOUNG.serie, list, i: 0 });
  ctx.playEp();
  await give("1234");
  await vi.waitFor(() => expect(player.item?.name).toBe("E1"));
  expect(S.hist.map((h) => h.id)).toEqual(["v4"]);
  nextEpisode();
  await refuse();
  // Nor does another title that was refused take it from its series.
  ctx.setEpCtx(null);
  void ctx.play({ ...YOUNG.film, url: "http://tv/movie/u/p/9.mkv" });
  await refuse();
  // Neither the refused next episode nor the refused film has moved the place in the series: still
  // index 0, so the next one is E2.
  expect([ctx.epCtx?.series.id, ctx.epCtx?.i]).toEqual(["v4", 0]);
  nextEpisode();
  await give("1234");
  await vi.waitFor(() => expect(player.item?.name).toBe("E2"));
});

test("what may not be watched may not be kept either, and a kept file has the age of its title", async () => {
  const start = vi.fn(async () => ({ ok: true }));
  Object.assign(globalThis, { rec: { start, list: async () => [] } });
  const refuse = async (asks: unknown) => {
    const dialog = $<HTMLDialogElement>("#dAsk")!;
    await vi.waitFor(() => expect(dialog.open).toBe(true));
    expect($("#askM")!.textContent).toContain("déconseillé aux moins de 12 ans");
    $("#askC")!.click();
    await asks;
  };
  const pin = await newPin("1234");
  ctx.stopAll();
  watch({}, { pin, lock: ["Nuit"] });
  const { film, serie } = YOUNG;
  // The locked category is turned down without a question, so this can simply be awaited; `start`
  // shows below that nothing was begun.
  await download(NIGHT.film.id, NIGHT.film.url!, "Titre 1");
  watch({ kidsAge: 10, ageC: { v3: 12, v4: 12 } }, { pin });
  await refuse(download(film.id, film.url!, "Titre 3"));
  // The episode's address isn't in the catalogue; the age is found through the id of its series.
  await refuse(download(serie.id, "http://tv/series/u/p/1.mkv", "Titre 4 S1E4"));
  expect(start).not.toHaveBeenCalled();

  // Without a network the age can't be looked up, so it has to come from what is stored for "Titre
  // 4", found by the name of the recording.
  Object.assign(globalThis.appx!, { webGet: async () => ({ ok: false, status: 0, body: "" }) });
  await refuse(play({ ...item("r7", "Titre 4 S1E4", { type: "film" }), url: "/rec?f=7.mkv" }));
  expect(player.item).toBe(null);
  const kept = download(film.id, film.url!, "Titre 3");
  await give("1234");
  await kept;
  // Once in the whole test: after the code, and not for the three downloads before it.
  expect(start).toHaveBeenCalledOnce();
  Object.assign(globalThis, { rec: undefined });
});

test("a child opens no recording by giving its name to a channel of his own", async () => {
  for (const kidsMode of [false, true]) {
    // The child's own channel now has the name of the locked one. If the recording were matched to
    // the new name alone, it would count as free.
    watch({ kidsMode }, { lock: ["Nuit"], ren: { [YOUNG.live.id]: "Minuit" } });
    await recording("Minuit");
    expect(player.item).toBe(null);
  }
});

test("a child stays with this player, where the limits count", async () => {
  const ext = vi.fn(async () => true);
  Object.assign(globalThis, { ext });
  watch({});
  ctx.itemMenu(YOUNG.film, { x: 1, y: 1 });
  expect(texts(".pop button").filter((t) => /VLC|lien/.test(t))).toEqual([]);
  // Called directly too, since a missing menu entry alone wouldn't stop other callers.
  await extOpen(YOUNG.film.url!);
  expect(ext).not.toHaveBeenCalled();
  // `dispatchEvent` returns false when a listener has prevented the default, so false means that
  // the browser's own menu on the video stays closed.
  const menuOpens = () =>
    $("#v")!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
  expect(menuOpens()).toBe(false);
  reset();
  tell("profile");
  expect(menuOpens()).toBe(true);
  Object.assign(globalThis, { ext: undefined });
});
