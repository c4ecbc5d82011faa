/*
 * Draws a weather code as an inline SVG, from a few shared shapes in a box of 24 by 24. `wxSvg`
 * makes the frame and `picture` chooses the shapes, laying a cloud over the sun or moon, or marks
 * under a cloud. Night changes only codes 0 to 2, the ones that show a sun or moon.
 */
import { html, type Markup } from "../../js/util";

/* The weather as a drawing of its own: emojis look different on every device, and flat on a television. */

const RAIN = [51, 53, 55, 56, 57, 61, 63, 65, 66, 67, 80, 81, 82];
/**
 * These lists hold WMO weather codes; they share none, so the order in which `picture` tries them
 * does not matter.
 */
const SNOW = [71, 73, 75, 77, 85, 86];
const STORM = [95, 96, 99];
const FOG = [45, 48];

const LIGHT = "#dfe5ee";
const GREY = "#c7cfdb";
const DARK = "#aab4c3";

const sun = html`<g fill="#ffc83d" stroke="#ffc83d" stroke-width="1.8" stroke-linecap="round">
  <circle cx="12" cy="12" r="4.4" stroke="none" />
  <path d="M12 2.6v2M12 19.4v2M2.6 12h2M19.4 12h2M5.4 5.4l1.4 1.4M17.2 17.2l1.4 1.4M5.4 18.6l1.4-1.4M17.2 6.8l1.4-1.4" />
</g>`;
const moon = html`<path fill="#f2e6b8" d="M20.3 14.4A8.6 8.6 0 1 1 9.6 3.7a7 7 0 0 0 10.7 10.7z" />`;

/** `down`: how far below the middle it hangs. */
const cloud = (down: number, colour: string): Markup =>
  html`<path fill="${colour}" transform="translate(0 ${down})" d="M7 17.6a4.1 4.1 0 0 1-.6-8.2 5.9 5.9 0 0 1 11.3 1.2 3.6 3.6 0 0 1-.4 7z" />`;
/**
 * Shrinks a light to .62 and moves it to the upper right: its centre goes from 12,12 to about
 * 16.6,7.6. It must come before the cloud, since SVG paints later shapes on top.
 */
const behind = (what: Markup): Markup => html`<g transform="translate(9.2 .2) scale(.62)">${what}</g>`;
const strokes = (colour: string, d: string): Markup =>
  html`<path fill="none" stroke="${colour}" stroke-width="1.7" stroke-linecap="round" d="${d}" />`;

function picture(code: number, night: boolean): Markup {
  const light = night ? moon : sun;
  if (code === 0) return light;
  if (code === 1 || code === 2) return html`${behind(light)}${cloud(1.6, LIGHT)}`;
  if (code === 3) return cloud(-1, GREY);
  // Raised by 3.4, the cloud ends at about 14.2 instead of 17.6, which leaves room for the marks
  // below. Snow, storm and rain do the same.
  if (FOG.includes(code)) return html`${cloud(-3.4, GREY)}${strokes(GREY, "M5 17.6h14M7.4 20.8h9.2")}`;
  // The flakes are lines of .01: their round caps make them dots as wide as the stroke.
  if (SNOW.includes(code))
    return html`${cloud(-3.4, LIGHT)}${strokes("#fff", "M8 18v.01M12 20.6v.01M16 18v.01")}`;
  if (STORM.includes(code))
    return html`${cloud(-3.4, DARK)}<path fill="#ffc83d" d="M12.9 12.4 8.8 18h2.7l-1 4.2 4.6-6h-2.8l1.6-3.8z" />`;
  if (RAIN.includes(code))
    return html`${cloud(-3.4, GREY)}${strokes("#5fb4ff", "M8.6 17.2l-1 3M12.7 17.2l-1 3M16.8 17.2l-1 3")}`;
  // A code in none of the lists still gets a plain cloud, never an empty picture.
  return cloud(-1, LIGHT);
}

/** What a weather code looks like, for eyes only: the words stand beside it. */
export const wxSvg = (code: number, night = false, size = 22): Markup =>
  html`<svg width="${size}" height="${size}" viewBox="0 0 24 24" aria-hidden="true">${picture(code, night)}</svg>`;
