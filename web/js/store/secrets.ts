import { bare } from "../lib/objects";
import type { Source } from "../types/catalog";
import type { DatedValue, SharedData } from "../types/sync";
import { SECRET_OPTS } from "./options";

/** Wrapped form of each secret seen in this run: the host is asked once for each. */
const wrapped = new Map<string, string>();

export const isWrapped = (v: unknown): v is string => typeof v === "string" && v.startsWith("v1:");

/** The form in which a secret rests. Clear when the host offers no protection. */
export function wrap(p: string): string {
  if (!p || isWrapped(p) || !globalThis.appx?.secEnc) return p;
  const known = wrapped.get(p);
  if (known) return known;
  try {
    const w = globalThis.appx.secEnc(p);
    if (!w) return p;
    wrapped.set(p, w);
    return w;
  } catch {
    return p;
  }
}

/** The clear form of a stored secret. Empty when the host can't unwrap it; a clear value comes back as it is. */
export function decPw(p: string | null | undefined): string {
  if (!p || !isWrapped(p)) return p ?? "";
  try {
    const clear = globalThis.appx?.secDec?.(p);
    if (!clear) return "";
    wrapped.set(clear, p);
    return clear;
  } catch {
    return "";
  }
}

/**
 * Where a source keeps a password that this start could not unwrap, until another start can or a new one is typed.
 * A symbol: copies of the source carry it along, and no text ever shows it.
 */
const LOCKED = Symbol("locked password");
type Kept = Source & { [LOCKED]?: string };

/** Makes a stored source's password clear, or keeps it aside. */
export function openSource(s: Source): void {
  if (!isWrapped(s.p)) return;
  const clear = decPw(s.p);
  if (!clear) (s as Kept)[LOCKED] = s.p;
  s.p = clear;
}

/** Whether a source has a password that this start couldn't unwrap. */
export const isLocked = (s: Source): boolean => !s.p && !!(s as Kept)[LOCKED];

/** What to store as a source's password: `form` makes it of the clear one. */
export function restingPw(s: Source, form: (clear: string) => string): string | undefined {
  if (!s.p) return (s as Kept)[LOCKED] ?? s.p;
  delete (s as Kept)[LOCKED];
  return form(s.p);
}

/**
 * The marks of what the account shares hold some keys a second time: the same marks with these in another form. One
 * that has none is left out, or it would reach the other devices wrapped.
 */
export function sharedSecrets(
  marks: Partial<SharedData>,
  form: (key: string) => string,
): Partial<SharedData> {
  const changed = <T>(mark: DatedValue<T>): DatedValue<T> | null => {
    const [v, at] = mark;
    if (!v || typeof v !== "string") return mark;
    const other = form(v);
    return other ? [other as T, at] : null;
  };
  const set = bare(marks.set);
  for (const k of SECRET_OPTS) {
    const mark = set[k] && changed(set[k]);
    if (mark) set[k] = mark;
    else delete set[k];
  }
  return { ...marks, ...(marks.set && { set }), ...(marks.tmdb && { tmdb: changed(marks.tmdb) }) };
}
