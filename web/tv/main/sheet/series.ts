/*
 * Opens the sheet of a series: seasons in a row, the episodes of the selected one below, and one
 * main button that goes on where the user left off. `fill` brings the episodes into `info`, and
 * the lists, the button and playback all read from there. Playing may be asked for before that:
 * the wish is kept in `wanted` and met when loading ends. `si` ties both lists together, so it
 * changes only through `season`.
 */
import { tmdbStills } from "../../../common/titles/synopsis";
import { epPlace, epTitle } from "../../../js/lib/fiche";
import { seen } from "../../../js/lib/resume";
import { asIs } from "../../../js/lib/translate";
import type { CatalogItem } from "../../../js/types/catalog";
import type { Episode, Season, SeriesInfo } from "../../../js/types/series";
import { draw, fmtDur, html, ic, type Markup } from "../../../js/util";
import { filled, picture } from "../../cards";
import { C } from "../../ctx";
import { getPos, imgSrc, progress, seriesInfo, titleOf, yearOf } from "../../data";
import { $, isTop, Menu, toast, VList, whenIdle } from "../../ui";
import { goesOn, progressOf, resumeAt, startOf } from "../play";
import { type Button, Sheet } from "./frame";

function episodeRow(e: Episode, series: string): Markup {
  // The bar is for episodes in progress: it shows above 1 % and gives way to the check mark once
  // the episode counts as seen.
  const share = progress(e.url);
  const isSeen = seen.tv(getPos(e.url));
  const about = [e.dur ? fmtDur(e.dur) : "", asIs(e.plot?.slice(0, 170) ?? "")].filter(Boolean).join(" · ");
  const still = e.img ? imgSrc(e.img, 320) : "";
  return html`<div class="ep ${isSeen && "seen"}">
    <div class="still ${filled(still)}">${e.n}${still && picture(still)}${
      share > 0.01 && !isSeen && html`<i class="bar"><i style="width:${Math.round(share * 100)}%"></i></i>`
    }</div>
    <div class="tx"><b>${epTitle(e, series)}</b><small>${about}</small></div>
    ${isSeen && ic("check", 32)}
  </div>`;
}

function seasonChip({ n: season, eps }: Season): Markup {
  const n = eps.filter((e) => seen.counted(getPos(e.url))).length;
  // With 3 of 10 episodes counted the chip reads "3/10" over a bar at 30 %; with all 10, "✓ vue";
  // with none, "10 ép.".
  const some = n > 0 && n < eps.length;
  const state = some ? `${n}/${eps.length}` : n ? "✓ vue" : `${eps.length} ép.`;
  return html`<div class="btn">Saison ${season}<small>${state}</small>${
    some && html`<i class="bar"><i style="width:${Math.round((100 * n) / eps.length)}%"></i></i>`
  }</div>`;
}

class SeriesSheet extends Sheet {
  private info?: SeriesInfo;
  private loading = false;
  /** The user asked to play while the episodes were on their way. */
  private wanted = false;
  /**
   * Id of the episode that the lists last went to, "" when none was being watched. It starts
   * undefined, which differs from both, so the first `follow` places the lists in either case.
   */
  private followed?: string;
  /** The season whose episodes are shown. */
  private si = 0;
  private readonly seasons: Menu;
  private readonly eps: VList<Episode>;

  constructor(c: CatalogItem) {
    super(c, "Série", "ser", html`<div class="ss btns"></div><div class="eps"></div>`);
    const name = titleOf(c);
    this.seasons = this.zone(
      "ss",
      new Menu($(".ss", this.el)!, {
        sel: ".btn",
        dir: "h",
        move: (i) => this.season(i),
        ok: () => this.focus("eps"),
      }),
    );
    this.eps = this.zone(
      "eps",
      new VList<Episode>($(".eps", this.el)!, {
        rowH: 132,
        // Read at each call through `info` and `si`, so the list is empty until the episodes are
        // there and needs no copy of its own.
        items: () => this.info?.seasons[this.si]?.eps ?? [],
        render: (_, e) => episodeRow(e, name),
        ok: (i, e) => this.info && C.playEpisode(c, this.info, this.si, i, startOf(e.url)),
      }),
    );
    this.links = {
      b: { down: ["ss", "eps"] },
      ss: { up: "b", down: "eps" },
      eps: { up: ["ss", "b"] },
    };
  }

  private season(i: number, episode = 0): void {
    // Set before the reset, since the list finds its episodes through `si`.
    this.si = i;
    this.eps.reset(episode);
    void this.stills(i);
  }

  /** Where the provider has no picture of any episode, others may. */
  private async stills(i: number): Promise<void> {
    const { c, info } = this;
    const { n, eps = [] } = info?.seasons[i] ?? {};
    if (!eps.length || eps.some((e) => e.img)) return;
    await whenIdle(1000);
    // The user may have moved to another season during the wait; only the one he rests on is asked
    // for.
    if (!this.el.isConnected || this.si !== i) return;
    const found = await tmdbStills(c.name, { year: yearOf(c), season: n });
    // Written into the episodes themselves, so a picture found is still there when the season is
    // shown again. If none was found, all stay empty and the next visit asks again.
    for (const e of eps) e.img = found[e.n] ?? "";
    if (this.el.isConnected && this.si === i && Object.keys(found).length) this.eps.redraw();
  }

  /** The way on: the episode in progress, the one after it, or the first. */
  private next(): Button {
    const { c, info } = this;
    const mark = progressOf(c);
    const way = info && goesOn(info, mark);
    // Before the episodes are known there is no `way`, but the saved mark can already name its
    // episode.
    const where = epPlace(way?.e ?? mark?.ep);
    const l = !mark
      ? `Lecture ${where || "S1 · E1"}`
      : way?.how === "next"
        ? `Épisode suivant · ${where}`
        : `Reprendre ${where}`;
    return {
      l: this.wanted ? "Un instant…" : l.trim(),
      icon: this.wanted ? "clock" : "play",
      pri: true,
      v: () => this.play(),
    };
  }

  /** Pressed before the episodes are known, it starts as soon as they are. */
  private play(): void {
    if (this.info) return C.resumeSeries(this.c, this.info);
    if (this.wanted) return;
    this.wanted = true;
    this.refresh();
    // While a load is running, `fill` sees `wanted` at its end. After one that failed, this press
    // starts another.
    if (!this.loading) void this.fill();
  }

  override refresh(): void {
    const { info, seasons } = this;
    this.show(info && !info.seasons.length ? [] : [this.next()]);
    if (!info?.seasons.length) return;
    draw(seasons.el, html`${info.seasons.map(seasonChip)}`);
    // Between the two draws on purpose: it may move the selected season, which `seasons.draw` then
    // shows.
    this.follow(info);
    seasons.draw();
    this.eps.redraw();
  }

  /** The lists go to the episode being watched, each time it is another one. */
  private follow(info: SeriesInfo): void {
    const mark = progressOf(this.c);
    const id = mark ? String(mark.ep.id) : "";
    if (id === this.followed) return;
    this.followed = id;
    // Both are indexes, not numbers: [1, 4] selects the second season in the list and its fifth
    // episode.
    const [si, ei] = resumeAt(info, mark);
    this.seasons.i = si;
    this.season(si, ei);
  }

  /** Stands where the seasons would. */
  private instead(text: string): void {
    draw(this.seasons.el, html`<p class="none">${text}</p>`);
  }

  protected async fill(): Promise<void> {
    this.loading = true;
    this.instead("Chargement des épisodes…");
    try {
      const info = (await seriesInfo(this.c)) ?? { info: {}, seasons: [] };
      if (!this.el.isConnected) return;
      this.info = info;
      const n = info.seasons.length;
      void this.tell(info.info, n ? [`${n} saison${n > 1 ? "s" : ""}`] : []);
      if (!n) this.instead("Aucun épisode disponible.");
      // `info` is set by now, so `play` goes straight to the player, but not when something else
      // covers the sheet.
      if (n && this.wanted && isTop(this)) this.play();
    } catch (e) {
      if (!this.el.isConnected) return;
      const { message } = e as Error;
      this.plot(`Fiche indisponible : ${message}`, true);
      this.instead("");
      if (this.wanted) toast(`Série indisponible : ${message}`, "err");
    }
    // Cleared before the refresh, or the button would go on reading "Un instant…".
    this.loading = this.wanted = false;
    this.refresh();
  }
}

export const seriesDetails = (c: CatalogItem): void => new SeriesSheet(c).open();
