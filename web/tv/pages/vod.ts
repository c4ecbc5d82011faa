/*
 * Draws the films or series page: a column of categories beside a grid of posters, with dialogs
 * for order, filter and genre. refresh() rebuilds the categories with groups(), finds the earlier
 * selection again by id and hands over to pick(), which gets the titles of the selected category
 * from titles() and fills the grid. Order and filter live in the shared state S, while a chosen
 * genre and the new titles by genre belong to the page object. Slow work, such as sorting or
 * searching for a genre, ends later and comes back through pick() or refresh(), so the fields gi,
 * showing and choices tell what must be drawn again and which answer is outdated.
 */
import { asIs } from "../../js/lib/translate";
import "../../css/tv/vod.css";
import { tell } from "../../js/changes";
import { newGroupOf, providerNew } from "../../js/lib/pnew";
import { finish } from "../../js/lib/steps";
import { HOUR } from "../../js/lib/units";
import { filterVod, type VodFilter } from "../../js/lib/vod";
import { genreOf } from "../../js/lib/vodgenre";
import type { CatalogItem } from "../../js/types/catalog";
import { count, draw, html, ic, onColor } from "../../js/util";
import { catRow, changePoster, posterCard, posterUrl } from "../cards";
import { C } from "../ctx";
import {
  catLabel,
  continueList,
  D,
  favs,
  groupAsIs,
  opt,
  recent,
  S,
  save,
  shownItems,
  titleOf,
} from "../data";
import { KEYS } from "../press";
import {
  $,
  type ChoiceItem,
  choose,
  Grid,
  holdImgs,
  isTop,
  Layer,
  lastKey,
  Menu,
  popLayer,
  pushLayer,
  toast,
  VList,
  working,
} from "../ui";
import { Columns } from "./base";
import {
  byName,
  type CategoryEntry,
  elsewhere,
  GENRE_TILES,
  placeOf,
  SORT_L,
  SortedLists,
  titlesOf,
} from "./shared";

/**
 * The v values are stored in S.sort and compared in titles(): "o" leaves the list as it came, "n"
 * sorts by the added field, and "z" asks byName for the reverse.
 */
const ORDERS = [
  { v: "o", l: "Ordre du fournisseur", d: "Comme chez votre fournisseur", icon: "list" },
  { v: "n", l: "Ajoutés récemment", d: "Les derniers arrivés en premier", icon: "clock" },
  { v: "a", l: "A → Z", d: "Ordre alphabétique", icon: "sort" },
  { v: "z", l: "Z → A", d: "Ordre alphabétique inversé", icon: "sort" },
];

interface FilterKind {
  /**
   * The field of the stored filter that a choice of this kind writes.
   */
  key: keyof VodFilter;
  l: string;
  icon: string;
  /** Value and label of each choice. */
  of: [string, string][];
}
/**
 * filterMenu() builds its rows from this table and stores the first string of a pair as it is, for
 * filterVod to compare. The empty value for no filter isn't listed here; the menu puts it in
 * front.
 */
const FILTERS: FilterKind[] = [
  {
    key: "year",
    l: "Année",
    icon: "cal",
    of: [
      ["2020+", "2020 et après"],
      ["2010-2019", "2010 – 2019"],
      ["<2010", "Avant 2010"],
    ],
  },
  {
    key: "q",
    l: "Qualité",
    icon: "tv",
    of: [
      ["4K", "4K"],
      ["FHD", "Full HD"],
      ["HD", "HD"],
    ],
  },
  {
    key: "lang",
    l: "Langue",
    icon: "vol",
    of: [
      ["vf", "Français (VF / multi)"],
      ["vo", "VO sous-titrée"],
    ],
  },
];

/** Entries that open a dialog and show no titles of their own. */
const ACTIONS = new Set(["@flt", "@sort"]);
/** Entries whose titles change without a new catalogue. */
const LIVELY = new Set(["@gen", "@fav", "@cont", "@new"]);

/**
 * The entries appear in this order, because computeGenres() matches its results to this list by
 * index.
 */
const NEW_GENRES = ["action", "comedie", "animation", "horreur", "policier"];
const NEW_AGE = 6 * HOUR;

/** Titles found earlier, as the catalogue has them now. */
const present = (items: readonly CatalogItem[]): CatalogItem[] => shownItems(items.map((c) => c.id));
/**
 * No filter is stored as null; an empty object lets callers read fields without a check.
 */
const filter = (): VodFilter => (S.flt as VodFilter | null | undefined) ?? {};
const order = (): string => S.sort || "o";
/**
 * Falls back from the tile's label to that of genreOf, and at last to the key itself, so there is
 * something to show for an unknown genre.
 */
const labelOf = (genre: string): string =>
  GENRE_TILES.find(([key]) => key === genre)?.[2] ?? genreOf(genre)?.label ?? genre;

/** Films, or series: categories and a grid of posters. */
export class Vod extends Columns {
  readonly type: "film" | "serie";
  G: CategoryEntry[] = [];
  /**
   * What the grid shows now. pick() replaces the whole array, so an index into it holds only until
   * the next pick().
   */
  list: CatalogItem[] = [];
  readonly cats: VList<CategoryEntry>;
  readonly gr: Grid<CatalogItem>;
  /** The category that was last picked; -1 when it must be shown anew, -2 after an entry that shows no titles. */
  gi = -1;
  /** The category whose titles are shown. */
  showing = "";

  /**
   * The items are those found at the time of the search; groups() passes them through present() to
   * get today's catalogue entries.
   */
  private genre?: { key: string; label: string; items: CatalogItem[] };
  /** Genres chosen so far. */
  private choices = 0;
  private fresh?: { at: number; entries: CategoryEntry[] };
  /**
   * Set while computeGenres() runs, so that a refresh() in the meantime doesn't start a second
   * run.
   */
  private computing = false;
  /**
   * Draws the category again when a sorted list has become available. With gi at -1 pick() can't
   * return early. Someone still on the first poster stays at the top, where the new order begins;
   * someone further down keeps the title.
   */
  private readonly sorted = new SortedLists(() => {
    this.gi = -1;
    this.pick(this.gr.i ? this.list[this.gr.i]?.id : undefined);
  });

  constructor(type: "film" | "serie") {
    super(type, type === "film" ? "Films" : "Séries");
    this.type = type;
    this.entry = "grid";
    const cols = document.createElement("div");
    cols.className = "cols";
    draw(cols, html`<div class="cats"></div><div class="grid"></div>`);
    this.el.append(cols);

    this.cats = this.zone(
      "cats",
      new VList<CategoryEntry>($(".cats", cols)!, {
        rowH: 76,
        // Read through a function, so a new G needs no more than a redraw of the list.
        items: () => this.G,
        render: (_, g) => catRow(g.name, ACTIONS.has(g.id) ? undefined : g.items.length, g.icon),
        move: (_, g) => this.pickSoon(ACTIONS.has(g.id) ? undefined : 180),
        // Three outcomes: an action opens its dialog, the genre entry opens the choice of genres
        // again, and other entries move the focus to their posters.
        ok: (_, g) => {
          if (ACTIONS.has(g.id)) return this.act(g);
          if (g.id === "@gen") return this.genreMenu();
          this.focus("grid");
        },
        menu: (_, g) => (ACTIONS.has(g.id) ? this.act(g) : void C.catMenu(type, g)),
      }),
    );
    this.gr = this.zone(
      "grid",
      new Grid<CatalogItem>($(".grid", cols)!, {
        rowH: 372,
        colW: 204,
        // At least 3 columns, and a width of 0 counts as 1270: (1270 - 24) / 204 is 6.1, so 6
        // columns. A width of 500 would give 2 and is raised to 3.
        cols: () => Math.max(3, Math.floor(((this.gr.width || 1270) - 24) / 204)),
        items: () => this.list,
        render: (_, c) => posterCard(c),
        reuse: changePoster,
        pre: posterUrl,
        move: (i, c) => this.sub(`${asIs(titleOf(c))}  ·  ${count(i + 1)} / ${count(this.list.length)}`),
        ok: (_, c) => KEYS.film.ok({ c }),
        // After a change made in the menu only this one card is drawn again.
        menu: (i, c) => KEYS.film.long({ c }, () => this.gr.update(i)),
      }),
    );
    this.linkColumns();
  }

  /** After another order or filter, which films and series share. */
  private chosen(): void {
    save();
    tell("view");
  }

  private act(g: CategoryEntry): void {
    void (g.id === "@flt" ? this.filterMenu() : this.sortMenu());
  }

  private groups(): CategoryEntry[] {
    const { type, genre } = this;
    const all = D[type];
    const heads = D.groups[type].flatMap(({ items }) => items.slice(0, 1));
    // Counts only fields with a value: a year of "2020+" beside an empty quality shows "Filtres
    // (1)".
    const set = Object.values(filter()).filter(Boolean).length;
    // Conditions that fail leave false or undefined here, which the filter below drops together
    // with empty entries. The chosen genre is the exception and stays even when none of its titles
    // remain.
    const short: (CategoryEntry | false | undefined)[] = [
      genre && { id: "@gen", name: `Genre : ${genre.label}`, icon: "grid", items: present(genre.items) },
      { id: "@fav", name: "Favoris", icon: "star", items: favs(type) },
      type === "film" && {
        id: "@cont",
        name: "Reprendre",
        icon: "play",
        items: continueList().flatMap(({ c }) => (c.type === "film" ? [c] : [])),
      },
      !newGroupOf(heads) && { id: "@new", name: "Nouveautés", icon: "sparkles", items: recent(type, 60) },
    ];
    return [
      { id: "@flt", name: set ? `Filtres (${set})` : "Filtrer…", icon: "sliders", items: [] },
      { id: "@sort", name: `Tri : ${SORT_L[order()] ?? SORT_L["o"]}`, icon: "sort", items: [] },
      ...short.filter((g): g is CategoryEntry => !!g && (g.id === "@gen" || g.items.length > 0)),
      ...this.newGenres(),
      type === "film"
        ? { id: "@all", name: "Tous les films", icon: "film", items: all }
        : { id: "@all", name: "Toutes les séries", icon: "series", items: all },
      ...D.groups[type].map(({ name, items }) => ({
        id: name,
        name: catLabel(type, name),
        items,
      })),
    ];
  }

  /** New titles by genre: worked out in the background, then kept for some hours. */
  private newGenres(): CategoryEntry[] {
    // Returns at once in any case. Without a result younger than NEW_AGE it starts the computation
    // and shows nothing; the refresh() at its end then finds the result here.
    if (opt("tvNewGenres") !== true) return [];
    if (this.fresh && Date.now() - this.fresh.at < NEW_AGE)
      return this.fresh.entries.map((g) => ({ ...g, items: present(g.items) }));
    if (!this.computing) void this.computeGenres();
    return [];
  }
  private async computeGenres(): Promise<void> {
    // Must be set before the first await, since newGenres() can be called again while this waits.
    this.computing = true;
    await D.fullP;
    const all = D[this.type];
    const { group, items } = providerNew(all, 200);
    // The Set removes titles that come from both sources, so none counts twice towards the minimum
    // below.
    const pool = [...new Set([...recent(this.type, group ? 200 : 60), ...items])];
    const lists = await Promise.all(NEW_GENRES.map((genre) => titlesOf(genre, pool)));
    // A genre needs at least 4 titles: with 3 it gets no entry.
    const entries = lists.flatMap((found, i) => {
      const genre = NEW_GENRES[i]!;
      const name = `Nouveautés · ${labelOf(genre)}`;
      return found.length < 4 ? [] : [{ id: `@ng:${genre}`, name, icon: "sparkles", items: found }];
    });
    this.computing = false;
    // An empty catalogue isn't remembered, so the next refresh() tries again instead of waiting
    // for hours.
    if (!all.length) return;
    // Stored even without entries, which keeps later calls from searching again until NEW_AGE has
    // passed. It has to precede refresh(), which would otherwise start another run.
    this.fresh = { at: Date.now(), entries };
    if (entries.length && this.el.isConnected) this.refresh();
  }

  private at(id: string): number {
    return this.G.findIndex((g) => g.id === id);
  }

  /**
   * Positions shift when entries such as favourites come or go, so category and title are
   * remembered by id before G is replaced.
   */
  override refresh(): void {
    const category = this.G[this.cats.i]?.id ?? "";
    const title = this.list[this.gr.i]?.id;
    this.G = this.groups();
    // From the filters one goes on to all titles, unless one has gone back to those shown.
    const kept = category === "@flt" && this.cur === "cats" ? -1 : this.at(category);
    this.cats.i = kept >= 0 ? kept : this.at("@all");
    this.cats.redraw();
    // Without this pick() could take the unchanged position for an unchanged category and leave
    // old titles in the grid.
    this.gi = -1;
    this.pick(title);
  }

  /**
   * Fills the grid for the selected category. `keep` is the id of a title to stay on; giving one
   * also forces a new drawing where the position is the same.
   */
  protected override pick(keep?: string): void {
    let g = this.G[this.cats.i];
    if (!g) {
      this.list = [];
      this.gr.reset();
      return;
    }
    if (ACTIONS.has(g.id)) {
      if (this.showing && this.gi !== -1) return;
      g = this.G[this.at(this.showing)] ?? this.G[this.at("@all")]!;
      this.gi = -2;
    } else {
      if (this.gi === this.cats.i && !keep) return;
      this.gi = this.cats.i;
    }

    // Has to be compared before `showing` is overwritten in the next line.
    const same = this.showing === g.id;
    this.showing = g.id;
    // The title under the cursor before the list changes; only if that is the one to keep can the
    // grid stay in place.
    const before = this.list[this.gr.i]?.id;
    const old = this.list;
    this.list = this.titles(g);
    const found = placeOf(keep, this.list, old, this.gr.i);
    holdImgs(this, () => {
      // The same titles drawn again stay where they are on the screen.
      if (!same || found < 0 || keep !== before) return this.gr.reset(Math.max(0, found));
      this.gr.i = found;
      this.gr.redraw();
    });
    // Entries made by this page have an icon, provider groups have none; only the names of the
    // latter go through groupAsIs.
    this.sub(g.icon ? g.name : groupAsIs(g.name));
    const filtered = Object.values(filter()).some(Boolean);
    this.emptyShow(
      !this.list.length,
      this.type === "film" ? "film" : "tv",
      filtered ? "Aucun titre avec ce filtre" : "Cette catégorie est vide",
      filtered ? "Changez ou retirez le filtre dans la liste des catégories." : elsewhere(this.type),
    );
  }

  /** The titles of a category that pass the filter, in the chosen order as soon as there is time for it. */
  private titles({ id, items }: CategoryEntry): CatalogItem[] {
    const by = order();
    // Taken now, because work() may run later and its result must match the key under which it is
    // kept.
    const asked = filter();
    // These two lists have an order of their own that the chosen one must not replace; the filter
    // still applies.
    const own = id === "@cont" || id === "@new";
    const filtered = () => filterVod(items, asked);
    if (own || by === "o") return filtered();
    // A generator, so that a long sort by name can pause between steps. Sorting by date happens in
    // one go on a copy, with titles lacking a date counted as 0 and thus last.
    function* work() {
      const list = filtered();
      if (by !== "n") return yield* byName(list, titleOf, by === "z");
      return [...list].sort((a, b) => (b.added || 0) - (a.added || 0));
    }
    // Sorted to the end at once and not kept, since a kept list could be out of date.
    if (LIVELY.has(id)) return finish(work());
    // The key holds category, order and filter, so a change of any of them asks for another list.
    // Until it is ready the filtered titles appear unsorted, and the callback of `sorted` picks
    // again.
    return this.sorted.get(JSON.stringify([id, by, asked]), items, work) ?? filtered();
  }

  private async sortMenu(): Promise<void> {
    const by = await choose(`Trier les ${this.type === "film" ? "films" : "séries"}`, ORDERS, order());
    // Leaving the dialog or choosing the current order changes nothing and saves nothing.
    if (!by || by === order()) return;
    S.sort = by as typeof S.sort;
    this.chosen();
  }

  private async filterMenu(): Promise<void> {
    const now = filter();
    const items: ChoiceItem<FilterKind | "@gen" | "@clr">[] = [
      { l: "Genre", d: this.genre?.label ?? "Tous", v: "@gen", icon: "grid" },
      ...FILTERS.map((f) => ({
        l: f.l,
        d: f.of.find(([v]) => v === now[f.key])?.[1] ?? "Toutes",
        v: f,
        icon: f.icon,
      })),
    ];
    // Clears the stored filter only; the chosen genre is kept apart from it.
    if (Object.values(now).some(Boolean)) items.push({ l: "Tout effacer", v: "@clr", icon: "x" });
    const kind = await choose("Filtres", items);
    if (!kind) return;
    if (kind === "@gen") return this.genreMenu();
    if (kind === "@clr") S.flt = null;
    else {
      const choices = [["", "Toutes"], ...kind.of].map(([v, l]) => ({ v: v!, l: l! }));
      // Undefined means the dialog was left, while an empty string is the answer "Toutes"; the
      // check after this must tell them apart.
      const value = await choose(kind.l, choices, now[kind.key] ?? "");
      if (value === undefined) return;
      const next = { ...now, [kind.key]: value };
      // Back to null once no field has a value, the same state that "Tout effacer" leaves.
      S.flt = Object.values(next).some(Boolean) ? next : null;
    }
    this.chosen();
  }

  private genreMenu(): void {
    const tiles = [
      ["@none", "✖", "Tous", "#3a4256"] as const,
      ...GENRE_TILES.filter(([key]) => this.type === "film" || key !== "guerre"),
    ];
    const layer = new Layer(
      "dlg",
      html`<div class="box tiles">
        <header>${ic("grid", 34)}<div><h2>Genres</h2></div></header>
        <div class="genres">${tiles.map(
          ([, picture, label, colour]) =>
            html`<div class="it" style="--c:${colour};--ct:${onColor(colour)}"><i>${picture}</i><span>${label}</span></div>`,
        )}</div>
      </div>`,
    );
    const menu = layer.zone(
      "genres",
      new Menu($(".genres", layer.el)!, {
        dir: "h",
        ok: (i) => {
          // The dialog closes first, so that this page can be on top again when setGenre() wants
          // to move the focus.
          popLayer(layer);
          const key = tiles[i]![0];
          if (key !== "@none") return void this.setGenre(key);
          // Makes a search that is still running outdated: setGenre() sees another number and
          // drops its result.
          this.choices++;
          this.genre = undefined;
          this.refresh();
        },
      }),
    );
    // Opens on the current genre. Without one findIndex gives -1, which becomes 0, the tile
    // "Tous".
    menu.i = Math.max(
      0,
      tiles.findIndex(([key]) => key === this.genre?.key),
    );
    pushLayer(layer);
    layer.focus("genres");
  }

  /**
   * Shows the titles of a genre; to who has gone on meanwhile, only among the categories. False, and nothing changes,
   * when there are none or another was chosen.
   */
  async setGenre(key: string): Promise<boolean> {
    const label = labelOf(key);
    // Each choice takes the next number. If a second genre is chosen during the search for the
    // first, the first finds a higher number and gives up, whichever ends sooner.
    const mine = ++this.choices;
    // Compared after the search: a different value means that a key was pressed while waiting.
    const pressed = lastKey();
    let items: CatalogItem[] = [];
    await working("Recherche des titres…", async () => {
      // The search goes through the catalogue in D, so the full one is loaded first when only the
      // quick one is there.
      if (D.quick) await D.loadFull?.();
      items = await titlesOf(key, D[this.type]);
    });
    if (mine !== this.choices) return false;
    if (!items.length) {
      toast(`Aucun titre trouvé pour « ${label} »`, "warn");
      return false;
    }
    this.genre = { key, label, items };
    this.refresh();
    if (pressed !== lastKey()) return true;
    this.cats.i = this.at("@gen");
    this.cats.redraw();
    this.pick();
    // The user may have gone elsewhere.
    if (isTop(this)) this.focus("grid");
    return true;
  }
}
