import { aboutNow, aboutOf } from "../../common/titles/about";
import { actorTitles, offerTo } from "../../common/titles/recs";
import { find, has, tmdbWebColl } from "../../common/titles/synopsis";
import { collectionParts, hasKey, type TmdbInfo } from "../../common/titles/tmdb";
import { getJson } from "../../common/titles/webservices";
import { catalogue } from "../catalogue";
import { infoOf } from "../fiche";
import { matchCatalog, mayBeOf, titlePart, titleParts, titlesOf, yearPart, yearsApart } from "../lib/actor";
import { vodKeyOf } from "../lib/names";
import type { KnownTitle } from "../lib/title";
import { asIs } from "../lib/translate";
import { MINUTE, SECOND } from "../lib/units";
import { breathe, inSlices } from "../pacing";
import { kids } from "../profiles";
import { opt, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { pop, toast } from "../ui";
import { shell } from "./shell";

/* What the catalogue has of a saga or an actor, and the plots that are fetched before anybody asks. */

/** The visible items among these titles, as `matchCatalog` has them. A large catalogue takes several turns. */
async function among(
  items: readonly CatalogItem[],
  titles: readonly KnownTitle[],
): Promise<Map<CatalogItem, KnownTitle>> {
  const near: CatalogItem[] = [];
  const mayBe = mayBeOf(titles);
  await inSlices(items, (c) => mayBe(String(c.name ?? "")) && near.push(c), breathe);
  await inSlices(near, vodKeyOf, breathe);
  await breathe();
  return matchCatalog(near, titles, catalogue.visible);
}

const titleOf = (c: CatalogItem): string => titlePart(vodKeyOf(c)) || c.id;

/**
 * The other films of a saga that the catalogue has, the oldest first. Without a collection, its pages are searched.
 * `year` is what the provider tells of a film whose name has none.
 */
export async function collectionIn(
  coll: TmdbInfo["coll"] | undefined,
  self: CatalogItem,
  year?: string | number,
): Promise<CatalogItem[]> {
  const known = coll && hasKey() ? collectionParts(coll.id) : tmdbWebColl(self.name, { year });
  const own = yearPart(vodKeyOf(self)) || Number(year);
  const isOwn = (titles: string[], when: number) =>
    titles.includes(titleOf(self)) && yearsApart(when, own) < 2;
  const parts = (await known.catch(() => [])).filter(({ t, y }) => !isOwn(titleParts(t), Number(y)));
  if (!parts.length) return [];
  const found = await among(catalogue.list("film"), parts);
  return [...found]
    .filter(([c]) => !isOwn([titleOf(c)], yearPart(vodKeyOf(c))))
    .sort(([, a], [, b]) => Number(a.y) - Number(b.y))
    .map(([c]) => c);
}

/** What an actor is called and plays in, of what the catalogue has. `who` is null for somebody unknown. */
async function worksOf(name: string): Promise<{ who: string | null; found: CatalogItem[] }> {
  if (!hasKey()) return { who: name, found: await actorTitles(name, offerTo(kids())) };
  const { who, titles } = await titlesOf(getJson, S.tmdb, name);
  if (!who) return { who, found: [] };
  const found = await among([...catalogue.list("film"), ...catalogue.list("serie")], titles);
  return { who, found: [...found.keys()] };
}

let asked = 0;

/** The menu of an actor's films and series in the catalogue, unless another one was asked for before it came. */
export async function actorWorks(name: string, anchor: Element): Promise<void> {
  const mine = ++asked;
  toast(`Recherche des films avec ${name}…`);
  try {
    const { who, found } = await worksOf(name);
    if (mine !== asked || !anchor.isConnected) return;
    if (!who) return toast(`Acteur introuvable sur TMDB : ${name}`, "warn");
    if (!found.length) return toast(`Aucun film ou série avec ${who} dans vos listes`, "info");
    const entry = (c: CatalogItem) => ({
      label: asIs(catalogue.name(c)) + (c.type === "serie" ? " (série)" : ""),
      icon: c.type === "serie" ? "series" : "film",
      fn: () => shell.openDet(c),
    });
    pop([{ hdr: `Avec ${who} · ${found.length}` }, ...found.slice(0, 40).map(entry)], { anchor });
  } catch (e) {
    if (mine === asked) toast(`TMDB indisponible : ${(e as Error).message}`, "err");
  }
}

// Plots ahead of time

const EVERY = 7 * SECOND;
/** Lookups after one start, and titles that are worth one. */
const MOST = 150;
const POOL = 400;
/** Titles looked at each time: to tell whether one is known takes long enough to be felt by the hundred. */
const GLANCE = 20;

let looked = 0;
/** No lookups until then: the network failed. */
let paused = 0;
const tried = new WeakSet<CatalogItem>();

/** What the user will most likely open: favourites, films begun, what is new. */
async function pool(): Promise<CatalogItem[]> {
  const [film, serie] = [catalogue.list("film"), catalogue.list("serie")];
  const loved = [...catalogue.favAll()].flatMap((id) => catalogue.get(id) ?? []);
  const found = loved.filter((c) => c.type === "film" || c.type === "serie");
  const take = async (items: readonly CatalogItem[], test: (c: CatalogItem) => unknown) => {
    const each = (c: CatalogItem) => found.length < POOL && test(c) && found.push(c);
    if (found.length < POOL) await inSlices(items, each, breathe);
  };
  const begun = new Set(Object.keys(S.pos));
  if (begun.size) await take(film, (c) => begun.has(c.url ?? ""));
  await take(film, catalogue.isNew);
  await take(serie, catalogue.isNew);
  // A title that couldn't be asked about waits for the others.
  return found.slice(0, POOL).sort((a, b) => Number(tried.has(a)) - Number(tried.has(b)));
}

/** Those that are still to be looked at. */
let wanted: CatalogItem[] = [];
/** The catalogue, favourites and positions that they are from. */
let of = "";

/** Takes out the next title without a plot, if there is one near. Of some the provider has to tell first which it is. */
function nextTitle(): CatalogItem | undefined {
  for (let i = 0; i < GLANCE; i++) {
    const c = wanted.shift();
    const about = c && aboutNow(c);
    if (!about || !has(c.name, about)) return c;
  }
}

/** Looks up one plot, and comes back for the next. */
export async function synLoop(): Promise<void> {
  let next = EVERY;
  if (opt("bgSyn") && opt("autoSyn") && !document.hidden && Date.now() >= paused && looked < MOST) {
    // The catalogue is gone through once for each state of these, and when nothing is left.
    const now = [catalogue.rev, catalogue.favAll().size, Object.keys(S.pos).length].join();
    if (of !== now) wanted = await pool();
    of = now;
    const c = nextTitle();
    const about = c && (await aboutOf(c, () => infoOf(c)));
    if (c && has(c.name, about)) {
      next = SECOND;
    } else if (c) {
      looked++;
      tried.add(c);
      const found = await find(c.name, about).catch(() => ({ tmp: true }));
      if (found.tmp) {
        wanted.push(c);
        paused = Date.now() + 15 * MINUTE;
      }
    } else if (!wanted.length) {
      of = "";
      next = 5 * MINUTE;
    }
  }
  setTimeout(synLoop, next);
}
