import { hear } from "../../js/changes";
import { scan } from "../../js/lib/deadscan";
import { causeOf } from "../../js/lib/refusals";
import { srcOf } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { account } from "../sources";

/* Which channels still send something. Each test takes a connection of the subscription, which the user may need. */

/** A playlist alone is shorter. */
const LEAST = 2000;
/** Providers take a moment to notice that a connection is free again. */
const BREATH = 1500;

export const canTest = (): boolean => !!globalThis.appx?.netTest;

async function sends(url: string): Promise<boolean | undefined> {
  const address = /^stalker:/i.test(url) ? await globalThis.__stkResolve?.(url).catch(() => "") : url;
  if (!address) return false;
  const r = await globalThis.appx!.netTest!(address, 1).catch(() => undefined);
  if (r?.ok && r.bytes >= LEAST) return true;
  // The provider has no connection left: that says nothing of the channel.
  return r?.status && causeOf(r.status) === "crowded" ? undefined : false;
}

const patiently = async (url: string): Promise<boolean | undefined> => {
  const answer = await sends(url);
  if (answer !== undefined) return answer;
  await sleep(BREATH);
  return sends(url);
};

/** Connections that a subscription has left. One that tells no limit may have a single one. */
async function left(source: Source | undefined, ours: number, again = true): Promise<number> {
  const answer =
    source?.kind === "xt" ? await account(source, { ms: 15_000 }).catch(() => undefined) : undefined;
  const told = (k: string) => Number(answer?.user_info?.[k]) || 0;
  const allowed = told("max_connections");
  if (!allowed) return ours ? 0 : 1;
  const free = allowed - Math.max(ours, told("active_cons"));
  if (free > 0 || !again || ours >= allowed) return free;
  // It may have been this device's own last stream.
  await sleep(BREATH);
  return left(source, ours, false);
}

export interface Checking {
  /** Tests at once where the subscription has room for them, and the pause between two of them, ms. */
  most: number;
  pause: number;
  /** Connections that this device holds already. */
  ours: number;
  /** The same at the moment of the call: a recording that ends is no reason to stop. */
  held?(): number;
  address(c: CatalogItem): string;
  told(done: number, dead: readonly CatalogItem[]): void;
  stop: AbortController;
}

/**
 * Tests channels until all are done, it is stopped, or the user plays or records something. Nothing comes back when the
 * subscription has no connection left for it.
 */
export async function findDead(
  channels: readonly CatalogItem[],
  { most, pause, ours, held, address, told, stop }: Checking,
): Promise<{ done: number; dead: CatalogItem[]; lost: boolean } | undefined> {
  const sources = [...new Set(channels.map(srcOf))];
  const { signal } = stop;
  const stopped = new Promise<undefined>((end) =>
    signal.addEventListener("abort", () => end(undefined), { once: true }),
  );
  const free = await Promise.race([stopped, Promise.all(sources.map((s) => left(s, ours)))]);
  if (!free) return { done: 0, dead: [], lost: false };
  const at = Math.min(most, ...free);
  if (at < 1) return;

  const letGo = () => void globalThis.appx?.netStop?.().catch(() => {});
  signal.addEventListener("abort", letGo);
  const deaf = [
    hear("playing", () => stop.abort()),
    hear("recording", () => (!held || held() > ours) && stop.abort()),
  ];
  try {
    return await scan(channels, { at, pause, told, stop: signal, answers: (c) => patiently(address(c)) });
  } finally {
    for (const end of deaf) end();
    signal.removeEventListener("abort", letGo);
  }
}

/** Every single one is silent: that is no matter of the channels, and hiding them would help nobody. */
export const allSilent = (done: number, dead: readonly unknown[]): boolean =>
  done > 3 && dead.length === done;
