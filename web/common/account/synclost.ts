import { DAY } from "../../js/lib/units";
import { opt, setOpt } from "../../js/store";
import type { SyncTransport } from "../../js/types/sync";

/*
 * Since when exchanges with other devices fail. A drive that is plugged in late, or an evening without network, mends
 * itself; whoever hears nothing of a longer one believes that his things are elsewhere too.
 */

type Place = SyncTransport["id"];

/** Notes how an exchange ended. Of several that fail, the first one's date counts. */
export function noteExchange(place: Place, failed: boolean): void {
  const { [place]: since, ...others } = opt("syncLost");
  if (failed === !!since) return;
  void setOpt("syncLost", failed ? { ...others, [place]: Date.now() } : others);
}

/** Since when nothing was exchanged; 0 while all is well. */
export const lostSince = (place: Place): number => opt("syncLost")[place] ?? 0;

/** Whether that is for longer than a day. */
export const isLost = (place: Place, now: number): boolean =>
  lostSince(place) > 0 && now - lostSince(place) > DAY;
