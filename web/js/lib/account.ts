import type { AccountInfo, SourceKind } from "../types/catalog";
import { month, s } from "./locale";
import { DAY } from "./units";

/** Days until `exp`, a started one included; 0 or less once it is past. */
export const daysLeft = (exp: number, now: number): number => Math.ceil((exp - now) / DAY);

/** One line of an account's state: the text, its detail, and how it is coloured. */
export interface Cell {
  t: string;
  d: string;
  cls: "" | "ok" | "warn" | "bad";
}

/** How the provider's server answered: absent while it is being asked, `na` for sources that can't be asked. */
export type Check = { ms: number } | { err: true } | { na: Exclude<SourceKind, "xt"> } | undefined;

const cell = (t: string, d = "", cls: Cell["cls"] = ""): Cell => ({ t, d, cls });

function state(info?: AccountInfo | null): Cell {
  if (!info) return cell("Inconnu");
  if (info.status && !/\bactive\b/i.test(info.status)) return cell(info.status, "", "bad");
  return cell(info.trial ? "Essai" : "Actif", "", "ok");
}

function expiry(info: AccountInfo | null | undefined, now: number): Cell {
  if (!info?.exp) return cell(info ? "Illimité" : "–");
  const days = daysLeft(info.exp, now);
  const end = new Date(info.exp);
  const date = `${end.getDate()} ${month(end.getMonth())} ${end.getFullYear()}`;
  if (days <= 0) return cell("Expiré", `depuis le ${date}`, "bad");
  return cell(
    days === 1 ? "1 jour" : `${days} jours`,
    `jusqu'au ${date}`,
    days <= 2 ? "bad" : days <= 7 ? "warn" : "ok",
  );
}

function connections(info?: AccountInfo | null): Cell {
  if (!info) return cell("–");
  const { maxc, act } = info;
  if (!maxc) return cell(`${act} utilisée${s(act)}`);
  return cell(`${act} utilisée${s(act)} sur ${maxc}`, "", act < maxc ? "" : "warn");
}

function server(check: Check): Cell {
  if (!check) return cell("Vérification…");
  // A portal tells its state when its channels are loaded, and isn't asked in between.
  if ("na" in check && check.na === "stk") return cell("Portail MAG", "état du dernier chargement");
  if ("na" in check) return cell("Liste M3U", "pas d'informations de compte");
  if ("err" in check) return cell("Injoignable", "réseau ou fournisseur hors ligne", "bad");
  return cell("Joignable", `répond en ${check.ms} ms`, check.ms > 3000 ? "warn" : "ok");
}

/** A subscription as a person reads it. */
export const summary = (
  info: AccountInfo | null | undefined,
  now: number,
  check?: Check,
): Record<"state" | "exp" | "conn" | "srv", Cell> => ({
  state: state(info),
  exp: expiry(info, now),
  conn: connections(info),
  srv: server(check),
});

/** The message for a subscription that has ended or ends within a week. */
export function expiryWarning(
  label: string,
  exp: number | undefined,
  now: number,
): { text: string; kind: "err" | "warn" } | null {
  if (!exp) return null;
  const days = daysLeft(exp, now);
  if (days > 7) return null;
  if (days <= 0) return { text: `Abonnement « ${label} » expiré`, kind: "err" };
  return { text: `Abonnement « ${label} » : plus que ${days} jour${days > 1 ? "s" : ""}`, kind: "warn" };
}
