/*
 * Plans which pictures the host should load ahead, and hands them to a warmer once the page has
 * time. Each request restarts one shared timer, so a burst of them leads to a single run. A run
 * that had something to load holds off new requests for half an hour, and switching the picture
 * cache off stops the work under way.
 */
import { hear } from "../changes";
import { createWarmer, planSteps } from "../lib/imgwarm";
import { isSep } from "../lib/names";
import { MINUTE } from "../lib/units";
import { atLeisure, breathe, inSlices, inTurns } from "../pacing";
import { pictures } from "../pictures";
import { mine, opt, S } from "../store";
import type { CatalogItem, ItemType } from "../types/catalog";
import { visible } from "./catalog";
import { later } from "./ctx";
import { favAll } from "./favs";
import { isLive } from "./state";

let warmTimer: ReturnType<typeof setTimeout> | undefined;
/**
 * Zero until a plan has held something, so the first request isn't held off.
 */
let warmedAt = 0;

const warmer = createWarmer({
  send: (list) => globalThis.appx?.imgWarm?.(list),
  idle: () => atLeisure(4000),
  playing: () => false,
});

hear("option", (k) => k === "imgCache" && !opt("imgCache") && void warmer.stop());

/** Has the host load the pictures that will soon be looked at. */
export function warmSoon(ms = MINUTE): void {
  clearTimeout(warmTimer);
  if (!globalThis.appx?.imgWarm || !opt("imgCache")) return;
  if (Date.now() - warmedAt < 30 * MINUTE) return;
  warmTimer = setTimeout(async () => {
    await atLeisure(5000);
    if (!mine()) return;
    const list = await plan();
    // Before there is a subscription nothing was done.
    if (list.length) warmedAt = Date.now();
    void warmer.start(list);
  }, ms);
}

/** The first pictures of each category, behind those of what the user likes and is watching. */
async function plan(): Promise<string[]> {
  const favourites = favAll();
  const first: CatalogItem[] = [];
  const groups = new Map<string, { type: ItemType; items: CatalogItem[] }>();
  // Takes at most 60 items with a picture per type and category. Cheap tests come before
  // `visible`: the 61st item of a full category is dropped at once, unless it is a favourite,
  // which still goes to `first`.
  const each = (c: CatalogItem) => {
    const type = c.type ?? "live";
    const key = `${type}|${c.group}`;
    let group = groups.get(key);
    const liked = favourites.has(c.id);
    if (!liked && (!c.logo || (group && group.items.length >= 60))) return;
    if (!visible(c)) return;
    if (liked) first.push(c);
    if (!c.logo || (isLive(c) && isSep(c))) return;
    // The category is entered with its first accepted item, so none in the map is empty.
    if (!group) groups.set(key, (group = { type, items: [] }));
    if (group.items.length < 60) group.items.push(c);
  };
  await inSlices(S.ch, each, breathe);
  await breathe();
  // Follows the favourites, which the walk through the catalogue has already put in.
  first.push(...later.resumeList());
  await breathe();
  const src = (c: CatalogItem) => pictures.src(c.logo, 220);
  return inTurns(planSteps({ first, groups: [...groups.values()], src }), breathe);
}
