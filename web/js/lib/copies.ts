import type { Source } from "../types/catalog";
import { type Backup, readBackup } from "./backup";
import { accountOf } from "./deleted";
import { localTime } from "./localtime";
import { type Bag, isBag } from "./objects";

/* The copies of a device that its host keeps, and the code that opens them: the device may have forgotten its own. */

const dateOf = (name: string): string => /\d{4}-\d\d-\d\d/.exec(name)?.[0] ?? "";

/** The name of a copy. Some hosts tell nothing else of it. */
export const nameOf = (entry: { name: string } | string): string =>
  typeof entry === "string" ? entry : entry.name;

const NAMED = /^(auto|avant-maj)-(\d{4})-(\d\d)-(\d\d)(?:-v([\d.]+))?/;

/** What a backup of the host is called for its user. */
export function labelOf(name: string): string {
  const [, kind, y, m, d, version = ""] = NAMED.exec(name.replace(/\.json$/, "")) ?? [];
  if (!kind) return name;
  return `${d}/${m}/${y} · ${kind === "auto" ? "sauvegarde du jour" : `avant la mise à jour ${version}`.trim()}`;
}

const now = (): string => localTime().slice(0, 10);

/**
 * Names of copies, the newest first. Those dated later than `today` were made by a clock that was wrong: they come
 * last. The copy of a day is made anew with each new code, and so comes before one that an update made on that day.
 */
export function newestFirst(names: readonly string[], today = now()): string[] {
  const isAhead = (name: string) => Number(dateOf(name) > today);
  const isDaily = (name: string) => Number(name.startsWith("auto"));
  return [...names].sort(
    (a, b) =>
      isAhead(a) - isAhead(b) ||
      dateOf(b).localeCompare(dateOf(a)) ||
      isDaily(b) - isDaily(a) ||
      b.localeCompare(a),
  );
}

const sourcesOf = ({ srcs }: Bag): Source[] =>
  Array.isArray(srcs) ? srcs.filter((s): s is Source => isBag(s)) : [];

/**
 * Whether the host has a copy of today. Where this device knows of none, it was made before everything was forgotten
 * here: one of what is there now must not take its place. A host that doesn't answer may have one.
 */
export async function hasToday(host = globalThis.appx): Promise<boolean> {
  const list = host?.backupList ? await host.backupList().catch(() => null) : [];
  return !list || list.some((entry) => nameOf(entry).startsWith(`auto-${now()}`));
}

/** Whether a backup is a copy of the host's. Older ones carry no mark, but passwords that only it can read. */
export function isKept({ settings, kept }: Backup): boolean {
  const secrets = [settings["tmdb"], ...sourcesOf(settings).map((s) => s.p)].filter((v) => !!v);
  return !!kept || (!!secrets.length && secrets.every((v) => String(v).startsWith("v1:")));
}

/** The sources that somebody has an account for. */
const accounts = (settings: Bag): Source[] =>
  sourcesOf(settings).filter(({ kind, url }) => kind !== "m3u" || /[?&]username=/i.test(url ?? ""));

/** What names the subscriptions. Lists that anybody can add count only where there is nothing else. */
function subscriptions(settings: Bag): string[] {
  const all = sourcesOf(settings);
  const own = accounts(settings);
  return (own.length ? own : all).map((s) => (s.h || s.url ? accountOf(s) : `file|${s.name}`));
}

const pinIn = ({ pin }: Bag): string => (typeof pin === "string" ? pin : "");

/**
 * The code that a copy of the host's asks for, as it is stored; empty for none. It is that of the newest copy with one
 * of its subscriptions: so a copy from before the code is closed too, and a code that was given up isn't asked for.
 */
export async function codeOf(settings: Bag, host = globalThis.appx): Promise<string> {
  const wanted = new Set(subscriptions(settings));
  const list = wanted.size ? await host?.backupList?.().catch(() => []) : [];
  const today = now();
  let isOpen = false;
  for (const name of newestFirst((list ?? []).map(nameOf), today)) {
    // Who puts the clock back to the time before the code has later copies too: they still know it.
    if (isOpen && dateOf(name) <= today) continue;
    const copy = readBackup((await host?.backupRead?.(name).catch(() => "")) ?? "")?.settings;
    if (!copy || !subscriptions(copy).some((key) => wanted.has(key))) continue;
    if (pinIn(copy)) return pinIn(copy);
    isOpen = true;
  }
  return isOpen ? "" : pinIn(settings);
}

/**
 * The code of what else the host keeps: that of its newest copy. One that has only lists which anybody can add counts
 * where there is no other.
 */
export async function hostCode(host = globalThis.appx): Promise<string> {
  const list = await host?.backupList?.().catch(() => []);
  let newest: Bag | undefined;
  for (const name of newestFirst((list ?? []).map(nameOf))) {
    const copy = readBackup((await host?.backupRead?.(name).catch(() => "")) ?? "")?.settings;
    if (copy && accounts(copy).length) return codeOf(copy, host);
    newest ??= copy;
  }
  return newest ? codeOf(newest, host) : "";
}
