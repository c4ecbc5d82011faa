import { hear } from "../../js/changes";
import { playable } from "../../js/lib/mvitems";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { MvItem } from "../../js/types/playback";
import { C } from "../ctx";
import { mayShow, zapFrom } from "../data";
import { isRecording } from "../rec";
import { say } from "../say";
import { closed } from "./hostplayer";
import { gated, liveItem } from "./play";
import { guarded, playing, setPlaying } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /**
     * Shows channels side by side, in the host's player. `again`: one of them was watched alone meanwhile. Absent where
     * the host can't.
     */
    playMany?(channels: readonly CatalogItem[], again?: boolean): void;
  }
}

function mvItem(c: CatalogItem): MvItem {
  const { id, name, num, url, alt, logo } = liveItem(c);
  return { id, name: num ? `${num} · ${name}` : name, url, alt: alt || "", live: true, logo: logo || "" };
}

/** Those that were being recorded when they were shown. */
let relayed: ReadonlySet<ItemId> = new Set();

async function show(all: readonly CatalogItem[], again: boolean): Promise<void> {
  C.previewStop();
  globalThis.__vynCinema = false;
  const mine = { kind: "live", c: all[0]!, all } as const;
  setPlaying(mine);
  relayed = new Set(all.map(({ id }) => id).filter(isRecording));
  const items = await playable(all.map(mvItem), globalThis.__stkResolve);
  // A portal takes its time, and the viewer may have chosen something else.
  if (playing() !== mine) return;
  const shown = await globalThis.appx!.mvOpen!(items).catch(() => 0);
  if (!shown) return setPlaying(null);
  if (!again && shown < all.length) say(`Ce boîtier affiche ${shown} chaînes à la fois (mémoire)`, "info");
}

export function installMany(): void {
  const { appx } = globalThis;
  if (!appx?.mvOpen) return;
  const play = gated((_: CatalogItem | undefined, all: readonly CatalogItem[], again: boolean) =>
    guarded("multi-écran", () => show(all, again)),
  );
  // Each is asked about the lock, which may have closed since; bedtime and a child's minutes are the same for all.
  C.playMany = (channels, again = false) => {
    const all = channels.filter(mayShow);
    if (all.length) play(all[0], all, again);
  };
  // The recording of one has ended, and its address with it.
  hear("recording", () => {
    const p = playing();
    const all = p?.kind === "live" ? p.all : undefined;
    if (all?.some(({ id }) => relayed.has(id) && !isRecording(id)))
      void guarded("multi-écran", () => show(all, true));
  });
  appx.onMvClosed?.(({ id }) => {
    const p = playing();
    const all = p?.kind === "live" ? p.all : undefined;
    if (!all) return;
    const alone = all.find((c) => c.id === id);
    if (!alone) return closed();
    setPlaying(null);
    C.playLive(alone, zapFrom(alone, all), all);
  });
}
