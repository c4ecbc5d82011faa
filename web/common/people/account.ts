import { hash } from "../../js/lib/hash";
import { opt, setOpt } from "../../js/store";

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
/** Each face knows its account in its own way. */
export function sharedWhen(signedIn: () => boolean): void {
  follow = signedIn;
}

export function noteLast(email: string): void {
  if (email && opt("gLast") !== markOf(email)) void setOpt("gLast", markOf(email));
}
