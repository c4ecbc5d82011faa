import "../css/tv/home.css";
import { isTitle } from "../common/home/offer";
import type { Sight, Spot } from "../common/home/rows";
import { stillGood, titles } from "../common/titles/recs";
import { hear } from "../js/changes";
import { TYPES } from "../js/lib/itemrules";
import { note } from "../js/lib/perf";
import { refusalOf } from "../js/lib/refusals";
import { settle } from "../js/lib/settle";
import { canReload } from "../js/lib/sources";
import { breathe, workAfter } from "../js/pacing";
import { boot } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import { html, loadOnce, make, sleep, update } from "../js/util";
import { posterUrl } from "./cards";
import { C } from "./ctx";
import { D, S, srcLabel } from "./data";
import { inQueue, nextOfEvening, queueToggle, watchEnded } from "./evening";
import { corner } from "./home/corner";
import { Hero } from "./home/hero";
import { genreTitles } from "./home/offer";
import { type HomeRow, look, rows } from "./home/rows";
import { Strip } from "./home/strip";
import { OnAir } from "./pages";
import { elsewhere, isShut } from "./pages/shared";
import { kids } from "./profiles";
import { welcome } from "./settings";
import { sportTick } from "./sport";
import { ficheWarm } from "./trailers";
import { isTop, lastKey, type Menu, preImg, Rows, whenIdle } from "./ui";

declare module "./ctx" {
  interface TvCtx {
    /** What who watches has watched this month, or last month; and in a year. */
    monthShow(previous?: boolean): Promise<void>;
    recapShow(year?: number): Promise<void>;
  }
}

/** All but the rows themselves follows the selection once no key came for so long, ms. */
const SETTLED = 180;
/** Without a key for so long nobody looks, and everything may find its own place. */
const ALONE = 5 * 60_000;
/** Options that say which rows there are, and where. */
const ARRANGING = new Set(["kidsMode", "homeHide", "homeShow", "homeEve"]);

/** Sheets that are prepared while the user rests on the home. */
const SHEETS = 6;

/** The home of the television: the selected title or channel, large, over the rows to choose from. */
export class Home extends OnAir {
  private sight!: Sight;
  private readonly hero = new Hero();
  private readonly strip = new Strip(
    () => this.sight,
    (c) => this.hero.show({ c }, true, true),
  );
  private readonly rows: Rows<HomeRow>;
  private readonly welcome: Menu;
  private readonly corner = make(html`<header class="home-corner"></header>`);
  private settling?: ReturnType<typeof setTimeout> | undefined;
  /** What is done when it has settled. */
  private settled = () => {};
  private warming?: ReturnType<typeof setTimeout>;
  /** Nobody has looked at the rows since they were arranged: something was watched, or another screen. */
  private away: "" | "watching" | "elsewhere" = "elsewhere";
  /** When the rows were drawn first. Until the next key nobody has looked at them: who is asked for has pressed some before. */
  private begun = 0;
  /** He went up to the actions although there were rows. */
  private chosen = false;

  constructor() {
    super("home");
    const el = document.createElement("div");
    const row = html`<div>${Array.from({ length: 7 }, () => html`<i></i>`)}</div>`;
    const coming = html`<div class="home-coming">${row}${row}</div>`;
    this.rows = this.zone("rows", new Rows<HomeRow>(el, { move: () => this.moved() }));
    this.welcome = this.zone("wel", welcome());
    this.zone("cust", this.strip.menu);
    this.el.append(this.hero.el, this.strip.el, this.corner, el, make(coming), this.welcome.el);
    const up = () => {
      this.strip.enter();
      return "cust";
    };
    this.links = { rows: { left: "rail", up }, cust: { left: "rail", down: "rows" }, wel: { left: "rail" } };
    // The rows will ask for the titles of a new catalogue: to begin with those takes a turn of its own.
    hear("index", () => void breathe().then(titles));
    // Another one looks, or may see more.
    hear("profile", () => void (this.away ||= "watching"));
    hear("option", (name) => void (ARRANGING.has(name) && (this.away ||= "watching")));
    hear("playing", () => {
      this.away ||= "watching";
      if (!C.isPlaying()) return;
      this.strip.stop();
      this.hero.rest();
    });
  }

  override entryZone(): string[] {
    return ["rows", "wel", "cust"];
  }
  /** Another screen is shown. */
  override left(): void {
    this.away = "elsewhere";
  }

  // Drawing

  override refresh(): void {
    note("accueil reconstruit");
    update(this.corner, html`${corner()}`);
    const first = !S.srcs.length;
    this.welcome.el.hidden = !first;
    for (const el of [this.hero.el, this.strip.el, this.rows.el]) el.hidden = first;
    this.el.classList.toggle("home-kids", kids());
    if (first) {
      this.rows.set([]);
      return this.state("");
    }

    this.sight = look();
    const top = this.rows.rs[0]?.id;
    this.begun ||= performance.now();
    const away = lastKey() > this.begun ? this.away : "elsewhere";
    this.rows.set(this.arranged(rows(this.sight)));
    // Who comes from elsewhere begins with what is new at the top, and so does who is above the rows.
    const begins = away === "elsewhere" || (away && this.cur === "cust");
    if (begins && this.rows.rs[0]?.id !== top) this.rows.first();
    this.strip.set(this.featured());
    const some = this.rows.can();
    this.state(some ? "" : this.nothing());
    // At the start they may come after the selection.
    if (some && this.cur === "cust" && !this.chosen && isTop(this)) this.focus("rows");
    else if (this.cur !== "cust") this.show(true);
    else if (isTop(this)) this.strip.turn();
    this.warm();
  }

  /** The rows in their order; those that the user looks at stay where and as they are. */
  private arranged(now: HomeRow[]): HomeRow[] {
    const { rows, away } = this;
    const alone = away || lastKey() <= this.begun || performance.now() - lastKey() > ALONE;
    // Drawn out of sight, it hasn't been looked at yet.
    if (this.el.classList.contains("vis")) this.away = "";
    const before = rows.rs;
    const seen = alone ? [] : before.slice(rows.r, rows.r + 2).map(({ id }) => id);
    const holds = ({ id, items, early }: HomeRow) => !early && stillGood(id, items, this.sight.offer);
    return settle(before, now, new Set(seen), holds);
  }

  /** What is worth seeing, for who has no row selected. */
  private featured(): CatalogItem[] {
    const { news, recs } = this.sight;
    const all = [
      ...news.top,
      ...recs.forYou.slice(0, 4),
      ...news.film.items.slice(0, 3),
      ...news.serie.items.slice(0, 3),
    ];
    return [...new Set(all)].filter((c) => c.logo).slice(0, 8);
  }

  /** Says why there is nothing to select. */
  private nothing(): "coming" | "none" {
    const on = S.srcs.filter((src) => src.on !== false);
    const down = on.find((src) => src.err && src.err.at > src.at);
    // The short list of a start may hold nothing else.
    const hidden = (!boot.partial && TYPES.find((type) => D.groupsAll[type].length)) || TYPES.find(isShut);
    if (!on.length) this.hero.explain("Vos sources sont désactivées", "Activez-les dans Réglages › Sources.");
    else if (D.all.length)
      this.hero.explain(
        "Votre accueil est vide",
        "« Personnaliser » lui rend ses rangées. Elles se remplissent avec ce que vous regardez.",
      );
    else if (hidden) this.hero.explain("Votre accueil est vide", elsewhere(hidden));
    else if (down) {
      const answer = refusalOf(down.err);
      const why = answer ? `refuse ce compte : ${answer}` : "ne répond pas";
      this.hero.explain(`« ${srcLabel(down)} » ${why}`, "Rien n'est perdu : tout revient dès qu'il répond.");
    } else if (!on.some(canReload))
      this.hero.explain(
        "Votre liste vient d'un fichier",
        "Une sauvegarde ne la contient pas : ajoutez son adresse dans Réglages › Sources.",
      );
    else {
      this.hero.explain("Chargement…", "Vos listes sont en cours de chargement.");
      return "coming";
    }
    return "none";
  }
  private state(name: string): void {
    this.el.classList.toggle("home-wait", name === "coming");
  }

  // The selection

  private show(now = false): void {
    const spot = this.rows.cur() as Spot | undefined;
    if (!spot) return;
    this.hero.show(spot, now);
    if (this.cur === "rows" && isTop(this)) this.hero.play();
  }

  private moved(): void {
    this.follow(() => {
      this.show();
      this.ahead();
    });
  }

  /** The selection is elsewhere now. What goes with it waits for a moment without a key: the next one finds the way free. */
  private follow(then: () => void): void {
    this.hero.hold();
    this.settled = then;
    const settle = (ms: number) => {
      this.settling = setTimeout(() => {
        const more = lastKey() + SETTLED - performance.now();
        if (more > 0) return settle(more);
        this.settling = undefined;
        this.hero.rest();
        this.settled();
      }, ms);
    };
    if (!this.settling) settle(SETTLED);
  }

  /** Fetches the pictures that the next steps lead to. */
  private ahead(): void {
    const { rs, r, i } = this.rows;
    const next = [...(rs[r + 1]?.items.slice(0, 10) ?? []), ...(rs[r]?.items.slice(i + 4, i + 10) ?? [])];
    for (const { c } of next) preImg(posterUrl(c));
  }

  override onFocus(name: string): void {
    super.onFocus(name);
    if (name === "cust") this.chosen = this.rows.can();
    this.follow(() => {
      if (name === "cust") return this.strip.turn();
      this.strip.stop();
      this.show(true);
    });
  }
  override blurLayer(): void {
    super.blurLayer();
    clearTimeout(this.settling);
    this.settling = undefined;
    this.strip.stop();
    this.hero.rest();
  }
  override focusLayer(): void {
    super.focusLayer();
    if (this.cur === "cust") this.strip.turn();
    else this.show(true);
  }

  /** Prepares the sheets of the first titles, one by one, while the user rests. */
  private warm(): void {
    clearTimeout(this.warming);
    const mine = setTimeout(async () => {
      await whenIdle(4000);
      const first = this.rows.rs.flatMap(({ items }) => items.slice(0, 4).map(({ c }) => c));
      for (const c of [...new Set(first)].filter(isTitle).slice(0, SHEETS)) {
        if (mine !== this.warming || !isTop(this)) return;
        void ficheWarm(c);
        await sleep(700);
        await whenIdle(1500);
      }
    }, 3000);
    this.warming = mine;
  }
}

const recap = loadOnce(() => import("./recap"));

/** What the home brings to menus, screens and the player. */
export function installHome(): void {
  // What it suggests is worked out while the remote rests.
  workAfter(() => whenIdle(1500));
  Object.assign(C, {
    ...{ inQueue, queueToggle, nextOfEvening, watchEnded, genreTitles, sportTick },
    monthShow: async (previous?: boolean) => (await recap()).monthShow(previous),
    recapShow: async (year?: number) => (await recap()).recapShow(year),
  });
}
