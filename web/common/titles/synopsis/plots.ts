import { isRow } from "../../../js/lib/told";
import { S } from "../../../js/store";
import { keep } from "../titlecache";
import type { Actor, TmdbInfo } from "../tmdb";

/** What the sources tell of a title. Texts that aren't known are empty. */
export interface Synopsis extends Omit<TmdbInfo, "castP" | "coll"> {
  castP?: Actor[];
  /** The film's saga, as TMDB has it. */
  coll?: TmdbInfo["coll"];
  /** Who told the plot. */
  src: string;
  /** Why there is no plot: each source's reason. */
  why: string;
  /** When it was looked up. */
  at: number;
  /** Some source couldn't be asked: it isn't kept, and worth another try later. */
  tmp?: true;
}

export const BLANK: Synopsis = {
  plot: "",
  rating: 0,
  genres: "",
  year: "",
  poster: "",
  cast: "",
  backdrop: "",
  logo: "",
  src: "",
  why: "",
  at: 0,
};

const MOST = 500;

export function stored(key: string): Synopsis | undefined {
  const entry = S.syn[key];
  return isRow(entry) ? { ...BLANK, ...entry } : undefined;
}

export const store = (key: string, entry: Partial<Synopsis>): void => keep(S.syn, key, entry, MOST);
