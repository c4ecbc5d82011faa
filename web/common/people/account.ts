import { hash } from "../../js/lib/hash";
import { srcKey } from "../../js/lib/syncshared";
import { opt, setOpt } from "../../js/store";
import type { Source } from "../../js/types/catalog";

/* The Google account that this device dealt with last. */

const markOf = (email: string): string => hash(email.trim().toLowerCase());

export function isLast(email: string): boolean {
  if (opt("gLast")) return opt("gLast") === markOf(email);
  // Older versions noted it among the marks of what the account shares, and only with its sources.
  const { who, par } = Object(opt("shared")) as { who?: string; par?: unknown };
  return who ? who === markOf(email) : !!par;
}

let follow = (): boolean => false;
/** Whether other devices take over what is changed on this one, as far as a text may promise it. */
export const isShared = (): boolean => follow() || !!opt("syncDir");
/** The parental code and the locks follow with an account alone. */
export const isSignedIn = (): boolean => follow();
/** Each face knows its account in its own way. */
export function sharedWhen(signedIn: () => boolean): void {
  follow = signedIn;
}

/** A source is removed. While nobody is signed in, it goes from this device alone: the next sign-in brings it back. */
export function noteRemoved(source: Source): void {
  const marks = opt("shared") ?? {};
  const key = srcKey(source);
  const mark = marks.srcs?.[key];
  if (follow() || !mark?.here) return;
  void setOpt("shared", { ...marks, srcs: { ...marks.srcs, [key]: { ...mark, here: 0 } } });
}

export function noteLast(email: string): void {
  if (email && opt("gLast") !== markOf(email)) void setOpt("gLast", markOf(email));
}
