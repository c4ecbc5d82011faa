import { trueNow } from "../../common/account/truetime";
import { dropReport, journal } from "../../common/care/incidents";
import { searches } from "../../common/titles/trailers";
import { checkText } from "../../js/lib/capslines";
import { locale } from "../../js/lib/locale";
import { report as timings } from "../../js/lib/perf";
import { redact } from "../../js/lib/redact";
import { serverName } from "../../js/lib/sources";
import type { Source } from "../../js/types/catalog";
import { dtFr, html, type Markup, qrCode } from "../../js/util";
import { VERSION } from "../../js/version";
import { here } from "../calm";
import { C } from "../ctx";
import { opt, S, saveNow, setOpt } from "../data";
import { devId, syncStatus } from "../sync";
import { busy, choose, info, toast } from "../ui";
import { healthLines } from "./check";

/* What somebody who helps must know of this television, and how it gets to him: nothing in it is secret. */

// The text

/** Options that say why something plays as it does. */
const KEYS = [
  "tvDecoder",
  "stability",
  "xtFmt",
  "audioLang",
  "tvPreview",
  "tvPreview4k",
  "tvAfr",
  "maxConn",
  "ua",
  "proxyMode",
  "epgOffset",
  "lang",
] as const;

const now = (): string => new Date().toLocaleString(locale());

function sourceLine(s: Source, sizes: ReadonlyMap<string, number>): string {
  const kind = { xt: `Xtream ${serverName(s.h ?? "")}`, stk: "Portail MAG", m3u: "M3U" }[s.kind];
  const { status, act, maxc } = s.info ?? {};
  const account = s.info && ` · ${status} · ${act || 0}/${maxc || "?"} connexion${maxc === 1 ? "" : "s"}`;
  return `${s.on === false ? "(désactivée) " : ""}${kind}${account ?? ""} · ${sizes.get(s.id) ?? 0} éléments`;
}

function device(): string {
  const { model, sdk, w, h, lowMem, webview, vdec } = globalThis.android?.env() ?? {};
  const parts = [
    `Appareil : ${model || "?"}`,
    sdk && `Android ${sdk}`,
    `${w || "?"}×${h || "?"}`,
    lowMem && "mémoire faible",
    webview && `WebView ${webview}`,
    vdec && `décodeur vidéo : ${vdec} à la fois`,
  ];
  return parts.filter(Boolean).join(" · ");
}

/** The whole report, with a check of the television in it. */
export async function reportText(): Promise<string> {
  const sizes = new Map<string, number>();
  for (const { s = "a" } of S.ch) sizes.set(s, (sizes.get(s) ?? 0) + 1);
  const parts: [title: string, lines: readonly string[]][] = [
    ["Réglages", KEYS.flatMap((k) => (S.o[k] === undefined ? [] : `${k} = ${JSON.stringify(opt(k))}`))],
    ["Sources", S.srcs.map((s) => sourceLine(s, sizes))],
    ["Rapidité", timings().split("\n")],
    ["Auto-test", checkText(await healthLines())],
    ["Bandes-annonces (dernières recherches)", searches(8).map((one) => one.join(" · "))],
    ["Derniers évènements", await journal(80)],
  ];
  const text = parts.flatMap(([title, lines]) =>
    lines.length ? ["", `${title} :`, ...lines.map((line) => `  ${line}`)] : [],
  );
  return redact([`Vyn TV ${VERSION} – rapport du ${now()}`, device(), ...text].join("\n"));
}

// Showing it

/** How a phone comes to read the report: it must be let in first. */
async function onPhone(): Promise<Markup | undefined> {
  const remote = await globalThis.appx?.remote?.info?.().catch(() => undefined);
  if (remote && !remote.on)
    return html`<p>Activez Réglages › Téléphone › Télécommande pour l'ouvrir aussi sur le téléphone.</p>`;
  const address = remote?.urls[0]?.replace("/?k=", "/api/report?k=");
  if (!address) return;
  return html`<div class="diag-qr">${await qrCode(address)}<p>Scannez pour ouvrir ce rapport sur le téléphone (et le copier dans un message).</p></div>`;
}

/** Shows a report on the television, with the way to have it on the phone. Settles when it is closed. */
export async function showReport(title: string, text: string): Promise<void> {
  globalThis.appx?.setReport?.(text.slice(0, 200_000));
  await info(title, html`${await onPhone()}<pre class="diag-rep">${text}</pre>`);
}

/** Hands a report to the account's other devices, and tells whether it has left. What a run can't bring, the next one does. */
async function relay(text: string): Promise<void> {
  if (!(await syncStatus())?.signedIn) return;
  // The clock of a box may be years behind, and an old report isn't relayed.
  const at = trueNow();
  const about = { id: `r${at.toString(36)}`, at, dev: devId(), devName: opt("devName") || "TV" };
  // No more of it travels.
  const report = { ...about, title: "Rapport de la TV", text: text.slice(0, 16_000) };
  void setOpt("repOut", [...opt("repOut"), report].slice(-3));
  saveNow();
  await C.syncNow?.();
  const waits = opt("repOut").some(({ id }) => id === report.id);
  if (waits)
    toast(
      "Le rapport arrivera sur votre PC et votre téléphone avec la prochaine synchronisation",
      "info",
      8000,
    );
  else
    toast(
      "Rapport envoyé : il apparaît sur votre PC et votre téléphone, dans Réglages › Diagnostic",
      "ok",
      8000,
    );
}

/** "Signaler un problème". */
export async function sessionReport(): Promise<void> {
  const stays = here();
  const wait = busy("Préparation du rapport…");
  const text = await reportText();
  wait.done();
  void relay(text);
  if (stays()) await showReport("Rapport de session", text);
}

// Those that were kept

/** The incidents that wait, each to be read, sent or removed. */
export async function reportList(): Promise<void> {
  const reports = S.reports ?? [];
  if (!reports.length) return;
  const id = await choose("Rapports", [
    ...reports.map((r) => ({
      l: r.title,
      d: dtFr(r.at),
      v: r.id,
      icon: r.kind === "crash" ? "warn" : "pulse",
    })),
    { l: "Tout supprimer", v: "", icon: "trash", danger: true },
  ]);
  if (id === undefined) return;
  const report = reports.find((r) => r.id === id);
  if (!report) return dropReport();
  const send = await choose(report.title, [
    { l: "Voir et envoyer", d: "Lisible sur le téléphone avec le QR code", v: true, icon: "eye" },
    { l: "Supprimer", v: false, icon: "trash", danger: true },
  ]);
  if (send === undefined) return;
  if (send) await showReport(report.title, report.text);
  dropReport(id);
}

/** What is known of a channel that keeps cutting. */
export async function cutReport(name: string): Promise<string> {
  const title = `Vyn TV ${VERSION} – coupures répétées sur « ${name} » le ${now()}`;
  return redact([title, device(), "", "Journal du lecteur :", ...(await journal(100))].join("\n"));
}
