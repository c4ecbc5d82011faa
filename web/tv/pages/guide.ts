/*
 * Shows a button to the full guide above two rows, what is on now and what comes tonight.
 * `refresh` picks the channels once and derives both rows from them, so they speak of the same
 * channels.
 */
import { tonight } from "../../js/lib/tonight";
import type { ChannelProgramme } from "../../js/types/guide";
import { html, make } from "../../js/util";
import { C } from "../ctx";
import { D, epgOf, favs, nowOf, recentLive } from "../data";
import { long, ok } from "../press";
import { Menu, type RowSpec, Rows } from "../ui";
import { OnAir } from "./base";
import { progCard, progKey, wideButton } from "./shared";

/** Channels that are looked at, and programmes of the evening that are shown. */
const CHANNELS = 30;
const EVENING = 24;

/** What is on now and tonight, and the way to the guide of all channels. */
export class GuidePage extends OnAir {
  private readonly rows: Rows<RowSpec<ChannelProgramme>>;

  constructor() {
    super("guide", "Guide TV");
    // The button is there even while the rows are empty, so the page is entered by it.
    this.entry = "bar";
    const more = "Toutes les chaînes, heure par heure · touche Guide de la télécommande";
    const bar = make(html`<div class="sbar">${wideButton("cal", "Ouvrir le guide complet", more)}</div>`);
    const el = document.createElement("div");
    this.el.append(bar, el);
    this.zone("bar", new Menu(bar, { dir: "h", scroll: false, ok: () => C.openGrid() }));
    this.rows = this.zone("rows", new Rows(el));
    this.links["bar"] = { left: "rail", down: "rows" };
    this.links["rows"] = { left: "rail", up: "bar" };
  }

  override refresh(): void {
    // Favourites come first, and a channel that is also among the recent ones counts once, at its
    // place as a favourite.
    const own = [...new Set([...favs("live"), ...recentLive()])];
    // Only without any channel of his own does the user get the first of the catalogue. With 35 of
    // his own, the last 5 are left out.
    const channels = (own.length ? own : D.live).slice(0, CHANNELS);
    // A channel without a current programme adds no card, so this row can be shorter than
    // `channels`.
    const now = channels.flatMap((c): ChannelProgramme[] => {
      const p = nowOf(c);
      return p ? [{ c, p }] : [];
    });
    const evening = tonight(channels, (c) => epgOf(c, 60)).slice(0, EVENING);
    const row = (id: string, title: string, items: ChannelProgramme[]): RowSpec<ChannelProgramme> => ({
      id,
      title,
      count: items.length,
      items,
      card: progCard,
      key: progKey,
      ok: (x) => ok(x, channels),
      menu: (x) => long(x),
    });
    this.rows.set([
      row("n", own.length ? "En ce moment sur vos chaînes" : "En ce moment", now),
      row("t", "Ce soir à la TV", evening),
    ]);
    this.emptyShow(
      !this.rows.can(),
      "cal",
      "Pas encore de programme",
      "Le guide se charge peu après le démarrage, quand votre fournisseur en a un.",
    );
  }
}
