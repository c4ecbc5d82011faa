import type { AccountInfo } from "../types/catalog";
import type { PlaybackFailure } from "../types/playback";
import { adviceOn, type Cause, causeOf, helpFor, isAccount, isFull } from "./refusals";
import { DAY } from "./units";

/* Where a problem comes from, in one sentence: the subscription, the network, this device or the channel itself. */

/** A subscription, and how its server answered when it was asked just now: in ms, or with what it failed. */
export interface AskedSource {
  name: string;
  info?: AccountInfo | null;
  ms?: number;
  /** It answered, and has no account to tell of. */
  there?: boolean;
  err?: unknown;
}

/** A channel that failed lately. */
export type FailedChannel = Pick<PlaybackFailure, "reason" | "code"> & { name: string };

export interface Findings {
  srcs: readonly AskedSource[];
  online: boolean;
  /** Connections to providers that this device holds. */
  ours?: number;
  /** Playback stalls that were measured, and the usual slowest frame of the menus, ms. */
  stalls: number;
  frameMed: number;
  /** This launch plays safe. */
  safe: boolean;
  /** The processor decodes videos. */
  hwOff?: boolean;
  failed?: FailedChannel | null;
}

type Part = "sub" | "net" | "dev" | "chan";

export interface Finding {
  k: Part;
  /** null: neither good nor bad. */
  ok: boolean | null;
  t: string;
  d: string;
}

export interface Diagnosis {
  verdict: string;
  /** Subscription, network and device, always; then the channel, when it is at fault. */
  items: Finding[];
}

type Said = [ok: Finding["ok"], d: string];

const SLOW = 3000;

const whyOf = (e: unknown): Cause | undefined => (e as { why?: Cause } | undefined)?.why;
/** The server answers, and it is this account that it turns away. */
const turnedAway = ({ err }: AskedSource): boolean =>
  isAccount(err) || whyOf(err) === "denied" || whyOf(err) === "crowded";

function subscription({ srcs, ours = 0 }: Findings, now: number): Said {
  const asked = srcs.filter((s) => s.info || s.err || s.ms);
  if (!asked.length) return [null, "Aucune source avec compte (liste M3U)"];
  const login = asked.find((s) => isAccount(s.err) && helpFor(s.err) === "password");
  if (login)
    return [false, `« ${login.name} » : ${(login.err as Error).message}. Corrigez cela dans Sources.`];
  const over =
    asked.find(({ info }) => info?.exp && info.exp <= now) ??
    asked.find(({ info }) => info?.status && !/\bactive\b/i.test(info.status));
  if (over) return [false, `« ${over.name} » est expiré ou suspendu : renouvelez-le chez votre fournisseur.`];
  const full = asked.find(({ info }) => info?.maxc && info.act >= info.maxc && info.act > ours);
  if (full) {
    const { act, maxc } = full.info!;
    const used = `toutes les connexions sont utilisées (${act} / ${maxc})`;
    return [false, `« ${full.name} » : ${used}. Fermez Vyn TV sur un autre appareil.`];
  }
  const away = asked.find(turnedAway);
  if (away)
    return [false, `« ${away.name} » : accès refusé. ${adviceOn(whyOf(away.err) ?? "denied")}`.trim()];
  const soon = asked.find(({ info }) => info?.exp && info.exp - now < 3 * DAY);
  if (soon) return [true, `Actif, mais « ${soon.name} » expire dans moins de 3 jours.`];
  return [true, "Actif, connexions disponibles."];
}

function network({ srcs, online, stalls }: Findings): Said {
  const asked = srcs.filter((s) => s.err || s.ms || s.there);
  const silent = asked.filter((s) => s.err && !turnedAway(s));
  const all = silent.length > 0 && silent.length === asked.length;
  if (!online || (all && silent.every((s) => whyOf(s.err) === "offline")))
    return [false, "Pas de connexion Internet sur cet appareil."];
  if (all)
    return [
      false,
      "Le serveur du fournisseur ne répond pas (panne chez lui, ou bloqué par votre box / votre opérateur).",
    ];
  if (srcs.some(({ ms = 0 }) => ms > SLOW))
    return [false, "Le serveur répond lentement (plus de 3 s) : coupures probables aux heures chargées."];
  if (silent[0]) return [null, `« ${silent[0].name} » ne répond pas ; vos autres sources fonctionnent.`];
  if (stalls >= 10)
    return [false, `${stalls} coupures ces 7 derniers jours : connexion instable (Wi-Fi faible ?).`];
  return [true, "Connexion correcte."];
}

function device({ safe, frameMed, hwOff }: Findings): Said {
  if (safe) return [false, "Vyn TV a redémarré plusieurs fois : mode sans échec activé pour ce lancement."];
  if (frameMed > 70)
    return [
      false,
      "L'appareil peine à afficher les menus : effets allégés conseillés (Réglages › Apparence).",
    ];
  if (hwOff)
    return [
      null,
      "Décodage vidéo par le processeur (accélération matérielle coupée) : peut chauffer ou saccader en 4K.",
    ];
  return [true, "Rien à signaler."];
}

/** Whose fault a channel's failure is, when nothing else is found to be wrong. */
function blame({ name, reason, code }: FailedChannel): [Part, string] {
  const why = code ? causeOf(code) : undefined;
  if (isFull(code)) return ["sub", adviceOn("crowded")];
  if (why === "denied")
    return [
      "chan",
      `Votre abonnement n'ouvre pas « ${name} » : essayez une autre version, ou demandez à votre fournisseur.`,
    ];
  // The subscription answers, so it isn't its whole server that is down.
  if (why === "down")
    return [
      "chan",
      `« ${name} » : Le serveur du fournisseur ne répond pas pour cette chaîne : essayez une autre version (HD / FHD) ou plus tard.`,
    ];
  if (why && adviceOn(why)) return ["chan", `« ${name} » : ${adviceOn(why)}`];
  if (reason === "media" || reason === "video")
    return ["dev", `Le format de « ${name} » passe mal ici : essayez une autre version (FHD, HD…).`];
  return [
    "chan",
    `« ${name} » coupe chez le fournisseur : essayez une autre version (FHD, HD…) ou réessayez plus tard.`,
  ];
}

const VERDICTS: Record<Part, string> = {
  sub: "Le problème vient de l'abonnement.",
  net: "Le problème vient du réseau.",
  dev: "Le problème vient de l'appareil.",
  chan: "Le problème vient de la chaîne.",
};

export function diagnose(found: Findings, now = Date.now()): Diagnosis {
  const item = (k: Part, t: string, [ok, d]: Said): Finding => ({ k, ok, t, d });
  const items = [
    item("sub", "Abonnement", subscription(found, now)),
    item("net", "Réseau", network(found)),
    item("dev", "Appareil", device(found)),
  ];
  if (found.failed && !items.some(({ ok }) => ok === false)) {
    const [k, d] = blame(found.failed);
    const at = items.findIndex((i) => i.k === k);
    if (at < 0) items.push(item(k, "Chaîne", [false, d]));
    else items[at] = { ...items[at]!, ok: false, d };
  }
  const fault = items.find(({ ok }) => ok === false);
  const verdict = fault
    ? VERDICTS[fault.k]
    : "Tout va bien : si une chaîne coupe, c'est probablement elle (essayez sa version de secours).";
  return { verdict, items };
}
