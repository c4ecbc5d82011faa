/*
 * Draws the viewing statistics kept in S.stats into the element it is given. The seconds per day
 * give the total and the bars; the seconds per title and per category come mixed in one record and
 * are split by the "g:" prefix of their keys. Everything is computed anew on each call, and a
 * total of zero ends it early with a note.
 */
import { catalogue } from "../catalogue";
import { two } from "../lib/localtime";
import { asIs } from "../lib/translate";
import { kids } from "../profiles";
import { S } from "../store";
import { html, type Markup, update } from "../util";

/* What was watched lately, and how long. */

const DAYS = 14;
const TYPES = new Map([
  ["live", "Chaînes"],
  ["film", "Films"],
  ["serie", "Séries"],
]);

/** Hours and the minutes that are full; less than an hour in minutes, and never none. */
function spent(seconds: number): string {
  // Floored for the hour form: 5,399 s are 89 full minutes, hence 1 h 29. Below an hour the
  // seconds are rounded instead, so 90 s give 2 min and 20 s still 1 min.
  const minutes = Math.floor(seconds / 60);
  return seconds >= 3600
    ? `${Math.floor(minutes / 60)} h ${two(minutes % 60)}`
    : `${Math.max(1, Math.round(seconds / 60))} min`;
}

interface Line {
  name: string;
  about: string;
  s: number;
}

const list = (title: string, lines: readonly Line[]): Markup =>
  html`<h4>${title}</h4><ul>${lines.map(({ name, about, s }) => html`<li><span translate="no">${name}</span><small>${about}</small><b>${spent(s)}</b></li>`)}</ul>`;

export function usage(at: HTMLElement): void {
  const { ch, day } = S.stats;
  // Takes the last 14 days that have an entry, not 14 calendar days. The sort compares text, so
  // the date keys must sort as text in order of time.
  const days = Object.keys(day)
    .sort()
    .slice(-DAYS)
    .map((date) => ({ date, s: day[date]! }));
  const total = days.reduce((sum, { s }) => sum + s, 0);
  if (!total)
    return update(
      at,
      html`<p class="note">Pas encore de données : elles apparaissent après quelques minutes de lecture.</p>`,
    );
  // The longest day fills the bar: with 7,200 s as the most, 1,800 s give 25%. At least 1, as it
  // is a divisor.
  const most = Math.max(1, ...days.map(({ s }) => s));
  const all = Object.entries(ch).sort(([, a], [, b]) => b - a);
  // Ids that the catalogue doesn't know or that the lock hides go before the cut, so the next
  // titles fill the eight places.
  const titles = all
    .filter(([k]) => !k.startsWith("g:"))
    .flatMap(([id, s]): Line[] => {
      const c = catalogue.get(id);
      return c && !catalogue.hiddenByLock(c)
        ? [{ name: catalogue.name(c), about: asIs(catalogue.catLabel(c.group)), s }]
        : [];
    })
    .slice(0, 8);
  // A child doesn't even learn that the others are there.
  const groups = all
    .filter(([k]) => k.startsWith("g:") && !kids())
    .slice(0, 6)
    .map(([k, s]): Line => {
      // Only the first bar separates: "g:film|Action|VF" gives the type "film" and the category
      // "Action|VF".
      const bar = k.indexOf("|");
      return { name: catalogue.catLabel(k.slice(bar + 1), true), about: TYPES.get(k.slice(2, bar)) ?? "", s };
    });
  update(
    at,
    html`<div class="set-usage">
      <p class="note">${spent(total)} regardées ${days.length > 1 ? `sur les ${days.length} derniers jours` : "en un jour"}.</p>
      <div class="set-bars">${days.map(
        ({ date, s }) =>
          html`<div title="${date} : ${spent(s)}"><i style="height:${Math.round((s / most) * 100)}%"></i><small>${date.slice(-2)}</small></div>`,
      )}</div>
      ${list("Chaînes et titres les plus regardés", titles)}${list("Catégories", groups)}
    </div>`,
  );
}
