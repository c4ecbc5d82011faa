/*
 * Shows the seasons and episodes of a series in one shared dialog and starts the episode chosen.
 * `openEpisodes` fetches them from the provider and opens the season last watched; a click then
 * either redraws another season or goes to `playEpisode`, which sets the episode context before
 * playing. The series, its seasons and the open season are module state, replaced at each opening,
 * and `init` must have inserted the dialog before that.
 */
import { providerSheet } from "../infocache";
import { readSeasons } from "../lib/episodes";
import { ownTitle } from "../lib/fiche";
import { xtBase } from "../lib/xtream";
import { getPos } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { Episode, Season } from "../types/series";
import { dlgHead, openDlg } from "../ui";
import { $, draw, fmtDur, html, ic, insert } from "../util";
import { apiGet, xtOf } from "./accounts";
import { logoImg } from "./images";
import { playEp, setEpCtx } from "./play";
import { name, st } from "./state";

/* The seasons and episodes of a series, to choose one from. */

const seasonsOf = (answer: unknown, base: string): Season[] =>
  readSeasons(answer, base, (e, i) => ({ ...e, n: e.n || i + 1 }));

const dialog = () => $<HTMLDialogElement>("#dEps")!;
let series: CatalogItem;
let seasons: Season[] = [];
let season = 0;
/**
 * Number of the latest opening. An answer that belongs to an earlier one is dropped.
 */
let asked = 0;

/** Nothing when the title says no more than the series' name and the episode's number. */
function own(e: Episode): string {
  const title = ownTitle(e.title);
  return title === series.name ? "" : title;
}

const two = (n: number): string => String(n).padStart(2, "0");
const fullName = (e: Episode): string =>
  `${name(series)} S${two(e.s)}E${two(e.n)}${own(e) && ` · ${own(e)}`}`;

function row(e: Episode, i: number) {
  const left = getPos(e.url);
  // Position as a percentage, held to 100 and 0 when the duration is unknown: 600 of 2400 gives
  // 25. Above 92 the episode is labelled as seen.
  const share = left?.d ? Math.min(100, Math.round((left.t / left.d) * 100)) : 0;
  return html`<li><button type="button" data-i="${i}">
    <span class="im">${logoImg(e.img, 200)}${ic("play", 20)}${
      share > 0 && html`<span class="pb"><i style="width:${share}%"></i></span>`
    }</span>
    <span class="t"><b>${e.n}. ${own(e) || `Épisode ${e.n}`}</b><small>${
      share > 92 ? "Déjà vu" : !!e.dur && e.dur > 59 && fmtDur(e.dur)
    }</small>${e.plot && html`<span>${e.plot}</span>`}</span>
  </button></li>`;
}

function render(): void {
  const open = seasons[season];
  draw(
    $("#epsS")!,
    html`${
      seasons.length > 1 &&
      seasons.map(
        (s, i) =>
          html`<button type="button" data-s="${i}" aria-pressed="${String(i === season)}">Saison ${s.n}</button>`,
      )
    }`,
  );
  draw($("#epsL")!, html`${open?.eps.map(row)}`);
  $("#epsL")!.parentElement!.scrollTop = 0;
}

function state(content: ReturnType<typeof html>): void {
  // The season buttons go as well, so those of the series shown before can't be pressed while this
  // one loads.
  draw($("#epsS")!, html``);
  draw($("#epsL")!, html`<li class="empty">${content}</li>`);
}

export async function openEpisodes(c: CatalogItem): Promise<void> {
  const mine = ++asked;
  series = c;
  seasons = [];
  $("#epsT")!.textContent = name(c);
  state(html`<div class="spin"></div>`);
  openDlg(dialog());
  const source = xtOf(c);
  // Stands if the series has no usable source or no `sid`. It is replaced once an answer is read,
  // or by the error if the request fails.
  let problem = "Cette source ne donne pas les épisodes de ses séries.";
  try {
    if (source && c.sid !== undefined) {
      const url = `${xtBase(source)}&action=get_series_info&series_id=${encodeURIComponent(c.sid)}`;
      const answer = await providerSheet("s", c, source, () => apiGet(url, "j"));
      const found = seasonsOf(answer, `${source.h}/series/${source.u}/${source.p}`);
      // Checked before `seasons` is written, or a slow answer for one series would fill the dialog
      // of the next.
      if (mine !== asked) return;
      seasons = found;
      problem = "Le fournisseur n'a pas encore d'épisode pour cette série.";
    }
  } catch (e) {
    problem = `Épisodes indisponibles : ${(e as Error).message}.`;
  }
  // Needed again for a request that failed: the catch above doesn't leave the function.
  if (mine !== asked) return;
  if (!seasons.length) return state(html`${ic("series")}<b>Rien à lire</b><p>${problem}</p>`);
  // Where the user is: the season last watched.
  const watched = seasons.map((s) => Math.max(...s.eps.map((e) => getPos(e.url)?.at ?? 0)));
  // Latest positions of 0, 500 and 300 open the second season. If nothing was watched, the first
  // season that has episodes is opened.
  season = Math.max(0, watched.indexOf(Math.max(...watched)));
  render();
  $("#epsL button")?.focus({ preventScroll: true });
}

function playEpisode(chosen: Episode): void {
  // Every season goes into one list, so the context runs on from the last episode of a season to
  // the first of the next. `chosen` is found in it by identity, so it must come from `seasons`.
  const list = seasons.flatMap((s) => s.eps);
  for (const e of list) if (e.dur) st.durs.set(e.url, e.dur);
  setEpCtx({
    series,
    list: list.map((e) => ({
      id: e.id,
      type: "film",
      name: fullName(e),
      url: e.url,
      logo: e.img || series.logo,
      group: "Série",
      tvg: "",
    })),
    i: list.indexOf(chosen),
  });
  const left = getPos(chosen.url);
  // Resumes only past 10 and with at least 30 left. Of 2700, a position of 1200 is taken up again,
  // while 8 or 2680 starts from 0. With no known duration, only the first limit applies.
  const over = left?.d && left.d - left.t < 30;
  dialog().close();
  playEp(left && left.t > 10 && !over ? left.t : 0);
}

export function init(): void {
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dEps" aria-labelledby="epsT">
      ${dlgHead("epsT")}
      <div id="epsS" role="group" aria-label="Saisons"></div>
      <div class="body"><ul id="epsL"></ul></div>
    </dialog>`,
  );
  dialog().addEventListener("click", (e) => {
    const pressed = (e.target as Element).closest<HTMLElement>("[data-s], [data-i]");
    const { s, i } = pressed?.dataset ?? {};
    // Both values are strings, so the first season or episode, "0", still passes these tests.
    if (s) {
      season = Number(s);
      render();
    }
    const episode = i && seasons[season]?.eps[Number(i)];
    if (episode) playEpisode(episode);
  });
}
