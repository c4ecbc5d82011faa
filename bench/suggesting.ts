/*
 * Runs in a page and times the suggestions and the live sport over a made-up catalogue. It first
 * fills the shared store with titles, recommendations and likes. `watch` then starts a drawing and
 * asks until the result is complete, while the `keydown` listener collects the delays in `waits`.
 * The keys have to be pressed from outside meanwhile.
 */
import { sportNow } from "../web/common/guide/sport";
import { homeRecs, newTitles, type Offer } from "../web/common/titles/recs";
import { type RecEntry, versionKey } from "../web/js/lib/recmatch";
import { titleInfo } from "../web/js/lib/title";
import { HOUR } from "../web/js/lib/units";
import { S, setOpt } from "../web/js/store";
import type { CatalogItem } from "../web/js/types/catalog";
import type { Programme } from "../web/js/types/guide";
import { sleep } from "../web/js/util";
import { sampleCatalogue, timed } from "./sample";
import { median, quantile } from "./table";

/** How long a key waits meanwhile, all but one in a hundred, and the time until all is there, ms. */
interface Watched {
  key: number;
  total: number;
}

export interface Suggesting {
  titles: Watched;
  sport: Watched;
  /** One drawing's share, once everything is known. */
  again: number;
}

const TITLES = [
  "Ligue 1 : PSG - OM",
  "Journal",
  "Tennis : finale",
  "Le Grand Film",
  "Rugby : France - Galles",
];

const waits: number[] = [];
// An event's time stamp is on the clock of `performance.now()`, so the difference is how long the
// key stood in line before the page got to it.
addEventListener("keydown", (e) => waits.push(performance.now() - e.timeStamp));

/** Draws until there is all, while somebody presses keys. */
async function watch(draw: () => unknown, done: () => boolean): Promise<Watched> {
  // Keys pressed so far have waited for the preparations.
  await sleep(200);
  // Emptied in place, as the listener goes on pushing to this same array.
  waits.length = 0;
  const from = performance.now();
  draw();
  // The pause lets waiting keys through. `done` works on this thread too, so what it takes delays
  // them as well.
  while (!done()) await sleep(3);
  return { key: quantile(waits, 0.99), total: performance.now() - from };
}

/** The engines behind the homes, on 30,000 channels with 40 programmes each, 60,000 films and 25,000 series. */
export async function suggesting(): Promise<Suggesting> {
  S.ch = sampleCatalogue(30_000);
  const of = (type: string) => S.ch.filter((c) => c.type === type);
  const [live, film, serie] = [of("live"), of("film"), of("serie")];
  // Each title was added a minute before the previous one: the first film is the newest, and the
  // series follow the films.
  for (const [i, c] of [...film, ...serie].entries())
    Object.assign(c, { added: Date.now() - i * 60_000, rating: i % 10 });
  const byId = new Map(S.ch.map((c) => [c.id, c]));
  const offer: Offer = { film, serie, find: (id) => byId.get(id), rev: "" };

  // 8 titles watched, each with 40 that are recommended, and 500 likes.
  const entry = (c: CatalogItem): RecEntry => {
    const { title, year } = titleInfo(c.name);
    return { k: c.type === "serie" ? "tv" : "movie", t: title, a: "", y: Number(year) };
  };
  const watched = film.slice(0, 8).map((it, i) => ({ it, at: Date.now() - i * HOUR }));
  S.rcm = {};
  S.pop = { at: Date.now(), L: film.slice(500, 580).map(entry) };
  // The lists don't overlap: title 2 gets films 180 to 219, and the last one ends at 419.
  for (const [i, { it }] of watched.entries()) {
    const { title, year } = titleInfo(it.name);
    S.rcm[`m:${title.toLowerCase()}|${year}`] = {
      at: Date.now(),
      L: film.slice(100 + i * 40, 140 + i * 40).map(entry),
    };
  }
  void setOpt(
    "likes",
    Object.fromEntries(film.slice(2000, 2500).map((c, i) => [versionKey(c).slice(5), i % 2 ? 1 : -1])),
  );

  let news = 0;
  addEventListener("vyn:home", () => news++);
  const draw = () =>
    [homeRecs(watched, offer), newTitles(offer, { own: 20, newest: 16, isNew: () => true })] as const;
  // Draws again only after a `vyn:home` event. The count goes back to 0 before the drawing, so
  // that an event sent during it leads to another look.
  const titles = await watch(draw, () => {
    if (!news) return false;
    news = 0;
    const [{ because }, { top }] = draw();
    return because.length === 2 && top.length === 10;
  });

  // From the last full hour, so that the first programme of each list is on now.
  const start = Math.floor(Date.now() / HOUR) * HOUR;
  // 30,000 channels share these 200 lists, 150 to each. Programme 4 of list 3 takes title 7 % 5 =
  // 2, "Tennis : finale 3".
  const guide = Array.from({ length: 200 }, (_, k) =>
    Array.from({ length: 40 }, (_, i): Programme => {
      const s = start + i * HOUR;
      return { s, e: s + HOUR, t: `${TITLES[(i + k) % TITLES.length]} ${k}` };
    }),
  );
  const places = new Map(live.map((c, i) => [c, guide[i % guide.length]!]));
  const programmesOf = (c: CatalogItem) => places.get(c)!;
  const matches = () => sportNow(live, programmesOf, guide);
  const sport = await watch(matches, () => matches().length > 0);
  // Has to come after both watches: by now the titles are complete, and the 20 drawings show what
  // a repeated one costs.
  return { titles, sport, again: median(Array.from({ length: 20 }, () => timed(draw))) };
}
