import { nextOf, nowOf } from "../../common/guide/programmes";
import { elapsed } from "../lib/itemrules";
import { pictures } from "../pictures";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import { $, draw, html, initials, type Markup, nameLine, timeFr } from "../util";
import { numOf } from "./catalog";
import { catLabel } from "./categories";
import { nextUp } from "./epg";
import { isLive, name } from "./state";
import { player, stage } from "./video";

/* What comes over the picture and goes by itself: the controls, the channel's banner, the last picture. */

/** The logo of a channel, with its initials behind. */
export const logo = (c: Pick<CatalogItem, "name" | "logo">, text: string, width?: number): Markup =>
  html`<span class="slg">${pictures.logo(c.logo, width)}<b translate="no" class="ini">${initials(text)}</b></span>`;

// The controls

let osdTimer: ReturnType<typeof setTimeout> | undefined;

export function hideOsd(): void {
  clearTimeout(osdTimer);
  stage.classList.remove("osd");
}

/** Keeps the controls for a while after a key or a gesture. */
export function flashOsd(ms = opt("osdSec") * 1000): void {
  stage.classList.add("osd");
  clearTimeout(osdTimer);
  osdTimer = setTimeout(() => {
    // Not under the user's hands.
    if ($("#ctl :focus-visible, #ctl :active", stage) || $(".pop")) flashOsd(ms);
    else hideOsd();
  }, ms);
}

// The channel's banner

let bannerTimer: ReturnType<typeof setTimeout> | undefined;

export function hideBanner(): void {
  clearTimeout(bannerTimer);
  stage.classList.remove("banner");
}

/** Puts the stream's picture size and engine in the banner. */
function bannerQ(): void {
  const label = $("#ban .q");
  if (!label) return;
  const { res } = player.stats();
  const engine = { hls: "HLS", ts: "TS", tx: "FFmpeg", txts: "FFmpeg", native: "", "": "" }[player.mode];
  label.textContent = [res !== "–" && res, engine].filter(Boolean).join(" · ");
}

export function showBanner(c: CatalogItem): void {
  // It would cover a small picture, such as the one above a phone's list.
  const small =
    !document.fullscreenElement &&
    (stage.classList.contains("least") || document.body.classList.contains("narrow"));
  if (!isLive(c) || !opt("banner") || small) return hideBanner();
  const now = nowOf(c);
  const next = now ? nextOf(c) : nextUp(c);
  const n = opt("showNum") && numOf(c);
  const ban = $("#ban", stage)!;
  draw(
    ban,
    html`${n ? html`<span class="n">${n}</span>` : null}${logo(c, name(c))}
      <div class="t">
        <b translate="no" class="nl">${nameLine(name(c))}</b>
        <span ${(now || !next) && html`translate="no"`}>${now?.t ?? (next ? "Pas de programme pour l'instant" : catLabel(c.group))}</span>
        ${now && html`<div class="bar"><i style="width:${elapsed(now)}%"></i></div>`}
        ${next && html`<small>${!now && "À suivre "}${timeFr(next.s)} · <span translate="no">${next.t}</span></small>`}
      </div>
      <div class="r"><time>${timeFr(Date.now())}</time><small class="q"></small></div>`,
  );
  ban.hidden = false;
  if (player.item?.id === c.id) bannerQ();
  stage.classList.add("banner");
  clearTimeout(bannerTimer);
  bannerTimer = setTimeout(hideBanner, opt("bannerSec") * 1000);
}

// The last picture of a stream, while it is away

export function freeze(picture: HTMLCanvasElement): void {
  const fz = $("#fz", stage)!;
  fz.replaceChildren(picture);
  fz.hidden = false;
}

export function thaw(): void {
  const fz = $("#fz", stage)!;
  fz.hidden = true;
  fz.replaceChildren();
}

export function init(): void {
  player.on("freeze", freeze);
  for (const news of ["meta", "mode", "levels"] as const) player.on(news, bannerQ);
}
