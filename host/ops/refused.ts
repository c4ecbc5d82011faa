import { hold } from "../../web/js/lib/objects";
import type { Cause } from "../../web/js/lib/refusals";

interface Refused {
  /** The provider's answer, or why there was none. */
  status: number;
  cause?: Cause | undefined;
  until: number;
}

/** A page asks at once. */
const KEPT = 3000;
const refused = new Map<string, Refused>();

/**
 * Remembers for a moment how a provider refused what a video element or ffmpeg asked for. Neither tells the page, and
 * providers ban those who ask again and again for what they refuse.
 */
export function noteRefused(url: string, status: number, cause?: Cause): void {
  hold(refused, url, { status, cause, until: Date.now() + KEPT }, 50);
}

/** The address is served. */
export const noteServed = (url: string): unknown => refused.delete(url);

export function justRefused(url: string): Refused | undefined {
  const last = refused.get(url);
  return last && Date.now() < last.until ? last : undefined;
}
