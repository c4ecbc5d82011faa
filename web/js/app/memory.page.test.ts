/*
 * Checks that a replaced catalogue and guide can be collected. `used` takes them through the views
 * and hands back weak references only; `forgotten` then forces collections until each one is
 * empty. A strong reference kept in a test would itself hold the data and make it fail.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { cdp } from "vitest/browser";
import { desktop, item, reset, show } from "../../../test/desktop";
import { guide, holdGuide } from "../../common/guide/programmes";
import { open as openGrid } from "../grid";
import { guideWant } from "../lib/epg";
import { inTurns } from "../pacing";
import { open as openPalette } from "../palette";
import { drop, poster } from "../poster";
import { S } from "../store";
import { $, html, make } from "../util";

/* Lists of 370,000 entries and guides of a gigabyte are replaced several times an evening: there is no room for two. */

beforeAll(desktop);

/** As a provider sends it again, every few hours. */
const catalogue = () => [
  ...Array.from({ length: 400 }, (_, i) => item(`x${i}`, `Chaîne ${i}`, { tvg: `t${i}` })),
  ...Array.from({ length: 20 }, (_, i) =>
    item(`v${i}`, `Film ${i}`, { type: "film", url: `http://tv/${i}` }),
  ),
];

/** A catalogue and a guide that everything has looked at which goes through them, and last the tab `tab`. */
async function used(tab: string): Promise<WeakRef<object>[]> {
  const hour = 3_600_000;
  const ch = catalogue();
  // A function, so that each channel has a list of its own and none is kept alive through
  // another's.
  const on = () => [{ t: "Journal", s: Date.now() - hour, e: Date.now() + hour }];
  holdGuide({ E: Object.fromEntries(ch.map((c) => [c.tvg, on()])), N: {}, I: {} });
  reset({ ch, pos: { "http://tv/3": { t: 600, d: 6000, at: Date.now() } } });
  await openGrid();
  $<HTMLDialogElement>("#dGrid")!.close();
  show(S.ch, { q: "chaîne" });
  show(S.ch, { q: "" });
  openPalette("chaîne 5");
  $<HTMLDialogElement>("#dPal")!.close();
  await inTurns(guideWant(S.ch, S.epgMap));
  show(S.ch, { tab: "home" });
  await vi.waitFor(() => expect($(".home-row")).not.toBeNull());
  for (const each of ["film", "live"]) show(S.ch, { tab: each });
  // The row in focus is one more thing that could be held on to after the list is replaced.
  $("#chs .c[data-id]")!.focus();
  show(S.ch, { tab });
  // Samples of each kind: the list, channel `x7`, film `v7` (400 channels come first), the guide
  // and one channel's programmes.
  return [S.ch, S.ch[7]!, S.ch[407]!, guide.E, guide.E["t7"]!].map((part) => new WeakRef(part));
}

const forgotten = (old: WeakRef<object>[]) =>
  expect
    .poll(async () => {
      // Asked for again at each poll, as one collection may not free everything.
      await cdp().send("HeapProfiler.collectGarbage" as never);
      return old.map((part) => !!part.deref());
    })
    .toEqual(old.map(() => false));

test.each(["live", "home"])("what was replaced leaves, whatever was open before the tab %s", async (tab) => {
  const old = await used(tab);
  holdGuide({ E: {}, N: {}, I: {} });
  // The new entries have the same ids but are other objects, so whatever still holds an old one
  // shows.
  show(catalogue());
  await forgotten(old);
});

test("a poster that leaves before its picture came is forgotten", async () => {
  // The rows are made inside the callback so that no variable of the test keeps them.
  const left = Array.from({ length: 3 }, (_, i) => {
    const row = make(
      html`<div style="position: absolute; top: 9999px">${poster(`/img?u=${i}`, "Film")}</div>`,
    );
    document.body.append(row);
    drop(row);
    return new WeakRef(row);
  });
  await forgotten(left);
});
