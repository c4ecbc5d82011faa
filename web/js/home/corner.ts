import { type WeatherView, weatherNow } from "../../common/looks/weather";
import { wxSvg } from "../../common/looks/wxicon";
import { tell } from "../changes";
import { cloud } from "../devices";
import { greeting, whoIsGreeted } from "../lib/greet";
import { today } from "../lib/kids";
import { longDay } from "../lib/locale";
import { same } from "../lib/objects";
import { asIs } from "../lib/translate";
import { avTxt } from "../profiles";
import { curProfile, opt, S } from "../store";
import { fmtDur, html, type Markup } from "../util";

/* Who is here, what day it is, and the weather. */

/** A week with less says nothing, s. */
const LEAST = 600;

/** What was watched in the last seven days; empty when that is little, or not to be shown. */
function week(now: Date): string {
  const { day } = S.stats;
  if (!opt("statsOn") || !opt("weekStat")) return "";
  const dates = Array.from({ length: 7 }, (_, i) =>
    today(new Date(now.getFullYear(), now.getMonth(), now.getDate() - i)),
  );
  const seconds = dates.reduce((sum, date) => sum + ((Object.hasOwn(day, date) && day[date]) || 0), 0);
  return seconds < LEAST ? "" : `${fmtDur(seconds)} regardées cette semaine`;
}

/** The account knows when it may ask again, and says so when a photo came. */
function askPhoto(): void {
  if (!cloud.photo() && !cloud.expired()) void cloud.fetchPhoto();
}

let weather: WeatherView | null = null;

/** The weather comes when it comes, and the corner is drawn with it. */
async function askWeather(): Promise<void> {
  const now = await weatherNow();
  const off = opt("wxCity").trim().toLowerCase() === "off";
  if ((!now && !off) || same(now, weather)) return;
  weather = now;
  tell("home");
}

function sky({ code, night, t, city, label }: WeatherView): Markup {
  return html`<div class="home-sky" title="${label}">${wxSvg(code, night, 30)}<b>${t}°</b>${city && html`<small translate="no">${city}</small>`}</div>`;
}

/** `over`: it lies on the hero's picture. */
export function corner(over: boolean): Markup | false {
  if (!opt("homeGreet")) return false;
  void askWeather();
  askPhoto();
  const now = new Date();
  const me = curProfile();
  const name = whoIsGreeted(S.profiles, me, opt("greetName"), cloud.displayName());
  const { title, emoji } = greeting(asIs(name), now);
  const watched = week(now);
  const face = avTxt({ ...me, name: name || "V" });
  const color = /^#[\da-f]{6}$/i.test(me.color) && html`style="--c:${me.color}"`;
  return html`<header class="home-corner ${over && "over"}">
    <button type="button" class="home-face" data-do="avatar" ${color} title="Changer mon avatar" aria-label="Changer mon avatar">${face}</button>
    <div><h1>${title} <i>${emoji}</i></h1><p>${longDay(now)}${watched && html`<i> · </i><button type="button" data-do="recap" title="Mon année">${watched}</button>`}</p></div>
    ${weather && sky(weather)}
  </header>`;
}
