import { begun, begunOf } from "../../common/home/begun";
import { tmdbStills } from "../../common/titles/synopsis";
import { endsAt, readSeasons } from "../lib/episodes";
import { epTitle } from "../lib/fiche";
import { hold } from "../lib/objects";
import { seen } from "../lib/resume";
import type { Row } from "../lib/told";
import { streamsAt } from "../lib/xtream";
import { afterPicture, breathe } from "../pacing";
import { pictures } from "../pictures";
import { connections, playing } from "../playing";
import { canDl } from "../recui";
import { BOOT } from "../safemode";
import { getPos, opt, srcOf } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { Episode, Season, SeriesProgress } from "../types/series";
import { $, $$, draw, html, ic, insert, type Markup, make, niceDur } from "../util";
import { lastSeen, share, wayOn } from "./facts";
import { type Opening, shell } from "./shell";

/* The seasons and episodes in the sheet of a series. */

/** Room for the first episodes, until the provider tells them. */
export const waiting = (): Markup =>
  html`<div class="dss hscroll"><i></i></div><div class="dep">${Array.from({ length: 4 }, () => html`<i class="ep"></i>`)}</div>`;

/** What the provider tells of the series. */
let told: Row | null = null;
let seasons: Season[] = [];
/** All of them in a row: the player goes on from one season to the next. */
let list: Episode[] = [];
let open: Season | undefined;
/** Pictures for the episodes of the open season that have none from the provider, by number. */
let stills: Record<string, string> = {};
/** The user pressed play before the episodes were there. */
let wanted = false;

/** Forgets the series before. */
export function clear(): void {
  told = null;
  seasons = [];
  list = [];
  open = undefined;
  wanted = false;
}

/** Reads what the provider told. The episodes' addresses are those of the account as it is now. */
export function read({ c }: Opening): void {
  seasons = readSeasons(told, streamsAt(srcOf(c) ?? {}, "series"), (e, i) => ({ ...e, n: e.n || i + 1 }));
  list = seasons.flatMap((s) => s.eps);
}

/** The episode that was watched last in any version of the series, by its place: the provider may have replaced its file. */
function watchedLast({ c }: Opening): SeriesProgress | undefined {
  for (const { url, at, p } of begunOf(begun(), [c.id])) {
    const [, s = p.m?.["s"], n = p.m?.["e"]] = /\bS(\d+)\s?E(\d+)\b/i.exec(p.m?.n ?? "") ?? [];
    if (s && n) return { at, ep: { id: "", url, s: Number(s), n: Number(n) } };
  }
}

export function playFrom(o: Opening, i: number, t = 0): void {
  const chosen = list[i]!;
  shell.setEpCtx({
    series: o.c,
    // The extras stand last.
    list: list
      .filter((e) => !endsAt(chosen, e))
      .map((e) => ({
        id: e.id,
        type: "film",
        name: `${o.tt} S${e.s}E${e.n}`,
        url: e.url,
        logo: o.c.logo,
        group: "Série",
        tvg: "",
      })),
    i,
  });
  shell.playEp(t);
}

/** The main button: the episode that comes next. Pressed before the episodes are known, it plays once they are. */
export function playNext(o: Opening, button: HTMLElement): void {
  const next = wayOn(list, getPos, watchedLast(o));
  if (next) return playFrom(o, next.i, next.t);
  wanted = true;
  $("span", button)!.textContent = "Un instant…";
}

export const urlAt = (i: number): string | undefined => list[i]?.url;

export function saveEpisode(o: Opening, i: number): void {
  const e = list[i]!;
  shell.download(o.c.id, e.url, `${o.tt} S${e.s}E${e.n}`);
}

/** Lets the host look at a video of a title ahead of time, where that takes no connection from anybody. */
export function probe(c: CatalogItem, url?: string): void {
  if (!url || !opt("prefetch") || BOOT.safe || !connections.spare(c)) return;
  globalThis.tx?.prefetch?.(url)?.catch(() => {});
}

const WIDTH = 400;
const picture = (url: string): Markup =>
  html`<img src="${pictures.src(url, WIDTH)}" loading="lazy" decoding="async" referrerpolicy="no-referrer" alt="">`;

function card({ c, tt }: Opening, e: Episode): Markup {
  const left = getPos(e.url);
  const isSeen = seen.marked(left);
  const title = epTitle(e, tt);
  const about = [niceDur("", e.dur), isSeen && "Vu"].filter(Boolean).join(" · ");
  const i = list.findIndex(({ id }) => id === e.id);
  const own = e.img || stills[e.n];
  return html`<article class="ep ${isSeen && "seen"}">
    <button type="button" data-do="episode" data-i="${i}" title="Lire" aria-label="Lire ${title}">
      <span class="im ${!own && "bare"}" data-n="${e.n}">${(own || c.logo) && picture(own || c.logo)}${ic("play", 20)}${
        share(left) > 0 && html`<span class="pb"><i style="width:${share(left)}%"></i></span>`
      }</span>
      <b>${title}</b><small>${about}</small>
    </button>
    ${e.plot && html`<p translate="no">${e.plot}</p>`}
    ${
      canDl() &&
      html`<button type="button" class="ib" data-do="save" data-i="${i}" title="Télécharger (hors connexion)" aria-label="Télécharger ${title}">${ic("download", 17)}</button>`
    }
  </article>`;
}

async function findStills(o: Opening, season: Season): Promise<void> {
  if (season.eps.every((e) => e.img)) return;
  const found = await tmdbStills(o.c.name, { season: season.n }).catch(() => ({}));
  if (!o.alive() || open !== season) return;
  stills = found;
  for (const at of $$(".ep .bare", o.D)) {
    const still = stills[at.dataset["n"]!];
    if (!still) continue;
    const img = $<HTMLImageElement>("img", at) ?? make<HTMLImageElement>(picture(still));
    img.src = pictures.src(still, WIDTH);
    at.prepend(img);
    at.classList.remove("bare");
  }
}

/** So many cards fill a screen. Those of a long season come after its picture, some at a time. */
const FIRST = 24;
const MOST_LENGTHS = 20_000;

export async function showSeason(o: Opening, n: number): Promise<void> {
  const season = seasons.find((s) => s.n === n);
  // The cards of one that is open already may still be coming.
  if (!season || season === open) return;
  open = season;
  stills = {};
  for (const tab of $$(".dss button", o.D)) tab.ariaPressed = String(tab.dataset["s"] === String(n));
  const box = $(".dep", o.D)!;
  draw(box, html`${season.eps.slice(0, FIRST).map((e) => card(o, e))}`);
  void findStills(o, season);
  for (let at = FIRST; at < season.eps.length; at += FIRST) {
    await breathe();
    if (!o.alive() || open !== season) return;
    insert(box, "beforeend", html`${season.eps.slice(at, at + FIRST).map((e) => card(o, e))}`);
  }
}

/** Shows what the provider answered: episodes, none, or why not. */
export function showEpisodes(o: Opening, answer: Row | null, problem = ""): void {
  const { D } = o;
  told = answer;
  read(o);
  for (const { url, dur } of list) if (dur) hold(playing.lengths, url, dur, MOST_LENGTHS);

  const box = $("#deps", D)!;
  const main = $('[data-do="next"]', D)!;
  const last = watchedLast(o);
  const next = wayOn(list, getPos, last);
  if (!next) {
    if (main === document.activeElement) D.focus({ preventScroll: true });
    main.hidden = true;
    draw(
      box,
      html`<div class="empty">${ic("series", 40)}<b>Rien à lire pour l'instant</b><p>${
        problem || "Le fournisseur n'a pas encore d'épisode pour cette série."
      }</p>${problem && html`<button type="button" class="btn" data-do="again">Réessayer</button>`}</div>`,
    );
    return;
  }
  main.hidden = false;
  $("span", main)!.textContent = next.label;
  const at = lastSeen(list, getPos, last)?.s;
  const here = seasons.find(({ n }) => n === at) ?? seasons[0]!;
  draw(
    box,
    html`<div><div class="dss hscroll" role="group" aria-label="Saisons">${seasons.map(
      ({ n }) => html`<button type="button" class="hc" data-do="season" data-s="${n}">Saison ${n}</button>`,
    )}</div></div><div class="dep"></div>`,
  );
  void showSeason(o, here.n);
  afterPicture(() => {
    const tab = $('.dss [aria-pressed="true"]', box);
    const strip = tab?.parentElement;
    if (strip) strip.scrollLeft = tab.offsetLeft - (strip.clientWidth - tab.offsetWidth) / 2;
  });
  // Not over a window that the user has opened meanwhile.
  if (wanted && !$("dialog[open]")) playNext(o, main);
  wanted = false;
}
