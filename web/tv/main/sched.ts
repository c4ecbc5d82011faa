import { isPaused } from "../../common/playing/hostplayer";
import { hear, tell } from "../../js/changes";
import { weekly } from "../../js/lib/cachegc";
import { s } from "../../js/lib/locale";
import { two } from "../../js/lib/localtime";
import { note } from "../../js/lib/perf";
import { monthSummary } from "../../js/lib/recap";
import { HOUR, MINUTE, WEEK } from "../../js/lib/units";
import { addStat } from "../../js/store";
import { atRest, calm } from "../calm";
import { C } from "../ctx";
import { D, opt, S, save, setOpt } from "../data";
import { curId } from "../profiles";
import { applyTheme } from "../theme";
import { toast, top, whenIdle } from "../ui";
import { screenTime } from "./gate";
import { current, screenOf } from "./shell";
import { guarded, logErr, playing } from "./state";

const CACHE_MAX = 600_000_000;

/** The screen in front follows the time, unless something stands over it. */
function tick(why?: string): void {
  const page = current();
  if (playing() || top() !== page || !page?.tick) return;
  if (why) note(why);
  page.tick();
}

let minute = 0;

/** Says that a minute began. A device that slept hears it just as soon. */
function clock(): void {
  const now = Math.floor(Date.now() / MINUTE);
  if (now !== minute) tell("minute");
  minute = now;
}

function watchedTime(): void {
  const c = playing()?.c;
  if (c && !isPaused()) addStat(c.id, c.group, c.type ?? "live", 10, curId());
}

async function checkGuide(): Promise<void> {
  if (playing()) return;
  await calm(8000);
  await C.syncGuide(false);
}

/** Old entries of the caches go, and the host's pictures, which it keeps without limit, start anew when too many. */
async function clean(): Promise<void> {
  await calm(5000);
  weekly(S, save);
  const { appx } = globalThis;

  if (!appx?.imgStats || !appx.imgClear || Date.now() - opt("imgGcAt") < WEEK) return;
  const { bytes } = await appx.imgStats();
  setOpt("imgGcAt", Date.now());
  if (bytes > CACHE_MAX) await appx.imgClear();
}

function voiceTip(): void {
  if (opt("tip526") || !globalThis.appx?.menuVoice || !S.srcs.length) return;
  setOpt("tip526", 1);
  toast(
    "Nouveau : appuyez sur le bouton Assistant (ou Menu) de la télécommande pour chercher à la voix",
    "ok",
    9000,
  );
}

/** In the first days of a month, how much was watched in the last one. */
function monthTip(): void {
  const now = new Date();
  const shown = `${now.getFullYear()}-${now.getMonth()}|${curId()}`;
  if (now.getDate() > 5 || opt("monthTip") === shown) return;
  setOpt("monthTip", shown);
  const m = monthSummary(S.recap, curId(), now, true);
  if (!m) return;
  const of = /^[ao]/i.test(m.month) ? "d'" : "de ";
  const time = `${m.hours} h ${two(m.mins)}`;
  const more = screenOf("account") ? " · détails dans Compte › Mon mois" : "";
  toast(`Votre mois ${of}${m.month} : ${time} sur ${m.days} jour${s(m.days)}${more}`, "info", 9000);
}

/** Background work waits until no key was pressed for this long, ms: it would delay the answer to one. */
const PAUSE = 300;

async function byItself(name: string, f: () => unknown): Promise<void> {
  await whenIdle(PAUSE);
  await guarded(name, f);
}

/** What happens by itself while the application is open: how often, and what. */
const TIMERS: readonly [ms: number, name: string, f: () => unknown][] = [
  [10_000, "temps de lecture", watchedTime],
  [10_000, "horloge", clock],
  [5000, "temps d'écran", screenTime],
  [2 * MINUTE, "sport", () => C.sportTick()],
  // An answer holds for 6 hours. Whoever watches something then is asked again soon.
  [HOUR, "guide", checkGuide],
];

/** What is said once isn't said over a picture. */
async function afterVideo(name: string, f: () => unknown): Promise<void> {
  await calm(0);
  await guarded(name, f);
}

/** What a day may bring: its decoration, tidying, and how the last month was. */
const DAILY: readonly [name: string, f: () => unknown][] = [
  ["theme", () => applyTheme()],
  ["cache", clean],
  ["mois", monthTip],
];
let today = "";

/** A television stays on for weeks: what a start does comes with each new day as well. */
function newDay(): void {
  const day = new Date().toDateString();
  if (day === today) return;
  today = day;
  for (const [name, f] of DAILY) void afterVideo(name, f);
}

export function installTimers(): void {
  today = new Date().toDateString();
  for (const [ms, name, f] of TIMERS) setInterval(byItself, ms, name, f);
  setTimeout(afterVideo, 9000, "astuce", voiceTip);
  setTimeout(afterVideo, 15_000, "mois", monthTip);
  setTimeout(guarded, MINUTE, "cache", clean);

  // Back from another application: the live picture and the programmes are old.
  hear("shown", () => tick());
  hear("minute", newDay);
  hear("minute", () => atRest() || tick("programmes (chaque minute)"));
  let guide: ReturnType<typeof setTimeout> | undefined;
  hear("epgsync", () => {
    clearTimeout(guide);
    guide = setTimeout(tick, 1500);
  });

  const hidden = () => document.body.classList.toggle("hid", document.hidden);
  hidden();
  document.addEventListener("visibilitychange", hidden);

  D.hold = () => !!playing();
}

export function installJournal(): void {
  addEventListener("error", (e) => logErr(`${e.message || "erreur"} @${e.filename}:${e.lineno}`));
  addEventListener("unhandledrejection", (e) => logErr(`promesse : ${e.reason?.message ?? e.reason}`));
}
