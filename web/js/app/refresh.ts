import { followNetwork } from "../../common/care/network";
import { account, stillWanted } from "../../common/sources";
import { tell } from "../changes";
import { expiryWarning } from "../lib/account";
import { HELP, helpFor, Refusal, refusalOf } from "../lib/refusals";
import { canReload, isDue, sourceId, srcLabel } from "../lib/sources";
import { HOUR, MINUTE } from "../lib/units";
import { xtInfo } from "../lib/xtream";
import { breathe } from "../pacing";
import { openSrc, tellLost } from "../srcui";
import { boot, mine, opt, S, save, whenFull } from "../store";
import type { Source } from "../types/catalog";
import { toast } from "../ui";
import { $, count, draw, html, ic, make, s } from "../util";
import { later } from "./ctx";
import { epgLogos } from "./guide/keep";
import { refreshEPG } from "./guide/run";
import { askAgain } from "./images";
import { isLoading, loadSrc } from "./loaders";
import { leaveEmpty } from "./place";
import { st } from "./state";
import { isPlaying } from "./video";
import { warmSoon } from "./warm";

/** Neither a load nor a film is disturbed by a load that nobody asked for. */
const busy = (): boolean => boot.partial || st.loading || isPlaying();

async function reload(source: Source, manual: boolean): Promise<boolean> {
  const start = Date.now();
  const isWanted = stillWanted(source);
  const wasOn = source.on !== false;
  try {
    await loadSrc(source, manual);
    if (isWanted()) source.ms = Date.now() - start;
    save();
    return true;
  } catch (e) {
    // Removed, changed or switched off meanwhile: nobody misses it.
    if (!isWanted() || (wasOn && source.on === false)) return true;
    noteDown(source, e);
    save();
    toast(`« ${srcLabel(source)} » indisponible : ${source.err!.msg}`, "err");
    return false;
  }
}

/** Sources that somebody wanted to have loaded during another load. */
const waiting = new Set<Source>();

/** Loads one source, or every enabled one in turn. True when all of them answered. */
export async function refreshSource(manual = false, only?: Source): Promise<boolean> {
  const list = only ? [only] : S.srcs.filter((source) => source.on !== false);
  if (!list.length) {
    if (manual) toast("Aucune source à actualiser. Ajoutez-en une.", "warn");
    return false;
  }
  if (st.loading) {
    // Whoever asked for one source has it afterwards, and so come those that a backup has brought meanwhile.
    for (const source of list) if (only || !source.at) waiting.add(source);
    if (manual) toast("Actualisation…");
    return false;
  }
  if (!mine()) return false;
  st.loading = true;
  let good = true;
  try {
    tell("sources");
    if (manual) toast("Actualisation…");
    for (const source of list) {
      // The page that is in use now loads the others.
      if (!mine()) return false;
      // The user may have removed it or switched it off meanwhile, or be loading it from the Sources dialog, which
      // tells how that ends.
      if (!canReload(source) || !S.srcs.includes(source) || (!only && source.on === false)) continue;
      good = !isLoading(source) && (await reload(source, manual)) && good;
    }
    if (manual) void tellLost(list);
    if (manual && good && list.some(canReload))
      toast(`${count(S.ch.length)} élément${s(S.ch.length)} chargé${s(S.ch.length)}`, "ok");
    xtWarnings();
  } finally {
    st.loading = false;
    tell("sources");
    warmSoon();
    for (const source of list) waiting.delete(source);
    const [next] = waiting;
    if (next) void refreshSource(false, next);
  }
  return good;
}

/** The user switched a source on or off. */
export async function srcToggled(source: Source): Promise<void> {
  tell("catalogue");
  void epgLogos();
  later.Sync.soon(2500);
  const label = `« ${srcLabel(source)} »`;
  if (source.on === false) {
    waiting.delete(source);
    toast(`${label} désactivée : ses chaînes, films et séries sont masqués`, "ok");
    // The switch is seen to move first.
    return breathe().then(leaveEmpty);
  }
  toast(`${label} activée : ses chaînes, films et séries sont de retour`, "ok");
  if (boot.partial) await whenFull();
  if (!S.ch.some((c) => sourceId(c) === source.id)) await refreshSource(false, source);
}

// Accounts

/** Reads the state of every account again, and warns of those that end soon. */
export async function checkAccounts(): Promise<void> {
  for (const source of S.srcs) {
    if (!mine()) return;
    if (source.on === false || source.kind !== "xt") continue;
    try {
      xtInfo(source, await account(source));
    } catch (e) {
      // Offline, what was known stays. Only the user can give a password back.
      if (helpFor(e) === "password") noteDown(source, e);
    }
  }
  save();
  xtWarnings(true);
}

let warned = false;

/** Warns of accounts that have ended or soon will. With `first`, only if nothing has since the start. */
function xtWarnings(first = false): void {
  if (first && warned) return;
  warned = true;
  for (const source of S.srcs) {
    if (source.on === false || source.kind !== "xt") continue;
    const warning = expiryWarning(srcLabel(source), source.info?.exp, Date.now());
    if (warning) toast(warning.text, warning.kind, { ms: 8000 });
  }
}

// The notice of a source that doesn't load

let banner: HTMLElement | undefined;
let down: Source | undefined;

/** Notes why a source doesn't load, and shows the notice. */
export function noteDown(source: Source, e: unknown): void {
  const msg = e instanceof Error ? e.message : String(e);
  source.err = { at: Date.now(), msg: msg.slice(0, 160), why: e instanceof Refusal ? e.why : undefined };
  down = source;
  tell("sources");
}

function dismiss(): void {
  down = undefined;
  renderDown();
}

/** Draws the notice. It goes when the source answers again, or is removed. */
export function renderDown(): void {
  const source = down?.err && S.srcs.includes(down) ? down : undefined;
  if (banner) banner.hidden = !source;
  if (!source) return;
  if (!banner) {
    banner = make(html`<aside id="srcBan" role="alert"></aside>`);
    document.body.append(banner);
  }
  const kept = S.ch.some((c) => sourceId(c) === source.id);
  const { err } = source;
  const answer = refusalOf(err);
  // The address of one that has loaded before is right: its server is away.
  const help = source.at && helpFor(err) === "address" ? "retry" : helpFor(err);
  draw(
    banner,
    html`${ic("warn", 20)}
      <div>
        <p><b>« ${srcLabel(source)} » ${answer ? `: ${answer}` : "ne répond pas"}.</b> ${kept && "Vos listes précédentes sont gardées."}</p>
        ${!answer && html`<small>${err!.msg}</small>`}
      </div>
      <button type="button" class="btn">${HELP[help]}</button>
      <button type="button" class="x" title="Fermer" aria-label="Fermer">${ic("x", 18)}</button>`,
  );
  $(".btn", banner)!.onclick = () => {
    if (help === "retry" && st.loading) return toast("Actualisation…");
    dismiss();
    if (help === "retry") void refreshSource(true, source);
    else openSrc(source, help);
  };
  $(".x", banner)!.onclick = dismiss;
}

// By itself

/** Loads the first source that has not been loaded for the hours that the user chose. */
export async function autoRefresh(): Promise<void> {
  const hours = opt("srcRefreshH");
  if (!hours || busy()) return;
  const source = S.srcs.find((x) => isDue(x, hours * HOUR));
  if (source) await refreshSource(false, source);
}

/** Soon after the start, and whatever the hours chosen: the lists may be from the day before. */
async function startRefresh(): Promise<void> {
  if (!opt("srcRefreshH") || opt("refreshOnStart") || busy()) return;
  if (S.srcs.some((x) => isDue(x, 3 * HOUR))) await refreshSource();
}

// The network

function onBack(away: number): void {
  later.Sync.soon(500);
  if (away > MINUTE) void refreshEPG("auto");
  const source = S.srcs.find((x) => x.on !== false && x.err);
  if (source && !st.loading) void refreshSource(false, source);
  // The host doesn't ask for one that failed for a minute.
  setTimeout(askAgain, MINUTE);
}

// The battery

interface Battery extends EventTarget {
  level: number;
  charging: boolean;
}

async function watchBattery(): Promise<void> {
  const battery = await (navigator as { getBattery?(): Promise<Battery> }).getBattery?.();
  if (!battery) return;
  const look = () => {
    const low = !battery.charging && battery.level < 0.2;
    if (low === !!globalThis.__lowBat) return;
    globalThis.__lowBat = low;
    document.body.classList.toggle("lowbat", low);
    if (low) toast("Batterie faible : Vyn TV réduit son activité en arrière-plan", "info", { ms: 5000 });
  };
  for (const change of ["levelchange", "chargingchange"]) battery.addEventListener(change, look);
  look();
}

export function start(): void {
  setInterval(autoRefresh, 10 * MINUTE);
  setTimeout(startRefresh, 20_000);
  followNetwork((text, kind, ms) => toast(text, kind, { ms }), onBack);
  for (const now of ["offline", "online"])
    addEventListener(now, () => document.body.classList.toggle("offline", now === "offline"));
  void watchBattery();
}
