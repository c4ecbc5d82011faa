/*
 * Builds a catalogue from test sources with a locked, a hidden, a dead and a deleted channel or
 * group in it, then reads it back through the list, the category counts, zapping, the guide and
 * the phone's remote. The expected names come from tables keyed by the state of the lock, which
 * the page reads through a function given to it. One test repeats the comparison after each
 * reload, unlocking and typed filter; the other hides or deletes something and compares what is
 * left.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { ALL, DEAD, guide, HIDDEN, LOCKED, SECRET, SEEN, sources } from "../../test/channels";
import { answer, desktop, press, reset, show, texts } from "../../test/desktop";
import { holdGuide } from "../common/guide/programmes";
import { numOf } from "./app/catalog";
import { listedGroups } from "./app/column";
import { provide } from "./app/ctx";
import { markDead } from "./app/deadchannels";
import { loadSrc } from "./app/loaders";
import { itemMenu } from "./app/menus/item";
import { st } from "./app/state";
import { setHiddenItems } from "./app/trash";
import { zapList } from "./app/zap";
import { drawNow, tell } from "./changes";
import { open as openGrid } from "./grid";
import { start as startRemote } from "./remote";
import { S } from "./store";
import type { Appx } from "./types/host";
import type { RemoteChannel } from "./types/remote";
import { $, $$ } from "./util";

/* Every place that lists, counts, numbers or steps through the channels has the same ones. */

let lock: "closed" | "open";
const phone = vi.fn<(list: string) => void>();

beforeAll(async () => {
  await desktop();
  globalThis.appx = { remote: { list: phone, state: () => {} } as unknown as Appx["remote"] };
  startRemote();
});
beforeEach(async () => {
  lock = "closed";
  reset({ srcs: sources(), lock: [LOCKED], hg: [`live|${HIDDEN}`] });
  Object.assign(S.o, { merge: "hide", remote: true });
  // Reads the variable at each call, so a test opens the lock by assigning it and then telling
  // "catalogue".
  provide({ lockActive: () => lock === "closed", unlock: async () => true });
  for (const source of S.srcs) await loadSrc(source);
  holdGuide({ E: guide(), N: {}, I: {} });
  // byName looks in S.ch, so the marks can only be set once the sources are loaded.
  markDead(byName(DEAD).id);
  setHiddenItems([byName(SECRET)], true);
});

const byName = (name: string) => S.ch.find((c) => c.name === name)!;
/** The channels in the list, without the titles between them. */
const rows = () =>
  $$("#chs .c[data-id]").flatMap((row) => {
    const { name } = st.byId.get(row.dataset["id"]!)!;
    return name.startsWith("#") ? [] : [name];
  });
/**
 * A category that isn't drawn gives NaN, which equals no expected length.
 */
const count = (group: string) => Number($(`#gl .gr[data-g="${group}"] small`)?.textContent);
const zapped = (from: string) => {
  st.cur = byName(from);
  return zapList(99).map((c) => c.name);
};

async function onPhone(): Promise<string[]> {
  // Forgets earlier lists, so that the wait below ends only with one sent after this tell.
  phone.mockClear();
  tell("hide");
  await vi.waitFor(() => expect(phone).toHaveBeenCalled(), 5000);
  return (JSON.parse(phone.mock.lastCall![0]) as RemoteChannel[]).map(({ n, no }) => `${no} ${n}`);
}

async function inGuide(): Promise<string[]> {
  await openGrid();
  const names = texts(".grid-ch b");
  $<HTMLDialogElement>("#dGrid")!.close();
  return names;
}

test("all places have the same channels, whatever is loaded again, unlocked or typed", async () => {
  // Taken once, before anything is loaded again: the phone must still show these numbers after
  // each later change.
  const numbers = new Map(S.ch.map((c) => [c.name, numOf(c)]));
  const same = async () => {
    const all = ALL[lock];
    const alive = all.filter((name) => name !== DEAD);
    show(S.ch, { tab: "live", grp: "*" });
    // The dead channel stays in the list and in its count, but zapping leaves it out.
    expect([rows(), count("*"), zapped("Deux")]).toEqual([all, all.length, alive]);
    for (const [group, names] of Object.entries(SEEN[lock])) {
      // A filter typed in #gq takes categories out of the column: with "inf" only "Infos" is
      // compared here.
      if (!listedGroups().includes(group)) continue;
      show(S.ch, { grp: group });
      expect([rows(), count(group)]).toEqual([names, names.length]);
    }
    // Zapping keeps to the live channels even while the films are shown.
    show(S.ch, { tab: "film", grp: "*" });
    expect(zapped("Deux")).toEqual(alive);
    expect(await inGuide()).toEqual(all);
    expect(await onPhone()).toEqual(all.map((name) => `${numbers.get(name)} ${name}`));
    show(S.ch, { tab: "live", grp: "*" });
  };
  await same();
  for (const source of S.srcs) {
    await loadSrc(source);
    await same();
  }
  lock = "open";
  tell("catalogue");
  await same();
  $<HTMLInputElement>("#gq")!.value = "inf";
  drawNow(true);
  expect(listedGroups()).toEqual(["Infos"]);
  await same();
  $<HTMLInputElement>("#gq")!.value = "";
  // A search narrows zapping as well as the list: "tr" leaves Trois and Quatre in both.
  st.q = "tr";
  show(S.ch);
  expect([rows(), zapped("Trois")]).toEqual([
    ["Trois", "Quatre"],
    ["Trois", "Quatre"],
  ]);
});

const menu = async (name: string, entry: string) => {
  itemMenu(byName(name), { x: 0, y: 0 });
  press(entry, $(".pop")!);
};
const edit = (place: Partial<typeof st>, ...buttons: string[]) => {
  show(S.ch, { edit: true, ...place });
  for (const button of buttons) press(button, $("#ab")!);
};

test.each<[string, () => unknown, gone: string[]]>([
  ["hiding a channel", () => menu("Une FHD", "Masquer"), ["Une FHD"]],
  ["deleting one", () => menu("Une FHD", "Supprimer").then(() => answer()), ["Une FHD"]],
  [
    "deleting what a search leaves",
    () => {
      // "Tous les éléments" takes only what the search shows, so "tr" deletes two channels and
      // spares the others.
      edit({ q: "tr" }, "Tous les éléments", "Supprimer");
      return answer();
    },
    ["Trois", "Quatre"],
  ],
  [
    "hiding the categories that a filter leaves",
    () => {
      $<HTMLInputElement>("#gq")!.value = "inf";
      edit({}, "La catégorie affichée", "Masquer");
    },
    ["Deux", "Quatre"],
  ],
])("%s changes what is in sight and nothing else", async (_, act, gone) => {
  await act();
  // With the filter gone and the lock open, ALL.open is the whole list, and whatever is missing
  // beyond `gone` was removed by mistake.
  $<HTMLInputElement>("#gq")!.value = "";
  lock = "open";
  tell("catalogue");
  const left = ALL.open.filter((name) => !gone.includes(name));
  await vi.waitFor(() => {
    show(S.ch, { edit: false, q: "", grp: "*" });
    expect([rows(), count("*")]).toEqual([left, left.length]);
  });
});
