import { usedElsewhere } from "../../common/sources";
import { holdsDetached, sharesDetached } from "../detached";
import { sourceId } from "../lib/sources";
import { accountOf } from "../lib/streams";
import { opt, S, srcOf } from "../store";
import type { CatalogItem } from "../types/catalog";
import { later } from "./ctx";
import { st, subject } from "./state";
import { player } from "./video";

/* How many connections the accounts allow, and how many of them this device holds. */

/** How many connections the account allows, that of what plays before any other; 0 when nobody knows. */
export function maxConn(): number {
  const seen = st.cur ? srcOf(subject(st.cur)) : undefined;
  const told = [seen, ...S.srcs].find((s) => s && s.on !== false && s.info?.maxc);
  return opt("maxConn") || told?.info?.maxc || 0;
}

/** Connections to providers that this device holds besides that of its player, to one subscription or to any. */
function otherConns(c?: CatalogItem): number {
  const cells = c ? later.cellReads(srcOf(c)) : later.cellCount();
  const detached = c?.url ? sharesDetached(accountOf(c.url)) : holdsDetached();
  return later.recCount(c && sourceId(c)) + cells + Number(detached) + st.nCast;
}

/** What this device has recorded. */
const isOwn = (url = ""): boolean => url.startsWith(`${location.origin}/`);

/** The page's player reads from a provider, and not from what this device has recorded. */
export const fromProvider = (): boolean => !!player.item && !isOwn(player.curUrl());

/** The same of the host's own player. */
const hostReads = (): boolean =>
  !!globalThis.__andPlaying && !!st.cur && !globalThis.__relayId && !isOwn(st.cur.url);

/** What plays, in whichever player, is read from a provider, also while he sends nothing. */
export const reads = (): boolean => fromProvider() || hostReads();

/** Connections to providers that this device holds now, that of its player included; `c`: to its subscription. */
export function activeConns(c?: CatalogItem): number {
  const page = fromProvider() && player.state !== "idle" && player.state !== "error";
  const apart = c && st.cur && srcOf(subject(st.cur)) !== srcOf(c);
  return Number((page || hostReads()) && !apart) + otherConns(c);
}

export const connFree = (): boolean => !maxConn() || activeConns() < maxConn();

/** What the subscription of an entry itself allows; 0 when nobody knows. */
export const limitOf = (c?: CatalogItem | null): number =>
  opt("maxConn") || (c && srcOf(subject(c))?.info?.maxc) || 0;

/** Whether something that nobody asked for, such as fetching ahead, leaves a connection to the other devices. */
export const spareConn = (c: CatalogItem): boolean => limitOf(c) > activeConns() + 1;

/** Whether the subscription surely allows a second connection to what plays. */
export const secondConn = (): boolean => !fromProvider() || limitOf(st.cur) > activeConns();

/** The connection is paid by volume. */
export function isCellular(): boolean {
  const { type, saveData } =
    (navigator as { connection?: { type?: string; saveData?: boolean } }).connection ?? {};
  return type === "cellular" || (!!saveData && type !== "wifi");
}

export function init(): void {
  globalThis.__andElsewhere = (id, ours) => {
    // An episode and a past programme have ids of their own.
    const c = st.byId.get(id) ?? (st.cur?.id === id ? subject(st.cur) : undefined);
    return usedElsewhere(c, ours + otherConns(c));
  };
  player.elsewhere = ({ id }) => globalThis.__andElsewhere!(id, 0);
}
