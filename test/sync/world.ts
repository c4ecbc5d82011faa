import type { CatalogItem, ItemType } from "../../web/js/types/catalog";

/** Numbers that look random and are the same for the same seed. */
export function dice(seed: number) {
  let a = seed * 2654435761 + 1;
  const next = (): number => {
    a = (a + 0x6d2b79f5) | 0;
    let t = Math.imul(a ^ (a >>> 15), 1 | a);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
  const below = (n: number) => Math.floor(next() * n);
  return {
    below,
    chance: (p: number) => next() < p,
    pick: <T>(list: readonly T[]): T => list[below(list.length)]!,
    shuffled: <T>(list: readonly T[]): T[] =>
      list
        .map((v) => [next(), v] as const)
        .sort((x, y) => x[0] - y[0])
        .map(([, v]) => v),
  };
}
export type Dice = ReturnType<typeof dice>;

export const PROVIDERS = ["one", "two", "list"] as const;
export type Provider = (typeof PROVIDERS)[number];

/** A key without the token, which differs from device to device. */
export const lasting = (key: string): string => key.replace(/\?token=\w+/, "");

/** What a thing is called in the diary: also without what changes in its name. */
export const plain = (key: string): string => lasting(key).replace(/ \(\d+\)/, "");

/**
 * The items of the subscriptions that a device has, each under the id that it got there. `token` is what the playlist
 * puts into its addresses, and `day` into the names of two versions of one channel.
 */
export function catalogue(
  sources: ReadonlyMap<string, Provider>,
  token = (_: string) => "",
  day = 0,
): CatalogItem[] {
  return [...sources].flatMap(([s, p]) => {
    const make = (type: ItemType, n: number): CatalogItem => ({
      id: `${s === "a" ? "" : `${s}:`}${p === "list" ? "c" : type[0]}${n}`,
      name: `${p} ${type} ${n}`,
      logo: "",
      group: `${type} ${n % 2}`,
      tvg: "",
      ...(type !== "live" && { type }),
      ...(type === "live" ? { x: n } : type === "film" ? { vid: n } : { sid: n }),
      ...(s !== "a" && { s }),
    });
    // The playlist names its first two channels alike.
    if (p === "list") {
      const films = [0, 1].map((n) => {
        const { vid: _, ...film } = make("film", n);
        return { ...film, id: `${film.id}f`, url: `http://list/${n}.mkv?token=${token(s)}` };
      });
      const channels = [0, 1, 2].map((n) => ({ ...make("live", n), name: `c${n || 1}`, tvg: `g${n || 1}` }));
      const versions = ["HD", "SD"].map((name, i) => ({
        ...make("live", 3 + i),
        ...{ name: `${name} (${day})`, tvg: "g", url: `http://list/${name}.ts?token=${token(s)}` },
      }));
      return [...channels, ...versions, ...films];
    }
    return [
      ...[0, 1, 2].map((n) => make("live", n)),
      ...[0, 1].map((n) => make("film", n)),
      make("serie", 0),
    ];
  });
}

/** A gesture on one thing: `key` names it, `value` is what the person wants it to be, empty for gone or off. */
interface Gesture {
  n: number;
  key: string;
  value: string;
  /** Gestures that the device knew of: this one comes after them, whatever the clocks say. */
  past: ReadonlySet<number>;
  /** It was done on a device that shared nothing yet, and has no date: any other one may stand above it. */
  found: boolean;
}

/** What a device dates only once it shares something. */
const UNDATED = /^ren |^skip$| (hide|group|in) /;

/** The numbers of the gestures that a device, or the account's document, knows of. */
export type Known = ReadonlySet<number>;

/** All that was done in a household, in its true order. */
export class Diary {
  private log: Gesture[] = [];

  /** Notes a gesture of a device that knows of `known`, and was `alone` until now; answers its number. */
  note([what, value]: readonly [string, string], known: Known, alone = false): number {
    const key = plain(what);
    const past = new Set(this.log.filter((g) => g.key === key && known.has(g.n)).map((g) => g.n));
    this.log.push({ n: this.log.length, key, value, past, found: alone && UNDATED.test(key) });
    return this.log.length - 1;
  }

  /**
   * What may hold for each thing in the end, from the gestures that some device still remembers: the last one, or with
   * `clocks` that were wrong any that was made without knowing of a later one.
   */
  wishes(known: Known, clocks: "right" | "wrong"): Map<string, string[]> {
    const out = new Map<string, Gesture[]>();
    for (const g of this.log) if (known.has(g.n)) out.set(g.key, [...(out.get(g.key) ?? []), g]);
    const last = (all: Gesture[]) => {
      const dated = all.filter((g) => !g.found);
      if (!dated.length) return all;
      const past = new Set(dated.flatMap((g) => [...g.past]));
      return clocks === "right" ? dated.slice(-1) : dated.filter((g) => !past.has(g.n));
    };
    return new Map([...out].map(([key, all]) => [key, last(all).map((g) => g.value)]));
  }
}

export interface Witness {
  /** What the device shows, each thing by the key of its gestures. */
  shown(): Record<string, string>;
  /** Whether a device of this kind, or in this state, has no such thing to show. */
  blind?(key: string, shown: Record<string, string>): boolean;
}

/** Fails unless all devices show the same, and nothing that wasn't wished. */
export function judge(devices: readonly Witness[], wishes: ReadonlyMap<string, readonly string[]>): void {
  const views = devices.map((device) => {
    const shown = Object.entries(device.shown()).map(([key, value]) => [plain(key), plain(value)] as const);
    return { device, shown: Object.fromEntries(shown) };
  });
  for (const key of new Set([...wishes.keys(), ...views.flatMap(({ shown }) => Object.keys(shown))])) {
    const seen = views
      .filter(({ device, shown }) => !device.blind?.(key, shown))
      .map(({ shown }) => shown[key] ?? "");
    // Nobody wishes for a last channel: it only has to be the same.
    const wanted = key.endsWith(" last") ? seen : (wishes.get(key) ?? [""]);
    if (seen.some((v) => v !== seen[0] || !wanted.includes(v)))
      throw new Error(`${key}: "${seen.join('", "')}", not "${wanted.join('" or "')}"`);
  }
}
