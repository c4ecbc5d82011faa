import { type KeyIndex, keyIndex, remembering } from "../../web/js/lib/synckeys";
import type { CatalogItem, ItemId } from "../../web/js/types/catalog";
import { catalogue, type Diary, type Known, lasting, type Provider, type Witness } from "./world";

/** How many playlists were loaded anew: each time they have another token. */
let loads = 0;
/** The day by which the playlist names its channels for everybody. */
let day = 0;
export const nextDay = (): void => void day++;

/** What a person can do on a device, and what a run with the account does: each face in its own way. */
export interface Face extends Witness {
  /** A gesture of this person, as its key and value, done at this moment; nothing when it isn't possible here. */
  act(now: number): readonly [key: string, value: string] | undefined;
  /** Subscriptions came or went. */
  bring(providers: readonly Provider[]): void;
  stamp(now: number): void;
  /** Takes what the account says; the text to write, when it is worth it. `truth` is the time as Google tells it. */
  sync(text: string, now: number, truth: number): string | undefined;
  /** The account holds that text now. */
  wrote(text: string): void;
  save(): string;
  load(text: string): void;
}

/** The catalogue of a device as it is now. */
export class Shelf {
  items: CatalogItem[] = [];
  private sources = new Map<string, Provider>();
  private tokens = new Map<string, string>();
  private base!: KeyIndex;
  private ids = 0;
  /** The keys of channels by their addresses: their first names here stay in them. */
  private first = new Map<string, string>();

  constructor(providers: readonly Provider[]) {
    this.bring(providers);
  }

  /** Leaves the device with these subscriptions. One that was gone comes back under a new id. */
  bring(providers: readonly Provider[]): void {
    for (const [id, p] of this.sources) if (!providers.includes(p)) this.sources.delete(id);
    const held = [...this.sources.values()];
    this.day = day;
    for (const p of providers) {
      if (held.includes(p)) continue;
      const id = this.nextId();
      this.sources.set(id, p);
      this.tokens.set(id, `t${loads++}`);
    }
    this.fill();
  }

  rev = 0;
  private day = 0;

  private fill(): void {
    this.rev++;
    const index = (items: CatalogItem[]) =>
      keyIndex(items, (c) => {
        const h = this.sources.get(c.s ?? "a")!;
        return { kind: h === "list" ? "m3u" : "xt", h };
      });
    const all = catalogue(this.sources, (id) => this.tokens.get(id)!, this.day);
    const named = all.filter((c) => c.url && c.tvg);
    for (const c of named) c._k = this.first.get(lasting(c.url!));
    const { k, here: inList, at, renamed } = index(all);
    for (const c of named) this.first.set(lasting(c.url!), c._k!);
    // The trash keeps what its subscription took along.
    const here = (key: string) =>
      inList(key) || [...this.bin].find((binned) => lasting(binned) === lasting(key)) || "";
    for (const key of [...this.bin]) if (this.bin.delete(key)) this.bin.add(here(key) || key);
    this.items = all.filter((c) => !this.bin.has(k(c.id)));
    this.base = { ...index(this.items), k, here, at, renamed };
  }

  /** Keys of the items in the trash. */
  readonly bin = new Set<string>();

  /** Moves what has this key to the trash, or back. */
  discard(key: string, on: boolean): void {
    if (on) this.bin.add(key);
    else this.bin.delete(key);
    this.fill();
  }

  private nextId(): string {
    return this.ids++ ? `b${this.ids}` : "a";
  }

  index(ks?: Record<ItemId, string>): KeyIndex {
    return remembering(this.base, ks);
  }

  byId(id: ItemId): CatalogItem | undefined {
    return this.items.find((c) => c.id === id);
  }
}

/** What the account holds, and the gestures that went into it. */
export interface File {
  text: string;
  known: Known;
}

/** One device of the household, with its clock, its storage and its bad days. */
export class Device {
  known = new Set<number>();
  private stored: File;
  /** The account as the run in progress read it. */
  private read: File | undefined;
  /** Whether it ever shared anything. */
  joined = false;

  constructor(
    readonly face: Face,
    /** How wrong the clock is, ms. */
    public skew: number,
  ) {
    this.stored = { text: face.save(), known: new Set() };
  }

  act(now: number, diary: Diary): void {
    const done = this.face.act(now + this.skew);
    if (done) this.known.add(diary.note(done, this.known, !this.joined));
    if (this.joined) this.face.stamp(now + this.skew);
  }

  bring(providers: readonly Provider[], now: number): void {
    this.face.bring(providers);
    if (this.joined) this.face.stamp(now + this.skew);
  }

  /** A run asks the account, and others go on while it waits. */
  begin(file: File, now: number): void {
    this.face.stamp(now + this.skew);
    if (!this.joined) this.save();
    this.joined = true;
    this.read = file;
  }

  /** The new content of the account, when there is any and it can be written. */
  end(now: number, online: boolean): File | undefined {
    if (!this.read) return;
    const text = this.face.sync(this.read.text, now + this.skew, now);
    for (const n of this.read.known) this.known.add(n);
    this.read = undefined;
    if (text === undefined || !online) return;
    this.face.wrote(text);
    return { text, known: new Set(this.known) };
  }

  save(): void {
    this.stored = { text: this.face.save(), known: new Set(this.known) };
  }

  /** Starts again from what was saved last. */
  restart(): void {
    this.read = undefined;
    this.face.load(this.stored.text);
    this.known = new Set(this.stored.known);
  }
}
