/*
 * Draws the yearly recap of the profile in use as a dialog: key figures, shares by kind, hours by
 * month, top titles and categories. openRecap has summary work out the year from S.recap, and
 * gives it a lookup that answers null for items the catalogue doesn't show. content joins the
 * blocks that the small markup functions return, and the same summary later feeds the line copied
 * for sharing. The dialog is put into the page once, and filled anew on later calls.
 */
import { catalogue } from "./catalogue";
import { asShown } from "./i18n";
import { pictures } from "./pictures";
import { lockActive } from "./profiles";
import "./recap.css";
import { shownName } from "./lib/profile";
import { capital, fmtH, type RecapTitle, summary, type YearSummary } from "./lib/recap";
import { asIs } from "./lib/translate";
import { picture } from "./poster";
import { curProfile, S } from "./store";
import type { ItemId } from "./types/catalog";
import { dlgHead, openDlg, toast } from "./ui";
import { $, count, draw, html, ic, initials, insert, type Markup, nameLine } from "./util";

/* "Mon année": what a profile has watched, in figures and titles. */

const KINDS = { live: "Chaînes", film: "Films", serie: "Séries" } as const;

const figure = (value: string, about: string): Markup => html`<li><b>${value}</b><span>${about}</span></li>`;

function months({ months }: YearSummary): Markup {
  // Bars are scaled to the busiest month: if that has 40 h, a month of 10 h gets 25%. The floor of
  // 1 avoids 0 / 0 in a year without hours.
  const most = Math.max(1, ...months);
  return html`<ol class="months" aria-label="Heures par mois">${months.map(
    (hours, i) =>
      html`<li title="${hours} h"><i style="height:${Math.round((hours / most) * 100)}%"></i><span>${"JFMAMJJASOND"[i]}</span></li>`,
  )}</ol>`;
}

function shares({ share }: YearSummary): Markup {
  const parts = [
    ["live", "Direct", share.live],
    ["film", "Films", share.film],
    ["serie", "Séries", share.serie],
  ] as const;
  // The shares are flex weights, not widths. The bar is hidden from screen readers because the key
  // below gives the same numbers as text.
  return html`<div class="shares" aria-hidden="true">${parts.map(([kind, , n]) => html`<i class="${kind}" style="flex:${n}"></i>`)}</div>
    <p class="key">${parts.map(([kind, label, n]) => html`<span class="${kind}">${label} ${n} %</span>`)}</p>`;
}

/**
 * An empty list gives false, so that no heading stands over nothing.
 */
const titles = (heading: string, list: readonly RecapTitle[]): Markup | false =>
  list.length > 0 &&
  html`<section><h3>${heading}</h3><ul>${list.map(
    ({ c, s }) =>
      html`<li><span class="lg ${!c.logo && "noimg"} ${c.type !== "live" && "art"}">${c.logo && picture(pictures.src(c.logo, 120))}<span translate="no" class="ini">${initials(catalogue.name(c))}</span></span><b translate="no" class="nl">${nameLine(catalogue.name(c))}</b><span>${fmtH(s)}</span></li>`,
  )}</ul></section>`;

function categories(year: YearSummary): Markup | false {
  // The lock is looked up at the time of drawing: while it is active, a locked category may not be
  // named here either.
  const list = year.groups.filter(({ g }) => g && !(lockActive() && catalogue.locked({ group: g })));
  return (
    list.length > 0 &&
    html`<section><h3>Vos catégories</h3><ul>${list.map(
      ({ t, g, s }) =>
        html`<li><b translate="no">${catalogue.catLabel(g, true)}</b><small>${KINDS[t as keyof typeof KINDS]}</small><span>${fmtH(s)}</span></li>`,
    )}</ul></section>`
  );
}

/** The year in one line, for others. */
function inShort({ year, hours, day, films, series, live }: YearSummary): string {
  // Takes only the first title, so the lists must come with the best one in front. An empty list
  // gives undefined, and the filter below drops that part.
  const name = ([top]: readonly RecapTitle[]) => top && asIs(catalogue.name(top.c));
  const [film, serie, channel] = [films, series, live].map(name);
  const all = [
    `Mon année ${year} sur Vyn TV : ${count(hours)} h regardées`,
    `jour préféré : ${day}`,
    film && `film n°1 : ${film}`,
    serie && `série n°1 : ${serie}`,
    channel && `chaîne n°1 : ${channel}`,
  ];
  return asShown(all.filter(Boolean).join(" · "));
}

const content = (year: YearSummary): Markup => html`
  <ul class="figures">${[
    figure(`${count(year.hours)} h`, `regardées en ${year.year}`),
    figure(capital(year.day), `votre jour préféré, surtout ${year.when}`),
    figure(capital(year.month), "votre mois le plus télé"),
  ]}</ul>
  ${shares(year)}${months(year)}
  ${titles("Vos chaînes", year.live)}${titles("Vos films", year.films)}${titles("Vos séries", year.series)}
  ${categories(year)}`;

/** Opens the year of who watches now: the present one unless told otherwise. */
export function openRecap(year = new Date().getFullYear()): void {
  const item = (id: ItemId) => (catalogue.shown(id) ? catalogue.get(id) : null);
  const summaryOf = (y: number) => summary(S.recap, S.prof, y, item);
  const found = summaryOf(year);
  // The footer has room for one other year: the one before if it has a summary, else the one after
  // if the year shown is past, else 0 for none. In 2026, with records since 2025, 2026 offers
  // 2025, and 2025 offers 2026.
  const other = summaryOf(year - 1) ? year - 1 : year < new Date().getFullYear() ? year + 1 : 0;
  if (!$("#dYear")) {
    const dialog = html`<dialog id="dYear" aria-labelledby="yearT">${dlgHead("yearT")}<div class="body"></div><footer></footer></dialog>`;
    insert($("#dAsk")!, "beforebegin", dialog);
  }
  const dialog = $("#dYear")!;
  const who = S.profiles.length > 1 ? ` · ${shownName(curProfile())}` : "";
  $("#yearT")!.textContent = `Mon année ${year} sur Vyn TV${who}`;
  draw(
    $(".body", dialog)!,
    found
      ? content(found)
      : html`<div class="empty">${ic("chart")}<b>Pas encore assez de visionnage cette année</b><p>Votre récapitulatif se remplit tout seul au fil de vos films, séries et chaînes.</p></div>`,
  );
  const foot = $("footer", dialog)!;
  draw(
    foot,
    html`${!!other && html`<button type="button" class="btn">${other < year ? `← ${other}` : `${other} →`}</button>`}${
      found && html`<button type="button" class="btn pri">${ic("copy", 16)}Copier pour partager</button>`
    }`,
  );
  foot.hidden = !other && !found;
  // Looked up after the draw, which decides whether the button exists. Setting onclick replaces an
  // earlier handler instead of adding a second.
  const go = $(".btn:not(.pri)", foot);
  if (go) go.onclick = () => openRecap(other);
  const copy = $(".pri", foot);
  // This button is drawn only with a summary, which is why `found!` holds in its handler.
  if (copy)
    copy.onclick = () =>
      void navigator.clipboard?.writeText(inShort(found!)).then(
        () => toast("Copié", "ok"),
        () => toast("Copie impossible", "err"),
      );
  openDlg("#dYear");
}
