import type { Source } from "../types/catalog";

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

/** What to store as a source's password: `form` makes it of the clear one. */
export function restingPw(s: Source, form: (clear: string) => string): string | undefined {
  if (!s.p) return (s as Kept)[LOCKED] ?? s.p;
  delete (s as Kept)[LOCKED];
  return form(s.p);
}
