import { encPw, resting } from "./persist";
import { decPw } from "./secrets";

/**
 * The backup of this device: all that it remembers but the catalogue and the sign-ins. Passwords are wrapped, and
 * so of use on this device only, unless `clear` asks for them as typed: for what the user takes elsewhere.
 */
export function exportData(clear = false): string {
  const settings = resting(clear ? (p) => decPw(p) || p : encPw);
  delete settings.cloud;
  delete (settings.o as Record<string, unknown>).trakt;
  return JSON.stringify({ v: 3, at: Date.now(), settings }, null, 1);
}
