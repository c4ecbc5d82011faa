import type { DeviceKind, DeviceRecord, SeenEntry } from "../types/sync";
import { dateOf, isAhead } from "./gestures";
import { bare, isBag, same } from "./objects";
import { DAY, HOUR } from "./units";

/* The devices of an account: which can be reached on the local network, and which were there lately. */

const REACHED = 30 * DAY;
const SEEN = 60 * DAY;
const NAME = 40;
const ORDER: readonly string[] = ["tv", "pc", "phone"] satisfies DeviceKind[];

type Devices = Record<string, DeviceRecord>;
const offers = (d: Partial<DeviceRecord>): boolean => !!d.urls?.length && !!d.k;

/** The entries of a map that are younger than `age`. */
function fresh<T extends { at: number }>(map: unknown, age: number, now: number): Record<string, T> {
  const out = bare<T>();
  for (const [id, e] of Object.entries(isBag(map) ? map : {}))
    if (isBag(e) && dateOf(e["at"]) && now - dateOf(e["at"]) < age) out[id] = e as T;
  return out;
}

/** The reachable devices with this one: its record, or its id alone when its phone page is off. */
export function mergeDevs(
  remote: Devices | null | undefined,
  mine: Partial<DeviceRecord> | null | undefined,
  now = Date.now(),
): Devices {
  const out = fresh<DeviceRecord>(remote, REACHED, now);
  if (!mine?.id) return out;
  if (offers(mine)) out[mine.id] = mine as DeviceRecord;
  else delete out[mine.id];
  return out;
}

/** Where playback can go on: televisions first, then PCs, then phones, those seen last first. */
export function targets(devs: Devices | null | undefined, myId: string): DeviceRecord[] {
  const place = ({ kind }: DeviceRecord) => (ORDER.includes(kind) ? ORDER.indexOf(kind) : ORDER.length);
  return Object.values(devs ?? {})
    .filter((d) => d && d.id !== myId && offers(d))
    .sort((a, b) => place(a) - place(b) || dateOf(b.at) - dateOf(a.at));
}

const KINDS: Record<string, string> = {
  tv: " (TV)",
  pc: " (PC)",
  phone: " (téléphone)",
} satisfies Record<DeviceKind, string>;

/** What a menu calls a device. */
export const labelOf = ({ name, kind }: DeviceRecord): string =>
  name + (Object.hasOwn(KINDS, kind) ? KINDS[kind] : "");

/** The address of an operation of a device's phone page; empty when `base` is none of its addresses. */
export function endpoint(base: string, path: string, k: string): string {
  const host = /^http:\/\/[^/]+/.exec(base)?.[0];
  return host ? `${host}/api/${path}?k=${encodeURIComponent(k)}` : "";
}

/** Sends a message to the first address of a device that takes it. */
export async function send(
  post: (url: string, text: string) => Promise<{ ok?: boolean } | null | undefined>,
  dev: DeviceRecord,
  path: string,
  body: unknown,
): Promise<boolean> {
  for (const base of dev.urls ?? []) {
    const url = endpoint(base, path, dev.k);
    if (!url) continue;
    try {
      if ((await post(url, JSON.stringify(body)))?.ok) return true;
    } catch {
      // The device may answer on another network.
    }
  }
  return false;
}

/** A device as its phone server tells it; nothing while nobody can reach it. */
export function recordOf(
  me: Pick<DeviceRecord, "id" | "name" | "kind">,
  info?: { on: boolean; urls: readonly string[]; token?: string } | null,
): Omit<DeviceRecord, "at"> | null {
  if (!info?.on || !info.urls.length) return null;
  const code = /[?&]k=([\da-f]+)/i.exec(info.urls[0]!)?.[1];
  return { ...me, urls: info.urls.slice(0, 3), k: code ?? info.token ?? "" };
}

/** This device's record to publish: the last one for a day while nothing changes, so that quiet runs write nothing. */
export function stampMine(
  prev: DeviceRecord | null | undefined,
  cur: Omit<DeviceRecord, "at"> | null | undefined,
  now = Date.now(),
): DeviceRecord | null {
  if (!cur) return null;
  const said = ({ name, kind, k, urls }: Omit<DeviceRecord, "at">) => [name, kind, k, urls];
  const holds = prev && same(said(prev), said(cur)) && now - dateOf(prev.at) < DAY;
  return holds && !isAhead(prev.at, now) ? prev : { ...cur, at: now };
}

/** The devices that took part lately, with this one. Its date holds for six hours. */
export function mergeSeen(
  remote: Record<string, SeenEntry> | null | undefined,
  me: { id: string; name: string; kind?: DeviceKind | "" } | null | undefined,
  now = Date.now(),
): Record<string, SeenEntry> {
  const out = bare<SeenEntry>();
  const entry = (name: unknown, kind: unknown, at: number): SeenEntry => ({
    name: String(name ?? "").slice(0, NAME),
    kind: (kind || "") as SeenEntry["kind"],
    at,
  });
  for (const [id, e] of Object.entries(fresh<SeenEntry>(remote, SEEN, now)))
    out[id] = entry(e.name, e.kind, dateOf(e.at));
  if (!me?.id) return out;
  const [held, mine] = [out[me.id], entry(me.name, me.kind, now)];
  const holds = held?.name === mine.name && now - held.at < 6 * HOUR && !isAhead(held.at, now);
  out[me.id] = holds ? { ...mine, at: held.at } : mine;
  return out;
}
