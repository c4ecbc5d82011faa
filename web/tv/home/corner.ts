/*
 * Builds the corner's markup from the profile, the date and the last weather kept in this module.
 * Each drawing also asks for the weather without waiting; an answer that differs is kept and
 * announced as a change of "home".
 */
import { forgetPlace, type WeatherView, weatherNow } from "../../common/looks/weather";
import { wxSvg } from "../../common/looks/wxicon";
import { hear, tell } from "../../js/changes";
import { greeting, whoIsGreeted } from "../../js/lib/greet";
import { longDay } from "../../js/lib/locale";
import { same } from "../../js/lib/objects";
import { asIs } from "../../js/lib/translate";
import { html, type Markup } from "../../js/util";
import { opt } from "../data";
import { avHtml, cur, profiles } from "../profiles";
import { SEASON_EMOJI, season, validHex } from "../theme";

/* Who is here, what day it is, and the weather. The clock beside it is the page's own. */

let weather: WeatherView | null = null;

/** The weather comes when it comes, and the corner is drawn with it. */
async function askWeather(): Promise<void> {
  const now = await weatherNow();
  // Ends the circle: a drawing asks, a new answer calls for another drawing, and that one asks
  // again. An equal answer must stay silent.
  if (same(now, weather)) return;
  weather = now;
  tell("home");
}

hear("loc", () => {
  // Forgotten before the change is told, so that a drawing it causes doesn't ask with the old
  // place.
  forgetPlace();
  tell("home");
});

const sky = ({ code, night, t, city, label }: WeatherView): Markup =>
  html`<div class="home-sky" aria-label="${label}">${wxSvg(code, night, 46)}<span><b>${t}°</b><small translate="no">${city}</small></span></div>`;

export function corner(): Markup | false {
  if (!opt("tvCorner")) return false;
  void askWeather();
  const now = new Date();
  const me = cur();
  const all = profiles();
  const name = whoIsGreeted(all, me, opt("greetName"), opt("gName"));
  const { title, emoji } = greeting(asIs(name), now);
  const feast = opt("tvSeason") && season(now);
  const color = validHex(me.color) ? me.color : "#ff8a3d";
  // Spreading the name splits it by code points, so an emoji outside the basic plane isn't cut in
  // half; an empty name gives "V".
  return html`${weather && sky(weather)}
    <p><b>${title} <i>${feast ? SEASON_EMOJI[feast] : emoji}</i></b><small>${longDay(now)}</small></p>
    <div class="pf-av" style="--c:${color}">${avHtml(me, all.length > 1, ([...name][0] ?? "V").toUpperCase())}</div>`;
}
