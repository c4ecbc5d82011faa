import { hash } from "../lib/hash";
import { opt, setOpt } from "../store";

/* The Google account that this device dealt with last. */

const markOf = (email: string): string => hash(email.trim().toLowerCase());

export function isLast(email: string): boolean {
  if (opt("gLast")) return opt("gLast") === markOf(email);
  // Older versions noted it among the marks of what the account shares, and only with its sources.
  const { who, par } = Object(opt("shared")) as { who?: string; par?: unknown };
  return who ? who === markOf(email) : !!par;
}

export function noteLast(email: string): void {
  if (email && opt("gLast") !== markOf(email)) void setOpt("gLast", markOf(email));
}
