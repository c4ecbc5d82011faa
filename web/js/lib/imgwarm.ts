import type { CatalogItem, ItemType } from "../types/catalog";
import { finish } from "./steps";

/** What a category shows before it is scrolled. */
const FIRST_SCREEN = 12;

export interface WarmPlan {
  /** Items whose pictures come before all others. */
  first?: readonly CatalogItem[];
  groups: readonly { type: ItemType; items: readonly CatalogItem[] }[];
  /** The address of an item's picture, empty when it has none. */
  src: (item: CatalogItem) => string;
  /** Most items of one category, by type. */
  per?: Partial<Record<ItemType, number>>;
  /** Most addresses in all. */
  cap?: number;
}

/** The pictures to load ahead: the first screen of every category, then the rest of each. */
export const planWarm = (plan: WarmPlan): string[] => finish(planSteps(plan));

/** The same, with a stop after each category. */
export function* planSteps({
  first = [],
  groups,
  src,
  per = { film: 36, serie: 36, live: 60 },
  cap = 5000,
}: WarmPlan): Generator<void, string[]> {
  const plan = new Set<string>();
  const add = (items: readonly CatalogItem[]) => {
    for (const item of items) {
      if (plan.size >= cap) return;
      const url = item.logo && src(item);
      if (url) plan.add(url);
    }
  };
  add(first);
  const most = (type: ItemType): number => per[type] ?? 36;
  for (const { type, items } of groups) {
    yield;
    add(items.slice(0, Math.min(FIRST_SCREEN, most(type))));
  }
  for (const { type, items } of groups) {
    yield;
    add(items.slice(FIRST_SCREEN, most(type)));
  }
  return [...plan];
}

export interface Warmer {
  /** Hands over a new plan; an earlier one is given up. Settles when the run has ended. */
  start(list: readonly string[]): Promise<void>;
  /** Ends the run and empties the host's queue. */
  stop(): Promise<void>;
}

/**
 * Hands a plan to the host in chunks, each once the page is calm, until a newer plan comes or the host refuses. `playing`
 * ends it too, for a host that doesn't go slower by itself while a video plays.
 */
export function createWarmer(o: {
  send: (list: string[]) => unknown;
  idle: () => Promise<unknown>;
  playing: () => boolean;
  chunk?: number;
}): Warmer {
  const { send, idle, playing, chunk = 400 } = o;
  let run = 0;
  return {
    async start(list) {
      const mine = ++run;
      try {
        for (let i = 0; i < list.length; i += chunk) {
          await idle();
          if (mine !== run || playing()) return;
          await send(list.slice(i, i + chunk));
        }
      } catch {
        // Pictures that are not loaded ahead are loaded when they are shown.
      }
    },
    async stop() {
      run++;
      try {
        await send([]);
      } catch {
        // A host that doesn't answer loads nothing either.
      }
    },
  };
}
