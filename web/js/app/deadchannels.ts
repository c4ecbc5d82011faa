/*
 * Keeps two records in the saved state `S`: an end time for each channel marked out of service,
 * and a tally of cuts per channel. A live failure from the player first goes to the account check
 * in `liveCut`, then into the tally, while a "dead" event sets the three-hour mark. `isDeadCh` and
 * `cutToday` only read these records and compare times, so an outdated entry counts for nothing
 * even before it is pruned.
 */
import { dualOk } from "../../common/recorder/streams";
import { tell } from "../changes";
import { srcLabel } from "../lib/sources";
import { DAY, HOUR } from "../lib/units";
import { log } from "../player";
import { S, save, srcOf } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { CutJournal } from "../types/diagnosis";
import type { PlaybackFailure } from "../types/playback";
import { toast } from "../ui";
import { apiGet } from "./accounts";
import { activeConns } from "./connections";
import { later } from "./ctx";
import { isLive, name, st } from "./state";
import { player } from "./video";

/* What is learnt of channels while they play: which are out of service, and which keep cutting. */

const DEAD_MS = 3 * HOUR;
const JOURNAL = 400;

/** The channel is out of service at the provider for now. */
export const isDeadCh = (c: Pick<CatalogItem, "id">): boolean =>
  !!S.dead && Object.hasOwn(S.dead, c.id) && S.dead[c.id]! > Date.now();

/** Marks a channel out of service for three hours, or takes the mark away. */
export function markDead(id: ItemId, on = true): void {
  const now = Date.now();
  // Rebuilt on each call without the marks that have run out. With no prototype, the plain `in`
  // test below sees only real ids.
  const dead: Record<ItemId, number> = Object.create(null);
  for (const [k, until] of Object.entries(S.dead ?? {})) if (until > now) dead[k] = until;
  const had = id in dead;
  S.dead = dead;
  if (on) dead[id] = now + DEAD_MS;
  else if (had) delete dead[id];
  else return;
  // Reached only when a mark was set or removed: clearing a channel that had none neither saves
  // nor tells anyone.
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
    // An empty reason or format, or a code of 0, isn't tallied.
    if (key) map[key] = (Object.hasOwn(map, key) ? map[key]! : 0) + 1;
  };
  entry.t = Date.now();
  count(entry.d, utcDay());
  count(entry.r, reason);
  count(entry.c, code);
  count(entry.f, fmt);
  count(entry.m, mode);
  const ids = Object.keys(all);
  // The entry at hand has just been stamped, so the channels cut longest ago go first: of 403, the
  // three with the lowest `t`.
  if (ids.length > JOURNAL)
    for (const k of ids.sort((a, b) => all[a]!.t - all[b]!.t).slice(0, -JOURNAL)) delete all[k];
  // A day's age runs from its noon: the tally of the 1st goes once the 9th is past noon.
  for (const day of Object.keys(entry.d))
    if (new Date(`${day}T12:00`).getTime() < Date.now() - 8 * DAY) delete entry.d[day];
  save();
}

/** The channel failed three times today. */
export function cutToday(id: ItemId): boolean {
  const all = S.fl ?? {};
  const entry = Object.hasOwn(all, id) ? all[id]! : undefined;
  // Days are UTC, so the count starts anew at midnight UTC, not at local midnight.
  return !!entry && Date.now() - entry.t < DAY && (entry.d[utcDay()] ?? 0) >= 3;
}

/** Notes a cut of a live channel, and asks the account whether someone else is watching. */
export function liveCut(c: CatalogItem, say: (message: string) => void): void {
  later.noteCut(c);
  const ours = Math.max(1, activeConns(c));
  const src = srcOf(c);
  if (!src) return;
  // The answer may come after a change of channel, so it is said only while `c` is still the
  // current one. A failed check stays silent.
  later
    .onCut({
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
  // A "veille" failure still leads to the account check above, but can't add to the three of
  // `cutToday`.
  if (failure.reason !== "veille") journal(failure);
}

export function init(): void {
  player.on("fail", onFail).on("dead", (id) => {
    const c = st.byId.get(id);
    const src = c && srcOf(c);
    if (c) later.tel?.ev("dead", { ch: name(c), src: src ? srcLabel(src) : "" });
    log(`Chaîne hors service chez le fournisseur : ${c ? name(c) : id}`);
    markDead(id);
  });
}
