/*
 * Turns a week's summary of cuts into advice, where possible with a setting that a button can
 * change. `analyze` runs the summary and the options in force through a table of rules; a rule
 * that counts enough cases yields an advice, worded with that count. The result follows the order
 * of the table and is never empty: one fixed advice covers a week without cuts, another covers
 * cuts that no rule picks up. Nothing is stored or changed here, so applying a fix is left to the
 * caller.
 */
import type { Counts, CutSummary } from "./cuts";
import { isFull } from "./refusals";

/* What helps against the cuts of a week: most of it is a setting. */

/** Options that an advice depends on, or changes. */
export interface StreamOptions {
  prefetch: boolean;
  stability: "balanced" | "stable" | "low" | "latency";
  infiniteRetry: boolean;
  xtFmt: "m3u8" | "ts";
  ua: "vlc";
}

export interface Advice {
  id: string;
  level: "ok" | "warn" | "info";
  title: string;
  why: string;
  /** What a button can do about it. */
  fix?: { label: string; set: Partial<StreamOptions> };
}

/**
 * One row of the table. `n` decides whether the advice appears, and its result is handed to the
 * texts. A row with `set` needs a `label` too, since `analyze` takes the label for granted when it
 * builds the button.
 */
interface Rule {
  id: string;
  level: Advice["level"];
  /** How often it happened; 0 or false when that is nothing to speak of. */
  n(sum: CutSummary, o: Omit<StreamOptions, "ua">): number | false;
  title: string | ((n: number) => string);
  why: string | ((n: number, o: Omit<StreamOptions, "ua">) => string);
  label?: string;
  set?: Partial<StreamOptions>;
}

/**
 * The singular holds for 0 and 1, as in French: 1 gives "1 coupure", 3 gives "3 coupures". `more`
 * is for plurals that a final s on the whole phrase would not form.
 */
const several = (n: number, one: string, more = `${one}s`): string => `${n} ${n > 1 ? more : one}`;
/**
 * Adds up the counts under these keys; one that never occurred counts as 0. With no keys at all
 * the sum is 0 too.
 */
const of = (map: Counts, ...keys: (string | number)[]): number =>
  keys.reduce<number>((sum, k) => sum + (map[k] ?? 0), 0);
/**
 * Keeps a count that reaches `min` and turns a smaller one into 0, which silences the rule.
 */
const least = (n: number, min: number): number => (n >= min ? n : 0);
const stalls = ({ reasons }: CutSummary): number => of(reasons, "stall", "starve");

/**
 * The order here is the order in which advice is shown, and several rules may apply at once.
 * `stable` and `prov` exclude each other through the profile in force, as `fmt` and `fmt2` do
 * through the format.
 */
const RULES: readonly Rule[] = [
  {
    id: "limit",
    level: "warn",
    // `isFull` picks the codes that count as a full subscription, while the text below spells its
    // codes out: a change to one calls for a look at the other. Object keys are strings, hence the
    // conversion.
    n: ({ codes }) => least(of(codes, ...Object.keys(codes).filter((code) => isFull(Number(code)))), 2),
    title: "Le fournisseur refuse des connexions (limite atteinte)",
    why: (n) =>
      `${n} refus (codes 429 / 458 / 509 / 884). Votre abonnement a une limite de connexions simultanées : multi-vue, enregistrements, préchargement ou un autre appareil l'atteignent.`,
    label: "Désactiver le préchargement",
    set: { prefetch: false },
  },
  {
    id: "auth",
    level: "warn",
    n: ({ codes }) => least(of(codes, 401, 403), 2),
    title: "Accès refusé par le serveur",
    why: (n) =>
      `${n} réponses 401 / 403 : identifiants expirés, abonnement terminé, ou serveur qui bloque l'application. Essayez un autre User-Agent (Réglages › Réseau).`,
    label: "Utiliser l'identité VLC",
    set: { ua: "vlc" },
  },
  {
    id: "nf",
    level: "info",
    n: ({ codes }) => least(of(codes, 404), 3),
    title: "Plusieurs chaînes introuvables (404)",
    why: (n) =>
      `${n} réponses 404 : ces chaînes ont été retirées par le fournisseur. Mettez de côté les chaînes défaillantes ci-dessous.`,
  },
  {
    id: "stable",
    level: "warn",
    n: (sum, { stability }) => stability !== "stable" && least(stalls(sum), 4),
    title: "Image figée : le tampon est trop petit",
    why: (n) =>
      `${n} blocages. Le profil « Stable » garde plus de mémoire tampon et supporte mieux un fournisseur irrégulier.`,
    label: "Passer en profil Stable",
    set: { stability: "stable" },
  },
  {
    id: "prov",
    level: "info",
    // Asks for twice as many stalls as `stable` does, because here the larger buffer is already in
    // use and there is no setting left to offer.
    n: (sum, { stability }) => stability === "stable" && least(stalls(sum), 8),
    title: "Blocages malgré le profil Stable",
    why: (n) =>
      `${n} blocages : le goulot se situe probablement chez le fournisseur ou sur votre connexion (testez une chaîne avec « Tester la chaîne » ci-dessous). Un câble réseau plutôt que le Wi-Fi aide souvent.`,
  },
  {
    id: "eof",
    level: "info",
    n: ({ reasons }) => least(of(reasons, "eof"), 4),
    title: "Le serveur coupe le flux de lui-même",
    why: (n, { infiniteRetry }) =>
      infiniteRetry
        ? `${n} fins de flux inattendues : le serveur ferme la connexion (rotation de session, surcharge). La reconnexion automatique est déjà active et sans limite.`
        : `${n} fins de flux inattendues : le serveur ferme la connexion (rotation de session, surcharge). La reconnexion automatique s'arrête après quelques essais.`,
    label: "Réessayer sans limite",
    set: { infiniteRetry: true },
  },
  {
    id: "fmt",
    level: "info",
    // Blames .ts when it is in use, has at least 8 cuts, and HLS has fewer than a third as many.
    // With 9 against 2 it speaks, as 2 < 3; with 9 against 3 it doesn't. After a switch to HLS the
    // old .ts cuts still weigh in the week, which keeps `fmt2` from sending the user straight
    // back.
    n: ({ fmt: { ts, m3u8 } }, { xtFmt }) => xtFmt === "ts" && m3u8 < ts / 3 && least(ts, 8),
    title: "Le format .ts coupe souvent chez votre fournisseur",
    why: (n) =>
      `${n} coupures en .ts. Le HLS (.m3u8) est parfois plus stable (au prix d'un démarrage un peu plus lent).`,
    label: "Essayer le HLS (.m3u8)",
    set: { xtFmt: "m3u8" },
  },
  {
    id: "fmt2",
    level: "info",
    n: ({ fmt: { ts, m3u8 } }, { xtFmt }) => xtFmt === "m3u8" && ts < m3u8 / 3 && least(m3u8, 8),
    title: "Le format HLS coupe souvent chez votre fournisseur",
    why: (n) => `${n} coupures en .m3u8. Le MPEG-TS (.ts) est souvent plus fiable pour l'IPTV.`,
    label: "Passer en MPEG-TS (.ts)",
    set: { xtFmt: "ts" },
  },
  {
    id: "codec",
    level: "info",
    n: ({ reasons }) => least(of(reasons, "media", "video"), 3),
    title: "Erreurs de décodage vidéo",
    why: (n) =>
      `${n} erreurs : vidéo HEVC / 4K ou flux abîmé. Si le GPU plante, désactivez l'accélération matérielle (Réglages › Application).`,
  },
  {
    id: "bad",
    level: "info",
    // Here the count is of channels, not of cuts: those with 6 or more.
    n: ({ chans }) => chans.filter(({ n }) => n > 5).length,
    title: (n) => `${several(n, "chaîne défaillante", "chaînes défaillantes")} de façon répétée`,
    why: "Plus de 5 échecs en 7 jours. Si elles ne servent pas, vous pouvez les mettre de côté (réversible).",
  },
];

const FINE: Advice = {
  id: "ok",
  level: "ok",
  title: "Aucune coupure enregistrée ces 7 derniers jours",
  why: "Tout se passe bien. Si une chaîne coupe, revenez ici : l'analyse se base sur ce qui s'est réellement produit.",
};

/** What helps against the cuts of a summary, with these options in force. There is always something to say. */
export function analyze(sum: CutSummary, o: Omit<StreamOptions, "ua">): Advice[] {
  if (!sum.total) return [FINE];
  // Titles pass through here as well; one that is a function just ignores the options.
  const said = (text: Rule["why"], n: number) => (typeof text === "string" ? text : text(n, o));
  const found = RULES.flatMap(({ id, level, n: times, title, why, label, set }): Advice[] => {
    const n = times(sum, o);
    if (!n) return [];
    // A button that changes nothing is left out, though the advice itself stays. The options come
    // without `ua` by type, so the VLC identity normally compares as not in force and stays on
    // offer. The cast to "ua" merely satisfies the type checker; `k` can be any option.
    const inForce = Object.entries(set ?? {}).every(
      ([k, v]) => (o as Partial<StreamOptions>)[k as "ua"] === v,
    );
    return [
      {
        id,
        level,
        title: said(title, n),
        why: said(why, n),
        ...(set && !inForce && { fix: { label: label!, set } }),
      },
    ];
  });
  if (found.length) return found;
  return [
    {
      id: "few",
      level: "ok",
      title: `${several(sum.total, "coupure")} sur 7 jours : rien d'anormal`,
      why: "Quelques coupures isolées sont normales en IPTV ; la reconnexion automatique les rattrape.",
    },
  ];
}
