import { nextOf, nowOf } from "../../common/guide/programmes";
import { catalogue } from "../catalogue";
import { titleYear } from "../fiche";
import { elapsed } from "../lib/itemrules";
import { posterBadges } from "../lib/names";
import { seen } from "../lib/resume";
import type { Piece } from "../patch";
import { pictures } from "../pictures";
import { picture, poster } from "../poster";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { ChannelProgramme, Programme } from "../types/guide";
import type { ResumePoint } from "../types/playback";
import { html, ic, initials, type Markup, nameLine, timeFr } from "../util";
import { hasNewEpisode } from "./followed";
import { shell } from "./shell";

/* The cards of the rows: a title, a channel, or something that is on. */

/** A card, the item that it is about, and what a press on it does. */
export interface Card extends Piece {
  c: CatalogItem;
  press(card: HTMLElement): void;
  /** The same card, with what is known by now. */
  again?(): Card;
}

const WIDTH = 220;
const SCENE = 360;
/** How far something begun was seen, percent. */
export const share = (p?: ResumePoint): number => (p?.d && !seen.pc(p) ? Math.round((p.t / p.d) * 100) : 0);

export interface About {
  /** The line under its name. */
  sub?: string;
  /** Where it was left. */
  p?: ResumePoint;
  /** Its place in a top. */
  rank?: number;
  /** In a row of what is new, nobody has to be told so. */
  plain?: boolean;
}

export function openTitle(c: CatalogItem, p?: ResumePoint): void {
  if (c.type === "film" && p) {
    shell.setEpCtx(null);
    void shell.play(c, { pos: p.t });
  } else shell.openDet(c);
}

function badge(c: CatalogItem, plain?: boolean): Markup | false {
  if (hasNewEpisode(c)) return html`<span class="nw">Nouvel épisode</span>`;
  return !plain && catalogue.isNew(c) && html`<span class="nw">Nouveau</span>`;
}

export function titleCard(c: CatalogItem, about: About = {}): Card {
  const { sub, p, rank, plain } = about;
  const { tt: name, yr } = titleYear(c);
  const badges = opt("qBadges") ? posterBadges(c.name, c.group) : [];
  const on = [
    badge(c, plain),
    badges.length > 0 && html`<span class="qb">${badges.map((b) => html`<i>${b}</i>`)}</span>`,
    share(p) > 0 && html`<span class="pb"><i style="width:${share(p)}%"></i></span>`,
  ];
  const place = !!rank && html`<em role="img" aria-label="N° ${rank}">${rank}</em>`;
  return {
    key: c.id,
    c,
    look: html`<button type="button" class="hc" data-id="${c.id}" title="${name}">${poster(
      pictures.src(c.logo, WIDTH),
      name,
      ...on,
    )}${place}<b translate="no">${name}</b><small>${sub || yr}</small></button>`,
    press: () => openTitle(c, p),
    again: () => titleCard(c, about),
  };
}

// Channels

const logo = (c: CatalogItem): Markup =>
  html`<span class="lg ${!c.logo && "noimg"}">${c.logo && picture(pictures.src(c.logo, WIDTH))}<span translate="no" class="ini">${initials(catalogue.name(c))}</span></span>`;

/** A tile with what is on, and a text. What changes with the clock is drawn apart: pictures stay. */
function tile(key: string, c: CatalogItem, p: Programme | null, text: Markup, press: Card["press"]): Card {
  const scene = p?.i ?? "";
  const on = !!p && p.s <= Date.now();
  return {
    key,
    c,
    // A logo lends its colour to the card of its channel.
    look: html`<button type="button" class="hc home-ch card lc" data-id="${c.id}"></button>`,
    parts: [
      {
        key: "tile",
        look: html`<span class="home-tile"></span>`,
        parts: [
          { key: "scene", look: html`<i>${scene && picture(pictures.src(scene, SCENE))}</i>` },
          { key: "logo", look: logo(c) },
          {
            key: "bar",
            look: html`<span class="bar" ${!on && html`hidden`}><i style="width:${on ? elapsed(p) : 0}%"></i></span>`,
          },
        ],
      },
      { key: "text", look: html`<span class="t">${text}</span>` },
    ],
    press,
  };
}

export function channelCard(c: CatalogItem): Card {
  const now = nowOf(c);
  const next = now && nextOf(c);
  const text = html`<b translate="no"><span class="nl">${nameLine(catalogue.name(c))}</span></b><small translate="no">${now ? now.t : catalogue.catLabel(c.group)}</small>${
    next &&
    html`<small class="next">Ensuite ${timeFr(next.s)} · <span translate="no">${next.t}</span></small>`
  }`;
  return tile(c.id, c, now, text, () => void shell.play(c));
}

/** Something that is on, or will be. `when` says it in the row's own words. */
export function eventCard(
  { c, p }: ChannelProgramme,
  when: (on: boolean) => Markup,
  press: Card["press"],
): Card {
  const on = p.s <= Date.now();
  const text = html`<b translate="no" title="${p.t}">${p.t}</b><small class="home-at"><span>${when(on)} · </span><span translate="no" class="nl">${nameLine(catalogue.name(c))}</span></small>`;
  return tile(`${c.id}@${p.s}`, c, p, text, press);
}

export const live = (text: string): Markup => html`<i class="home-live">${text}</i>`;
export const clock = (icon: string, t: number): Markup => html`${icon && ic(icon, 13)}${timeFr(t)}`;

// On their way

const room = (cls: string, inside: Markup): Piece[] =>
  Array.from({ length: 9 }, (_, i) => ({
    key: `coming ${i}`,
    look: html`<i class="hc home-coming ${cls}" aria-hidden="true">${inside}</i>`,
  }));
const CHANNELS = room("home-ch", html`<span class="home-tile"></span><span class="t"></span>`);
const TITLES = room("", html`<span class="po"></span><b>&nbsp;</b><small></small>`);

/** Cards that keep the room of those to come. */
export const coming = (row: string): Piece[] =>
  ["live", "sport", "tonight"].includes(row) ? CHANNELS : TITLES;
