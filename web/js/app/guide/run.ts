import { beginLoad, loadsSoFar } from "../../../common/guide/loads";
import { guide } from "../../../common/guide/programmes";
import { askLarge } from "../../../common/sources";
import { hear, tell } from "../../changes";
import { epgUrls, lacksPast, linkKey, needsReread, redactUrl, typedUrls } from "../../lib/epg";
import { shouldAuto, summary } from "../../lib/epgpolicy";
import { cancel, done, mark } from "../../lib/perf";
import { type Cause, causeOf, Refusal } from "../../lib/refusals";
import { DAY, HOUR, MINUTE } from "../../lib/units";
import { log } from "../../player";
import { mayDo } from "../../profiles";
import { mine, opt, S, save, setOpt, unasked } from "../../store";
import type { GuideParseResult } from "../../types/guide";
import { ask, toast } from "../../ui";
import { debounce, sleep } from "../../util";
import { isCellular } from "../connections";
import { isPlaying } from "../video";
import { epgVerify } from "./check";
import { epgCovers, epgEnds, epgParse, guideTaken, type Loaded, loadEPGs, takeFile, takeGuide } from "./keep";

type Mode = "auto" | "manual" | "force" | "sync";

/** What a run brought. */
interface Outcome {
  kept: number;
  /** Why addresses failed. */
  errs: string[];
  /** Addresses asked. */
  total: number;
}

/** Whether a run may start by itself. */
function isDue(): boolean {
  const hasGuide = Object.keys(guide.E).length > 0;
  if (globalThis.__lowBat || (!S.ei && hasGuide)) return false;
  return shouldAuto({
    last: S.elast,
    intervalH: S.ei,
    hasData: epgCovers(),
    online: navigator.onLine,
    playing: isPlaying(),
    cellular: isCellular(),
    dataSaver: opt("dataSaver"),
    endsAt: epgEnds(),
    ...loadsSoFar(epgUrls(S.eu, S.srcs), hasGuide),
  });
}

// Downloading

const fromPage = (url: string): Promise<Blob> =>
  askLarge(url, (body) => body, { voice: "brief", ms: 3 * MINUTE });

/** The host waits longer and puts up with more than a page; the page is the second way. */
async function download(url: string): Promise<ArrayBuffer | Blob> {
  const get = globalThis.appx?.epgGet;
  if (!get) return fromPage(url);
  const { ok, status, body, error } = await get(url).catch((e: Error) => ({
    ok: false,
    status: 0,
    body: null,
    error: e.message,
  }));
  // A guide of hundreds of megabytes is best a blob: the page never holds it.
  const file =
    body instanceof Uint8Array ? new Blob([body as BlobPart]) : (body as ArrayBuffer | Blob | null);
  if (ok && file && (file instanceof Blob ? file.size : file.byteLength)) return file;
  if (status >= 400) throw new Refusal(causeOf(status), "brief", status);
  log(`Guide (application) : ${redactUrl(url)} → ${error || "échec"} ; essai par la page`);
  return fromPage(url);
}

/** What a second try doesn't change. */
const FINAL = new Set<Cause>(["denied", "missing", "crowded", "status", "endless"]);

async function fetchGuide(url: string): Promise<GuideParseResult> {
  const buf = await download(url).catch(async (e) => {
    if (e instanceof Refusal && FINAL.has(e.why)) throw e;
    await sleep(3000);
    return download(url);
  });
  readFor ??= S.ch;
  const guide = await epgParse(buf);
  // Many servers say "maintenance" with a page and status 200.
  if (!guide.total) throw new Error("réponse sans programme");
  return guide;
}

const PAUSED = "en pause (3 échecs de suite, nouvel essai demain)";

/** The catalogue when the run under way read its first guide: it brings no programmes for channels that came later. */
let readFor: typeof S.ch | undefined;

async function run(urls: string[], mode: Mode): Promise<Outcome> {
  readFor = undefined;
  const end = beginLoad(urls);
  mark("epg");
  const failing = { ...opt("epgFail") };
  const guides: Loaded[] = [];
  const bad: Record<string, string> = {};
  const lost: string[] = [];
  const away: string[] = [];
  const strike = (key: string) => {
    const [past, at] = [failing[key], Date.now()];
    // The tries that follow a failure tell nothing new.
    if (past && Math.abs(at - past.at) < HOUR) return;
    failing[key] = { n: (past?.n ?? 0) + 1, at, since: past?.since ?? at };
  };
  for (const url of urls) {
    if (!mine()) break;
    const key = linkKey(url);
    const past = failing[key];
    if (mode !== "manual" && past && past.n > 2 && Math.abs(Date.now() - past.at) < DAY) {
      bad[key] = PAUSED;
      continue;
    }
    try {
      guides.push({ key, ...(await fetchGuide(url)) });
      delete failing[key];
    } catch (e) {
      bad[key] = (e as Error).message;
      lost.push(url);
      if (e instanceof Refusal && e.why === "offline") away.push(key);
      else strike(key);
      log(`Guide : ${redactUrl(url)} → ${bad[key]}`);
    }
  }
  // Without a network no link is at fault.
  if (guides.length) away.forEach(strike);
  void setOpt("epgFail", failing);
  S.epgBad = Object.keys(bad).length ? bad : null;
  offerRemoval(lost);

  const kept = guides.reduce((sum, g) => sum + g.kept, 0);
  const again = end(kept, !guides.length || lost.length > 0);
  if (kept) {
    await loadEPGs(guides, urls.length);
    done("epg");
    setTimeout(
      unasked(() => epgVerify(true).catch(() => {})),
      20_000,
    );
  } else {
    cancel("epg");
    if (again) setTimeout(refreshEPG, again);
  }
  save();
  tell("sources");
  return { kept, errs: lost.map((url) => bad[linkKey(url)]!), total: urls.length };
}

/** Asks, once for each address, whether one of the user's that has failed for 3 days should go. */
function offerRemoval(lost: string[]): void {
  const asked = opt("epgAsked");
  const own = typedUrls(S.eu);
  const now = Date.now();
  const since = (url: string) => opt("epgFail")[linkKey(url)]?.since ?? now;
  const url = lost.find((u) => now - since(u) >= 3 * DAY && !asked[linkKey(u)] && own.includes(u));
  if (!url) return;
  void setOpt("epgAsked", { ...asked, [linkKey(url)]: now });
  const host = redactUrl(url)
    .replace(/^\w+:\/\//, "")
    .split(/[/?]/)[0];
  const days = Math.round((now - since(url)) / DAY);
  const why = S.epgBad?.[linkKey(url)];
  setTimeout(async () => {
    const go = await ask({
      title: "Lien du guide en panne",
      msg: `Le guide « ${host} » ne répond plus depuis ${days} jours (${why}).\nLe retirer de « Sources du guide » ?`,
      ok: "Retirer",
      cancel: "Garder",
    });
    if (!go || !(await mayDo("sources"))) return;
    S.eu = typedUrls(S.eu)
      .filter((u) => u !== url)
      .join("\n");
    const { [linkKey(url)]: _, ...failing } = opt("epgFail");
    void setOpt("epgFail", failing);
    tell("sources");
    toast("Lien du guide retiré", "ok");
  }, 4000);
}

let running: { links: string; end: Promise<Outcome> } | undefined;

/**
 * Loads every guide of the user. One run at a time: what is asked for by hand during a run shares it, or waits for
 * its turn when the addresses have changed since, or when it asks for channels that the run doesn't know. Nothing comes
 * back when nothing was to be done.
 */
export async function loadGuides(mode: Mode): Promise<Outcome | undefined> {
  if (mode === "sync" && isPlaying()) return void setTimeout(refreshEPG, 2 * MINUTE, mode);
  const urls = epgUrls(S.eu, S.srcs);
  const links = urls.join(" ");
  if (!urls.length) {
    if (mode === "manual") toast("Ajoutez d'abord le lien du guide.", "warn");
    return;
  }
  await takeGuide();
  if (mode !== "manual" && !mine()) return;
  if (mode === "auto" && (running || !isDue())) return;
  if (mode === "manual") toast("Mise à jour du guide…");
  const isShared = () => running!.links === links && !(mode === "force" && readFor && readFor !== S.ch);
  while (running && (mode === "sync" || !isShared())) await running.end.catch(() => {});
  running ??= { links, end: run(urls, mode).finally(() => (running = readFor = undefined)) };
  const outcome = await running.end;
  const said = summary({ ...outcome, manual: mode !== "auto" });
  if (said) toast(said.text, said.kind);
  return outcome;
}

/** Settles once the guide that is on its way is there, or has failed; nothing when none is. */
export const guideComing = (): Promise<unknown> | undefined => running?.end ?? guideTaken();

/**
 * Installs one guide file in place of the guide; answers how many programmes it holds for the user. It waits for the end
 * of a run, which would replace it at once, and none begins meanwhile.
 */
export async function loadEPG(buf: ArrayBuffer | Blob): Promise<number> {
  await takeGuide();
  while (running?.links) await running.end.catch(() => {});
  const end = takeFile(buf).then((kept): Outcome => ({ kept, errs: [], total: 1 }));
  const mine = { links: "", end };
  running = mine;
  try {
    return (await end).kept;
  } finally {
    if (running === mine) running = undefined;
  }
}

export async function refreshEPG(mode: Mode | boolean = "auto"): Promise<void> {
  await loadGuides(mode === true ? "manual" : mode || "auto");
}

/** An offset chosen by hand may need programmes that were over when the guide was read. */
const moved = debounce(() => {
  if (S.elast && lacksPast(S.o)) void refreshEPG("sync");
}, 3000);

export function init(): void {
  // A check against the provider may show that what was read is of no use.
  hear("option", (k) => {
    const why = k === "epgSync" && needsReread(S.o, S.elast, Date.now());
    if (why) void refreshEPG(why === "stale" ? "auto" : "sync");
    // Its slider tells every step.
    if (k === "epgOffset") moved();
  });
}

export function start(): void {
  setInterval(refreshEPG, 5 * MINUTE);
}
