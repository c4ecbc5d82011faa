/*
 * Wires the modules behind the sheets of films and series to the app. On import it provides their
 * functions to the shared context; init later starts the modules, handing some of them the helpers
 * they need.
 */
import * as Synopsis from "../../common/titles/synopsis";
import * as Tmdb from "../../common/titles/tmdb";
import * as Trailers from "../../common/titles/trailers";
import { getJson, getText } from "../../common/titles/webservices";
import * as Details from "../details";
import * as Fiche from "../fiche";
import { inLater, toggleLater } from "../lib/later";
import { origHits } from "../lib/origtitles";
import { S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { toast } from "../ui";
import { type Ctx, provide } from "./ctx";
import { afterFav } from "./favs";
import { name } from "./state";

/* The sheets of films and series, and what the lists get from the sources behind them. */

function laterToggle(c: CatalogItem): void {
  // toggleLater tells whether the item was added, which picks the message.
  const added = toggleLater(S, c.id);
  afterFav(c.id, added ? `« ${name(c)} » ajouté à « À voir plus tard »` : "Retiré de « À voir plus tard »");
}

export function init(ctx: Ctx): void {
  Synopsis.init();
  Tmdb.init({ toast });
  // Trailers gets its web access and the lookup of known ids as arguments.
  Trailers.init({ getText, getJson, tmdbKnownId: Synopsis.tmdbKnownId });
  Fiche.init();
  Details.init(ctx);
}

/**
 * satisfies checks these against Ctx yet keeps the exact keys, from which OfTitles is made.
 */
const offered = {
  openDet: (c) => void Details.openDet(c),
  stopAuto: Fiche.endTrailers,
  haltTrailer: Fiche.haltTrailer,
  tmdbWebArt: Synopsis.tmdbWebArt,
  origHits: (text) => new Set(origHits(S, text)),
  laterToggle,
  isLater: (c) => inLater(S, c.id),
} satisfies Partial<Ctx>;
provide(offered);
/** `app/offer` offers the rest. */
export type OfTitles = keyof typeof offered;
