import { isPaused } from "../../common/playing/hostplayer";
import { dualOk } from "../../common/recorder/streams";
import { usedElsewhere } from "../../common/sources";
import { tell } from "../changes";
import { holdsDetached, sharesDetached } from "../detached";
import { sourceId, srcLabel } from "../lib/sources";
import { accountOf } from "../lib/streams";
import { DAY, HOUR } from "../lib/units";
import { log } from "../player";
import { addStat, opt, S, save, srcOf } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { CutJournal } from "../types/diagnosis";
import type { PlaybackFailure } from "../types/playback";
import type { QualitySample } from "../types/telemetry";
import { toast } from "../ui";
import { apiGet } from "./accounts";
import { later } from "./ctx";
import { isLive, name, st, subject } from "./state";
import { player, V } from "./video";

/*
 * What is learnt of channels while they play: which are out of service, which keep cutting, and how many
 * connections of the account this device holds.
 */

const DEAD_MS = 3 * HOUR;
const JOURNAL = 400;

/** The channel is out of service at the provider for now. */
export const isDeadCh = (c: Pick<CatalogItem, "id">): boolean =>
  !!S.dead && Object.hasOwn(S.dead, c.id) && S.dead[c.id]! > Date.now();

/** Marks a channel out of service for three hours, or takes the mark away. */
export function markDead(id: ItemId, on = true): void {
  const now = Date.now();
  const dead: Record<ItemId, number> = Object.create(null);
  for (const [k, until] of Object.entries(S.dead ?? {})) if (until > now) dead[k] = until;
  const had = id in dead;
  S.dead = dead;
  if (on) dead[id] = now + DEAD_MS;
  else if (had) delete dead[id];
  else return;
  save();
  tell("dead");
}

// The journal of cuts

const utcDay = (): string => new Date().toISOString().slice(0, 10);

function journal({ id, reason, code, fmt, mode }: PlaybackFailure): void {
  const all = (S.fl ??= {});
  const fresh = (): CutJournal => ({ t: 0, d: {}, r: {}, c: {}, f: {}, m: {} });
  const entry = Object.hasOwn(all, id) ? all[id]! : (all[id] = fresh());
  const count = (map: Record<string, number>, key: string | number) => {
    if (key) map[key] = (Object.hasOwn(map, key) ? map[key]! : 0) + 1;
  };
  entry.t = Date.now();
  count(entry.d, utcDay());
  count(entry.r, reason);
  count(entry.c, code);
  count(entry.f, fmt);
  count(entry.m, mode);
  const ids = Object.keys(all);
  if (ids.length > JOURNAL)
    for (const k of ids.sort((a, b) => all[a]!.t - all[b]!.t).slice(0, -JOURNAL)) delete all[k];
  for (const day of Object.keys(entry.d))
    if (new Date(`${day}T12:00`).getTime() < Date.now() - 8 * DAY) delete entry.d[day];
  save();
}

/** The channel failed three times today. */
export function cutToday(id: ItemId): boolean {
  const all = S.fl ?? {};
  const entry = Object.hasOwn(all, id) ? all[id]! : undefined;
  return !!entry && Date.now() - entry.t < DAY && (entry.d[utcDay()] ?? 0) >= 3;
}

/** Notes a cut of a live channel, and asks the account whether someone else is watching. */
export function liveCut(c: CatalogItem, say: (message: string) => void): void {
  later.noteCut(c);
  const ours = Math.max(1, activeConns(c));
  const src = srcOf(c);
  if (!src) return;
  later
    .onCut?.({
      src,
      label: srcLabel(src),
      getJson: (url) => apiGet(url, "j"),
      ours,
      dual: dualOk(c),
      chan: name(c),
    })
    .then((message) => message && st.cur?.id === c.id && say(message))
    .catch(() => {});
}

function onFail(failure: PlaybackFailure): void {
  if (!failure.live) return;
  if (st.cur && isLive(st.cur)) liveCut(st.cur, (message) => toast(message, "warn", { ms: 12_000 }));
  if (failure.reason !== "veille") journal(failure);
}

// Connections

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
  return (later.recCount(c && sourceId(c)) ?? 0) + (cells ?? 0) + Number(detached) + st.nCast;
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

// Measures, while somebody collects them

let sample: QualitySample | undefined;
let sampled: unknown;
let before = { dropped: 0, total: 0, t: 0 };
let seconds = 0;

function measure(): void {
  const { tel } = later;
  if (!tel || !player.item || player.state !== "playing" || document.hidden || !V.videoWidth) return;
  const { dropped, total } = player.stats();
  const t = V.currentTime;
  if (sampled !== player.item || !sample) {
    sampled = player.item;
    sample = { drop: 0, jank: 0, frz: 0, und: 0, slow: 0, hz: 0, fps: 0, h: 0, dec: "web" };
    seconds = 0;
  } else {
    // The counters begin again with each stream.
    const lost = Math.max(0, dropped - before.dropped);
    sample.drop += lost;
    if (lost >= 2) sample.jank++;
    if (total === before.total && t - before.t > 0.5) sample.frz++;
  }
  sample.h = V.videoHeight;
  before = { dropped, total, t };
  if (++seconds % 30 === 0) tel.qual(sample);
}

/** Counts ten more seconds of what plays, be it in the host's own player. */
export function watched(): void {
  const c = st.cur && subject(st.cur);
  const plays = (!!globalThis.__andPlaying && !isPaused()) || (player.state === "playing" && !V.paused);
  if (c && plays && st.byId.has(c.id)) addStat(c.id, c.group, c.type, 10);
}

export function init(): void {
  globalThis.__andElsewhere = (id, ours) => {
    // An episode and a past programme have ids of their own.
    const c = st.byId.get(id) ?? (st.cur?.id === id ? subject(st.cur) : undefined);
    return usedElsewhere(c, ours + otherConns());
  };
  player.elsewhere = ({ id }) => globalThis.__andElsewhere!(id, 0);
  player
    .on("fail", onFail)
    .on("dead", (id) => {
      const c = st.byId.get(id);
      const src = c && srcOf(c);
      if (c) later.tel?.ev("dead", { ch: name(c), src: src ? srcLabel(src) : "" });
      log(`Chaîne hors service chez le fournisseur : ${c ? name(c) : id}`);
      markDead(id);
    })
    .on("recover", (reason) => {
      if (reason === "loop") later.tel?.restart("relance au direct");
      else if (!["seek", "online", "start"].includes(reason)) later.tel?.cut(reason);
    });
  setInterval(measure, 1000);
  setInterval(watched, 10_000);
}
