import "../css/tv/recap.css";
import { two } from "../js/lib/localtime";
import {
  capital,
  fmtH,
  type MonthSummary,
  monthSummary,
  type RecapTitle,
  summary,
  type YearSummary,
} from "../js/lib/recap";
import type { ItemId, ItemType } from "../js/types/catalog";
import { html, type Markup, nameLine } from "../js/util";
import { D, nameOf, S } from "./data";
import { curId } from "./profiles";
import { info } from "./ui";

/* What who watches has watched: his month, and his year. */

/** What is gone, hidden or locked isn't named, though its time counts. */
const item = (id: ItemId) => (D.vis.has(id) ? D.byId.get(id) : null);

const KINDS: readonly [type: ItemType, name: string, list: "live" | "films" | "series", long: string][] = [
  ["live", "Direct", "live", "Chaînes"],
  ["film", "Films", "films", "Films"],
  ["serie", "Séries", "series", "Séries"],
];

const YOURS = { live: "Vos chaînes", films: "Vos films", series: "Vos séries" };

/** How the time was shared between channels, films and series. A short piece has no room for its name. */
const shares = ({ share }: MonthSummary): Markup =>
  html`<div class="recap-shares">${KINDS.filter(([type]) => share[type] > 0).map(
    ([type, name]) =>
      html`<i class="${type}" style="flex:${share[type]}">${share[type] > 9 && `${name} ${share[type]} %`}</i>`,
  )}</div>`;

/** The same in one line, with the shortest ones. */
const told = ({ share }: YearSummary): Markup =>
  html`<p class="recap-told">${KINDS.map(([type, name]) => `${name} ${share[type]} %`).join(" · ")}</p>`;

const titles = (list: readonly RecapTitle[]): Markup =>
  html`<ol>${list.map(({ c, s }) => html`<li><b translate="no" class="nl">${nameLine(nameOf(c))}</b><small>${fmtH(s)}</small></li>`)}</ol>`;

const columns = (of: MonthSummary | YearSummary, yours = false): Markup =>
  html`<div class="recap-cols">${KINDS.filter(([, , list]) => of[list].length).map(
    ([, , list, name]) => html`<section><h3>${yours ? YOURS[list] : name}</h3>${titles(of[list])}</section>`,
  )}</div>`;

const figure = (value: string, about: string): Markup => html`<li><b>${value}</b><span>${about}</span></li>`;

const none = (text: string): Markup => html`<div class="recap-none"><i>📊</i><p>${text}</p></div>`;

/** This month, or the last one: also when there is too little of this one yet. */
export function monthShow(previous = false): Promise<void> {
  const of = (last: boolean) => monthSummary(S.recap, curId(), new Date(), last, item);
  const m = of(previous) ?? of(true);
  if (!m)
    return info(
      "Mon mois",
      none("Pas encore assez de visionnage ce mois-ci : vos statistiques se remplissent toutes seules."),
    );
  const days = `jour${m.days > 1 ? "s" : ""} devant Vyn TV`;
  return info(
    `Mon mois · ${m.label}`,
    html`<ul class="recap-figures">${[
      figure(`${m.hours} h ${two(m.mins)}`, `regardées en ${m.month}`),
      figure(String(m.days), days),
    ]}</ul>${shares(m)}${columns(m)}`,
  );
}

const MONTHS = "JFMAMJJASOND";
const TALLEST = 90;

function months({ months }: YearSummary): Markup {
  const most = Math.max(1, ...months);
  const height = (hours: number) => Math.max(2, Math.round((TALLEST * hours) / most));
  return html`<ol class="recap-months">${months.map(
    (hours, i) => html`<li><i style="height:${height(hours)}px"></i>${MONTHS[i]}</li>`,
  )}</ol>`;
}

/** A year, the present one unless told otherwise. */
export function recapShow(year = new Date().getFullYear()): Promise<void> {
  const title = `Mon année ${year} sur Vyn TV`;
  const y = summary(S.recap, curId(), year, item);
  if (!y)
    return info(
      title,
      none(
        "Pas encore assez de visionnage cette année : votre récapitulatif se remplit tout seul au fil de vos films, séries et chaînes.",
      ),
    );
  return info(
    title,
    html`<ul class="recap-figures">${[
      figure(`${y.hours} h`, `regardées en ${year}`),
      figure(capital(y.day), `votre jour préféré, surtout ${y.when}`),
      figure(capital(y.month), "votre mois le plus télé"),
    ]}</ul>${months(y)}${told(y)}${columns(y, true)}`,
  );
}
