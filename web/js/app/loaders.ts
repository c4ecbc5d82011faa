import { entries, load, offerPortals, stillWanted, type Way } from "../../common/sources";
import { tell } from "../changes";
import { lostText, srcLabel } from "../lib/sources";
import { log } from "../player";
import { save, whenFull } from "../store";
import type { CatalogItem, ItemType, Source } from "../types/catalog";
import { toast } from "../ui";
import { mergeSource } from "./sources";

/* What brings the lists of a source in, and tells how far it is. */

const running = new Map<Source, number>();

/** True while the source is being loaded, whoever asked for it: many accounts allow one connection. */
export const isLoading = (source: Source): boolean => running.has(source);

const noted =
  <A extends unknown[]>(work: (source: Source, ...rest: A) => Promise<void>) =>
  async (source: Source, ...rest: A): Promise<void> => {
    running.set(source, (running.get(source) ?? 0) + 1);
    try {
      await work(source, ...rest);
    } finally {
      const left = running.get(source)! - 1;
      if (left) running.set(source, left);
      else running.delete(source);
    }
  };

/** Tells the Sources dialog how far a load is: every second, and with each step. */
function progress({ id }: Source, isWanted: () => boolean): { step: Way["step"]; stop(): void } {
  const start = Date.now();
  let detail = () => "";
  const show = () => {
    const txt = `${detail()} (${Math.round((Date.now() - start) / 1000)} s)`;
    if (isWanted()) tell("loadstep", { id, txt });
  };
  const timer = setInterval(show, 1000);
  return {
    step(_, now) {
      detail = now;
      show();
    },
    stop: () => clearInterval(timer),
  };
}

/** Loads a source and puts what it offers in place. It fails with a sentence for the user. */
export const loadSrc = noted(async (source, asked = true) => {
  const isWanted = stillWanted(source);
  const before = source.warn;
  const sayLost = (types: ItemType[], why: string) => {
    const { msg, kept } = source.warn!;
    const label = srcLabel(source);
    log(
      `Source « ${label} » : ${types.join(", ")} sans réponse (${why})${kept ? " : liste précédente gardée" : ""}`,
    );
    const text = lostText(source);
    // What has never come is asked for every hour: nobody wants to hear that each time.
    if (text && (asked || kept || msg !== before?.msg)) toast(text, "warn", { ms: 7000 });
  };
  const { step, stop } = progress(source, isWanted);
  try {
    const items = await load(source, {
      ext: "m3u8",
      account: { ms: 45_000, first: false },
      playlist: 90_000,
      trial: true,
      step,
      whole: whenFull,
      lost: (types, why) => isWanted() && sayLost(types, why),
    });
    await keep(source, items, isWanted);
  } finally {
    stop();
  }
});

/** Puts the entries of a playlist in place as those of the source. */
export const importList = noted((source, list: CatalogItem[]) => keep(source, entries(source, list)));

/** The last step of every load. Nothing is left of a source that was removed or given another account meanwhile. */
async function keep(source: Source, list: CatalogItem[], isWanted = stillWanted(source)): Promise<void> {
  if (!(await mergeSource(source, list, isWanted))) return;
  source.at = Date.now();
  source.err = null;
  tell("sources");
  save();
}

export const init = (): void => offerPortals(log);
