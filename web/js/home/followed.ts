import { type UpcomingEpisode, upcomingList, upcomingRefresh } from "../../common/titles/upcoming";
import { tell } from "../changes";
import { providerTells } from "../fiche";
import { countEpisodes } from "../lib/episodes";
import { checkEpisodes, isMarked, newlyMarked } from "../lib/newepisodes";
import { HOUR, SECOND } from "../lib/units";
import { opt, S, save, unasked } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import { sleep } from "../util";
import { shown } from "./offer";
import { shell } from "./shell";

/* The series that the user follows: their new episodes, and those to come. */

declare module "../types/state" {
  interface FeatureState {
    /** How many episodes each series had when that was last looked up. */
    eps?: Record<ItemId, number>;
  }
}

const EVERY = 6 * HOUR;
const MOST_ASKED = 25;
const MOST_FOLLOWED = 60;

const isSeries = (c: CatalogItem): boolean => c.type === "serie";

export const hasNewEpisode = (c: CatalogItem): boolean => isSeries(c) && isMarked(S.newEp ?? {}, c.id);

/** Of the series that who watches loves: the marks are those of everybody here. */
export function newEpisodes(): CatalogItem[] {
  const loved = new Set(shown(shell.favAll(), isSeries));
  return shown(newlyMarked(S.newEp ?? {}), (c) => loved.has(c));
}

/** Loved or begun. */
function followed(): CatalogItem[] {
  const begun = Object.values(S.pos).flatMap((p) => (typeof p === "object" && p?.m?.id) || []);
  return shown([...shell.favAll(), ...begun], isSeries).slice(0, MOST_FOLLOWED);
}

export const upcoming = (): UpcomingEpisode[] => upcomingList(followed());

// New episodes

/** Asks the provider anew: the sheet opened next shows the episode that is announced. */
const count = async (c: CatalogItem): Promise<number> => countEpisodes(await providerTells(c, true));

function announce(c: CatalogItem, more: number): void {
  const name = shell.name(c);
  S.newEp = { ...S.newEp, [c.id]: Date.now() };
  tell("home");
  shell.toast(`Nouvel épisode : ${name}`, "bell", {
    action: { label: "Voir", fn: () => shell.openDet(c) },
  });
  if (!globalThis.android) return;
  const text = more > 1 ? `${more} nouveaux épisodes disponibles` : "1 nouvel épisode disponible";
  globalThis.appx
    ?.notify?.({ title: "Nouvel épisode", body: `${name} : ${text}`, tag: `ep:${c.id}` })
    .catch(() => {});
}

/** Asks the providers how many episodes the loved series have, and tells of those that are new. */
export async function lookForEpisodes(): Promise<void> {
  // A phone tells of them while the application is in the background.
  if (!opt("epAlerts") || (document.hidden && !globalThis.android)) return;
  const series = shown(shell.favAll(), (c) => isSeries(c) && !!shell.xtOf(c));
  S.eps = await checkEpisodes(series.slice(0, MOST_ASKED), {
    counts: S.eps ?? {},
    count,
    pause: () => sleep(1.5 * SECOND),
    found: announce,
  });
  save();
}

const often = (first: number, work: () => unknown): void => {
  setTimeout(unasked(work), first);
  setInterval(unasked(work), EVERY);
};

export function follow(): void {
  often(60 * SECOND, lookForEpisodes);
  often(25 * SECOND, () => upcomingRefresh(followed()));
}
