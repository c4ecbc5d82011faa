import { mix } from "./hash";

/**
 * A `Map` of texts for whole catalogues. Every text that was once looked up in a `Map`, a `Set` or an object stands in a
 * table of the browser, and a hundred thousand of them stop the page for long whenever it tidies its memory. Those
 * looked up here don't.
 */
export class TextMap<T> {
  private keys: string[] = [];
  private hashes: number[] = [];
  private values: T[] = [];
  /** Places in these, from 1. That of a text is where its hash says, or the first free one after it. */
  private places: Uint32Array;

  /** With `room` for so many texts it needn't grow on the way: that takes as long as all of them at once. */
  constructor(entries: readonly (readonly [string, T])[] = [], room = entries.length) {
    let size = 64;
    while (size < 2 * room) size *= 2;
    this.places = new Uint32Array(size);
    for (const [text, value] of entries) this.set(text, value);
  }

  /** Where the place of a text is, or would be. */
  private at(text: string, hash: number): number {
    const { places } = this;
    for (let at = hash; ; at++) {
      const place = places[(at %= places.length)]!;
      if (!place || (this.hashes[place - 1] === hash && this.keys[place - 1] === text)) return at;
    }
  }

  private grow(): void {
    const { hashes } = this;
    const places = new Uint32Array(4 * this.places.length);
    for (let i = 0; i < hashes.length; i++) {
      let at = hashes[i]! % places.length;
      while (places[at]) at = (at + 1) % places.length;
      places[at] = i + 1;
    }
    this.places = places;
  }

  get size(): number {
    return this.keys.length;
  }

  set(text: string, value: T): void {
    if (2 * this.keys.length >= this.places.length) this.grow();
    const hash = hashOf(text);
    const at = this.at(text, hash);
    if (!this.places[at]) {
      this.places[at] = this.keys.push(text);
      this.hashes.push(hash);
    }
    this.values[this.places[at]! - 1] = value;
  }

  get(text: string): T | undefined {
    const place = this.places[this.at(text, hashOf(text))];
    return place ? this.values[place - 1] : undefined;
  }

  has(text: string): boolean {
    return !!this.places[this.at(text, hashOf(text))];
  }
}

/** Of 30 bits, which a browser keeps in place. An element of the page may lack the id that is looked up. */
const hashOf = (text: string | undefined): number => mix(text ?? "") >>> 2;
