import { ACCOUNT, account, caps, checkup, engine, line, space } from "../../common/care/checkup";
import { fmt, LABELS, stats } from "../../js/lib/perf";
import type { CheckLine } from "../../js/types/diagnosis";
import { html, ic, type Markup, s } from "../../js/util";
import { VERSION } from "../../js/version";
import { D, epgOf, opt } from "../data";
import { SY } from "../sync";
import { busy, info } from "../ui";

/* Everything that a television needs, checked in one go, with simple advice. */

function device(): CheckLine[] {
  const { sdk, model, lowMem = false } = globalThis.android?.env() ?? {};
  const about = [`Vyn TV ${VERSION}`, sdk && `Android ${sdk}`, model];
  const memory = lowMem ? "faible : images allégées automatiquement (effets gardés)" : "suffisante";
  return [
    line(true, "Application", about.filter(Boolean).join(" · ")),
    ...(sdk ? [engine()] : []),
    line(!lowMem, "Mémoire du boîtier", memory),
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

/** What the user can do for a better life with his television. */
function advice(): CheckLine[] {
  const { zap, stall, frame } = stats();
  const dead = Object.values(opt("dead")).filter(({ n }) => n >= 2).length;
  const all = [
    dead > 0 &&
      `${dead} chaîne${s(dead)} en panne repérée${s(dead)} : Réglages › Réseau › « Repérer les chaînes mortes » pour ${dead > 1 ? "les" : "la"} masquer`,
    (zap?.med ?? 0) > 3000 &&
      "Changement de chaîne lent : activez « Zapping instantané » (Réglages › Lecture) si votre abonnement autorise 3 connexions",
    (stall?.n ?? 0) >= 5 &&
      "Coupures fréquentes : Réglages › Lecture › Mémoire tampon « Confortable », ou rapprochez la box du Wi-Fi / branchez un câble",
    (frame?.med ?? 0) > 70 && "Interface qui saccade : Réglages › Apparence › Animations « Allégées »",
  ].filter((text) => text !== false);
  return (all.length ? all : ["Rien à signaler : tout est fluide"]).map((text) =>
    line(null, "Conseil", text),
  );
}

/** The Google account, on a television that can have one. */
function google(): CheckLine | undefined {
  const { status, err } = SY;
  if (!globalThis.gsync) return;
  return status?.signedIn ? account(status.email, err) : line(!err, ACCOUNT, "non connecté");
}

/** Everything that is checked. It ends soon after `stop`. */
export async function healthLines(stop?: AbortSignal): Promise<CheckLine[]> {
  const guide = D.live.filter((c) => epgOf(c, 1).length).length;
  const found = checkup({
    first: [device, caps, timings],
    last: [google, () => space("Espace pour les enregistrements", "inconnu"), advice],
    storage: "Stockage",
    trial: false,
    shown: D.all.length,
    guide: [guide, "vide : Réglages › Guide TV › Mettre à jour"],
  });
  const lines: CheckLine[] = [];
  for await (const line of found) {
    if (stop?.aborted) break;
    lines.push(line);
  }
  return lines;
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
