/*
 * Plays what belongs to the account as a whole, such as sources, options, the pin and reminders,
 * and runs the app's engine on it. `act` changes `S` directly, `stamp` and `apply` pass the work
 * to the engine, and `shown` tells the result under the keys that `act` uses. The engine is given
 * `S` itself, so its fields may be replaced but the object must stay the same.
 */
import {
  makeShared,
  type SharedEngine,
  type SharedRun,
  type SharedState,
} from "../../web/js/lib/sharedengine";
import { keyIndex } from "../../web/js/lib/synckeys";
import type { Source } from "../../web/js/types/catalog";
import type { SharedData } from "../../web/js/types/sync";
import type { Dice } from "./world";

const KEYS = ["skip", "lang", "likes"];
/**
 * Holds the single item "x1", to which the reminders made in `act` point.
 */
const idx = keyIndex([{ id: "x1", name: "", logo: "", group: "", tvg: "", x: 1 }], () => ({
  kind: "xt",
  h: "one",
}));

/** The part of a device that belongs to the account as a whole. */
export class Shared {
  S: SharedState = {
    srcs: [],
    o: { lang: "fr" },
    ord: [],
    pin: "",
    lock: [],
    lockAuto: true,
    tmdb: "",
    rem: [],
  };
  /**
   * Counts attempts, so a load that fails is in it too.
   */
  loads = 0;
  private ids = 0;
  private engine: SharedEngine;

  /** `busy` happens while a source is loaded, which takes a while. */
  constructor(
    private dice: Dice,
    now: () => number,
    trueNow: () => number,
    busy: () => void,
  ) {
    const load = async () => {
      this.loads++;
      // Lets other work go on first, so `busy` strikes while the engine is waiting for the source.
      await null;
      busy();
      if (dice.chance(0.1)) throw new Error("no answer");
    };
    this.engine = makeShared({
      S: this.S,
      now,
      trueNow,
      setOpts: (values) => this.set(values),
      email: () => "Home@Example.org ",
      srcsOn: () => true,
      setsOn: () => true,
      options: { skip: 10, lang: "fr", likes: undefined },
      toast: () => {},
      // The source is in the list before it loads and stays there when loading fails, as the error
      // is swallowed here.
      addSrc: (d, p) => {
        this.S.srcs.push({ ...d, p, id: `s${this.ids++}`, at: 0 });
        return load().catch(() => {});
      },
      // Compares objects, so it needs the very source that is in the list.
      removeSrc: (s) => {
        this.S.srcs = this.S.srcs.filter((other) => other !== s);
      },
      // Without a new `p` the old one stays. Unlike in `addSrc`, a failed load reaches the caller,
      // with the new values already in place.
      updateSrc: (s, d, p) => {
        Object.assign(s, d, p && { p });
        return load();
      },
    });
  }

  set(values: object): void {
    this.S.o = { ...this.S.o, ...values };
  }

  add(n: number, p: string): void {
    this.S.srcs.push({ id: `s${this.ids++}`, kind: "xt", h: `http://p${n}/`, u: "me", p, name: "", at: 0 });
  }

  act(): [string, string] {
    const { S, dice } = this;
    const key = dice.pick(KEYS);
    const n = 1 + dice.below(3);
    const host = `http://p${n}/`;
    // A source is known by its host here, as ids are given out by each device for itself.
    const held = S.srcs.filter((s) => s.h === host);
    const does: (() => [string, string])[] = [
      () => {
        this.set({ [key]: dice.below(1e6) });
        return [`set ${key}`, String(S.o[key])];
      },
      () => {
        S.tmdb = `k${dice.below(1e6)}`;
        return ["tmdb", S.tmdb];
      },
      () => {
        S.pin = S.pin && dice.chance(0.3) ? "" : `pin${dice.below(1e6)}`;
        return ["pin", S.pin];
      },
      () => {
        if (!held.length) this.add(n, `p${dice.below(1e6)}`);
        else if (dice.chance(0.3)) S.srcs = S.srcs.filter((s) => !held.includes(s));
        else if (dice.chance(0.5)) held[0]!.p = `p${dice.below(1e6)}`;
        else held[0]!.name = `n${dice.below(1e6)}`;
        // Told from the state after the gesture: "" when the source is gone, "p5 " when it has `p`
        // "p5" and no name.
        return [`src ${n}`, this.tell(S.srcs.find((s) => s.h === host))];
      },
      () => {
        const id = `r${dice.below(4)}`;
        const on = !S.rem.some((r) => r.id === id);
        const others = S.rem.filter((r) => r.id !== id);
        S.rem = on ? [...others, { id, cid: "x1", s: 4e12, t: "", name: "" }] : others;
        return [`rem ${id}`, on ? "true" : ""];
      },
    ];
    return dice.pick(does)();
  }

  private tell = (s?: Source) => (s ? `${s.p} ${s.name}` : "");

  stamp = (): Promise<Partial<SharedData>> => this.engine.stamp(idx);
  apply = (local: Partial<SharedData>, remote?: SharedData): Promise<SharedRun> =>
    this.engine.apply(local, remote, idx);

  shown(): Record<string, string> {
    const { S } = this;
    const out: Record<string, string> = { tmdb: S.tmdb, pin: S.pin };
    // "fr" is the value from the start and no gesture's doing, so it is left out.
    for (const key of KEYS) if (S.o[key] !== "fr") out[`set ${key}`] = String(S.o[key] ?? "");
    for (const s of S.srcs) out[`src ${s.h![8]}`] = this.tell(s);
    for (const r of S.rem) out[`rem ${r.id}`] = "true";
    return out;
  }

  save = (): string => JSON.stringify(this.S);
  load(text: string): void {
    // Fills the object the engine already has; a new one would leave the engine working on the old
    // state.
    Object.assign(this.S, JSON.parse(text));
  }
}
