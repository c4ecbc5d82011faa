import { locale } from "../lib/locale";
import { fmt, LABELS, stats } from "../lib/perf";
import { LOG } from "../lib/trailer";
import { getLog } from "../player";
import type { AppInfo } from "../types/host";
import { $, draw, fmtBytes, html, type Markup } from "../util";
import { VERSION } from "../version";
import { shell } from "./shell";

/* What this installation is and does, for whoever has to help. */

/** The same for the whole run: the boxes are filled anew every few seconds. */
let known: Promise<AppInfo | undefined> | undefined;
const hostInfo = () => (known ??= globalThis.appx?.info?.().catch(() => undefined));

const yes = (v: unknown, there: string, missing: string): string => (v ? there : missing);

function playing(): string {
  const { mode, state, res, fails } = shell.player.stats();
  return mode ? `${mode} · ${state} · ${res} · reconnexions ${fails}` : "aucune";
}

/** Names and values, in order. Without a host it is a browser that speaks for itself. */
async function facts(info?: AppInfo): Promise<[name: string, value: unknown][]> {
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
    ["Lecture en cours", playing()],
    ["Stockage utilisé", usage === undefined ? "–" : fmtBytes(usage)],
    ["Dossier de données", info?.data ?? "–"],
    ...LOG.slice(0, 6).map(({ title, year, orig, tmdb, n, kept, why }): [string, string] => [
      `Bande-annonce · ${title}${year ? ` (${year})` : ""}`,
      `original : ${orig || "—"} · TMDB ${tmdb} · YouTube ${n} résultats, ${kept} retenus${why ? ` · ${why}` : ""}`,
    ]),
    ...Object.entries(stats()).map(([name, { n, med, last }]): [string, string] => [
      `Chrono · ${LABELS[name] ?? name}`,
      name === "stall"
        ? `${n} sur les dernières lectures`
        : `${fmt(med)} en moyenne · dernier ${fmt(last)} (${n} mesures)`,
    ]),
  ];
}

const row = ([name, value]: [string, unknown]): Markup => html`<dt>${name}</dt><dd>${String(value)}</dd>`;

/** Fills those of the boxes that are there: the player's journal, the version line and the information. */
export async function fillDiag(root: ParentNode = document): Promise<void> {
  const journal = $("#logBox", root);
  if (journal) {
    const lines = getLog()
      .slice(-80)
      .map(({ t, m }) => `[${new Date(t).toLocaleTimeString(locale())}] ${m}`);
    const text = lines.join("\n") || "Aucun évènement.";
    if (journal.textContent !== text) {
      journal.textContent = text;
      journal.scrollTop = journal.scrollHeight;
    }
  }
  const version = $("#aboutV", root);
  const box = $("#diagBox", root);
  if (!version && !box) return;
  const info = await hostInfo();
  if (version && info)
    version.textContent = `Version ${VERSION}${info.node ? ` · Node.js ${info.node}` : ""}${info.portable ? " · portable" : ""}`;
  if (box) draw(box, html`<dl class="diag-facts">${(await facts(info)).map(row)}</dl>`);
}
