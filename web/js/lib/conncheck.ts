import type { Source } from "../types/catalog";
import type { AccountAnswer } from "../types/ctx";
import { isFull } from "./conns";
import type { Refusal } from "./refusals";
import { xtBase, xtCheck } from "./xtream";

/* Why a channel keeps cutting, as the account tells it: it is asked when it happens, and what it says is shown at once. */

const WINDOW = 180_000;
const PAUSE = 600_000;

export interface Cut {
  /** The source of the channel. */
  src: Source | null | undefined;
  label: string;
  getJson(url: string): Promise<unknown>;
  /** Connections to the channel's provider that this device holds, that of the channel included. */
  ours: number;
  /** What is learnt of a second stream on this device. */
  dual?: boolean | undefined;
  chan: string;
}

let recent: number[] = [];
/** When each subscription was asked last. */
const asked = new Map<string, number>();

/**
 * Told of every cut of a live channel. From the second one in three minutes on it asks the account, every ten minutes
 * at most once it has answered. It answers with a sentence for the user, or nothing.
 */
export async function onCut(
  { src, label, getJson, ours, dual, chan }: Cut,
  now = Date.now(),
): Promise<string> {
  recent = [...recent.filter((at) => now - at < WINDOW), now];
  if (src?.kind !== "xt" || recent.length < 2 || now - (asked.get(src.id) ?? 0) < PAUSE) return "";
  asked.set(src.id, now);
  try {
    return connMessage((await getJson(xtBase(src))) as AccountAnswer, label, ours, chan, dual);
  } catch {
    asked.delete(src.id);
    return "";
  }
}

/** What the state of an account says about a channel that cuts. */
export function connMessage(
  answer: AccountAnswer | null | undefined,
  label = "",
  ours = 0,
  chan = "",
  dual?: boolean,
): string {
  const info = answer?.user_info;
  if (!info) return "";
  const named = label && ` « ${label} »`;
  const status = String(info["status"] ?? "");
  if (status && !/\bactive\b/i.test(status))
    return `Abonnement${named} : ${status}. Le fournisseur coupe la lecture.`;
  try {
    xtCheck(answer);
  } catch (e) {
    return `Abonnement${named} : ${(e as Refusal).message}. Le fournisseur coupe la lecture.`;
  }

  const [active, allowed] = [Number(info["active_cons"]) || 0, Number(info["max_connections"]) || 0];
  const others = Math.max(0, active - ours);
  if (allowed && others && active >= allowed) {
    const [used, close] = others > 1 ? ["autres sont utilisées", "les"] : ["autre est utilisée", "la"];
    return `Votre abonnement${named} autorise ${allowed} connexion${allowed > 1 ? "s" : ""} et ${others} ${used} ailleurs (autre appareil ou lecteur) : fermez-${close}, c'est ce qui fait couper la chaîne.`;
  }
  if (isFull(ours - 1, allowed, dual))
    return `Vos enregistrements ou vos autres lectures occupent votre abonnement${named} : c'est ce qui fait couper la chaîne. Arrêtez-en un pour la regarder.`;
  // It may be the recording beside it, or the channel.
  if (ours > 1 && !allowed && dual === undefined) return "";
  const what = chan ? `« ${chan} »` : "Cette chaîne";
  return `${what} coupe chez le fournisseur : votre abonnement${named} n'est pas en cause${others ? "" : " (aucun autre appareil connecté)"}. Essayez une autre version de la chaîne (FHD, HD…) ou réessayez plus tard.`;
}
