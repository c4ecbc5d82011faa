import { begun } from "../../common/home/begun";
import { followedSeries } from "../../common/home/followed";
import { isSeries } from "../../common/home/offer";
import { catalogue } from "../catalogue";
import { tell } from "../changes";
import { providerTells } from "../fiche";
import { asShown } from "../i18n";
import { countEpisodes } from "../lib/episodes";
import { isMarked } from "../lib/newepisodes";
import { asIs } from "../lib/translate";
import { HOUR, SECOND } from "../lib/units";
import { opt, S, save, unasked } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import { toast } from "../ui";
import { sleep } from "../util";
import { shell } from "./shell";

/* The series that the user follows: their new episodes, and those to come. */

declare module "../types/state" {
  interface FeatureState {
    /** How many episodes each series had when that was last looked up. */
    eps?: Record<ItemId, number>;
  }
}

const EVERY = 6 * HOUR;

export const hasNewEpisode = (c: CatalogItem): boolean => isSeries(c) && isMarked(S.newEp ?? {}, c.id);

function announce(c: CatalogItem, more: number): void {
  const name = asIs(catalogue.name(c));
  toast(`Nouvel épisode : ${name}`, "bell", {
    action: { label: "Voir", fn: () => shell.openDet(c) },
  });
  if (!globalThis.android) return;
  const body =
    more > 1 ? `${name} : ${more} nouveaux épisodes disponibles` : `${name} : 1 nouvel épisode disponible`;
  globalThis.appx
    ?.notify?.({ title: asShown("Nouvel épisode"), body: asShown(body), tag: `ep:${c.id}` })
    .catch(() => {});
}

const series = followedSeries({
  loved: () => catalogue.favAll(),
  begun,
  marks: () => S.newEp ?? {},
  mark(marks) {
    S.newEp = marks;
    tell("home");
  },
  // The sheet opened next shows the episode that is announced.
  count: async (c) => countEpisodes(await providerTells(c, true)),
  pause: () => sleep(1.5 * SECOND),
  announce,
});
export const { newEpisodes, upcoming } = series;

export async function lookForEpisodes(): Promise<void> {
  // A phone tells of them while the application is in the background.
  if (!opt("epAlerts") || (document.hidden && !globalThis.android)) return;
  S.eps = await series.lookForNew(S.eps ?? {});
  save();
}

const often = (first: number, work: () => unknown): void => {
  setTimeout(unasked(work), first);
  setInterval(unasked(work), EVERY);
};

export function follow(): void {
  often(60 * SECOND, lookForEpisodes);
  often(25 * SECOND, series.lookAhead);
}
