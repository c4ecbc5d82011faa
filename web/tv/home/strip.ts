import { catalogue } from "../../common/catalogue";
import { type Begun, begun, begunOf } from "../../common/home/begun";
import type { Sight } from "../../common/home/rows";
import { isLive } from "../../js/lib/itemrules";
import { RECENT, seen } from "../../js/lib/resume";
import type { CatalogItem } from "../../js/types/catalog";
import { html, ic, make, update } from "../../js/util";
import { C } from "../ctx";
import { D, opt, setOpt, titleOf } from "../data";
import { Menu, whenIdle } from "../ui";
import { customize, leaveKids } from "./choices";
import { surpriseMe, tonightsThree } from "./ideas";

/** Each title of the rotation stays for so long, ms. */
const TURN = 7000;
/** And until no key has come for so long. */
const CHOOSING = 1000;

const short = (c: CatalogItem, most: number): string => {
  const name = [...titleOf(c)];
  return `« ${name.length > most ? `${name.slice(0, most).join("").trim()}…` : name.join("")} »`;
};

/** What another device played last, while it is worth going on with here, and where a film was left. */
function elsewhere(): { c: CatalogItem; left?: Begun | undefined } | undefined {
  const { id, at, done } = opt("lastFrom") ?? { id: "", at: 0 };
  // It was watched here since, or forgotten.
  const past = opt("tvhT")[id] !== at;
  const c = done || past || Date.now() - at > RECENT ? undefined : catalogue.shown(id);
  const [left] = c?.type === "film" ? begunOf(begun(), [id]) : [];
  return c && !seen.tv(left?.p) ? { c, left } : undefined;
}

function takeOver(): void {
  const { c, left } = elsewhere() ?? {};
  if (!c) return;
  void setOpt("lastFrom", { ...opt("lastFrom")!, done: true });
  if (isLive(c)) C.playLive(c, [c]);
  else if (c.url) C.playVod(left?.it ?? c, left?.p.t ?? 0);
  else C.resumeSeries(c);
}

const hasTitles = (): boolean => D.film.length + D.serie.length > 0;

interface Action {
  id: string;
  icon: IconName;
  /** Without a text it isn't offered. */
  text(): string | false | undefined;
  ok(): unknown;
}

/** The actions above the rows. While one of them is selected, the hero shows titles worth seeing, one after the other. */
export class Strip {
  readonly el = make(html`<div class="home-strip"></div>`);
  readonly menu: Menu;
  private shown: Action[] = [];
  private titles: CatalogItem[] = [];
  /** Place of the title that the hero shows; it goes on there the next time. */
  private i = 0;
  private turning?: ReturnType<typeof setTimeout> | undefined;
  private readonly actions: readonly Action[];

  constructor(
    look: () => Sight,
    private readonly show: (c: CatalogItem) => void,
  ) {
    this.actions = [
      { id: "kids", icon: "star", text: () => opt("kidsMode") && "Mode Enfants", ok: leaveKids },
      {
        id: "go-on",
        icon: "play",
        text() {
          const { c } = elsewhere() ?? {};
          return c && `Reprendre ${short(c, 28)}`;
        },
        ok: takeOver,
      },
      {
        id: "sources",
        icon: "db",
        text: () => !D.all.length && "Voir les sources",
        ok: () => C.go("settings"),
      },
      {
        id: "surprise",
        icon: "sparkles",
        text: () => hasTitles() && "Surprends-moi",
        ok: () => surpriseMe(look),
      },
      {
        id: "tonight",
        icon: "moon",
        text: () => D.all.length > 0 && "Ce soir ?",
        ok: () => void tonightsThree(look),
      },
      {
        id: "star",
        icon: "film",
        text: () => this.title && (this.turning ? `Voir ${short(this.title, 24)}` : "À la une"),
        ok: () => this.title && C.details(this.title),
      },
      { id: "rows", icon: "sliders", text: () => "Personnaliser", ok: () => void customize() },
    ];
    this.menu = new Menu(this.el, { dir: "h", scroll: false, ok: (i) => this.shown[i]?.ok() });
  }

  private get title(): CatalogItem | undefined {
    return this.titles[this.i % this.titles.length];
  }

  /** Shows what there is to do now. `titles` are those worth seeing. */
  set(titles: readonly CatalogItem[]): void {
    const { title } = this;
    this.titles = opt("tvFeatured") ? [...titles] : [];
    const at = this.titles.findIndex((c) => c.id === title?.id);
    this.i = Math.max(0, at);
    // What the hero shows is no longer among them: OK would open another one.
    if (at < 0) this.stop();
    else this.draw();
  }

  private draw(): void {
    const id = this.shown[this.menu.i]?.id;
    this.shown = this.actions.filter((action) => action.text());
    const same = this.shown.findIndex((action) => action.id === id);
    if (same >= 0) this.menu.i = same;
    update(
      this.el,
      html`${this.shown.map(({ id, icon, text }) => html`<div class="btn it" data-do="${id}">${ic(icon, 28)}<span>${text()}</span></div>`)}${
        !!this.turning &&
        html`<p class="home-dots">${this.titles.map((_, i) => html`<i class="${i === this.i && "on"}"></i>`)}</p>`
      }`,
    );
    this.menu.draw();
  }

  /** The selection came up from the rows: OK opens what the hero shows. */
  enter(): void {
    const star = this.shown.findIndex(({ id }) => id === "star");
    if (star >= 0) this.menu.i = star;
  }

  /** Shows the titles one after the other. */
  turn(): void {
    if (this.turning || !this.titles.length) return;
    const next = () => {
      const { title } = this;
      if (!title) return this.stop();
      const mine = setTimeout(async () => {
        // Who is choosing an action opens the title that he reads.
        await whenIdle(CHOOSING);
        if (mine !== this.turning) return;
        this.i = (this.i + 1) % this.titles.length;
        next();
      }, TURN);
      this.turning = mine;
      this.draw();
      this.show(title);
    };
    next();
  }
  stop(): void {
    clearTimeout(this.turning);
    this.turning = undefined;
    this.draw();
  }
}
