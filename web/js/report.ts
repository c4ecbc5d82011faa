import * as Cuts from "../common/care/cuts";
import { journal } from "../common/care/incidents";
import { naming } from "../common/people/named";
import { catalogue } from "./catalogue";
import { summarize } from "./lib/cuts";
import { isLive } from "./lib/itemrules";
import { locale } from "./lib/locale";
import * as perf from "./lib/perf";
import { redact } from "./lib/redact";
import { getLog } from "./player";
import { playing } from "./playing";
import { type OptionKey, opt, ROWS, S } from "./store";
import type { CatalogItem } from "./types/catalog";
import { toast } from "./ui";
import { VERSION } from "./version";

/* "Signaler un problème": what somebody who helps must know of this device, and nothing that is secret. */

// Errors that nobody caught

interface PageError {
  t: number;
  m: string;
  n: number;
}
const errors: PageError[] = [];

/** Keeps an error for the next report. The same one again is counted. */
export function keepError(text: string): void {
  const m = (text || "erreur").slice(0, 300);
  const last = errors.at(-1);
  if (last?.m === m) return void last.n++;
  errors.push({ t: Date.now(), m, n: 1 });
  if (errors.length > 20) errors.shift();
}

// The text

const PRIVATE = /key|token|pin|pass|secret|uaCustom|tmdb|greetName|wxCity|devName/i;
/** What the account keeps: "gProfEd", but not "glow". */
const ACCOUNT = /^g[A-Z]/;
/** Times that the program notes for itself are no settings. */
const isTime = (value: unknown): boolean => Number(value) > 1e12;

/** The options that the user changed, as far as they may be read by others. */
function changedOptions(): string[] {
  return (Object.keys(ROWS) as OptionKey[]).flatMap((k) => {
    const { def, secret } = ROWS[k] as { def: unknown; secret?: true };
    const value = S.o[k];
    const plain = ["string", "number", "boolean"].includes(typeof value);
    if (!plain || value === def || isTime(value)) return [];
    // A proxy may want a password, which stands before its name.
    if (k === "proxyHost") return `${k}=${JSON.stringify(String(value).replace(/^.*@/, ""))}`;
    return secret || PRIVATE.test(k) || ACCOUNT.test(k) ? [] : `${k}=${JSON.stringify(value)}`;
  });
}

const date = (at: number): string => new Date(at).toLocaleString(locale());
const time = (at: number): string => `[${new Date(at).toLocaleTimeString(locale())}]`;

/** The report. `doing` is what the user was about. */
export async function reportText(doing = ""): Promise<string> {
  const { appx, android } = globalThis;
  const info = await appx?.info?.().catch(() => undefined);
  const host = info ? [info.node && `Node.js ${info.node}`, info.platform] : [android && "Android"];
  const yes = (v: unknown, no: string) => (info ? (v ? "oui" : no) : "?");
  const cuts = summarize(S.fl);
  const sources = S.srcs.map((s) => `${s.kind}${s.on === false ? " (off)" : ""}`);
  const events = getLog().slice(-60);
  const names = naming(events.map(({ m }) => m));
  const lines = [
    [`Vyn TV ${VERSION} – signalement du ${date(Date.now())}`, ...host].filter(Boolean).join(" · "),
    doing && `En cours : ${doing}`,
    `Moteur audio : ${yes(info?.ffmpeg, "NON")} · GPU : ${yes(info?.hw, "non")} · profil de lecture : ${opt("stability")}`,
    `Sources : ${sources.join(", ") || "aucune"} · éléments : ${S.ch.length}`,
    `Réglages modifiés : ${changedOptions().join(", ") || "aucun"}`,
    `Coupures (7 j) : ${cuts.total} · raisons ${JSON.stringify(cuts.reasons)} · codes ${JSON.stringify(cuts.codes)} · formats ${JSON.stringify(cuts.fmt)}`,
    `Rapidité : ${perf.report().replaceAll("\n", " · ")}`,
    errors.length && "Erreurs de l'interface :",
    ...errors.map(({ t, m, n }) => `${time(t)} ${m}${n > 1 ? ` (×${n})` : ""}`),
    "Derniers évènements :",
    ...events.filter(({ m }) => !names(m)).map(({ t, m }) => `${time(t)} ${m}`),
  ].filter(Boolean);

  const told = await journal(150);
  if (told.length) lines.push("", `Journal ${android ? "du lecteur Android" : "de l'appareil"} :`, ...told);
  return redact([...lines, "", navigator.userAgent].join("\n"));
}

// Sending it

/** Hands a text to whatever the device sends texts with, else puts it on the clipboard. It fails when neither works. */
export async function share(title: string, text: string): Promise<string> {
  const send = globalThis.appx?.share;
  const sent = await send?.(title, text).then(
    () => true,
    () => false,
  );
  if (sent)
    return globalThis.android
      ? "Choisissez comment envoyer le rapport"
      : "Rapport copié et message préparé dans votre messagerie";
  await navigator.clipboard.writeText(text);
  return "Rapport copié : collez-le dans votre message";
}

/** Writes the report and has the user send it. */
async function sendReport(doing?: string): Promise<void> {
  const text = await reportText(doing);
  try {
    toast(await share("Vyn TV – signalement d'un problème", text), "ok");
  } catch {
    toast("Copie impossible", "err");
  }
}

/** The same from a menu, with what plays. */
export function report(): void {
  const { cur } = playing;
  void sendReport(cur ? `${catalogue.name(cur)}${isLive(cur) ? " (direct)" : ""}` : "");
}

/** Told of every cut of a live channel. */
export async function noteCut(c: CatalogItem): Promise<void> {
  const name = catalogue.name(c);
  await Cuts.noteCut(c.id, name, () => reportText(`${name} (coupures répétées)`));
}
