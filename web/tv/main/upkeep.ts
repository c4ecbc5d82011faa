import { stillWanted } from "../../common/sources";
import { hear } from "../../js/changes";
import { createWarmer, planWarm, type Warmer } from "../../js/lib/imgwarm";
import { TYPES } from "../../js/lib/itemrules";
import { note, state } from "../../js/lib/perf";
import type { Refusal } from "../../js/lib/refusals";
import { isDue } from "../../js/lib/sources";
import { HOUR } from "../../js/lib/units";
import { mine } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { isFree } from "../calm";
import { posterUrl } from "../cards";
import { C } from "../ctx";
import { continueList, D, favs, recent, recentLive, refreshSource, S, srcLabel } from "../data";
import { mend } from "../settings";
import { toast, whenIdle } from "../ui";
import { guarded, playing } from "./state";

let busy = false;
const tried = new Map<string, number>();

export const refreshing = (): boolean => busy;

/** Loads the sources again whose lists are older than `age`, one after the other. */
export async function autoSrc(age: number): Promise<void> {
  if (busy) return;
  busy = true;
  let done = 0;
  try {
    for (const src of S.srcs.filter((s) => isDue(s, age, tried.get(s.id) ?? 0))) {
      const isThere = stillWanted(src);
      const wanted = () => isThere() && src.on !== false;
      if (!wanted()) continue;
      // The page that is in use now loads it.
      if (!mine()) return;
      tried.set(src.id, Date.now());
      try {
        await refreshSource(src);
        done++;
      } catch (e) {
        if (!wanted()) continue;
        toast(`« ${srcLabel(src)} » indisponible : ${(e as Error).message}`, "err", 6000);
        // Only the user can give a lost password back.
        if ((e as Refusal).why === "password" && isFree() && !C.settingsLocked()) mend(src, "password");
      }
    }
  } finally {
    busy = false;
  }
  if (!done) return;
  warmSoon(60_000, true);
  C.pushSaver?.();
}

let warmer: Warmer | undefined;
let pending: ReturnType<typeof setTimeout> | undefined;
/** When the last plan was sent. */
let warmAt = 0;

/** Has the host fetch the pictures that the user will probably see, after `ms` and once the remote rests. */
export function warmSoon(ms = 60_000, force = false): void {
  clearTimeout(pending);
  if (!globalThis.appx?.imgWarm || (!force && Date.now() - warmAt < HOUR / 2)) return;
  pending = setTimeout(() => void guarded("affiches", warm), ms);
}

async function warm(): Promise<void> {
  await whenIdle(5000);
  if (!mine()) return;
  warmAt = Date.now();
  note("plan des affiches");
  const first: CatalogItem[] = [
    ...TYPES.flatMap((type) => favs(type)),
    ...continueList().map((e) => e.c),
    ...recentLive(),
    ...recent("film", 40),
    ...recent("serie", 40),
  ];
  const groups = TYPES.flatMap((type) => D.groups[type].map(({ items }) => ({ type, items })));
  const plan = planWarm({ first, groups, src: posterUrl, per: { film: 60, serie: 60, live: 80 }, cap: 6000 });
  state("warm", { n: plan.length, at: warmAt, groups: groups.length });
  warmer ??= createWarmer({
    send: (list) => globalThis.appx?.imgWarm?.(list) ?? 0,
    idle: () => whenIdle(4000),
    // During a video the host paces its own downloads.
    playing: () => false,
  });
  await warmer.start(plan);
}

/** A film comes first: pictures are fetched ahead more slowly beside it. The host remembers it beyond this page. */
function paceImages(): void {
  globalThis.appx?.imgPace?.(Number(!!playing()))?.catch(() => {});
}

export function installUpkeep(): void {
  paceImages();
  hear("playing", paceImages);
  setTimeout(() => !warmAt && warmSoon(0, true), 5 * 60_000);
  setInterval(async () => {
    if (Date.now() - warmAt < HOUR) return;
    await guarded("affiches", async () => {
      const waiting = await globalThis.appx?.imgPerf?.();
      if (!waiting?.wq) warmSoon(0, true);
    });
  }, HOUR);
  setInterval(warmSoon, 6 * HOUR, 0, true);
}
