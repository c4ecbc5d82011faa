import { searches } from "../../common/titles/trailers";
import { s } from "../lib/locale";
import { fmt, LABELS, stats } from "../lib/perf";
import { redact } from "../lib/redact";
import { Hls, Mpegts } from "../player";
import { playing } from "../playing";
import type { AppInfo } from "../types/host";
import { fmtBytes, html, type Markup, update } from "../util";

/* What this installation is and does, for whoever has to help. */

/** The same for the whole run: the box is filled anew every few seconds. */
let known: Promise<AppInfo | undefined> | undefined;
const hostInfo = () => (known ??= globalThis.appx?.info?.().catch(() => undefined));

const yes = (v: unknown, there: string, missing: string): string => (v ? there : missing);

function playback(): string {
  const { mode, state, res, fails } = playing.player.stats();
  return mode ? `${mode} · ${state} · ${res} · reconnexions ${fails}` : "aucune";
}

type Fact = [name: string | Markup, value: string | Markup];

/** What others wrote, or nobody reads but who helps. */
const raw = (text: string): Markup => html`<span translate="no">${text}</span>`;

/** Names and values, in order. Without a host it is a browser that speaks for itself. */
async function facts(info?: AppInfo): Promise<Fact[]> {
  const chrome = /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1];
  const usage = (await navigator.storage?.estimate?.().catch(() => undefined))?.usage;
  return [
    ["Application", info ? `v${info.version}${info.portable ? " (portable)" : ""}` : "navigateur"],
    ["Node.js / Chrome", info ? `${info.node ?? "–"} / ${info.chrome ?? chrome ?? "–"}` : (chrome ?? "–")],
    ["Système", info?.platform ?? navigator.platform],
    [
      "Moteur audio (ffmpeg)",
      info
        ? yes(
            info.ffmpeg,
            `disponible${info.ffver ? ` (v${info.ffver})` : ""}`,
            /^win/i.test(info.platform)
              ? "INDISPONIBLE – relancez build.bat"
              : "INDISPONIBLE – installez ffmpeg",
          )
        : "non disponible",
    ],
    ["Chiffrement des mots de passe", info ? yes(info.safe, "actif", "indisponible") : "–"],
    ["Accélération GPU", info ? yes(info.hw, "activée", "désactivée") : "–"],
    ["hls.js", yes(Hls, "chargé", "absent")],
    ["mpegts.js", yes(Mpegts, "chargé", "absent")],
    ["Lecture en cours", playback()],
    ["Stockage utilisé", usage === undefined ? "–" : fmtBytes(usage)],
    ["Dossier de données", info?.data ?? "–"],
    ...searches(6).map(([title, found]): Fact => [html`Bande-annonce · ${raw(title)}`, found]),
    ...Object.entries(stats()).map(
      ([name, { n, med, last }]): Fact => [
        `Chrono · ${LABELS[name] ?? name}`,
        name === "stall"
          ? `${n} sur les dernières lectures`
          : `${fmt(med)} en moyenne · dernier ${fmt(last)} (${n} mesure${s(n)})`,
      ],
    ),
  ];
}

const row = ([name, value]: Fact): Markup => html`<dt>${name}</dt><dd>${value}</dd>`;

/** What ffmpeg said last. */
async function engine(): Promise<Fact[]> {
  const lines = (!globalThis.android && (await globalThis.tx?.log?.().catch(() => []))) || [];
  if (!lines.length) return [];
  const last = lines.slice(-12).map((line) => redact(line));
  return [["Moteur audio – derniers messages", raw(last.join("\n"))]];
}

/** Fills the box "Informations". Call it again while it is looked at: much of it changes. */
export async function information(at: HTMLElement): Promise<void> {
  const rows = [...(await facts(await hostInfo())), ...(await engine())];
  update(at, html`<dl class="diag-facts">${rows.map(row)}</dl>`);
}
