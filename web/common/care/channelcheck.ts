import { hear } from "../../js/changes";
import { scan } from "../../js/lib/deadscan";
import { isFull } from "../../js/lib/refusals";
import { isUsedUp } from "../../js/lib/xtream";
import { srcOf } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { account } from "../sources";

/* Which channels still send something. Each test takes a connection of the subscription, which the user may need. */

/** A playlist alone is shorter. */
const LEAST = 2000;
/** Providers take a moment to notice that a connection is free again. */
const BREATH = 1500;

const CROWDED =
  "Votre abonnement n'a plus de connexion libre. Arrêtez la lecture, ici ou sur l'autre appareil, puis relancez la vérification.";
const LOST = "La vérification s'est arrêtée : votre connexion ou votre fournisseur ne répond plus.";

export const canTest = (): boolean => !!globalThis.appx?.netTest;

/** What an account says of itself, where it has one that answers. */
const ask = async (source: Source | undefined) =>
  source?.kind === "xt" ? await account(source, { ms: 15_000 }).catch(() => undefined) : undefined;

async function sends(url: string, source: Source | undefined): Promise<boolean | undefined> {
  const address = /^stalker:/i.test(url) ? await globalThis.__stkResolve?.(url).catch(() => "") : url;
  if (!address) return false;
  const r = await globalThis.appx!.netTest!(address, 1).catch(() => undefined);
  if (r?.ok && r.bytes >= LEAST) return true;
  // The provider has no connection left: that says nothing of the channel.
  const { status = 0 } = r ?? {};
  const crowded = isFull(status) || (isFull(status, true) && isUsedUp(await ask(source)));
  return crowded ? undefined : false;
}

const patiently = async (url: string, source: Source | undefined): Promise<boolean | undefined> => {
  const answer = await sends(url, source);
  if (answer !== undefined) return answer;
  await sleep(BREATH);
  return sends(url, source);
};

/** Connections that a subscription has left. One that tells no limit may have a single one. */
async function left(source: Source | undefined, ours: number, again = true): Promise<number> {
  const answer = await ask(source);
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
  /** Connections that this device holds at the moment of the call. */
  held(): number | Promise<number>;
  address(c: CatalogItem): string;
  told(done: number, dead: readonly CatalogItem[]): void;
  stop: AbortController;
}

export interface Checked {
  done: number;
  dead: readonly CatalogItem[];
  /** Why no more can be said. */
  problem?: string | false;
}

/** Tests channels until all are done, it is stopped, or the user plays or records something. */
export async function findDead(
  channels: readonly CatalogItem[],
  { most, pause, held, address, told, stop }: Checking,
): Promise<Checked> {
  const sources = [...new Set(channels.map(srcOf))];
  const { signal } = stop;
  const stopped = new Promise<undefined>((end) =>
    signal.addEventListener("abort", () => end(undefined), { once: true }),
  );
  const ours = await held();
  const free = await Promise.race([stopped, Promise.all(sources.map((s) => left(s, ours)))]);
  if (!free) return { done: 0, dead: [] };
  const at = Math.min(most, ...free);
  if (at < 1) return { done: 0, dead: [], problem: CROWDED };

  const letGo = () => void globalThis.appx?.netStop?.().catch(() => {});
  signal.addEventListener("abort", letGo);
  const deaf = [
    hear("playing", () => stop.abort()),
    // One that ends is no reason to stop.
    hear("recording", async () => (await held()) > ours && stop.abort()),
  ];
  try {
    const answers = (c: CatalogItem) => patiently(address(c), srcOf(c));
    const { done, dead, lost } = await scan(channels, { at, pause, told, stop: signal, answers });
    // Every single one is silent: that is no matter of the channels, and hiding them would help nobody.
    if (done > 3 && dead.length === done)
      return {
        done,
        dead: [],
        problem: `Aucune des ${done} chaînes vérifiées ne répond : le problème vient du fournisseur ou de votre connexion, pas des chaînes.`,
      };
    return { done, dead, problem: lost && LOST };
  } finally {
    for (const end of deaf) end();
    signal.removeEventListener("abort", letGo);
  }
}
