import { nowOf } from "../../common/guide/programmes";
import { outOfTen } from "../lib/fiche";
import { elapsed } from "../lib/itemrules";
import { decimal } from "../lib/locale";
import { posterBadges, qualBadges, sepLabel } from "../lib/names";
import { seen } from "../lib/resume";
import { asIs } from "../lib/translate";
import { DAY } from "../lib/units";
import { pictures } from "../pictures";
import { getPos, opt, S } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { Programme } from "../types/guide";
import { $, fmtDur, html, ic, initials, insert, type Markup, nameLine } from "../util";
import { isNew, isRadio, numOf, versions } from "./catalog";
import { later } from "./ctx";
import { isDeadCh } from "./deadchannels";
import { subOf } from "./epg";
import { isLive, name, st } from "./state";
import { separates } from "./tabs";

/* How an item looks in a list: as a row, a title line or a poster. */

declare module "../types/state" {
  interface FeatureState {
    /** Series with new episodes, and since when. */
    newEp?: Record<ItemId, number>;
  }
}

export const progress = (p: Programme): Markup =>
  html`<div class="bar"><i style="width:${elapsed(p)}%"></i></div>`;

function newBadge(c: CatalogItem): Markup | false {
  const episode = c.type === "serie" && S.newEp?.[c.id];
  if (episode && Date.now() - episode < 14 * DAY) return html`<span class="nw nep">Nouvel épisode</span>`;
  return isNew(c) && html`<span class="nw">Nouveau</span>`;
}

/** Beside a row's name: of a channel only the best picture, of a title what sets it apart. */
function chips(c: CatalogItem): Markup[] {
  if (!opt("qBadges")) return [];
  const all = qualBadges(c.name, c.group);
  const shown = isLive(c) ? all.filter((b) => b === "4K") : all.filter((b) => b !== "HD" && b !== "FHD");
  return shown.map((b) => html`<em class="qc">${b}</em>`);
}

/** The resume point of a title, as far as its length is known. */
function left(c: CatalogItem): { t: number; d: number } | null {
  const at = c.url ? getPos(c.url) : null;
  return at && at.d > 0 ? at : null;
}

function watched(at: ReturnType<typeof left>): Markup | null {
  if (!at) return null;
  if (seen.marked(at)) return html`<span class="vu" title="Déjà vu">${ICONS.check}Vu</span>`;
  return html`<div class="pb"><i style="width:${Math.min(100, Math.round((at.t / at.d) * 100))}%"></i></div>`;
}

/** Brings up to date what a poster tells of a title that somebody watches: how far he is, and how long it is. */
export function markWatched(poster: HTMLElement, c: CatalogItem): void {
  const at = left(c);
  const old = $(".vu, .pb", poster);
  if (!at && !old) return;
  old?.remove();
  $(".pm", poster)?.remove();
  const mark = watched(at);
  const about = posterMeta(c, at);
  if (mark) insert($(".po", poster)!, "beforeend", mark);
  if (about) insert($(".t", poster)!, "beforeend", about);
}

/** Rating and duration under a poster. */
function posterMeta(c: CatalogItem, at: ReturnType<typeof left>): Markup | false {
  if (!opt("posterMeta")) return false;
  const rating = Number(c.rating) || 0;
  const seconds = at?.d ?? 0;
  const parts = [
    rating > 0 && html`<span class="rt">★ ${decimal(outOfTen(rating))}</span>`,
    seconds > 600 && fmtDur(seconds),
  ].filter(Boolean);
  return parts.length > 0 && html`<small class="pm">${parts[0]}${parts[1] && html` · ${parts[1]}`}</small>`;
}

/** Drawn once: every item has them. */
export const ICONS = {
  play: ic("play", 22),
  star: ic("star", 17),
  check: ic("check", 12),
  edit: ic("edit", 16),
  trash: ic("trash", 16),
  more: ic("more", 16),
  down: ic("down", 14),
};

/** A button for the pointer: the keyboard finds the same in the row's menu. Screen readers call it by its tooltip. */
const button = (act: string, label: string, icon: Markup, more?: Markup): Markup =>
  html`<button type="button" tabindex="-1" data-a="${act}" title="${label}" ${more}>${icon}</button>`;

const editButtons = (): Markup =>
  html`<span class="act">${[
    button("r", "Renommer", ICONS.edit),
    button("d", "Supprimer", ICONS.trash),
  ]}</span>${button("m", "Options", ICONS.more, html`class="mo"`)}`;

/** A finger can't rest on a row to have its star appear: on such devices every star shows. */
export const touch = matchMedia("(hover: none)");

const NONE = html``;

function star(on: boolean): Markup {
  const state = html`class="star ${on && "f"}" aria-pressed="${String(on)}"`;
  return button("f", "Favori", on || touch.matches ? ICONS.star : NONE, state);
}

/** Gives an item the icons that show once the pointer or the focus is on it. Most items never need them. */
export function dress(item: HTMLElement): void {
  for (const [place, icon] of [
    [$(".star", item), ICONS.star],
    [$(".pl", item), ICONS.play],
  ] as const)
    if (place && !place.firstChild) insert(place, "beforeend", icon);
}

/** How a list is drawn: worked out once for all its items. */
export interface Drawing {
  favs: ReadonlySet<ItemId>;
  grid: boolean;
  /** Invisible items of the greatest height that there is. */
  probe?: boolean;
}

/** What a row is called: a channel with what is on. */
export const spoken = (shown: string, now: Programme | null): string => (now ? `${shown}, ${now.t}` : shown);

const SAMPLE: Programme = { s: 0, e: 1, t: "." };

/** One row, separator line or poster. Clicks, menus and marks find their way by its classes and attributes. */
export function itemHTML(c: CatalogItem, d: Drawing): Markup {
  const { grid, probe } = d;
  if (!probe && separates(c))
    return html`<div translate="no" class="csep" role="heading" aria-level="2">${sepLabel(c.name) || "—"}</div>`;
  const shown = name(c);
  const live = isLive(c);
  const group = live && !grid ? versions(c) : [];
  const leads = group.length > 1 && group[0] === c;
  const ticked = st.selC.has(c.id);
  const cls = [
    "c",
    probe && "vprobe",
    c.id === st.cur?.id && "sel",
    ticked && "chk",
    !grid && live && isDeadCh(c) && "dead",
    !grid && later.isRec(c) && "recon",
  ];
  const id = !probe && html`data-id="${c.id}"`;
  const title =
    leads && html`title="${group.length} versions de cette chaîne · bascule automatique si l'une coupe"`;
  const tick =
    st.edit &&
    html`<input type="checkbox" class="ck" aria-label="Sélectionner" tabindex="-1" ${ticked && html`checked`}>`;
  const now = !live || grid ? null : probe ? SAMPLE : nowOf(c);
  const inside = grid ? poster(c, shown, probe) : row(c, shown, now, leads ? group.length : 0, probe);
  return html`<div class="${cls.filter(Boolean).join(" ")}" tabindex="0" role="group" aria-label="${spoken(shown, now)}" ${id} ${title}>${[
    tick,
    inside,
    st.edit && editButtons(),
    star(d.favs.has(c.id)),
  ]}</div>`;
}

function poster(c: CatalogItem, shown: string, probe?: boolean): Markup {
  const badges = opt("qBadges") ? posterBadges(c.name, c.group) : [];
  const at = left(c);
  const picture = [
    pictures.logo(c.logo),
    html`<span translate="no" class="ini">${shown}</span><span class="pl"></span>`,
    !probe && newBadge(c),
    badges.length > 0 && html`<span translate="no" class="qb">${badges.map((b) => html`<i>${b}</i>`)}</span>`,
    watched(at),
  ];
  return html`<div class="po ${!c.logo && "noimg"}">${picture}</div><div translate="no" class="t"><b>${shown}</b>${posterMeta(c, at)}</div>`;
}

/** The line under a row's name, and whether all of it is the guide's. */
export function lineOf(c: CatalogItem, now: Programme | null): { text: string; own: boolean } {
  const dead = isLive(c) && isDeadCh(c);
  if (!dead) return { text: subOf(c, now), own: !!now };
  return { text: `Hors service · ${now ? asIs(now.t) : subOf(c, null)}`, own: false };
}

function row(
  c: CatalogItem,
  shown: string,
  now: Programme | null,
  versions: number,
  probe?: boolean,
): Markup {
  const live = isLive(c);
  const hides = versions > 0 && opt("merge") === "hide" && !st.edit && opt("showVer");
  const line = lineOf(c, now);
  const about = `${versions} versions de cette chaîne : bascule automatique si le flux coupe`;
  return html`${[
    live && !isRadio(c) && html`<i class="no">${numOf(c) || ""}</i>`,
    html`<div class="lg ${!live && "art"} ${!c.logo && "noimg"}">${pictures.logo(c.logo)}<span translate="no" class="ini">${initials(shown)}</span></div>`,
    html`<div class="t"><b translate="no"><span class="nl">${nameLine(shown)}</span>${chips(c)}</b><small ${line.own && html`translate="no"`}>${line.text}</small>${now && progress(now)}</div>`,
    !probe && newBadge(c),
    hides && html`<span class="dn" title="${about}">×${versions}</span>`,
  ]}`;
}

/** The tallest item that a list like this may hold. */
export function tallest(sample: CatalogItem, d: Drawing): Markup {
  const long = "Titre suffisamment long pour tenir sur deux lignes sous l'affiche";
  const told = d.grid ? { name: long, rating: 7.5 } : { name: "A" };
  const c: CatalogItem = { ...sample, id: "", logo: "", ...told };
  return itemHTML(c, { ...d, probe: true });
}
