import type { Programme } from "../types/guide";
import type { PlayerInfo } from "../types/playback";

/** `n…` is the present programme, `x…` the next. */
type Texts = Pick<PlayerInfo, "nt" | "ns" | "ne" | "nd" | "ncat" | "xt">;

/** Said to who would leave a recording that has the only connection. */
export const TIED = "Vous regardez l'enregistrement : Retour pour une autre chaîne";

/** What the host's player shows of the present programme and the one after it, for every face. */
export const onAirInfo = (now?: Programme | null, next?: Programme | null): Texts => ({
  nt: now?.t ?? "",
  ns: now?.s ?? 0,
  ne: now?.e ?? 0,
  nd: (now?.d ?? "").slice(0, 400),
  ncat: now?.c ?? "",
  xt: next?.t ?? "",
});
