/*
 * Checks that the screen « Direct », the guide, zapping and the phone agree on the channels and
 * their numbers. Each helper reads one of these places as strings of number and name, so that they
 * compare directly with the expected names. The variable lock drives the hooks of the lock, and
 * reindex must follow a change of it before the lists in D are right. Further tests check that
 * hiding or moving alters nothing but what was asked for.
 */
import "../css/tv.css";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import { ALL, DEAD, guide, HIDDEN, LOCKED, SECRET, SEEN, sources } from "../../test/channels";
import { holdGuide } from "../common/guide/programmes";
import type { Android, Appx } from "../js/types/host";
import type { PlayerRequest } from "../js/types/playback";
import type { RemoteChannel } from "../js/types/remote";
import { $, $$, draw, html } from "../js/util";
import { hideItem, manageCats } from "./cats";
import { C } from "./ctx";
import {
  D,
  lockHook,
  moveGroup,
  noteHealth,
  refreshSource,
  reindex,
  S,
  setHidden,
  setHiddenItems,
} from "./data";
import { openGrid } from "./grid";
import { installPhone } from "./main/phone";
import { installPlay } from "./main/play";
import { Live } from "./pages";
import { back, Menu, setBase } from "./ui";

/* Every place that lists, counts, numbers or steps through the channels has the same ones. */

let lock: "closed" | "open";
const phone = vi.fn<(list: string) => void>();
const play = vi.fn<(request: PlayerRequest) => void>();
/** What is typed into the next field. */
let typed = "";

// Done once for all tests: the play and phone parts are installed on spies that live as long as
// the file, so their older calls remain until cleared.
beforeAll(() => {
  globalThis.VynAndroid = {
    // Reads the word when the timer fires, so it may be set at any moment before that.
    prompt: (id: string) => setTimeout(() => globalThis.__andPrompt(id, typed)),
  } as unknown as typeof globalThis.VynAndroid;
  globalThis.android = { play, stop: () => {}, env: () => ({}) } as unknown as Android;
  globalThis.appx = { remote: { list: phone, state: () => {} } as unknown as Appx["remote"] };
  Object.assign(C, { changed: vi.fn(), preview: vi.fn(), previewStop: vi.fn(), previewHold: vi.fn() });
  Object.assign(C, { home: () => "home", go: vi.fn() });
  installPlay();
  installPhone();
  lockHook.pin = () => true;
  // Read at each call, so a test opens the lock by assigning the variable.
  lockHook.active = () => lock === "closed";
});
beforeEach(async () => {
  lock = "closed";
  draw(
    document.body,
    html`<div id="view"></div><nav id="rail"><b class="it">Direct</b></nav><div id="layers"></div>
      <div id="toast"></div>`,
  );
  document.body.style.cssText = "width:1920px;height:1080px";
  Object.assign(S, { srcs: sources(), ch: [], lock: [LOCKED], ord: [], fav: [], tvh: [] });
  Object.assign(S, { tvHid: { live: [], film: [], serie: [] }, tvHidK: [] });
  Object.assign(S.o, { merge: "hide", remote: true, dead: {} });
  // Fills S.ch, which was just emptied; byName finds nothing before this, so the steps on single
  // channels come after it.
  for (const source of S.srcs) await refreshSource(source);
  holdGuide({ E: guide(), N: {}, I: {} });
  // After two failures zapping passes over this channel, while the lists, the guide and the phone
  // still show it.
  for (let i = 0; i < 2; i++) noteHealth(byName(DEAD).id, false);
  await setHidden("live", [HIDDEN], true);
  await setHiddenItems([byName(SECRET)], true);
});

/**
 * Looks in S.ch at each call, because loading a source again may replace the channel objects.
 */
const byName = (name: string) => S.ch.find((c) => c.name === name)!;
const key = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};

/** The categories of the screen "Direct", and their channels with their numbers. */
function onScreen(): Record<string, string[]> {
  const live = new Live();
  live.attach(new Menu($("#rail")!));
  live.el.classList.add("vis");
  // Removes the screen of the previous call, so that only the new one is on the page.
  draw($("#view")!, html``);
  $("#view")!.append(live.el);
  live.dirty = true;
  setBase(live);
  live.enter();
  return Object.fromEntries(
    live.G.filter((g) => !/^@(?!all)/.test(g.id!)).map((g) => [
      g.name,
      g.items.map((c) => `${c._n} ${c.name}`),
    ]),
  );
}

function inGuide(): string[] {
  openGrid();
  // Brings the guide's text into the common form: « 3 · Deux » becomes « 3 Deux ».
  const names = $$(".grid-chan b").map((b) => b.textContent!.replace(" · ", " "));
  back();
  return names;
}

function zapped(...from: Parameters<typeof C.playLive>): string[] {
  // The channels come from the last request that reached the player, so this checks what would
  // really be stepped through.
  C.playLive(...from);
  return play.mock.lastCall![0].list.map((c) => `${c.num} ${c.name}`);
}

async function onPhone(): Promise<string[]> {
  // Without this an older message would satisfy the wait below before the new list is sent.
  phone.mockClear();
  reindex();
  await vi.waitFor(() => expect(phone).toHaveBeenCalled(), 5000);
  return (JSON.parse(phone.mock.lastCall![0]) as RemoteChannel[]).map(({ n, no }) => `${no} ${n}`);
}

test("all places have the same channels, whatever is loaded again or unlocked", async () => {
  // Taken once, from all loaded channels and before anything is loaded again. Later rounds are
  // held to these numbers, so one that shifts on a reload or on unlocking fails.
  const numbers = new Map(S.ch.map((c) => [c.name, c._n]));
  const told = (names: readonly string[]) => names.map((name) => `${numbers.get(name)} ${name}`);
  const same = async () => {
    // Follows the lock at the time of the call, so the same checks serve both states.
    const all = ALL[lock];
    const alive = told(all.filter((name) => name !== DEAD));
    const groups = Object.entries(SEEN[lock]).map(([name, names]) => [name, told(names)]);
    expect(onScreen()).toEqual({ "Toutes les chaînes": told(all), ...Object.fromEntries(groups) });
    expect(inGuide()).toEqual(told(all));
    // With D.live given, zapping goes through all channels in sight except the dead one; without a
    // list, as in the next check, it stays within the channel's own category.
    expect(zapped(byName("Deux"), D.live)).toEqual(alive);
    expect(zapped(byName("Quatre"))).toEqual(told(SEEN[lock].Infos));
    expect(await onPhone()).toEqual(told(all));
  };
  await same();
  for (const source of S.srcs) {
    await refreshSource(source);
    await same();
  }
  lock = "open";
  reindex();
  await same();
});

test.each<[string, () => unknown, gone: string[]]>([
  ["hiding a channel", () => hideItem(byName("Une FHD")), ["Une FHD"]],
  [
    "hiding the categories that a filter leaves",
    async () => {
      typed = "inf";
      const done = manageCats("live");
      key("up", "left", "left", "left", "left", "ok");
      await vi.waitUntil(() => $$(".layer:last-child .cmr").length === 1);
      // The filter has left one category, and these keys reach « Tout masquer », so both channels
      // of « Infos » go.
      key("up", "right", "right", "ok");
      back();
      await done;
    },
    ["Deux", "Quatre"],
  ],
])("%s changes what is in sight and nothing else", async (_, act, gone) => {
  await act();
  // Opened so that the comparison also covers the locked channels: none of them may have gone
  // along.
  lock = "open";
  reindex();
  expect(D.live.map((c) => c.name)).toEqual(ALL.open.filter((name) => !gone.includes(name)));
});

test("a category that moves passes the next one in sight, and what is locked stays where it was", () => {
  // One step up brings « Infos » before « Général », its neighbour in sight. Once unlocked, the
  // locked category still comes after both.
  moveGroup("live", "Infos", -1);
  expect(D.groups.live.map((g) => g.name)).toEqual(["Infos", "Général"]);
  lock = "open";
  reindex();
  expect(D.groups.live.map((g) => g.name)).toEqual(["Infos", "Général", LOCKED]);
});
