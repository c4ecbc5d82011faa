/*
 * Why something doesn't come, what the user reads about it, and what helps. Whoever shows a refusal asks here: the
 * source form, the lists, the guide, the player and the host.
 */

/** What helps, and what the button says that does it. */
export const HELP = {
  retry: "Réessayer",
  /** The form of the source, at the field in question. */
  password: "Modifier les identifiants",
  address: "Vérifier l'adresse",
} as const;
export type Help = keyof typeof HELP;

/** Who speaks. A form has room for a sentence; a guide's line and the host's answers want a few words. */
export type Voice = "says" | "tv" | "play" | "brief";

interface Row {
  /** Without capital and full stop: it may stand within a sentence. "%" is the HTTP status, or the reason before. */
  says: string;
  /** The same on a television, of what was to play, and in a few words. */
  tv?: string;
  play?: string;
  brief?: string;
  /** Trying again unless told otherwise. */
  help?: Help;
  /** The server answers, and it is the account that it refuses. */
  account?: true;
  /** The server may be refusing the application: what a browser fetches can be imported. */
  blocked?: true;
  /** What the viewer of a title that doesn't play can do. */
  advice?: string;
}

const STATUS = {
  says: "HTTP %",
  tv: "erreur du serveur (HTTP %)",
  brief: "erreur du serveur (HTTP %)",
  blocked: true,
} as const;
const CROWDED = "trop de connexions simultanées chez le fournisseur";

const ROWS = {
  // Nobody answered
  late: {
    says: "le serveur ne répond pas (délai dépassé)",
    tv: "le serveur ne répond pas",
    play: "le serveur ne répond pas",
    brief: "le serveur ne répond pas",
    blocked: true,
  },
  unreached: {
    says: "serveur injoignable (réseau)",
    tv: "serveur injoignable (adresse ou connexion internet)",
    brief: "connexion impossible",
    blocked: true,
    advice: "Le serveur du fournisseur ne répond pas : réessayez plus tard.",
  },
  name: {
    says: "serveur injoignable (ce nom de serveur n'existe pas)",
    brief: "serveur introuvable",
    help: "address",
  },
  closed: {
    says: "serveur injoignable (il refuse la connexion)",
    brief: "connexion refusée par le serveur",
    help: "address",
    blocked: true,
  },
  certificate: {
    says: "serveur injoignable (certificat refusé)",
    brief: "certificat du serveur refusé",
    help: "address",
  },
  offline: { says: "serveur injoignable (réseau indisponible)", brief: "réseau indisponible" },
  cut: { says: "serveur injoignable (connexion coupée)", brief: "connexion coupée", blocked: true },
  proxy: { says: "serveur injoignable (refusé par le proxy)", brief: "connexion refusée par le proxy" },

  // The server refused
  denied: {
    ...STATUS,
    tv: "accès refusé (identifiants ou abonnement)",
    play: "accès refusé (identifiants, abonnement expiré ou trop de connexions simultanées)",
    brief: "accès refusé",
    advice: "L'abonnement refuse l'accès : vérifiez sa date de fin et les identifiants dans Sources.",
  },
  missing: {
    ...STATUS,
    tv: "adresse introuvable (vérifiez le serveur)",
    play: "chaîne ou contenu introuvable chez le fournisseur",
    brief: "lien introuvable",
    help: "address",
    advice: "Ce lien n'existe plus chez le fournisseur : actualisez la source dans Sources.",
  },
  crowded: {
    ...STATUS,
    play: CROWDED,
    advice:
      "L'abonnement est peut-être déjà utilisé sur un autre appareil : arrêtez-le là-bas, puis Réessayer.",
  },
  elsewhere: {
    says: "l'abonnement est utilisé sur un autre appareil",
    advice: "Arrêtez la lecture là-bas : la lecture reprendra ici d'elle-même, ou avec Réessayer.",
  },
  detached: {
    says: "votre fournisseur n'accepte qu'un flux à la fois, et la fenêtre détachée l'utilise",
    advice: "Réessayer reprend la lecture ici, et l'arrête dans la fenêtre détachée.",
  },
  down: {
    ...STATUS,
    play: "le serveur du fournisseur est indisponible",
    advice: "Le serveur du fournisseur ne répond pas : réessayez plus tard.",
  },
  status: { ...STATUS, play: "erreur du serveur (%)" },

  // The account
  login: { says: "identifiants refusés par le serveur", help: "password", account: true },
  expired: { says: "abonnement expiré", account: true },
  banned: { says: "compte suspendu par le fournisseur", account: true },
  disabled: { says: "compte désactivé", account: true },
  empty: { says: "compte vide ou sans accès", account: true },
  password: {
    says: "cet appareil ne peut plus lire le mot de passe, saisissez-le à nouveau",
    help: "password",
    account: true,
  },
  incomplete: { says: "serveur, identifiant et mot de passe sont nécessaires", help: "password" },
  invalid: { says: "serveur injoignable ou compte invalide", help: "address", blocked: true },
  /** Added to the cause when not even the account answers. */
  nobody: { says: "% — vérifiez l'adresse du serveur (avec son port, ex. :8080)" },

  removed: { says: "cette source a été retirée entre-temps" },

  // Playlists
  unreadable: {
    says: "serveur injoignable (réponse illisible)",
    tv: "réponse illisible (vérifiez le serveur)",
    help: "address",
    blocked: true,
  },
  page: { says: "ce lien ne renvoie pas une liste M3U", help: "address", blocked: true },
  channel: {
    says: "cette adresse est celle d'une chaîne, pas d'une liste : demandez le lien M3U à votre fournisseur",
    help: "address",
  },
  blank: { says: "liste vide" },
  endless: { says: "réponse trop grande" },
  link: { says: "lien de la liste invalide", help: "address" },
  room: {
    says: "stockage plein, la liste serait perdue au prochain démarrage : videz la corbeille (Éditer › Restaurer), retirez une source ou faites de la place sur l'appareil",
  },

  // Portals
  portal: { says: "adresse du portail invalide", help: "address" },
  mac: { says: "adresse MAC invalide (format 00:1A:79:XX:XX:XX)", help: "password", account: true },
  box: { says: "portail : adresse MAC refusée ou bloquée", help: "password", account: true },
  noPortal: { says: "portail injoignable ou adresse non reconnue", help: "address", blocked: true },
  noChannels: { says: "aucune chaîne sur ce portail (abonnement inactif ?)", account: true },
  noLink: { says: "le portail n'a pas fourni le lien de la chaîne" },

  // What was to play
  rest: {
    says: "le fournisseur n'envoie pas la suite",
    advice: "La vidéo s'arrête ici chez le fournisseur. Votre position est gardée : réessayez plus tard.",
  },
  format: {
    says: "format non pris en charge",
    advice: "Format non pris en charge ici : essayez une autre version, ou un autre lecteur.",
  },
} satisfies Record<string, Row>;

export type Cause = keyof typeof ROWS;
const rowOf = (why: Cause): Row => ROWS[why];

export const sentence = (why: Cause, voice: Voice = "says", about: string | number = ""): string =>
  (rowOf(why)[voice] ?? rowOf(why).says).replace("%", () => String(about));

/** A reason at the end of a sentence. Those of files and folders are sentences already. */
export const withStop = (why: string): string => (why.endsWith(".") ? why : `${why}.`);

/** What to do about a title that doesn't play. */
export const adviceOn = (why: Cause): string => rowOf(why).advice ?? "";

/** A failure whose cause is known. Its message is for the user. */
export class Refusal extends Error {
  constructor(
    readonly why: Cause,
    voice?: Voice,
    about?: string | number,
  ) {
    super(sentence(why, voice, about));
  }
}

/** The row of a refusal, or of what was kept of one. */
function rowBehind(e: unknown): Row | undefined {
  const why = (e as { why?: unknown } | null | undefined)?.why;
  return typeof why === "string" && Object.hasOwn(ROWS, why) ? rowOf(why as Cause) : undefined;
}

/** True when the account is refused, by its provider or for want of a password, and the server is not at fault. */
export const isAccount = (e: unknown): boolean => !!rowBehind(e)?.account;

/** How the server turns the account of a load that failed away; empty when it is silent or at fault. */
export function refusalOf(err: { msg: string; why?: string } | null | undefined): string {
  // Some panels answer with a status alone.
  if (err?.why === "denied") return sentence("denied", "tv");
  return (isAccount(err) && err?.msg) || "";
}

const NO_ACCOUNT = new Set<unknown>(["missing", "unreadable", "invalid"] satisfies Cause[]);

/** True when the server answers, but not as one that has accounts: the link of a list may then be open all the same. */
export const hasNoAccount = (e: unknown): boolean => e instanceof Refusal && NO_ACCOUNT.has(e.why);

export const helpFor = (e: unknown): Help => rowBehind(e)?.help ?? "retry";

/** True when the server may be refusing the application only. Of what isn't known that is thinkable too. */
export const maybeBlocked = (e: unknown): boolean => {
  const row = rowBehind(e);
  return !row || !!row.blocked;
};

const FULL = new Set([429, 458, 509, 884]);
/**
 * Whether a stream was refused because its account has no connection left. A channel that is down answers 503 too: it
 * counts only with `used`, for whoever knows, or would rather believe, that the connections are in use.
 */
export const isFull = (status: number, used = false): boolean => FULL.has(status) || (used && status === 503);

export function causeOf(status: number): Cause {
  if (status === 401 || status === 403) return "denied";
  if (status === 404 || status === 410) return "missing";
  // Beyond streams it means that the server has sent too much.
  if (isFull(status) && status !== 509) return "crowded";
  return status >= 500 ? "down" : "status";
}

/** What a provider's HTTP status means for what was to play; empty for none. */
export const httpMsg = (status?: number): string => (status ? sentence(causeOf(status), "play", status) : "");
