import { UNSORTED } from "../../js/lib/m3u";
import { note } from "../../js/lib/perf";
import { finish } from "../../js/lib/steps";
import type { CatalogItem } from "../../js/types/catalog";
import { count, draw, html, ic, type Markup } from "../../js/util";
import { catRow, changeLogo, changeRow, chanRow, chanTile, hm, logo, nowNext } from "../cards";
import { C } from "../ctx";
import {
  catLabel,
  D,
  ensureShort,
  epgOf,
  favs,
  listed,
  nameOf,
  nextOf,
  nowOf,
  opt,
  recentLive,
  setOpt,
} from "../data";
import { KEYS } from "../press";
import { $, askLater, choose, Grid, holdImgs, isFast, isTop, VList, whenIdle } from "../ui";
import { Columns } from "./base";
import { byName, type CategoryEntry, elsewhere, LSORT_L, placeOf, SortedLists } from "./shared";

declare module "../ctx" {
  interface TvCtx {
    /* Absent until the live screen is first shown. */
    /** Shows a channel as selected there. */
    selectLive?(c: CatalogItem): void;
    /** What the host tells of the preview: "playing" or "error"; "uhd" or "busy" when it was not even tried. */
    pvState?(state: string): void;
  }
}

interface Category extends CategoryEntry {
  /** How many of its channels have a programme now, and when they were counted. */
  onAir?: { n: number; at: number };
}

const ORDERS = [
  { v: "o", l: "Ordre du fournisseur", d: "Comme chez votre fournisseur", icon: "list" },
  { v: "num", l: "Numéro de chaîne", d: "1, 2, 3…", icon: "grid" },
  { v: "a", l: "A → Z", d: "Ordre alphabétique", icon: "sort" },
  { v: "z", l: "Z → A", d: "Ordre alphabétique inversé", icon: "sort" },
  { v: "w", l: "Les plus regardées", d: "Vos chaînes habituelles en premier", icon: "clock" },
] as const;

/** What stands in place of the live picture. */
const NO_PREVIEW: Partial<Record<string, string>> = {
  error: "Aperçu indisponible",
  uhd: "Pas d'aperçu pour la 4K · OK pour regarder",
  busy: "Pas d'aperçu pendant l'enregistrement",
};

const order = () => opt("liveSort");

/** Counting the programmes of a larger category would take longer than the answer is worth. */
const COUNTED = 3000;
const RECOUNT = 5 * 60_000;
/** Cards asked for closer than this follow a user who steps through the list. */
const STEPPING = 220;
/** What the padding for the ring of a selected tile takes of the grid's width. */
const RING = 40;

/** Categories, channels, and what the selected channel shows, with its live picture. */
export class Live extends Columns {
  G: Category[] = [];
  list: CatalogItem[] = [];
  readonly cats: VList<Category>;
  readonly chL: VList<CatalogItem>;
  readonly chG: Grid<CatalogItem>;
  /** The list or the grid, whichever is shown. */
  ch: VList<CatalogItem> | Grid<CatalogItem>;
  /** The category shown; -1 when it must be shown anew. */
  gi = -1;

  private readonly head: HTMLElement;
  private readonly inf: HTMLElement;
  private readonly sorted = new SortedLists(() => this.inOrder());
  private carding?: ReturnType<typeof setTimeout>;
  private asking?: ReturnType<typeof setTimeout>;
  private frame = 0;
  private lastInfo = Number.NEGATIVE_INFINITY;
  /** When the selection last moved, and how many quick steps in a row that makes. */
  private lastStep = Number.NEGATIVE_INFINITY;
  private steps = 0;
  /** The channel that the card was last drawn for. */
  private carded = "";
  /** The channel whose logo it holds. */
  private pictured = "";
  /** What its programmes were drawn from. */
  private body = "";

  constructor() {
    super("live", "Direct");
    this.entry = "chans";
    const cols = document.createElement("div");
    cols.className = "cols live";
    draw(
      cols,
      html`<div class="cats"></div>
        <div class="chans"><div class="chead"></div><div class="cl"></div><div class="cg"></div></div>
        <aside class="inf"></aside>`,
    );
    this.el.append(cols);
    this.head = $(".chead", cols)!;
    this.inf = $(".inf", cols)!;

    this.cats = this.zone(
      "cats",
      new VList<Category>($(".cats", cols)!, {
        rowH: 76,
        items: () => this.G,
        render: (_, g) => catRow(g.name, g.id === "@sort" ? undefined : g.items.length, g.icon),
        move: () => this.pickSoon(160),
        ok: (_, g) => {
          if (g.id === "@sort") void this.sortMenu();
          else this.focus("chans");
        },
        menu: (_, g) => void (g.id === "@sort" ? this.sortMenu() : C.catMenu("live", g)),
      }),
    );

    const channels = {
      items: () => this.list,
      move: () => this.moved(),
      ok: (_: number, c: CatalogItem) => KEYS.channel.ok({ c }, this.list),
      menu: (i: number, c: CatalogItem) => KEYS.channel.long({ c }, () => this.ch.update(i)),
    };
    this.chL = new VList($(".cl", cols)!, {
      ...channels,
      rowH: 100,
      render: (_, c) => chanRow(c),
      reuse: changeRow,
    });
    const width = () => (this.chG.width || 900) - RING;
    const across = () => Math.max(2, Math.floor(width() / 260));
    this.chG = new Grid($(".cg", cols)!, {
      ...channels,
      rowH: 236,
      render: (_, c) => chanTile(c),
      cols: across,
      get colW() {
        return Math.floor(width() / across());
      },
    });
    this.ch = this.zone("chans", this.chL);
    this.linkColumns();
    C.selectLive = (c) => this.select(c);
    C.pvState = (state) => this.pvState(state);
  }

  private groups(): Category[] {
    const own = (id: string, name: string, icon: string, items: CatalogItem[]): Category => ({
      id,
      name,
      icon,
      items,
    });
    return [
      own("@sort", `Tri : ${LSORT_L[order()] ?? LSORT_L["o"]}`, "sort", []),
      ...[
        own("@fav", "Favoris", "star", favs("live")),
        own("@rec", "Récentes", "clock", recentLive()),
      ].filter((g) => g.items.length),
      own("@all", "Toutes les chaînes", "tv", D.live),
      ...D.groups.live.map(({ name, items }) => ({
        id: name,
        name: catLabel("live", name),
        items,
      })),
    ];
  }

  private at(id: string): number {
    return this.G.findIndex((g) => g.id === id);
  }

  override refresh(): void {
    this.layout();
    const selected = this.G[this.cats.i]?.id ?? "";
    // The one beside the order stays too.
    const category = selected === "@sort" ? this.G[this.gi]?.id : selected;
    const channel = this.selected()?.id;
    this.G = this.groups();
    const choices = [category ?? "", "@fav", "@all"].map((id) => this.at(id));
    this.cats.i = choices.find((i) => i >= 0) ?? 0;
    this.gi = -1;
    this.pick(channel);
    if (selected === "@sort") this.cats.i = this.at("@sort");
    this.cats.redraw();
    this.sub();
  }

  protected override pick(keep?: string): void {
    const g = this.G[this.cats.i];
    if (!g) {
      this.list = [];
      this.ch.reset();
      return;
    }
    if (g.id === "@sort" || (this.gi === this.cats.i && !keep)) return;
    this.gi = this.cats.i;

    const before = this.selected()?.id;
    const old = this.list;
    this.list = this.sort(g);
    const found = placeOf(keep, this.list, old, this.ch.i);
    holdImgs(this, () => {
      // The same channels drawn again stay where they are on the screen.
      if (found < 0 || keep !== before) return this.ch.reset(Math.max(0, found));
      this.ch.i = found;
      this.ch.redraw();
    });
    this.drawHead(g);
    const recent = g.id === "@rec";
    this.emptyShow(
      !this.list.length,
      g.id === "@fav" ? "star" : "tv",
      recent ? "Aucune chaîne récente" : "Aucune chaîne ici",
      recent ? "Les chaînes que vous regardez apparaîtront ici." : elsewhere(),
    );
    this.info();
  }

  private sort({ id, items }: Category): CatalogItem[] {
    const by = order();
    if (by === "o" || id === "@rec" || items.length < 2) return items;
    function* work() {
      if (by === "a" || by === "z") return yield* byName(items, nameOf, by === "z");
      if (by === "num") return [...items].sort((a, b) => (a._n || 1e9) - (b._n || 1e9));
      const watched = new Map(recentLive().map((c, i) => [c.id, i]));
      const place = (c: CatalogItem) => watched.get(c.id) ?? watched.size;
      return [...items].sort((a, b) => place(a) - place(b));
    }
    // These change without a new catalogue, and are short or cheap to sort.
    if (id === "@fav" || by === "w") return finish(work());
    return this.sorted.get(`${id} ${by}`, items, work) ?? items;
  }

  /** A long category that was shown in the provider's order has got the chosen one. */
  private inOrder(): void {
    const { i } = this.cats;
    if (this.gi < 0) return;
    this.cats.i = this.gi;
    this.gi = -1;
    this.pick(this.ch.i ? this.selected()?.id : undefined);
    this.cats.i = i;
  }

  private async sortMenu(): Promise<void> {
    const by = await choose("Trier les chaînes", ORDERS, order());
    if (!by || by === order()) return;
    setOpt("liveSort", by);
    this.refresh();
  }

  /** List or tiles, as the user chose. Selection and focus go over from one to the other. */
  private layout(): void {
    const old = this.ch;
    const ch = opt("tvLiveGrid") ? this.chG : this.chL;
    this.el.classList.toggle("lgrid", ch === this.chG);
    if (ch === old) return;
    const focused = old.el.classList.contains("on");
    old.blur();
    this.ch = this.zone("chans", ch);
    ch.reset(old.i);
    if (focused) ch.focus();
  }

  private drawHead(g: Category): void {
    const now = Date.now();
    if (!g.onAir || now - g.onAir.at > RECOUNT) {
      const items = g.items.length > COUNTED ? [] : g.items;
      g.onAir = { n: items.filter((c) => nowOf(c)).length, at: now };
    }
    const n = this.list.length;
    const onAir = g.onAir.n ? ` · ${g.onAir.n} avec programme` : "";
    draw(
      this.head,
      html`${ic(g.icon ?? "tv", 30)}<b ${!g.icon && g.name !== UNSORTED && html`translate="no"`}>${g.name}</b><small>${count(n)} chaîne${n > 1 && "s"}${onAir}</small>`,
    );
  }

  private selected(): CatalogItem | undefined {
    return this.list[this.ch.i];
  }

  /** At every step: the card waits until the selection stops. */
  private moved(): void {
    const now = performance.now();
    this.steps = now - this.lastStep < STEPPING ? this.steps + 1 : 0;
    this.lastStep = now;
    cancelAnimationFrame(this.frame);
    clearTimeout(this.carding);
    clearTimeout(this.asking);
    C.previewHold();
    this.carding = setTimeout(
      () => {
        this.frame = requestAnimationFrame(() => this.info());
      },
      isFast() ? 160 : 90,
    );
  }

  private number(c: CatalogItem): string {
    return opt("showNum") && c._n ? `N° ${c._n}` : "";
  }
  private name(c: CatalogItem): void {
    $(".kick", this.inf)!.textContent = this.number(c);
    $("h2", this.inf)!.textContent = nameOf(c);
  }

  /** The card of the selected channel. While the user steps on, only its name follows. */
  private info(): void {
    const c = this.selected();
    if (!c) {
      clearTimeout(this.carding);
      clearTimeout(this.asking);
      draw(this.inf, html``);
      this.inf.classList.remove("pv");
      return void C.previewStop();
    }
    const now = performance.now();
    // Of quick steps some come before the card, and the one after them would find the last card long ago.
    const stepping = now - this.lastInfo < STEPPING || this.steps > 1;
    this.lastInfo = now;
    if (!stepping || !this.inf.firstElementChild) return void this.infoNow(c);
    this.name(c);
    clearTimeout(this.carding);
    this.carding = setTimeout(() => {
      if (this.selected() === c) this.infoNow(c);
    }, 160);
  }

  private infoNow(c: CatalogItem): void {
    note("carte de la chaîne");
    clearTimeout(this.carding);
    clearTimeout(this.asking);
    this.asking = setTimeout(
      () =>
        ensureShort(c, () => {
          if (this.selected() !== c) return;
          this.info();
          this.ch.update(this.ch.i);
        }),
      350,
    );

    const box = $(":scope > .pvw", this.inf);
    const body = html`${nowNext(c)}${this.later(c)}`;
    const title = html`<span class="kick"></span><h2 translate="no"></h2>`;
    const big = () => logo(c, "lg xl");
    if (!opt("tvPreview")) {
      this.inf.classList.remove("pv");
      draw(
        this.inf,
        html`<div class="ih">${big()}<div>${title}</div></div><div class="ib">${body}</div>
          <div class="hint">${ic("info", 26)}OK : regarder · OK maintenu : options</div>`,
      );
    } else if (box) {
      // The host's video lies over this box, which therefore stays where it is.
      if (this.carded !== c.id) box.classList.remove("ok", "wait", "err");
      // A picture costs more than all the rest, and the next key may make it useless.
      const there = !c.logo || $(":scope > .lg > img[src]", box);
      const tile = $(":scope > .lg", box)!;
      if (this.pictured !== c.id || !there)
        askLater(tile, () => {
          if (this.selected() !== c) return;
          changeLogo(tile, c, "lg xl");
          this.pictured = c.id;
        });
      // Neighbours often have the same to say: nothing.
      if (this.body !== String(body)) draw($(":scope > .ib", this.inf)!, body);
    } else {
      this.inf.classList.add("pv");
      draw(
        this.inf,
        html`<div class="pvw">${big()}<i class="spin sm"></i><span></span></div>
          <div class="ih">${title}</div><div class="ib">${body}</div>`,
      );
      this.pictured = c.id;
    }
    this.carded = c.id;
    this.body = String(body);
    this.name(c);
    this.pv();
  }

  private later(c: CatalogItem): Markup | false {
    const after = nextOf(c);
    const rest = after ? epgOf(c, 6).filter((p) => p.s > after.s) : [];
    return (
      rest.length > 0 &&
      html`<div class="later">${rest
        .slice(0, 4)
        .map(
          (p, i) =>
            html`<div>${!i && html`<span>Plus tard</span>`}<p translate="no"><em>${hm(p.s)}</em>${p.t}</p></div>`,
        )}</div>`
    );
  }

  /** The live picture runs while a channel has the selection, and nothing stands over the screen. */
  private pv(): void {
    // Drawn ahead, it leaves the one picture to the screen in front.
    if (!this.el.classList.contains("vis")) return;
    const box = $(":scope > .pvw", this.inf);
    const c = this.selected();
    if (!box || !c || this.cur !== "chans" || !isTop(this)) return void this.pvStop();
    if (!box.classList.contains("ok")) {
      box.classList.add("wait");
      draw($(":scope > span", box)!, "Aperçu…");
    }
    C.preview(c, box);
  }
  private pvStop(): void {
    $(":scope > .pvw", this.inf)?.classList.remove("ok", "wait", "err");
    C.previewStop();
  }

  pvState(state: string): void {
    const box = $(":scope > .pvw", this.inf);
    if (!box || !isTop(this)) return;
    box.classList.remove("wait");
    box.classList.toggle("ok", state === "playing");
    const why = NO_PREVIEW[state];
    box.classList.toggle("err", !!why);
    draw($(":scope > span", box)!, why ?? "");
  }

  override onFocus(name: string): void {
    super.onFocus(name);
    this.pv();
  }
  override focusLayer(): void {
    super.focusLayer();
    this.pv();
  }
  override blurLayer(): void {
    super.blurLayer();
    if (!this.el.classList.contains("vis")) return this.pvStop();
    // A menu is soon over. Whatever else opens has the picture ended.
    $(":scope > .pvw", this.inf)?.classList.remove("ok", "wait", "err");
    C.previewHold(true);
  }

  /** Selects a channel, in its own category when the one shown doesn't have it. */
  select(c: CatalogItem): void {
    const one = listed(c);
    const i = this.list.findIndex((other) => other.id === one.id);
    if (i >= 0) {
      this.ch.i = i;
      this.ch.draw();
      return void this.info();
    }
    const category = this.at(one.group || UNSORTED);
    if (category < 0) return;
    this.cats.i = category;
    this.cats.draw();
    this.gi = -1;
    this.pick(one.id);
  }

  override async tick(): Promise<void> {
    if (!this.list.length) return;
    // Not under the fingers of a user who steps through the list.
    await whenIdle(800);
    if (!isTop(this) || C.isPlaying()) return;
    this.ch.redraw();
    this.info();
  }
}
