import { srcCheck } from "../../common/sources";
import { capsLines } from "../../js/lib/capslines";
import { fmt, LABELS, stats } from "../../js/lib/perf";
import type { CheckLine } from "../../js/types/diagnosis";
import { count, html, ic, type Markup, s } from "../../js/util";
import { VERSION } from "../../js/version";
import { D, epgOf, opt, S, srcLabel } from "../data";
import { SY } from "../sync";
import { busy, info } from "../ui";

/* Everything that a television needs, checked in one go, with simple advice. */

const line = (ok: boolean | null, name: string, detail: string): CheckLine => ({ ok, name, detail });

function device(): CheckLine[] {
  const { sdk, model, lowMem = false } = globalThis.android?.env() ?? {};
  const modern = CSS.supports("color", "color-mix(in srgb, red, blue)");
  const about = [`Vyn TV ${VERSION}`, sdk && `Android ${sdk}`, model];
  return [
    line(true, "Application", about.filter(Boolean).join(" · ")),
    ...(sdk
      ? [
          line(
            modern,
            "Moteur d'affichage (Android System WebView)",
            modern ? "à jour" : "ancien : mettez à jour « Android System WebView » dans le Play Store",
          ),
        ]
      : []),
    line(
      !lowMem,
      "Mémoire du boîtier",
      lowMem ? "faible : images allégées automatiquement (effets gardés)" : "suffisante",
    ),
  ];
}

/** Median times, ms, beyond which something is slow enough to tell. */
const SLOW: Record<string, number> = { zap: 4000, start: 8000, frame: 120 };

const timings = (): CheckLine[] =>
  Object.entries(stats()).map(([name, { n, med, last }]) =>
    name === "stall"
      ? line(n < 10, `Chrono · ${LABELS[name]}`, `${n} sur les dernières lectures`)
      : line(
          med <= (SLOW[name] ?? Number.POSITIVE_INFINITY),
          `Chrono · ${LABELS[name] ?? name}`,
          `${fmt(med)} en moyenne · dernier ${fmt(last)}`,
        ),
  );

function storage(): CheckLine {
  try {
    localStorage.setItem("__t", "1");
    localStorage.removeItem("__t");
    return line(true, "Stockage", "écriture possible");
  } catch {
    return line(false, "Stockage", "plein ou bloqué");
  }
}

function lists(): CheckLine[] {
  const guide = D.live.filter((c) => epgOf(c, 1).length).length;
  return [
    line(
      D.all.length > 0,
      "Catalogue",
      `${count(D.all.length)} élément${s(D.all.length)} affiché${s(D.all.length)}`,
    ),
    line(
      guide > 0,
      "Guide des programmes",
      guide
        ? `${count(guide)} chaîne${s(guide)} avec programme`
        : "vide : Réglages › Guide TV › Mettre à jour",
    ),
  ];
}

/** The Google account, on a television that can have one. */
function account(): CheckLine[] {
  if (!globalThis.gsync) return [];
  const { status, err } = SY;
  const how = err ? `erreur : ${err}` : `connecté · ${status?.email ?? "compte Google"}`;
  return [line(!err, "Compte Google", status?.signedIn ? how : "non connecté")];
}

const GB = 1e9;

async function space(): Promise<CheckLine[]> {
  const free = await globalThis.rec?.space?.().then(
    (r) => r.free,
    () => undefined,
  );
  if (free === undefined) return [];
  const room = free < 0 ? "inconnu" : `${Math.round(free / GB)} Go libres`;
  return [line(free > GB, "Espace pour les enregistrements", room)];
}

/** What the user can do for a better life with his television. */
function advice(): CheckLine[] {
  const { zap, stall, frame } = stats();
  const dead = Object.values(opt("dead")).filter(({ n }) => n >= 2).length;
  const all = [
    dead > 0 &&
      `${dead} chaîne${s(dead)} en panne repérée${s(dead)} : Réglages › Réseau › « Repérer les chaînes mortes » pour ${dead > 1 ? "les" : "la"} masquer`,
    (zap?.med ?? 0) > 3000 &&
      "Changement de chaîne lent : activez « Zapping instantané » (Réglages › Lecture) si votre abonnement autorise 2 connexions",
    (stall?.n ?? 0) >= 5 &&
      "Coupures fréquentes : Réglages › Lecture › Mémoire tampon « Confortable », ou rapprochez la box du Wi-Fi / branchez un câble",
    (frame?.med ?? 0) > 70 && "Interface qui saccade : Réglages › Apparence › Animations « Allégées »",
  ].filter((text) => text !== false);
  return (all.length ? all : ["Rien à signaler : tout est fluide"]).map((text) =>
    line(null, "Conseil", text),
  );
}

/** Everything that is checked, one after the other. It ends soon after `stop`. */
export async function healthLines(stop?: AbortSignal): Promise<CheckLine[]> {
  const lines = [...device(), ...capsLines(await globalThis.appx?.caps?.().catch(() => undefined))];
  lines.push(...timings(), storage());
  for (const src of S.srcs.filter((s) => s.on !== false)) {
    if (stop?.aborted) break;
    const [ok, detail] = await srcCheck(src, false);
    lines.push(line(ok, `Source « ${srcLabel(src)} »`, detail));
  }
  return [...lines, ...lists(), ...account(), ...(await space()), ...advice()];
}

const SIGNS = { true: ["check", "ok"], false: ["warn", "bad"], null: ["info", ""] } as const;

/** Lines of a diagnosis: what is well, what isn't, and what is just to know. */
export const checkList = (lines: readonly CheckLine[]): Markup =>
  html`<ul class="diag-list">${lines.map(({ ok, name, detail }) => {
    const [icon, cls] = SIGNS[`${ok}`];
    return html`<li class="${cls}">${ic(icon, 32)}<div><b>${name}</b><small>${detail}</small></div></li>`;
  })}</ul>`;

/** "Rapport de santé": checks the television until Back stops it, and shows how it does. */
export async function selfTest(): Promise<void> {
  const stop = new AbortController();
  const wait = busy("Auto-test en cours…", () => stop.abort());
  const lines = await healthLines(stop.signal);
  wait.done();
  if (stop.signal.aborted) return;
  const faults = lines.filter(({ ok }) => ok === false);
  const title = faults.length ? `${faults.length} point${s(faults.length)} à vérifier` : "tout est en ordre";
  // What is wrong is seen without scrolling.
  await info(`Vérification : ${title}`, checkList([...new Set([...faults, ...lines])]));
}
