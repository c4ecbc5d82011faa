import { isLost, lostSince } from "../../common/account/synclost";
import { cloud, sync } from "../devices";
import { expiryWarning } from "../lib/account";
import { asksSignIn } from "../lib/google";
import { isAccount, refusalOf } from "../lib/refusals";
import { srcLabel } from "../lib/sources";
import { DAY } from "../lib/units";
import { opt, S, setOpt } from "../store";
import type { Source } from "../types/catalog";
import { toast } from "../ui";
import { VERSION } from "../version";
import { shell } from "./shell";

/* What needs the user's attention, with the button that mends it. */

const OLD_GUIDE = 2 * DAY;
const ASIDE = 7 * DAY;

type Mend = "src" | "srcre" | "epgnow" | "greco" | "gsync" | "dirsync";

export interface HealthIssue {
  /** Names it while it is put aside. */
  k: string;
  t: string;
  b: string;
  q: Mend;
}

/** What is wrong with a source that brings nothing: its server is away, or refuses the account. */
export function silence(s: Source): string {
  const answer = refusalOf(s.err);
  return `« ${srcLabel(s)} » ${answer ? `: ${answer}` : "ne répond pas"}`;
}
export const helpWith = (s: Source): Pick<HealthIssue, "b" | "q"> =>
  isAccount(s.err) ? { b: "Voir les sources", q: "src" } : { b: "Réessayer", q: "srcre" };

function all(now: number): HealthIssue[] {
  const found: HealthIssue[] = [];
  const sources = S.srcs.filter((s) => s.on !== false);
  for (const s of sources) {
    const ends = s.kind === "xt" && expiryWarning(srcLabel(s), s.info?.exp, now);
    if (ends) found.push({ k: `exp:${s.id}`, t: ends.text, b: "Voir les sources", q: "src" });
  }
  const said = ({ id, err }: Source) => err?.why === "expired" && found.some(({ k }) => k === `exp:${id}`);
  const down = sources.find((s) => s.err && now - (s.err.at || now) < DAY && !said(s));
  if (down) found.push({ k: `down:${down.id}`, t: silence(down), ...helpWith(down) });
  const age = S.elast ? now - S.elast : 0;
  if (S.ch.length && age > OLD_GUIDE)
    found.push({
      k: "epg",
      t: `Guide des programmes vieux de ${Math.floor(age / DAY)} jours`,
      b: "Mettre à jour",
      q: "epgnow",
    });
  // Who signs out himself misses nothing.
  const ended = lostSince("gdrive") > 0 && !cloud.user();
  if (!globalThis.android && (ended || cloud.halted()))
    found.push({
      k: "g",
      t: "Compte Google à reconnecter (synchronisation arrêtée)",
      b: "Se reconnecter",
      q: "greco",
    });
  else if (cloud.lastError() && isLost("gdrive", now)) {
    const why = cloud.lastError();
    const help = !globalThis.android && asksSignIn(why);
    found.push({
      k: "gerr",
      t: `Compte Google, rien depuis plus d'un jour : ${why}`,
      ...(help ? { b: "Se reconnecter", q: "greco" } : { b: "Réessayer", q: "gsync" }),
    });
  }
  if (sync.lastError() && isLost("folder", now))
    found.push({
      k: "dir",
      t: `Dossier de synchronisation, rien depuis plus d'un jour : ${sync.lastError()}`,
      b: "Réessayer",
      q: "dirsync",
    });
  return found;
}

/** What is wrong now, but for what the user has put aside. */
export function healthIssues(now = Date.now()): HealthIssue[] {
  const aside = opt("hHide");
  return all(now).filter(({ k }) => !(Object.hasOwn(aside, k) && aside[k]! > now));
}

/** Puts a problem out of sight for a week, on this device. */
export const putAside = (k: string): void =>
  void setOpt("hHide", { ...opt("hHide"), [k]: Date.now() + ASIDE });

export const MENDS: Record<Mend, () => unknown> = {
  src: () => shell.openSrc(),
  srcre: () => shell.refreshSource(true),
  epgnow: () => shell.refreshEPG("manual"),
  greco: () => cloud.login(),
  gsync: () => cloud.run(true),
  dirsync: () => sync.run(true),
};

const SETTLED = 45_000;

/** At the first start of a new version: once it has settled, tells what doesn't work, also of what was put aside. */
export function checkUpdate(): void {
  const before = opt("seenVer");
  if (before === VERSION || (!before && !S.srcs.length)) return;
  setTimeout(() => {
    const [first, ...others] = all(Date.now());
    if (!first) return;
    const n = others.length + 1;
    const text = `Après la mise à jour, ${n} point${n > 1 ? "s" : ""} à vérifier : ${first.t}${n > 1 ? "…" : ""}`;
    const see = () => {
      // The home leaves out what was put aside.
      void setOpt("hHide", {});
      shell.setTab("home");
    };
    toast(text, "warn", { ms: 12_000, action: { label: "Voir", fn: see } });
  }, SETTLED);
}
