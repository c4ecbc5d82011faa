import { eo, epgKey, nowOf } from "../common/guide/programmes";
import { xid, xtOf } from "../common/sources";
import { catalogue } from "./catalogue";
import { asIs } from "./lib/translate";
import { playing } from "./playing";
import "../css/guide.css";
import { followReminders, hasRem } from "./epgui/remind";
import { catchupUrl, timeshiftBase } from "./lib/catchup";
import { guideTime, shownTime } from "./lib/epg";
import { isOn, midnight } from "./lib/guidegrid";
import { elapsed, isLive } from "./lib/itemrules";
import { dayMonth, shortDayName } from "./lib/locale";
import { opt, S } from "./store";
import type { CatalogItem } from "./types/catalog";
import type { Offered } from "./types/ctx";
import type { Programme } from "./types/guide";
import { closeDlgs, dlgHead, openDlg, toast } from "./ui";
import { $, draw, html, ic, insert, type Markup, timeFr, update } from "./util";

/*
 * The programmes of one channel: a dialog with a tab for each day, and the panel under the player with what is on
 * and what comes next. Both show shown times; reminders and replays are asked for in guide time.
 */

type Shell = Pick<Offered, "addRule" | "openPlan" | "play" | "setEpCtx" | "toggleReminder">;

export { checkReminders, hasRem, nativeSync, toggleReminder } from "./epgui/remind";

let shell: Shell;

const el = (id: string): HTMLElement => $(`#${id}`)!;

// One programme and what can be done with it

type Act = "replay" | "live" | "remind" | "record" | "rule";

const button = (act: Act, icon: string, title: string, on = false): Markup =>
  html`<button type="button" data-act="${act}" class="${on && "on"}" title="${title}" aria-label="${title}" ${
    act === "remind" && html`aria-pressed="${String(on)}"`
  }>${ic(icon, 17)}</button>`;

/** Reminders and recordings, where this device has them. Every row has the same places, so that they align. */
function plans(c: CatalogItem, p: Programme, now: number): Markup {
  const records = !!globalThis.rec;
  const places = [
    p.s > now ? button("remind", "bell", "Me rappeler", hasRem(c, guideTime(p.s, eo()))) : null,
    records && (p.e > now ? button("record", "rec", "Enregistrer") : null),
    records && (p.e > now ? button("rule", "layers", "Enregistrer toutes les diffusions") : null),
  ];
  return html`${places.map((place) => (place === false ? null : html`<i>${place}</i>`))}`;
}

function line(p: Programme, i: number, now: number, actions: Markup): Markup {
  const on = isOn(p, now);
  return html`<li data-i="${i}" class="${on && "on"} ${p.e <= now && "past"}" ${on && html`aria-current="time"`}>
    <time>${timeFr(p.s)}–${timeFr(p.e)}</time><span translate="no">${p.t}</span>${actions}</li>`;
}

/** Draws programmes, and how far the one on air has come. */
function drawList(at: Element, list: Programme[], now: number, actions: (p: Programme) => Markup): void {
  update(at, html`${list.map((p, i) => line(p, i, now, actions(p)))}`);
  const on = list.find((p) => isOn(p, now));
  if (on) $(".on", at)!.style.setProperty("--x", `${elapsed(on, now)}%`);
}

/** Carries out the pressed button of a row. True when the rows have to be drawn again. */
function act(e: Event, c: CatalogItem, list: Programme[]): boolean {
  const pressed = (e.target as Element).closest<HTMLElement>("[data-act]");
  const p = list[Number(pressed?.closest<HTMLElement>("[data-i]")?.dataset["i"])];
  if (!pressed || !p) return false;
  const start = guideTime(p.s, eo());
  switch (pressed.dataset["act"] as Act) {
    case "live":
      closeDlgs();
      if (playing.player.item?.id === c.id) playing.player.goLive();
      else void shell.play(catalogue.get(c.id) ?? c);
      return false;
    case "replay":
      replay(c, start, guideTime(p.e, eo()), p.t);
      return false;
    case "remind":
      shell.toggleReminder(c, start, p.t);
      return true;
    case "record":
      dialog().close();
      shell.openPlan(c, p.s, p.e, p.t);
      return false;
    case "rule":
      shell.addRule(c, p.t, p.s);
      return false;
  }
}

// Past programmes

/** Where a time is in what the player still holds of the channel. Nothing when that doesn't reach it. */
function heldAt(c: CatalogItem, to: number): number | undefined {
  const { player } = playing;
  const held = player.item?.id === c.id ? player.liveWindow() : null;
  const at = held ? held.end - (Date.now() - to) / 1000 : 0;
  return held && at >= held.start ? at : undefined;
}

/** Goes back in what the player still holds of the channel. False when that doesn't reach the time. */
function rewind(c: CatalogItem, to: number): boolean {
  const at = heldAt(c, to);
  if (at === undefined) return false;
  closeDlgs();
  playing.player.seekLive(at);
  return true;
}

/** Plays a past programme, given in guide time, or says why it can't. The provider keeps it where it is shown. */
export function replay(c: CatalogItem, s: number, e: number, t: string): void {
  const [from, to] = [shownTime(s, eo()), shownTime(e, eo())];
  const source = c.arch ? xtOf(c) : undefined;
  const x = source && xid(c);
  const archive = source && x ? timeshiftBase(source, x, from, to) : "";
  const url = archive ? `${archive}.m3u8` : catchupUrl(c.url, c.cu, from, to);
  if (url) {
    closeDlgs();
    shell.setEpCtx(null);
    void shell.play({
      id: `${c.id}@${s}`,
      url,
      alt: archive && `${archive}.ts`,
      name: `${catalogue.name(c)} – ${t}`,
      type: "film",
      group: c.group,
      logo: c.logo,
      tvg: "",
      replay: true,
    });
  } else if (!rewind(c, from))
    toast(
      c.arch
        ? "Replay indisponible (actualisez votre compte Xtream dans Sources)."
        : "Cette chaîne n'a pas de replay chez votre fournisseur.",
      "warn",
    );
}

// The dialog

const dialog = () => $<HTMLDialogElement>("#dGd")!;
let channel: CatalogItem;
/** Midnight of the open day, 0 for the first one to show. */
let day = 0;
let rows: Programme[] = [];
/** The start of the programme that the user came for. */
let wanted: number | undefined;

export const guideShown = (): boolean => !!dialog()?.open;

/** Closes the dialog when the closed lock hides its channel. */
export function dropGuide(): void {
  if (guideShown() && catalogue.hiddenByLock(channel)) dialog().close();
}

/** Draws the open day of the dialog. */
export function renderGuide(): void {
  const now = Date.now();
  const today = midnight(now);
  const list = catalogue.epgOf(channel);
  const days = [...new Set(list.map((p) => midnight(p.s)))];
  if (!days.includes(day)) day = days.includes(today) ? today : (days[0] ?? 0);
  // What began before midnight and is on belongs to today, too.
  rows = list.filter((p) => midnight(p.s) === day || (day === today && isOn(p, now)));
  update(
    el("gdays"),
    html`${days.map(
      (d) =>
        html`<button type="button" data-d="${d}" aria-pressed="${String(d === day)}">${
          d === today ? "Aujourd'hui" : `${shortDayName(d)} ${dayMonth(d)}`
        }</button>`,
    )}`,
  );
  drawList(el("gl2"), rows, now, (p) => {
    const watch =
      p.e <= now
        ? (channel.arch || heldAt(channel, p.s) !== undefined) &&
          html`<button type="button" class="btn" data-act="replay">${ic("play", 15)}Revoir</button>`
        : isOn(p, now) && html`<button type="button" class="btn pri" data-act="live">Direct</button>`;
    return html`<b>${watch}</b>${plans(channel, p, now)}`;
  });
  // Rows that read as before are still there, with their mark.
  $(".at", el("gl2"))?.classList.remove("at");
  wantedRow()?.classList.add("at");
  el("gno").hidden = rows.length > 0;
}

const wantedRow = (): HTMLElement | null =>
  $(`[data-i="${rows.findIndex((p) => p.s === wanted)}"]`, el("gl2"));

/** From the top of another day, or where today has come to, unless the programme that is wanted is there. */
function scrollToNow(): void {
  el("gl2").parentElement!.scrollTop = 0;
  (wantedRow() ?? $(".on", el("gl2")))?.scrollIntoView({ block: "center" });
}

/** `at`: at the programme of that start, with what can be done for it at hand. */
export function openGuide(c: CatalogItem, at?: number): void {
  channel = c;
  wanted = at;
  day = at === undefined ? 0 : midnight(at);
  draw(el("gt"), `Guide – ${catalogue.name(c)}${c.arch ? ` (replay ${c.ad || 3} j)` : ""}`);
  renderGuide();
  openDlg(dialog());
  scrollToNow();
  const row = wantedRow();
  if (row) $("button", row)?.focus({ preventScroll: true });
}

// The panel under the player

let shown: CatalogItem | null = null;
let coming: Programme[] = [];

/** The channel being watched. The last one stays when its player has closed, unless it is locked. */
function subject(): CatalogItem | null {
  const c = playing.cur ?? (globalThis.android && catalogue.get(opt("lastId") ?? ""));
  if (!c || !isLive(c) || c.replay) return null;
  const plays = !!playing.player.item || !!globalThis.__andPlaying;
  return plays || !catalogue.hiddenByLock(c) ? c : null;
}

/** What the panel says above its programmes. */
function heading(c: CatalogItem | null, on: Programme | null): Markup {
  if (!c)
    return html`${
      globalThis.android &&
      S.ch.length > 0 &&
      html`<h2>Choisissez une chaîne</h2><p>Elle s'ouvre en plein écran ; son programme s'affiche ici ensuite.</p>`
    }`;
  const gap = coming.length > 0 && "Pas de programme en ce moment (trou dans le guide)";
  return html`<h2 translate="no">${catalogue.name(c)}</h2><p>${
    on ? html`En ce moment : <span translate="no">${on.t}</span>` : gap || asIs(catalogue.catLabel(c.group))
  }</p>`;
}

/** Draws the panel. */
export function showInfo(): void {
  const c = subject();
  const now = Date.now();
  const on = c && nowOf(c);
  const list = c ? catalogue.epgOf(c) : [];
  shown = c;
  coming = list.filter((p) => p.e > now).slice(0, 14);
  update(el("info"), heading(c, on));
  drawList(el("epg"), coming, now, (p) => plans(c!, p, now));
  el("epgT").hidden = !coming.length;
  // One that the guide knows may only have a gap, or its programmes are on their way.
  el("epgNo").hidden = !c || coming.length > 0 || !!c.tvg || !!epgKey(c);

  const caption = $("#otp");
  const next = coming.find((p) => p.s > now);
  if (caption)
    caption.textContent =
      c &&
      [asIs(on?.t ?? catalogue.catLabel(c.group)), next && `À suivre : ${asIs(next.t)}`]
        .filter(Boolean)
        .join("  ·  ");
}

export function init(ctx: Shell): void {
  shell = ctx;
  followReminders(ctx);
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dGd" class="tall" aria-labelledby="gt">
      ${dlgHead("gt")}
      <div id="gdays" role="group" aria-label="Jours"></div>
      <div class="body">
        <ul id="gl2" class="prog"></ul>
        <div id="gno" class="empty">${ic("cal")}<span>Aucun programme : chargez le guide (bouton « Sources du guide »).</span></div>
      </div>
    </dialog>`,
  );
  insert(
    $("#under")!,
    "beforeend",
    html`<section id="chInfo">
      <div id="info"></div>
      <h3 id="epgT">Programmes à venir</h3>
      <ul id="epg" class="prog"></ul>
      <p id="epgNo" class="note">Pas de programme pour cette chaîne.</p>
    </section>`,
  );
  el("gdays").addEventListener("click", (e) => {
    const tab = (e.target as Element).closest<HTMLElement>("[data-d]");
    if (!tab) return;
    day = Number(tab.dataset["d"]);
    renderGuide();
    scrollToNow();
  });
  el("gl2").addEventListener("click", (e) => act(e, channel, rows) && renderGuide());
  el("epg").addEventListener("click", (e) => shown && act(e, shown, coming) && showInfo());
}
