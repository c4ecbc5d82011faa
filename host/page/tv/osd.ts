import { inQuery } from "../../../web/js/lib/streams";
import type { PlayerInfo, PlayerRequest, PlayItem } from "../../../web/js/types/playback";
import {
  $,
  draw,
  fmtT,
  html,
  ic,
  initials,
  type Markup,
  nameLine,
  setText,
  timeFr,
} from "../../../web/js/util";
import { Side } from "./side";
import { player, root } from "./stage";

export interface Button {
  icon: string;
  label: string;
  /** Lit: what it does is on. */
  on?: boolean;
  run(): void;
}

const ui = $(".ui", root)!;
draw(
  ui,
  html`
  <div class="radio"></div>
  <div class="shade"></div>
  <aside></aside>
  <div class="top"><span class="num"></span><span class="clk"></span></div>
  <div class="subs" translate="no"></div>
  <div class="say" role="status"></div>
  <div class="mid"></div>
  <div class="foot">
    <div class="id"></div>
    <div class="line"><span></span><div class="prog"><i></i></div><span></span></div>
    <div class="acts"></div>
  </div>
  <div class="intro">${ic("fwd", 30)}<b>Passer l'intro</b><kbd>OK</kbd></div>
  <div class="follow"></div>`,
);
const part = (selector: string) => $(selector, ui)!;
const [number, clock, said, middle, cover, id, line, buttons] = [
  ".num",
  ".clk",
  ".say",
  ".mid",
  ".radio",
  ".id",
  ".line",
  ".acts",
].map(part) as [
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
];
const [before, , after] = [...line.children] as HTMLElement[];
const filled = $(".prog i", line)!;

export const side = new Side(part("aside"));
/** Where subtitles stand that the browser doesn't draw itself. */
export const spoken = part(".subs");

const picture = (url: string, width: number): string =>
  /^https?:/i.test(url) ? `/img?u=${inQuery(url)}&w=${width}` : url;

/** A logo as the page's lists have it: the page finds the tile that suits it, and shows the initials without one. */
export const logo = ({ logo: url, name }: Pick<PlayItem, "logo" | "name">): Markup =>
  html`<span class="lg ${url && "li"}">${initials(name)}${
    url && html`<img src="${picture(url, 240)}" alt="">`
  }</span>`;

export const show = (name: "bar" | "btns" | "intro" | "pause", on: boolean): unknown =>
  ui.classList.toggle(`with-${name}`, on);

export const typed = (digits: string): void => setText(number, digits);

let quiet: ReturnType<typeof setTimeout> | undefined;
/** A short message over the picture. */
export function say(message: string, ms = 4000): void {
  if (!message) return;
  clearTimeout(quiet);
  setText(said, message);
  said.classList.add("on");
  quiet = setTimeout(() => said.classList.remove("on"), ms);
}
export const hush = (): void => said.classList.remove("on");

/** The channel with what is on and what comes, or the film's name. */
export function banner(item: PlayItem, info: PlayerInfo | null): void {
  const { live, num, name } = item;
  const times = info?.ns ? `${timeFr(info.ns)} – ${timeFr(info.ne)}` : "";
  draw(
    id,
    html`${live && logo(item)}
    <div>
      <h2 translate="no">${num && html`<span>${num}</span>`}${info?.nt ? html`<b class="nl">${nameLine(name)}</b>` : name}</h2>
      ${info?.nt && html`<h3 translate="no">${info.nt}</h3>`}
      ${info?.nd && html`<p translate="no">${info.nd}</p>`}
    </div>
    ${info?.xt && html`<div class="next"><small>À suivre · ${info.xs}</small><b translate="no">${info.xt}</b></div>`}`,
  );
  line.hidden = live && !times;
  if (live) progress(info?.pct ?? 0, info?.ns ? timeFr(info.ns) : "", info?.ne ? timeFr(info.ne) : "");
  else position();
}

function progress(pct: number, from: string, to: string): void {
  setText(before!, from);
  setText(after!, to);
  filled.style.transform = `scaleX(${Math.max(0, Math.min(1, pct / 100))})`;
}

/** Where the film is. */
export function position(): void {
  const t = player.time();
  const d = player.duration();
  progress(d ? (t / d) * 100 : 0, fmtT(t), d ? `−${fmtT(Math.max(0, d - t))}` : "");
}

export const tick = (): void => setText(clock, timeFr(Date.now()));

/** `focus` -1: none of them, the film's line has it. */
export function row(list: readonly Button[], focus: number): void {
  line.classList.toggle("f", focus < 0);
  draw(
    buttons,
    html`${list.map(
      (b, i) =>
        html`<span class="${i === focus && "f"} ${b.on && "on"}">${ic(b.icon, 34)}<b>${b.label}</b></span>`,
    )}`,
  );
}

const card = part(".follow") as HTMLElement;
let following: PlayerRequest["next"];
/** What begins in some seconds, unless the viewer minds. Without them it goes. */
export function follow(seconds: number, next: PlayerRequest["next"]): void {
  card.classList.toggle("on", seconds > 0);
  if (!seconds || !next) return;
  if (next !== following) {
    following = next;
    draw(
      card,
      html`${next.logo && html`<img src="${picture(next.logo, 400)}" alt="">`}
      <div><small></small><b translate="no">${next.name}</b><p><kbd>OK</kbd> Lire maintenant <kbd>Retour</kbd> Annuler</p></div>`,
    );
  }
  setText($("small", card)!, `À suivre dans ${seconds} s`);
}

let about = "";
/**
 * What stands in the middle: nothing, a wait, or why there is no picture. `name` is for when the bar doesn't tell.
 * `over`: the last picture is still there.
 */
export function centre(
  kind: "" | "wait" | "start" | "error",
  { name = "", message = "", hint = "", over = false } = {},
): void {
  const next = [kind, name, message, hint, over].join("|");
  if (next === about) return;
  about = next;
  middle.className = `mid ${kind}`;
  draw(
    middle,
    html`${
      kind &&
      html`<div class="${(message || hint || over) && "card"}">
        ${kind === "wait" ? html`<div class="spin"></div>` : ic(kind === "start" ? "play" : "warn", 84)}
        ${name && html`<em translate="no">${name}</em>`}${message && html`<b>${message}</b>`}${hint && html`<small>${hint}</small>`}
      </div>`
    }`,
  );
}

let station = "";
/** Stands where a radio has no picture. Nothing for whatever has one. */
export function radio(item?: PlayItem, info?: PlayerInfo | null): void {
  const next = item ? `${item.id}|${info?.nt ?? ""}` : "";
  if (next === station) return;
  station = next;
  draw(
    cover,
    html`${item && html`${logo(item)}<b translate="no">${item.name}</b>${info?.nt && html`<small translate="no">${info.nt}</small>`}`}`,
  );
}
