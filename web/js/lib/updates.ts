import type { UpdateCheck } from "../types/updates";

/* What an answer about updates leads to, the same on every device. */

export const MODES = {
  auto: "Automatique",
  notify: "Me prévenir",
  manual: "Manuelle",
} as const;
export type UpdateMode = keyof typeof MODES;

/** What the panel last said of releases. */
export interface ReleaseInfo {
  /** "test": a new version is for test devices only. */
  mode?: string;
  /** The version that everybody may have. */
  released?: string;
  tester?: boolean;
}
export const RELEASE_KEY = "vynRel";

/** Above 0 when version `a` is the newer one, below when `b` is. What is no plain number counts as 0. */
export function cmpVer(a: string, b: string): number {
  const parts = (v: string) => v.split(".").map((n) => Number(n) || 0);
  const [x, y] = [parts(a), parts(b)];
  for (let i = 0; i < 3; i++) {
    const way = (x[i] ?? 0) - (y[i] ?? 0);
    if (way) return way;
  }
  return 0;
}

/** Whether a version is still kept for test devices, and this isn't one. */
export function holdUpdate(latest = "", store: Pick<Storage, "getItem"> = localStorage): boolean {
  try {
    const { mode, released, tester }: ReleaseInfo = JSON.parse(store.getItem(RELEASE_KEY) ?? "{}") ?? {};
    return mode === "test" && !tester && !!released && !!latest && cmpVer(latest, released) > 0;
  } catch {
    return false;
  }
}

export type Step =
  /** Nobody could be asked. */
  | "failed"
  | "held"
  | "current"
  | "skipped"
  /** It is fetched before the user hears of it. */
  | "fetch"
  | "offer";

export interface Asked {
  /** The user didn't ask: he only hears of what is for him. */
  quiet: boolean;
  skipped: string;
  /** Versions are fetched without asking. */
  ahead: boolean;
}

export function nextStep(r: UpdateCheck | undefined, { quiet, skipped, ahead }: Asked): Step {
  if (!r?.ok) return "failed";
  if (r.held) return "held";
  if (!r.newer) return "current";
  if (!quiet) return "offer";
  if (r.latest === skipped) return "skipped";
  return ahead && r.dl ? "fetch" : "offer";
}

/** What the user who asked reads when there is nothing to offer. */
export function saidOf(step: Step, r: UpdateCheck | undefined): string {
  if (step === "failed")
    return `Vérification impossible : ${r?.error || "serveur de mises à jour injoignable"}`;
  if (step === "held") return `La version ${r?.latest} est en test : elle arrivera bientôt`;
  if (r?.none) return "Aucune version publiée pour le moment";
  return `Vous avez la dernière version (${r?.current})`;
}

/** What the next start says of an update that didn't come. */
export const missed = (ver: string, android: boolean): string =>
  `La mise à jour ${ver} ne s'est pas installée. Elle vous sera proposée à nouveau${
    android ? " ; si ça bloque encore, videz le cache de Vyn TV (Paramètres Android › Applications)." : "."
  }`;
