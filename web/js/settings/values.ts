import { tell } from "../changes";
import { type Options, opt, S, type State, save, setOpt } from "../store";
import type { Change } from "../types/changes";

/* What the rows of the settings change: options, fields of the state, and what the account may bring here. */

/** Fields of the state that are settings, with what else changes with them. */
const FIELDS = {
  acc: "look",
  bg: "look",
  tx: "look",
  z: "look",
  sort: "catalogue",
  lockAuto: "catalogue",
  eu: "sources",
  ei: "sources",
  pad: null,
  tmdb: null,
} as const satisfies { [K in keyof State]?: Change | null };

type Field = keyof typeof FIELDS;
type Received = "fav" | "pos" | "hist" | "ren";

export type Values = Options & Pick<State, Field> & Record<`sy.${Received}`, boolean>;
export type Key = {
  [K in keyof Values]-?: Values[K] extends boolean | number | string ? K : never;
}[keyof Values];

const isField = (k: Key): k is Field => Object.hasOwn(FIELDS, k);
/** The kind of data that a key of the account's stands for. */
const received = (k: Key): string => (k.startsWith("sy.") ? k.slice(3) : "");

export function stored(k: Key): boolean | number | string {
  const kind = received(k);
  if (kind) return !opt("syncNo")[kind];
  return isField(k) ? S[k] : (opt(k as keyof Options) as string);
}

/** Stores a value and tells of it. Settles with the reason when the host refuses it. */
export function change(k: Key, v: boolean | number | string): Promise<string> {
  const kind = received(k);
  if (kind) {
    const { [kind]: _, ...others } = opt("syncNo");
    return setOpt("syncNo", v ? others : { ...others, [kind]: true });
  }
  if (!isField(k)) return setOpt(k as keyof Options, v as never);
  Object.assign(S, { [k]: v });
  save();
  const more = FIELDS[k];
  if (more) tell(more);
  return Promise.resolve("");
}
