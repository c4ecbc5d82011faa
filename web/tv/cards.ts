import { outOfTen } from "../js/lib/fiche";
import { elapsed, isLive } from "../js/lib/itemrules";
import { decimal } from "../js/lib/locale";
import { UNSORTED } from "../js/lib/m3u";
import { seen } from "../js/lib/resume";
import { asIs } from "../js/lib/translate";
import { DAY } from "../js/lib/units";
import type { CatalogItem } from "../js/types/catalog";
import type { Programme } from "../js/types/guide";
import {
  count,
  hours,
  html,
  ic,
  initials,
  insert,
  type Markup,
  make,
  nameLine,
  setName,
  setText,
  timeFr,
} from "../js/util";
import {
  badges,
  getPos,
  groupNamed,
  imgSrc,
  isDead,
  isFav,
  nameOf,
  nextOf,
  nowOf,
  opt,
  progress,
  titleOf,
  yearOf,
} from "./data";
import { askLater, isFast, wasSeen } from "./ui";

/** Width asked for posters: sharp also while the selected one is larger. */
const POSTER_W = 280;
const LOGO_W = 240;
const FRESH = 14 * DAY;

/** Share of a programme that is over, 0 to 100. */
export const pct = (p?: Programme | null): number => (p ? elapsed(p) : 0);

export const hm = timeFr;

/** A hue that stays the same for a name. */
export function hueOf(text?: string): number {
  let h = 0;
  for (const c of text ?? "") h = (Math.imul(h, 31) + c.charCodeAt(0)) >>> 0;
  return h % 360;
}

/** The picture that a card of this item will ask for. */
export const posterUrl = (c: CatalogItem): string =>
  c.logo ? imgSrc(c.logo, isLive(c) ? LOGO_W : POSTER_W) : "";

/** A picture of a card, asked for late while an arrow is held. */
export const picture = (src: string): Markup =>
  globalThis.__imgHold && !wasSeen(src)
    ? html`<img data-src="${src}" alt="" loading="lazy" decoding="async">`
    : html`<img src="${src}" alt="" loading="lazy" decoding="async">`;

/** Classes of a picture's parent. */
export const filled = (src: string): string => (src ? `li ${wasSeen(src) ? "ld" : ""}` : "");

/** The logo, or the initials of the name on a colour of its own. */
export function logo(c: CatalogItem, cls = "lg"): Markup {
  const name = nameOf(c);
  const src = c.logo ? imgSrc(c.logo, LOGO_W) : "";
  return html`<div translate="no" class="${cls} ${filled(src)}" style="--h:${hueOf(name)}">${initials(name)}${src && picture(src)}</div>`;
}

/** Has a logo box show another item, without markup to parse and with as few changes as possible. */
export function changeLogo(box: HTMLElement, c: CatalogItem, cls = "lg", name = nameOf(c)): void {
  const text = box.firstChild;
  if (text instanceof Text) text.data = initials(name);
  else box.prepend(initials(name));
  box.style.setProperty("--h", String(hueOf(name)));
  changePicture(box, c.logo ? imgSrc(c.logo, LOGO_W) : "", cls);
}

function changePicture(box: HTMLElement, src: string, cls: string): void {
  let img = box.querySelector<HTMLImageElement>(":scope > img");
  if (img && img.getAttribute("src") === src && box.classList.contains("ld")) return;
  // The old picture stays in the element until the next has come, so it is out of sight until then.
  box.className = src ? `${cls} li ${wasSeen(src) ? "sn" : ""}` : cls;
  if (!src) return img?.remove();
  if (img) img.className = "";
  else {
    img = new Image();
    img.alt = "";
    img.decoding = "async";
    // What lies on a poster follows its picture.
    box.firstChild!.after(img);
  }
  img.src = src;
}

/** The same for a row that shows another channel while the user moves: its picture is asked for once he rests. */
export function changeLogoSoon(box: HTMLElement, c: CatalogItem, name = nameOf(c)): void {
  if (!c.logo) {
    askLater(box);
    return changeLogo(box, c, "lg", name);
  }
  if (box.className !== "lg li") box.className = "lg li";
  askLater(box, () => changeLogo(box, c));
}

export const bar = (percent: number, cls = ""): Markup =>
  html`<i class="bar ${cls}"><i style="width:${percent}%"></i></i>`;

const star = (c: CatalogItem, size: number): Markup | false =>
  isFav(c.id) && html`<span class="star">${ic("star", size)}</span>`;

const next = (p: Programme): string => `${hm(p.s)} · ${asIs(p.t)}`;

/** The picture of a programme, if it has one and the user wants to see it. */
export const progImg = (p?: Programme | null): string => (p?.i && opt("tvProgImg") ? imgSrc(p.i, 480) : "");

/** The same behind all that a card shows. */
export const behind = (src: string): Markup | false =>
  !!src && html`<img class="pim" src="${src}" alt="" loading="lazy" decoding="async">`;

/** A channel among the cards of a row. */
export function liveCard(c: CatalogItem): Markup {
  const p = nowOf(c);
  const after = nextOf(c);
  const image = progImg(p);
  const dead = isDead(c.id);
  const line = p ? p.t : after ? `À suivre ${next(after)}` : groupNamed(c);
  const signs = [star(c, 22), dead && html`<span class="badge">Indisponible</span>`];
  const later = p && after && html`<small>Ensuite ${next(after)}</small>`;
  return html`<div class="card lc ${dead && "dead"} ${image && "hasp"}">${behind(image)}${logo(c)}${signs}<div class="cap"><b translate="no" class="nl">${nameLine(nameOf(c))}</b><small ${p && html`translate="no"`}>${line}</small>${p && bar(pct(p))}${later}</div></div>`;
}

/** Providers rate out of 5, 10 or 100. */
function rateOf(c: CatalogItem): string {
  const rate = Number(c.rating) || 0;
  if (rate <= 0 || !opt("posterMeta")) return "";
  return decimal(outOfTen(rate));
}

export interface PosterOptions {
  /** Share watched, 0 to 1, in place of the one remembered. */
  pr?: number;
  /** Place in a top ten. */
  rank?: number;
  /** A line under the title, in place of the rating. */
  sub?: string;
}

/** What lies on the picture of a film or series. */
function marks(c: CatalogItem, { pr, rank }: PosterOptions = {}): Markup {
  const url = (c.type === "film" && c.url) || "";
  const watched = pr ?? progress(url);
  const seenAll = pr === undefined && seen.marked(getPos(url));
  const signs = badges(c);
  const fresh = c.type === "serie" && Date.now() - (opt("newEp")[c.id] ?? 0) < FRESH;
  return html`${
    signs.length > 0 && html`<span translate="no" class="bds">${signs.map((b) => html`<em>${b}</em>`)}</span>`
  }${star(c, 22)}${fresh && html`<span class="nep">Nouvel épisode</span>`}${
    rank && html`<span class="rank">${rank}</span>`
  }${
    seenAll
      ? html`<span class="vu">${ic("check", 20)}Vu</span>`
      : watched > 0.01 && bar(Math.min(100, Math.round(watched * 100)))
  }`;
}

/** A film or series. */
export function posterCard(c: CatalogItem, o: PosterOptions = {}): Markup {
  const src = posterUrl(c);
  const rate = rateOf(c);
  const title = titleOf(c);
  const { sub } = o;
  const line = sub ? html`<small>${sub}</small>` : rate && html`<small>★ ${rate}</small>`;
  return html`<div class="card pc"><div class="po ${filled(src)}" style="--h:${hueOf(title)}"><span translate="no" class="t">${title}</span>${src && picture(src)}${marks(c, o)}</div><b translate="no" class="${!sub && rate && "one"}">${title}</b>${line}</div>`;
}

/** Has a poster show another title, and asks for its picture late while the user moves. */
export function changePoster(cell: HTMLElement, c: CatalogItem): true {
  const card = cell.firstElementChild!;
  const [box, name, line] = card.children as unknown as [HTMLElement, HTMLElement, HTMLElement?];
  const title = titleOf(c);
  setText(box.firstElementChild!, title);
  setText(name, title);

  const rate = rateOf(c);
  if (!rate !== !line) {
    name.className = rate ? "one" : "";
    if (line) line.remove();
    else name.after(element("small"));
  }
  if (rate) setText(card.lastElementChild!, `★ ${rate}`);

  for (const el of [...box.children].slice(1)) if (el.localName !== "img") el.remove();
  insert(box, "beforeend", marks(c));

  const src = posterUrl(c);
  const show = () => {
    // Its own colour shows where the picture is missing. To set it takes as long as the texts.
    if (!wasSeen(src)) box.style.setProperty("--h", String(hueOf(title)));
    changePicture(box, src, "po");
  };
  const late = !!src && isFast() && !wasSeen(src);
  askLater(box, late ? show : undefined);
  if (late) box.className = "po li";
  else show();
  return true;
}

/** Head of the menu of a film or series: a small poster, and what it is. */
export function menuHead(c: CatalogItem): { head: Markup; sub: string } {
  const rate = rateOf(c);
  const src = c.logo ? imgSrc(c.logo, 200) : "";
  return {
    head: html`<div translate="no" class="mpo ${filled(src)}">${initials(titleOf(c))}${
      src && html`<img src="${src}" alt="" decoding="async">`
    }</div>`,
    sub: [c.type === "serie" ? "Série" : "Film", yearOf(c) || c.year, rate && `★ ${rate}`]
      .filter(Boolean)
      .join(" · "),
  };
}

const recording = (c: CatalogItem): Markup | false | undefined =>
  globalThis.__andRecOn?.(c.id) && html`<i class="recdot"></i>`;

/** What a channel shows, for a row or a tile. */
function onAir(c: CatalogItem, withTime: boolean): Markup {
  const p = nowOf(c);
  if (p)
    return html`<small translate="no">${withTime && html`<em>${hm(p.s)}</em> `}${p.t}</small>${bar(pct(p))}`;
  return html`<small class="gap">${offAir(c)}</small>`;
}
function offAir(c: CatalogItem): string {
  const after = nextOf(c);
  return after ? `À suivre ${next(after)}` : "Pas de programme";
}

/** Its name, and beside it whether the channel is out of service. */
function title(c: CatalogItem): Markup {
  const name = html`${recording(c)}${nameLine(nameOf(c))}`;
  return isDead(c.id)
    ? html`<b class="nl"><span translate="no" class="nl">${name}</span><em> · indisponible</em></b>`
    : html`<b translate="no" class="nl">${name}</b>`;
}

/** Row of the channel list. */
export function chanRow(c: CatalogItem): Markup {
  const numbers = opt("showNum");
  return html`<div class="ch ${!numbers && "nn"} ${isDead(c.id) && "dead"}">
    ${numbers && html`<span class="num">${c._n}</span>`}${logo(c)}
    <div class="tx">${title(c)}${onAir(c, true)}</div>${star(c, 24)}
  </div>`;
}

const element = document.createElement.bind(document);

/** Has a row of the channel list show another channel. Not when one of the two is dead or recorded, which few are. */
export function changeRow(row: HTMLElement, c: CatalogItem): boolean {
  const ch = row.firstElementChild!;
  const last = ch.lastElementChild!;
  const starred = last.classList.contains("star");
  const text = starred ? last.previousElementSibling! : last;
  const [title, line, bar] = text.children as unknown as HTMLElement[];
  if (isDead(c.id) || recording(c)) return false;
  if (ch.classList.contains("dead") || !title || !line || title.childElementCount > 2) return false;

  const box = text.previousElementSibling as HTMLElement;
  const num = box.previousElementSibling;
  // Drawn before the user wished for numbers, or against them.
  if (!num === opt("showNum")) return false;
  const name = nameOf(c);
  if (isFav(c.id) !== starred) {
    if (starred) last.remove();
    else ch.append(make(html`${star(c, 24)}`));
  }
  if (num) setText(num, String(c._n ?? ""));
  changeLogoSoon(box, c, name);
  setName(title, name);
  const p = nowOf(c);
  if (!p !== !bar) {
    line.className = p ? "" : "gap";
    line.translate = !p;
  }
  if (!p) {
    bar?.remove();
    setText(line, offAir(c));
    return true;
  }
  let track = bar;
  if (!track) {
    track = element("i");
    track.className = "bar";
    track.append(element("i"));
    line.replaceChildren(element("em"), "");
    line.after(track);
  }
  setText(line.firstElementChild!, hm(p.s));
  line.lastChild!.nodeValue = ` ${p.t}`;
  (track.firstElementChild as HTMLElement).style.width = `${pct(p)}%`;
  return true;
}

/** Tile of the channel grid. */
export function chanTile(c: CatalogItem): Markup {
  return html`<div class="ct ${isDead(c.id) && "dead"}">
    ${logo(c)}${star(c, 20)}${opt("showNum") && c._n && html`<span class="num">${c._n}</span>`}
    <div class="tx">${title(c)}${onAir(c, false)}</div>
  </div>`;
}

export const catRow = (label: string, n?: number, icon?: string): Markup =>
  html`<div class="cat">${icon && ic(icon, 26)}<b ${!icon && label !== UNSORTED && html`translate="no"`}>${label}</b>${
    opt("catCount") && n !== undefined && html`<small>${count(n)}</small>`
  }</div>`;

/** What is on and what follows, for the card of the selected channel. */
export function nowNext(c: CatalogItem): Markup {
  const p = nowOf(c);
  const after = nextOf(c);
  return html`<div class="pn"><span>En ce moment</span>${
    p
      ? html`<b translate="no">${p.t}</b><small>${hours(p)}</small>${bar(pct(p), "big")}${p.d && html`<p translate="no">${p.d}</p>`}`
      : html`<b class="gap">${after ? "Pas de programme pour l'instant" : "Programme non disponible"}</b>`
  }</div>${
    after &&
    html`<div class="pn nx"><span>Ensuite</span><b translate="no">${after.t}</b><small>${hours(after)}</small></div>`
  }`;
}

/** Nothing to show: an icon, what is missing and what to do. */
export const emptyIll = (icon: string, title: string, text: Markup | string = ""): Markup =>
  html`<div class="empty-ill"><div><i></i><i></i><i></i>${ic(icon, 84)}</div><h3>${title}</h3>${
    text && html`<p>${text}</p>`
  }</div>`;
