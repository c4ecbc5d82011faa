import { createWarmer, planWarm } from "../lib/imgwarm";
import { isSep } from "../lib/names";
import { HELP, helpFor, isAccount, Refusal } from "../lib/refusals";
import { canReload, isDue } from "../lib/sources";
import { inSlices } from "../slices";
import { boot, opt, S, save } from "../store";
import type { CatalogItem, ItemType, Source } from "../types/catalog";
import { toast } from "../ui";
import { $, draw, html, ic, make } from "../util";
import { ctx, provide } from "./ctx";
import { isLive, st } from "./state";

declare module "./ctx" {
  interface Core {
    /** Loads the first source that has not been loaded for the hours that the user chose. */
    autoRefresh(): Promise<void>;
    /** Has the host load the pictures that will soon be looked at. */
    warmSoon(ms?: number): void;
    /** Says that a source doesn't load, and offers what helps. */
    srcDown(source: Source, error: unknown): void;
    /** Takes that notice away. */
    srcUp(source: Source): void;
    /** The titles to go on with on the home screen. */
    resumeList?(): CatalogItem[];
  }
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** Neither a load nor a film is disturbed by a load that nobody asked for. */
const busy = (): boolean => boot.partial || st.loading || ctx.isPlaying();

async function reload(source: Source): Promise<boolean> {
  const start = Date.now();
  try {
    await ctx.loadSrc(source);
    source.ms = Date.now() - start;
    save();
    return true;
  } catch (e) {
    // Deleted meanwhile: nobody misses it.
    if (!S.srcs.includes(source)) return true;
    const msg = e instanceof Error ? e.message : String(e);
    source.err = { at: Date.now(), msg: msg.slice(0, 160), why: e instanceof Refusal ? e.why : undefined };
    save();
    srcDown(source, e);
    toast(`« ${ctx.srcLabel(source)} » indisponible : ${msg}`, "err");
    return false;
  }
}

/** Loads one source, or every enabled one in turn. True when all of them answered. */
async function refreshSource(manual = false, only?: Source): Promise<boolean> {
  const list = only ? [only] : S.srcs.filter((source) => source.on !== false);
  if (!list.length) {
    if (manual) toast("Aucune source à actualiser. Ajoutez-en une.", "warn");
    return false;
  }
  if (st.loading) return false;
  st.loading = true;
  let good = true;
  try {
    if (!S.ch.length) ctx.renderChs();
    if (manual) toast("Actualisation…");
    for (const source of list) {
      // The user may have removed it meanwhile, or be loading it from the Sources dialog, which tells how that ends.
      if (!canReload(source) || !S.srcs.includes(source)) continue;
      good = !ctx.isLoading(source) && (await reload(source)) && good;
    }
    if (manual && good) toast(`${S.ch.length.toLocaleString("fr-BE")} éléments chargés`, "ok");
    ctx.xtWarnings();
  } finally {
    st.loading = false;
    ctx.renderChs(true);
    warmSoon();
  }
  return good;
}

// The notice of a source that doesn't load

let banner: HTMLElement | undefined;

const srcUp = ({ id }: Source): void => {
  if (banner?.dataset["src"] === id) banner.hidden = true;
};

function srcDown(source: Source, error: unknown): void {
  if (!banner) {
    banner = make(html`<aside id="srcBan" role="alert"></aside>`);
    document.body.append(banner);
  }
  const kept = S.ch.some((c) => (c.s || "a") === source.id);
  const why = error instanceof Error ? error.message : String(error);
  const refused = isAccount(error);
  // The address of one that has loaded before is right: its server is away.
  const help = source.at && helpFor(error) === "address" ? "retry" : helpFor(error);
  banner.dataset["src"] = source.id;
  banner.hidden = false;
  draw(
    banner,
    html`${ic("warn", 20)}
      <div>
        <p><b>« ${ctx.srcLabel(source)} » ${refused ? `: ${why}` : "ne répond pas"}.</b> ${kept && "Vos listes précédentes sont gardées."}</p>
        ${!refused && html`<small>${why}</small>`}
      </div>
      <button type="button" class="btn">${HELP[help]}</button>
      <button type="button" class="x" title="Fermer" aria-label="Fermer">${ic("x", 18)}</button>`,
  );
  $<HTMLButtonElement>(".btn", banner)!.onclick = (e) => {
    (e.currentTarget as HTMLButtonElement).disabled = true;
    banner!.hidden = true;
    if (help === "retry") void refreshSource(true, source);
    else ctx.openSrc(source, help);
  };
  $(".x", banner)!.onclick = () => {
    banner!.hidden = true;
  };
}

// By itself

async function autoRefresh(): Promise<void> {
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

let lostAt = 0;

function onOffline(): void {
  lostAt = Date.now();
  document.body.classList.add("offline");
  toast("Hors connexion : tout reprendra seul au retour d'Internet", "warn", { ms: 6000 });
}

function onOnline(): void {
  document.body.classList.remove("offline");
  if (!lostAt) return;
  const away = Date.now() - lostAt;
  lostAt = 0;
  toast("Connexion rétablie", "ok", { ms: 2500 });
  setTimeout(() => {
    ctx.Sync?.soon(500);
    if (away > MINUTE) void ctx.refreshEPG("auto");
    const source = S.srcs.find((x) => x.on !== false && x.err);
    if (source && !st.loading) void refreshSource(false, source);
  }, 2000);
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

// Pictures

let warmTimer: ReturnType<typeof setTimeout> | undefined;
let warmedAt = 0;

const idle = (timeout: number): Promise<unknown> =>
  new Promise((done) => {
    if ("requestIdleCallback" in globalThis) requestIdleCallback(done, { timeout });
    else setTimeout(done, 60);
  });

const warmer = createWarmer({
  send: (list) => globalThis.appx?.imgWarm?.(list),
  idle: () => idle(4000),
  playing: () => false,
});

function warmSoon(ms = MINUTE): void {
  clearTimeout(warmTimer);
  if (!globalThis.appx?.imgWarm || !opt("imgCache")) return;
  if (ms && Date.now() - warmedAt < 30 * MINUTE) return;
  warmTimer = setTimeout(async () => {
    await idle(5000);
    warmedAt = Date.now();
    void warmer.start(await plan());
  }, ms);
}

/** The first pictures of each category, behind those of what the user likes and is watching. */
async function plan(): Promise<string[]> {
  const favourites = ctx.favAll();
  const first: CatalogItem[] = [];
  const groups = new Map<string, { type: ItemType; items: CatalogItem[] }>();
  await inSlices(S.ch, (c) => {
    const type = c.type ?? "live";
    const key = `${type}|${c.group}`;
    let group = groups.get(key);
    const liked = favourites.has(c.id);
    if (!liked && (!c.logo || (group && group.items.length >= 60))) return;
    if (!ctx.visible(c)) return;
    if (liked) first.push(c);
    if (!c.logo || (isLive(c) && isSep(c))) return;
    if (!group) groups.set(key, (group = { type, items: [] }));
    if (group.items.length < 60) group.items.push(c);
  });
  first.push(...(ctx.resumeList?.() ?? []));
  return planWarm({ first, groups: [...groups.values()], src: (c) => ctx.imgSrc(c.logo, 220) });
}

provide({ refreshSource, autoRefresh, warmSoon, srcDown, srcUp });

export function installRefresh(): void {
  setInterval(autoRefresh, 10 * MINUTE);
  setTimeout(startRefresh, 20_000);
  addEventListener("offline", onOffline);
  addEventListener("online", onOnline);
  void watchBattery();
}
