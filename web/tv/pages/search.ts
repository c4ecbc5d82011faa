import "../../css/tv/search.css";
import { hear } from "../../js/changes";
import { providerNew } from "../../js/lib/pnew";
import { genreOf } from "../../js/lib/vodgenre";
import { nextPicture } from "../../js/pacing";
import type { ChannelProgramme } from "../../js/types/guide";
import { draw, html, ic, make } from "../../js/util";
import { C } from "../ctx";
import { D, epgSearch, opt, recent, search, setOpt } from "../data";
import { KEYS } from "../press";
import { curId } from "../profiles";
import { input, lastKey, Menu, type RowSpec, Rows } from "../ui";
import { listen, voiceErr } from "../voice";
import { Page } from "./base";
import { itemRow, progCard, progKey, titlesOf, wideButton } from "./shared";

/** Hits of each kind. */
const MOST = 40;
/** Queries that are remembered. */
const RECENT = 10;
const NEW = 20;

/** Finds channels, films, series and programmes to come. Without a query it shows what was looked for lately. */
export class Search extends Page {
  q = "";
  /** The query whose results are shown, and their last rows: titles of the genre that it names, programmes. */
  private ran = "";
  /** Who searches. */
  private who = curId();
  private later: RowSpec[] = [];
  private readonly bar: HTMLElement;
  private readonly rows: Rows;

  constructor() {
    super("search", "Rechercher");
    this.entry = "field";
    this.bar = make(html`<div class="sbar"></div>`);
    const el = document.createElement("div");
    this.el.append(this.bar, el);
    const acts = [() => this.ask(), () => this.listen()];
    this.zone("field", new Menu(this.bar, { dir: "h", scroll: false, ok: (i) => void acts[i]?.() }));
    this.rows = this.zone("rows", new Rows(el));
    this.links["field"] = { left: "rail", down: "rows" };
    this.links["rows"] = { left: "rail", up: "field" };
    this.draw();
    hear("profile", () => this.handOver());
  }

  /** Another viewer finds nothing of what the last one looked for, not even while he passes by. */
  private handOver(): void {
    if (this.who === curId()) return;
    this.who = curId();
    this.q = this.ran = "";
    this.later = [];
    this.rows.set([]);
    this.emptyShow(false);
    this.draw();
  }

  /** Shows the query. */
  draw(): void {
    draw(
      this.bar,
      html`${wideButton("search", this.q ? html`<span translate="no">${this.q}</span>` : html`<i>Chaîne, film, série…</i>`, "OK pour écrire")}${
        globalThis.appx?.voice &&
        wideButton(
          "mic",
          "Recherche vocale",
          globalThis.appx.menuVoice ? "ou bouton Assistant de la télécommande" : "OK pour parler",
        )
      }`,
    );
    this.z["field"]?.draw();
  }

  /** Looks a text up, and goes to what it finds. */
  async find(text: string): Promise<void> {
    this.q = text.trim();
    this.draw();
    const key = lastKey();
    const enter = () => key === lastKey() && this.focus("rows");
    // What was written is seen at once.
    await nextPicture();
    // Right after the start most of the catalogue isn't there yet.
    if (D.quick) await D.loadFull?.();
    const more = this.run();
    if (enter()) return;
    await more;
    enter();
  }

  /** The Search key: one can speak at once, or write. */
  async quick(): Promise<void> {
    this.focus("field");
    const heard = globalThis.appx?.voice && opt("tvVoiceKey") && (await this.listen());
    if (!heard) await this.ask();
  }

  async ask(): Promise<void> {
    const hint = "Nom d'une chaîne, d'un film ou d'une série, puis OK";
    const { q } = this;
    const text = await input({ label: "Rechercher", value: q, hint, type: "search" });
    // A phone may have searched meanwhile: a field that nobody changed doesn't undo it.
    if (text !== null && (text !== q || q === this.q)) await this.find(text);
  }

  /** False when the device couldn't hear, and not because the user changed his mind. */
  async listen(): Promise<boolean> {
    const answer = await listen();
    if (!answer.ok || !answer.text) return !voiceErr(answer);
    // A channel that was named plays, a title opens. All the rest comes back here.
    await C.voiceGo(answer.text);
    return true;
  }

  override refresh(): void {
    void this.run();
  }

  /** Shows what the query finds: first channels and titles, then what takes longer. */
  async run(): Promise<void> {
    const { q } = this;
    if (!q) return this.idle();
    if (q.length > 1) {
      const others = opt("tvRecentQ").filter((other) => other.toLowerCase() !== q.toLowerCase());
      void setOpt("tvRecentQ", [q, ...others].slice(0, RECENT));
    }
    // The same query, run again on new data, keeps its rows until they are there anew.
    if (q !== this.ran) {
      this.later = [];
      // Another one begins at its first row, which has what fits best.
      this.rows.set([]);
    }
    this.ran = q;
    const { live, film, serie } = search(q, MOST);
    const found = [itemRow("l", "Chaînes", live), itemRow("f", "Films", film), itemRow("s", "Séries", serie)];
    this.rows.set([...found, ...this.later]);
    this.emptyShow(false);

    await nextPicture();
    if (q !== this.q) return;
    const coming = programmes(epgSearch(q, MOST));
    const show = (titles: RowSpec[]) => {
      this.later = [...titles, coming];
      this.rows.set([...found, ...this.later]);
      this.emptyShow(
        !this.rows.can(),
        "search",
        `Aucun résultat pour « ${q} »`,
        html`Essayez un autre mot, un genre (« comédie ») ou la recherche vocale.`,
      );
    };
    show(this.later.filter(({ id }) => id === "g"));
    const genre = genreOf(q);
    if (!genre) return;
    // TMDB may take seconds to tell which ones are popular.
    const titles = await titlesOf(genre.name, [...D.film, ...D.serie]);
    if (q === this.q) show([itemRow("g", `Genre : ${genre.label}`, titles)]);
  }

  /** What was looked for lately, and new films: the screen is never empty. */
  private idle(): void {
    this.ran = "";
    const { items } = providerNew(D.film, NEW);
    const queries: RowSpec<string> = {
      id: "q",
      title: "Recherches récentes",
      items: opt("tvRecentQ"),
      card: (q) => html`<div class="card search-query">${ic("search", 30)}<b>${q}</b></div>`,
      ok: (q) => void this.find(q),
      menu: (q) => {
        void setOpt(
          "tvRecentQ",
          opt("tvRecentQ").filter((other) => other !== q),
        );
        this.idle();
      },
    };
    this.rows.set([queries, itemRow("n", "Nouveaux films", items.length ? items : recent("film", NEW))]);
    this.emptyShow(false);
  }
}

const programmes = (found: ChannelProgramme[]): RowSpec<ChannelProgramme> => ({
  id: "p",
  title: "Programmes à venir",
  count: found.length,
  items: found,
  card: progCard,
  key: progKey,
  // Also when one has begun since.
  ok: (x) => KEYS.coming.ok(x),
  menu: (x) => KEYS.coming.long(x),
});
