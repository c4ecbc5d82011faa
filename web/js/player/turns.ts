import type { PlayItem } from "../types/playback";
import type { Player } from "./engine";

/** A stream that takes longer keeps the next one waiting no more, ms. */
const PATIENCE = 5000;

/** Settles when a player has its stream, can't have it, or took long enough. */
const served = (p: Player): Promise<void> =>
  new Promise((done) => {
    setTimeout(done, PATIENCE);
    p.on("meta", done).on("state", ({ s }) => {
      if (s === "error" || s === "idle") done();
    });
  });

/** Starts several streams. Where connections are scarce, the first ones have them: each waits for the one before. */
export async function inTurn(starts: readonly (readonly [Player, PlayItem])[]): Promise<void> {
  for (const [player, item] of starts) {
    if (player.gone) continue;
    const there = served(player);
    player.load(item);
    await there;
  }
}
