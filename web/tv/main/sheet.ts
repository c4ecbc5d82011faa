import { note } from "../../js/lib/perf";
import type { CatalogItem } from "../../js/types/catalog";
import type { SeriesInfo } from "../../js/types/series";
import { draw, fmtT, html, type Markup } from "../../js/util";
import { menuHead, mins } from "../cards";
import { C } from "../ctx";
import { getPos, isFav, progress, seriesInfo, titleOf, toggleFav, vodInfo } from "../data";
import { $, type ChoiceItem, choose, ic, Layer, Menu, popLayer, pushLayer, toast } from "../ui";
import { progressOf, resumeAt } from "./play";

interface Action {
  l: string;
  d?: string;
  icon: string;
  v(): unknown;
}

const text = (v: unknown): string => (typeof v === "string" ? v.trim() : "");

function filmActions(c: CatalogItem): Action[] {
  const at = getPos(c.url ?? "");
  const goesOn = !!at && at.t > 30 && !(at.d && at.t / at.d > 0.94);
  const play: Action = {
    l: goesOn ? "Regarder depuis le début" : "Regarder",
    icon: "play",
    v: () => C.playVod(c),
  };
  if (!goesOn) return [play];
  const left = at.d ? `encore ${mins(at.d - at.t)}` : "";
  return [{ l: `Reprendre à ${fmtT(at.t)}`, d: left, icon: "play", v: () => C.playVod(c, at.t) }, play];
}

async function season(c: CatalogItem, info: SeriesInfo, si: number): Promise<void> {
  const { n, eps } = info.seasons[si]!;
  const [rs, re] = resumeAt(info, progressOf(c));
  const items: ChoiceItem<number>[] = eps.map((e, i) => ({
    l: `${e.n}. ${e.title}`,
    d: [e.dur ? mins(e.dur) : "", progress(e.url) > 0.94 ? "vu" : ""].filter(Boolean).join(" · "),
    icon: "play",
    v: i,
  }));
  const ei = await choose(`${titleOf(c)} · saison ${n}`, items, rs === si ? re : undefined, { wide: true });
  if (ei === undefined) return;
  const at = getPos(eps[ei]!.url);
  C.playEpisode(c, info, si, ei, at && !(at.d && at.t / at.d > 0.94) ? at.t : 0);
}

function seriesActions(c: CatalogItem, info: SeriesInfo): Action[] {
  const [si, ei, pos] = resumeAt(info, progressOf(c));
  const ep = info.seasons[si]!.eps[ei]!;
  return [
    {
      l: progressOf(c) ? "Reprendre" : "Regarder",
      d: `Saison ${ep.s}, épisode ${ep.n}${pos > 30 ? ` à ${fmtT(pos)}` : ""}`,
      icon: "play",
      v: () => C.playEpisode(c, info, si, ei, pos),
    },
    ...info.seasons.map((s, i) => ({
      l: `Saison ${s.n}`,
      d: `${s.eps.length} épisode${s.eps.length > 1 ? "s" : ""}`,
      icon: "list",
      v: () => season(c, info, i),
    })),
  ];
}

const line = ({ l, d, icon }: Action): Markup =>
  html`<div class="it">${ic(icon, 30)}<span><b>${l}</b>${d && html`<small>${d}</small>`}</span></div>`;

/** The sheet of a film or series: what it is, and every way to watch it. What the provider tells comes after. */
export function details(c: CatalogItem): void {
  note("ouverture de fiche");
  const { head, sub } = menuHead(c);
  const layer = new Layer(
    "dlg",
    html`<div class="box wide hd">
      <header>${head}<div><h2>${titleOf(c)}</h2><p class="sub">${sub}</p></div></header>
      <p class="tx plot" hidden></p>
      <div class="list"></div>
    </div>`,
  );
  const list = $(".list", layer.el)!;
  let actions: Action[] = [];

  const fav = (): Action => ({
    l: isFav(c.id) ? "Retirer des favoris" : "Ajouter aux favoris",
    icon: "star",
    v: () => {
      toast(toggleFav(c.id) ? "Ajouté aux favoris" : "Retiré des favoris", "ok");
      show(actions.slice(0, -1));
      C.changedSoon?.();
    },
  });
  function show(own: Action[]): void {
    actions = [...own, fav()];
    draw(list, html`${actions.map(line)}`);
    menu.draw();
  }
  function plot(told: unknown): void {
    const el = $(".plot", layer.el)!;
    el.textContent = text(told) || text(c.plot);
    el.hidden = !el.textContent;
  }

  const menu = layer.zone("list", new Menu(list, { ok: (i) => actions[i]?.v() }));
  layer.shown = () => {
    C.curDet = c;
  };
  layer.hidden = () => {
    C.curDet = null;
  };
  // Back from the player: positions have changed.
  layer.refresh = () => void fill();

  async function fill(): Promise<void> {
    if (c.type !== "serie") {
      show(filmActions(c));
      const info = await vodInfo(c).catch(() => null);
      plot(info?.["plot"] ?? info?.["description"]);
      return;
    }
    try {
      const info = await seriesInfo(c);
      if (!info?.seasons.length) throw new Error("aucun épisode chez votre fournisseur");
      plot(info.info["plot"]);
      show(seriesActions(c, info));
    } catch (e) {
      if (!layer.el.isConnected) return;
      popLayer(layer);
      toast(`Série indisponible : ${(e as Error).message}`, "err");
    }
  }

  plot("");
  if (c.type === "serie") show([{ l: "Chargement des épisodes…", icon: "clock", v: () => {} }]);
  void fill();
  pushLayer(layer);
  layer.focus("list");
}
