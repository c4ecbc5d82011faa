import { beforeAll, expect, test } from "vitest";
import { cdp } from "vitest/browser";
import { desktop, item, reset, show } from "../../../test/desktop";
import { open as openGrid } from "../grid";
import { guideWant } from "../lib/epg";
import { open as openPalette } from "../palette";
import { inTurns } from "../slices";
import { S } from "../store";
import { $ } from "../util";
import { guideMaps, holdGuide } from "./epg";

/* Lists of 370,000 entries and guides of a gigabyte are replaced several times an evening: there is no room for two. */

beforeAll(desktop);

/** A catalogue and a guide that everything has looked at which goes through them. */
async function used(): Promise<WeakRef<object>[]> {
  const hour = 3_600_000;
  const channels = Array.from({ length: 60 }, (_, i) => item(`x${i}`, `Chaîne ${i}`, { tvg: `t${i}` }));
  const on = () => [{ t: "Journal", s: Date.now() - hour, e: Date.now() + hour }];
  holdGuide({ E: Object.fromEntries(channels.map((c) => [c.tvg, on()])), N: {}, I: {} });
  reset({ ch: channels });
  await openGrid();
  $<HTMLDialogElement>("#dGrid")!.close();
  show(S.ch, { q: "chaîne" });
  show(S.ch, { q: "" });
  openPalette("chaîne 5");
  await inTurns(guideWant(S.ch, S.epgMap));
  return [S.ch, S.ch[7]!, guideMaps().E, guideMaps().E["t7"]!].map((part) => new WeakRef(part));
}

test("a catalogue and a guide that were replaced leave, whatever was open meanwhile", async () => {
  const old = await used();
  holdGuide({ E: {}, N: {}, I: {} });
  reset({ ch: [item("y", "Autre")] });
  await expect
    .poll(async () => {
      await cdp().send("HeapProfiler.collectGarbage" as never);
      return old.map((part) => !!part.deref());
    })
    .toEqual(old.map(() => false));
});
