import { decimal, s } from "./locale";
import { hold, isBag } from "./objects";
import { DAY } from "./units";

/*
 * How fast this device is, measured where it is used: the last timings of each kind, the slow frames with what
 * probably caused them, and notes on the state. It stays on the device until a report or the heartbeat asks.
 */

/** One slow frame while the user moved about. */
export interface JankEntry {
  t: number;
  /** Length of the frame. */
  ms: number;
  /** Screen, last key and noted actions, each empty when unknown. */
  w: string;
  k: string;
  c: string;
  /** Script time within the frame. */
  js?: number;
}

export interface Quantiles {
  n: number;
  med: number;
  p90: number;
}
export type PerfStats = Record<string, Quantiles & { last: number }>;

/** What the heartbeat carries. */
export type PerfSummary = { [M in (typeof SUMMED)[number]]?: Quantiles } & {
  jank: number;
  show?: Quantiles;
  mk?: Record<string, unknown>;
  jankAt?: { w: string; n: number }[];
  jankWhy?: { c: string; w: string; n: number; ms: number; js: number }[];
};

export const LABELS: Record<string, string> = {
  start: "Démarrage",
  zap: "Changement de chaîne",
  vod: "Lancement d'un film",
  frame: "Image la plus lente des menus",
  // As an Android device's player tells them.
  stall: "Coupures de lecture",
  epg: "Mise à jour du guide",
  trailer: "Bande-annonce de fond (apparition)",
  snapReal: "Vrai accueil prêt (après l'image de démarrage)",
  full: "Grande liste prête (tout utilisable)",
};

const SUMMED = [
  "start",
  "bApp",
  "bWebView",
  "bEngine",
  "bLists",
  "bProfile",
  "bHome",
  "full",
  "zap",
  "vod",
  "epg",
  "epgWait",
  "trailer",
  "trList",
  "trReady",
  "trPlay",
] as const;

export const PERF_KEY = "vynPerf";
const SLOW_FRAME = 90;
/** Where the browser tells of slow frames, one in so many ms shows how the others do. */
const SAMPLE = 300;

interface Journal {
  times: Map<string, number[]>;
  jank: JankEntry[];
  notes: Record<string, unknown>;
}

let kept: Journal | undefined;
let saving: ReturnType<typeof setTimeout> | undefined;
const running = new Map<string, number>();
const arrivals: number[] = [];
const actions = new Map<string, number>();
const longTasks: { start: number; ms: number }[] = [];
let where: () => unknown = () => "";
let lastKey = "";
let active: (() => void) | undefined;
let watchingImages = false;

const clock = (): number => (globalThis.performance ? performance.now() : Date.now());

function push<T>(list: T[], value: T, max: number): void {
  list.push(value);
  if (list.length > max) list.splice(0, list.length - max);
}

function journal(): Journal {
  if (kept) return kept;
  kept = { times: new Map(), jank: [], notes: {} };
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(PERF_KEY) ?? "{}");
    if (!isBag(stored)) return kept;
    const { __jank, __mk, ...times } = stored;
    if (Array.isArray(__jank)) kept.jank = __jank.filter(isBag) as unknown as JankEntry[];
    if (isBag(__mk)) kept.notes = __mk;
    for (const [name, list] of Object.entries(times)) if (Array.isArray(list)) kept.times.set(name, list);
  } catch {
    // No storage, or a damaged entry: the journal starts anew.
  }
  return kept;
}

function saveLater(): void {
  clearTimeout(saving);
  saving = setTimeout(() => {
    const { times, jank, notes } = journal();
    const stored: Record<string, unknown> = Object.fromEntries(times);
    if (jank.length) stored["__jank"] = jank;
    if (Object.keys(notes).length) stored["__mk"] = notes;
    try {
      localStorage.setItem(PERF_KEY, JSON.stringify(stored));
    } catch {
      // Full: the values stay in memory.
    }
  }, 1500);
}

/** Starts a timer, or starts it again. */
export const mark = (name: string): void => void running.set(name, clock());

/** Ends the timer `from` and records its time under `metric`. The time, or −1 when no such timer ran. */
export function done(metric: string, from = metric): number {
  const start = running.get(from);
  if (start === undefined) return -1;
  running.delete(from);
  const ms = Math.round(clock() - start);
  add(metric, ms);
  return ms;
}

/** Drops a timer without recording it. */
export const cancel = (name: string): void => void running.delete(name);

/** Records one duration. What no measure can be, negative or above ten minutes, is ignored. */
export function add(metric: string, ms: number): void {
  if (!Number.isFinite(ms) || ms < 0 || ms > 600_000) return;
  const { times } = journal();
  const list = times.get(metric) ?? [];
  const whole = Math.round(ms);
  push(list, whole, 30);
  times.set(metric, list);
  saveLater();
  console.info(`[perf] ${metric} ${whole}`);
}

/** Sets a note on the state, kept between starts. */
export function state(k: string, v: unknown): void {
  journal().notes[k] = v;
  saveLater();
}

/** Empties the journal. */
export function reset(): void {
  kept = { times: new Map(), jank: [], notes: {} };
  saveLater();
}

/** How the interface names the screen in front. */
export const setWhere = (f: () => unknown): void => void (where = f);

export const noteKey = (k?: unknown): void => void (lastKey = String(k ?? ""));

/** Notes that a heavy action starts: a slow frame that follows is put down to it. */
export function note(tag: string, at = clock()): void {
  hold(actions, tag, at, 24);
}

/** What probably made the frame between two times of the page's clock slow, and how long scripts ran in it. */
export function causeOf(t0: number, t1: number): { c: string; js: number } {
  const tags = [...actions].filter(([, at]) => at >= t0 - 400 && at <= t1).map(([tag]) => tag);
  let js = 0;
  for (const { start, ms } of longTasks) js += Math.max(0, Math.min(start + ms, t1) - Math.max(start, t0));
  return { c: tags.slice(0, 3).join(" + "), js: Math.round(js) };
}

function screen(): string {
  try {
    return String(where() || "").slice(0, 60);
  } catch {
    return "";
  }
}

function slowFrame(ms: number, end: number): void {
  push(journal().jank, { t: Date.now(), ms, w: screen(), k: lastKey, ...causeOf(end - ms, end) }, 60);
  saveLater();
}

function observe(type: string, take: (entry: PerformanceEntry) => void): void {
  try {
    new PerformanceObserver((list) => list.getEntries().forEach(take)).observe({ type, buffered: true });
  } catch {
    // An older web view: this figure stays empty.
  }
}

/**
 * Measures how smoothly the interface moves, from a key, a wheel or a finger until 1.2 s after the last one.
 * Between these it asks for no frame at all.
 */
export function watchFrames(): void {
  if (active || typeof requestAnimationFrame !== "function") return;
  // To ask for each frame costs half as much as a key. Where the browser tells of long ones, a few are enough.
  const told = globalThis.PerformanceObserver?.supportedEntryTypes?.includes("long-animation-frame");
  let last = 0;
  let worst = 0;
  let from = 0;
  let until = 0;
  let second = 0;
  let noted = 0;
  let away = false;
  let asked = 0;

  // A machine with much to do may draw nothing for seconds: that says nothing of the page.
  const see = (ms: number, end: number) => {
    if (ms > worst && ms < 2000) worst = ms;
    if (ms <= SLOW_FRAME || ms >= 5000) return;
    noted = end;
    slowFrame(Math.round(ms), end);
  };
  const frame = (due: number) => {
    // Without a next frame, only the clock tells how late this one is.
    const t = told ? clock() : due;
    see(away ? 0 : t - last, t);
    away = false;
    last = t;
    if (t - second > 1000) {
      if (worst > 0) add("frame", Math.round(worst));
      worst = 0;
      second = t;
    }
    if (t < until && !told) requestAnimationFrame(frame);
    else last = 0;
  };

  active = () => {
    const now = clock();
    if (now > until) from = now;
    until = now + 1200;
    if (last || (told && now - asked < SAMPLE)) return;
    last = asked = now;
    away = false;
    requestAnimationFrame(frame);
  };
  // A hidden page draws nothing: the frame that ends this pause wasn't slow.
  document.addEventListener("visibilitychange", () => void (away = true));
  addEventListener("keydown", active, { capture: true });
  addEventListener("wheel", active, { capture: true, passive: true });
  addEventListener("touchmove", active, { capture: true, passive: true });
  observe("longtask", (e) => push(longTasks, { start: e.startTime, ms: e.duration }, 30));
  if (told)
    observe("long-animation-frame", ({ startTime, duration }) => {
      const end = startTime + duration;
      // One that answered an input may be noted already.
      if (end > from && startTime < until && startTime > noted) see(duration, end);
    });
}

/** Says that the user moves about, where no event of the page tells it. */
export const poke = (): void => active?.();

/** Measures how long pictures take to come from the host. */
export function imgObserve(): void {
  if (watchingImages) return;
  watchingImages = true;
  observe("resource", (e) => {
    if (!e.name.includes("/img?") && !e.name.startsWith("vynimg:")) return;
    push(arrivals, Math.round(e.duration), 300);
    note("images reçues", (e as PerformanceResourceTiming).responseEnd || clock());
  });
}

function quantiles(list: readonly number[]): Quantiles {
  const sorted = [...list].sort((a, b) => a - b);
  const at = (p: number) => sorted[Math.min(sorted.length - 1, Math.floor(p * sorted.length))]!;
  return { n: sorted.length, med: at(0.5), p90: at(0.9) };
}

export function stats(): PerfStats {
  const out: PerfStats = Object.create(null);
  for (const [name, list] of journal().times)
    if (list.length) out[name] = { ...quantiles(list), last: list[list.length - 1]! };
  return out;
}

function groupBy<T>(list: readonly T[], key: (v: T) => string): T[][] {
  const groups = new Map<string, T[]>();
  for (const v of list) {
    const group = groups.get(key(v));
    if (group) group.push(v);
    else groups.set(key(v), [v]);
  }
  return [...groups.values()].sort((a, b) => b.length - a.length);
}

function cause(e: JankEntry): string {
  if (e.c) return e.c.slice(0, 50);
  if (e.js === undefined) return "?";
  return e.js * 2 > e.ms ? "calcul" : "affichage";
}

const mainScreen = (e: JankEntry): string => (e.w || "").split(" ›")[0]!.slice(0, 20) || "?";

const average = (list: readonly JankEntry[], of: (e: JankEntry) => number): number =>
  Math.round(list.reduce((sum, e) => sum + of(e), 0) / list.length);

export function summary(now = Date.now()): PerfSummary {
  const { jank, notes } = journal();
  const all = stats();
  const today = jank.filter((e) => now - e.t < DAY);
  const out: PerfSummary = { jank: today.length };
  for (const name of SUMMED) {
    const s = all[name];
    if (s) out[name] = { n: s.n, med: s.med, p90: s.p90 };
  }
  if (arrivals.length) out.show = quantiles(arrivals);
  if (Object.keys(notes).length) out.mk = notes;
  if (!jank.length) return out;
  out.jankAt = groupBy(today, (e) => (e.w || "?").slice(0, 40))
    .slice(0, 4)
    .map((g) => ({ w: (g[0]!.w || "?").slice(0, 40), n: g.length }));
  out.jankWhy = groupBy(today, (e) => `${cause(e)}\n${mainScreen(e)}`)
    .slice(0, 6)
    .map((g) => ({
      c: cause(g[0]!),
      w: mainScreen(g[0]!),
      n: g.length,
      ms: average(g, (e) => e.ms),
      js: average(g, (e) => e.js ?? 0),
    }));
  return out;
}

/** A duration for people: "840 ms", "1,2 s". */
export const fmt = (ms: number): string => (ms < 1000 ? `${ms} ms` : `${decimal(ms / 1000)} s`);

/** The slow frames as a text to read. */
export function jankReport(): string {
  const list = journal().jank.slice(-40);
  if (!list.length) return "Saccades : aucune notée.";
  const groups = groupBy(list, (e) => e.w || "?").map(
    (g) => `  ${g[0]!.w || "?"} : ${g.length} × (pire ${Math.max(...g.map((e) => e.ms))} ms)`,
  );
  const detail = list.slice(-15).map((e) => {
    const key = e.k ? `/${e.k}` : "";
    const why = (e.c ? ` (${e.c})` : "") + (e.js ? ` js ${e.js}ms` : "");
    return `${new Date(e.t).toLocaleTimeString("fr-BE")} ${e.w || "?"}${key} ${e.ms}ms${why}`;
  });
  const head = `Saccades (${list.length} dernières, image > ${SLOW_FRAME} ms) :`;
  return [head, ...groups, `Détail : ${detail.join(" · ")}`].join("\n");
}

/** The whole journal as a text to read. */
export function report(): string {
  const lines = Object.entries(stats()).map(([name, { n, med, last }]) =>
    name === "stall"
      ? `${LABELS["stall"]} : ${n}`
      : `${LABELS[name] ?? name} : ${fmt(med)} en moyenne (dernier ${fmt(last)}, ${n} mesure${s(n)})`,
  );
  return `${lines.join("\n") || "Aucune mesure pour l'instant."}\n${jankReport()}`;
}

declare global {
  /** The journal for whoever looks at the page from outside. */
  var __perf: {
    stats: typeof stats;
    report: typeof report;
    reset: typeof reset;
    jankReport: typeof jankReport;
  };
}
globalThis.__perf = { stats, report, reset, jankReport };
