import "../../css/tv/guide.css";
import { beginLoad, loadsSoFar } from "../../common/guide/loads";
import { hear } from "../../js/changes";
import { covers, guideEnd, lacksPast } from "../../js/lib/epg";
import { shouldAuto, summary } from "../../js/lib/epgpolicy";
import { s, shortDayName } from "../../js/lib/locale";
import { HOUR, MINUTE } from "../../js/lib/units";
import { mine } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import type { GuideCheck, Programme } from "../../js/types/guide";
import { $, hours, html, ic, loadOnce, type Markup } from "../../js/util";
import { calm, inCalm } from "../calm";
import { hm, pct } from "../cards";
import { C } from "../ctx";
import {
  D,
  epgEndOf,
  epgOf,
  epgUrls,
  epgVerify,
  type GuideRun,
  guided,
  nameOf,
  opt,
  pastOf,
  refreshEPG,
  S,
} from "../data";
import { recFromGuide } from "../rec";
import { Layer, popLayer, pushLayer, toast, top, VList } from "../ui";
import { guarded, playing } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /** Loads the guides. `manual`: the user asked, and is told how it went. */
    loadGuide(manual?: boolean): Promise<void>;
    /** Compares the guide with the provider, and corrects it. An answer holds for 6 hours unless `force` is set. */
    syncGuide(manual?: boolean, force?: boolean): Promise<GuideCheck | null>;
  }
}

/** Something for later, when the remote rests and no video plays. */
const later = (ms: number, f: () => unknown): ReturnType<typeof setTimeout> =>
  setTimeout(() => void guarded("guide", f), ms);

// Loading

let last: GuideRun | undefined;

/** What follows a run, once for all who waited for it. */
function follow(run: GuideRun, end: ReturnType<typeof beginLoad>): void {
  if (run === last) return;
  last = run;
  const again = end(run.kept, run.errs.length > 0);
  if (again) later(again, () => !playing() && loadGuide());
  if (run.kept)
    later(20_000, async () => {
      await calm(4000);
      await syncGuide(false, true);
    });
}

async function loadGuide(manual = false): Promise<void> {
  if (!S.srcs.length || !(manual || mine())) return;
  const urls = epgUrls();
  if (manual && !urls.length) return toast("Ajoutez d'abord le lien du guide.", "warn");
  if (manual) toast("Mise à jour du guide…");
  const end = beginLoad(urls);
  const run = await refreshEPG();
  follow(run, end);
  const said = summary({ ...run, manual, total: urls.length });
  const whole = run.kept && !run.errs.length;
  if (said) toast(said.text, run.kept ? "ok" : "warn", whole ? undefined : 6000);
}

// Checking

function verdict(check: GuideCheck | null): string {
  if (!check)
    return "Vérification impossible pour le moment (guide pas encore chargé ou fournisseur injoignable)";
  const { sure, off, bad } = check;
  if (!sure) return "Guide vérifié : pas assez de programmes communs pour être sûr";
  const hours = Math.round(off / 6) / 10;
  const times = off ? `décalage corrigé de ${hours > 0 ? "+" : ""}${hours} h` : "heures exactes";
  return `Guide synchronisé : ${times}${bad ? ` · ${bad} chaîne${s(bad)} recalée${s(bad)}` : ""}`;
}

async function syncGuide(manual = false, force = false): Promise<GuideCheck | null> {
  if (!manual && !mine()) return null;
  if (manual) toast("Vérification du guide avec votre fournisseur…");
  const check = await epgVerify(manual || force).catch(() => null);
  if (manual) toast(verdict(check), check?.sure ? "ok" : "info", 7000);
  return check;
}

// When a guide is loaded by itself

let checkedAt = 0;

const hasGuide = (): boolean => Object.keys(D.E).length > 0;

/** The guide was loaded for a shorter list: the channels that came since have no programmes. */
async function outgrown(): Promise<boolean> {
  const known = opt("epgWantN");
  if (D.quick || !known || Date.now() - S.elast <= 30 * MINUTE) return false;
  return (await guided()).length > known * 1.1;
}

const isDue = async (): Promise<boolean> =>
  (await outgrown()) ||
  shouldAuto({
    last: S.elast,
    hasData: hasGuide() && covers(D.live, (c) => epgOf(c, 1).length > 0),
    online: navigator.onLine,
    playing: !!playing(),
    endsAt: guideEnd(D.live, epgEndOf),
    ...loadsSoFar(epgUrls(), hasGuide()),
  });

// Looking through all channels takes its time, too.
const ifDue = inCalm(3000, async () => (await isDue()) && loadGuide());

async function epgCheck(): Promise<void> {
  checkedAt = Date.now();
  if (S.srcs.length) await ifDue();
}

const TRY_KEY = "vynEpgTry";

/** Notes that a load at the start goes on. A full storage only leaves that load unguarded. */
function noteTry(): void {
  try {
    localStorage.setItem(TRY_KEY, String(Date.now()));
  } catch {}
}

/**
 * Loads the guide at the start when it is missing or old. A load that never came back, because the device ran out of
 * memory, isn't tried again here for an hour; `epgCheck` may load all the same.
 */
export async function firstGuide(): Promise<void> {
  await D.epgReady;
  const at = S.elast || 0;
  if (at && Math.abs(Date.now() - at) < 6 * HOUR && hasGuide()) return;
  const tried = Number(localStorage.getItem(TRY_KEY)) || 0;
  if (tried > at && Math.abs(Date.now() - tried) < HOUR) return;
  noteTry();
  try {
    await calm(3000);
    await loadGuide();
  } finally {
    localStorage.removeItem(TRY_KEY);
  }
}

// Programmes of one channel

function row(c: CatalogItem, p: Programme): Markup {
  const now = Date.now();
  const over = p.e <= now;
  const on = !over && p.s <= now;
  const recorded = C.isScheduled?.(c, p) || (on && globalThis.__andRecOn?.(c.id));
  return html`<div class="ch ${on && "now"}">
    <time>${shortDayName(p.s)} ${hm(p.s)}</time>
    <div class="tx"><b translate="no">${recorded && html`<i class="recdot"></i>`}${p.t}</b>${
      on
        ? html`<i class="bar"><i style="width:${pct(p)}%"></i></i>`
        : html`<small>${hours(p)}${over && html` · ${ic("rewind", 22)} Revoir`}</small>`
    }</div>
  </div>`;
}

/** The programmes of a channel: those to see again, what is on, what comes. */
function guide(c: CatalogItem): void {
  const past = pastOf(c);
  const list = [...past, ...epgOf(c, 40)];
  const layer = new Layer(
    "dlg progs",
    html`<div class="box wide ${list.length && "tall"}">
      <header><h2><span translate="no">${nameOf(c)}</span>${past.length > 0 && html` <small>· ↑ émissions passées à revoir</small>`}</h2></header>
      ${
        list.length
          ? html`<div class="cml"></div>`
          : html`<p class="tx">Aucun programme disponible pour cette chaîne. Mettez à jour le guide dans Réglages › Guide TV.</p>`
      }
    </div>`,
  );
  if (!list.length) return void pushLayer(layer);

  async function act(p: Programme): Promise<void> {
    if (p.e <= Date.now()) {
      popLayer(layer);
      C.playReplay(c, p);
    } else if ((await recFromGuide(c, p)) === "play") {
      popLayer(layer);
      C.playLive(c, [c]);
    } else rows.redraw();
  }
  const rows = layer.zone(
    "list",
    new VList<Programme>($(".cml", layer.el)!, {
      rowH: 92,
      items: () => list,
      render: (_, p) => row(c, p),
      ok: (_, p) => act(p),
      menu: (_, p) => act(p),
    }),
  );
  pushLayer(layer);
  rows.reset(past.length);
  layer.focus("list");
}

const loadGrid = loadOnce(() => import("../grid"));

async function openGrid(c?: CatalogItem): Promise<void> {
  // It would begin, and end when the guide is there.
  C.previewStop();
  const [under, video] = [top(), playing()];
  const grid = await loadGrid();
  // The first time it takes a while: the viewer may have pressed again, or chosen something else.
  if (top() === under && playing() === video) grid.openGrid(c);
}

export function installGuide(): void {
  Object.assign(C, { loadGuide, syncGuide, guide, openGrid });
  later(30_000, epgCheck);
  // An offset chosen by hand may need programmes that were over when the guide was read.
  hear("option", (k) => {
    if (k === "epgOffset" && S.elast && lacksPast(S.o)) void guarded("guide", () => loadGuide());
  });
  setInterval(guarded, 10 * MINUTE, "guide", epgCheck);
  document.addEventListener("visibilitychange", () => {
    if (!document.hidden && Date.now() - checkedAt > 30 * MINUTE) later(8000, epgCheck);
  });
}
