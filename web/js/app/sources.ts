import { dateFavs } from "../../common/marks/favourites";
import { noteRemoved } from "../../common/people/account";
import { keepCited, place, renewKeys } from "../../common/sources";
import { tell } from "../changes";
import { idIn, sourceOf } from "../lib/deleted";
import { besideTwins, dupSig, dupSources, srcAddr } from "../lib/dupsrc";
import { typedLinks } from "../lib/epg";
import { count } from "../lib/locale";
import { maybeBlocked } from "../lib/refusals";
import { countItems, sourceId } from "../lib/sources";
import { boot, newSrcId, opt, provenSource, rememberGone, S, save, saveCh, setOpt, whenFull } from "../store";
import type { CatalogItem, ItemId, ItemMap, Source } from "../types/catalog";
import { ask, toast } from "../ui";
import { draw } from "../util";
import { ensureIdx, indexAhead } from "./catalog";
import { favAll } from "./favs";
import { epgLogos } from "./guide/keep";
import { isFixed, mapAhead, setCatalogue, st } from "./state";
import { listing } from "./tabs";
import { whole } from "./trash";

const message = (e: unknown): string => (e instanceof Error ? e.message : String(e));

// The catalogue

/** Puts a source's new items in the place of the old ones. False when they are no longer wanted by then. */
export async function mergeSource(
  source: Source,
  list: CatalogItem[],
  accept: () => boolean,
): Promise<boolean> {
  let byId: ItemMap | undefined;
  const placed = await place(source, list, {
    whole,
    newId: newSrcId,
    get trash() {
      return st.tr;
    },
    set trash(items) {
      st.tr = items;
    },
    async ready(items) {
      const names = S.grenK;
      byId = await mapAhead(items);
      const index = await indexAhead(items);
      // Those without one come with a logo at once.
      if (index) await epgLogos(index).catch(console.error);
      return S.grenK === names;
    },
    accept,
    put(items) {
      setCatalogue(items, byId);
      stayPut();
    },
  });
  if (!placed) return false;
  saveCh();
  save();
  return true;
}

/** Has the keys of the catalogue follow when names come to be read otherwise. */
export const newKeys = (busy: () => boolean): Promise<void> =>
  renewKeys(busy, async (items) => {
    const byId = await mapAhead(items);
    return (await indexAhead(items)) && (() => setCatalogue(items, byId));
  });

/** Leaves the user where he is, with what he has ticked, as far as it is still there. */
function stayPut(): void {
  const { types } = ensureIdx();
  const type = listing()?.type ?? "live";
  const isThere = (group: string) => !!types.get(group)?.has(type);
  for (const id of st.selC) if (!st.byId.has(id)) st.selC.delete(id);
  for (const group of st.selG) if (!isThere(group)) st.selG.delete(group);
  if (st.tab !== "fav" && !isFixed(st.grp) && !isThere(st.grp)) st.grp = "*";
}

export async function removeSource(source: Source): Promise<void> {
  if (boot.partial) await whenFull();
  if (!S.srcs.includes(source)) return;
  S.srcs = S.srcs.filter((other) => other !== source);
  const proven = provenSource(source) ?? source;
  rememberGone(proven);
  noteRemoved(proven);
  if (source.h && S.eu) {
    const guide = `${source.h}/xmltv.php`;
    const links = typedLinks(S.eu).filter((link) => !link.startsWith(guide));
    S.eu = links.join("\n");
  }
  const { ch } = S;
  setCatalogue(ch.filter((c) => sourceId(c) !== source.id));
  stayPut();
  tell("sources");
  saveCh();
  save();
  await keepCited(ch, proven);
}

export const srcCounts = (): ReturnType<typeof countItems> => countItems(S.ch);

// The same account twice

type Twin = (id: ItemId) => ItemId | undefined;

/** Finds an item of these sources in the one that stays: the same account gives it the same number. */
function twinIn(stays: Source, others: readonly Source[]): Twin {
  const going = new Set(others.map((s) => s.id));
  const here = new Set(S.ch.filter((c) => sourceId(c) === stays.id).map((c) => c.id));
  return (id) => {
    const twin = going.has(sourceOf(id)) ? idIn(stays.id, id) : "";
    return here.has(twin) ? twin : undefined;
  };
}

/** The records of every profile. */
const everybody = () => [S, ...Object.values(S.pd)];

/** How many favourites, of whatever profile, are shown by sources that go and by none that stays. */
function lostWith(others: readonly Source[], twin: Twin): number {
  const liked = new Set(everybody().flatMap((r) => [r.fav ?? [], (r.lists ?? []).map((l) => l.ids)].flat(2)));
  const goes = (c: CatalogItem) => others.some((s) => s.id === sourceId(c));
  return S.ch.filter((c) => liked.has(c.id) && goes(c) && !twin(c.id)).length;
}

/** Gives every favourite its twin, in the same place. The old mark counts again once its source is back. */
function addTwins(twin: Twin): void {
  for (const r of everybody()) {
    const before = new Set(r.fav);
    const date = dateFavs(r.favAt, r.favDel);
    if (r.fav) r.fav = besideTwins(r.fav, twin);
    for (const id of r.fav ?? []) {
      if (before.has(id)) continue;
      r.favAt = { ...r.favAt, [id]: date(id) };
      delete r.favDel?.[id];
    }
    if (r.lists) r.lists = r.lists.map((l) => ({ ...l, ids: besideTwins(l.ids, twin) }));
  }
}

/** Asks what to do about accounts that were added more than once. */
export async function checkDupSources(): Promise<void> {
  for (const group of dupSources(S.srcs)) {
    const sig = dupSig(group);
    if (opt("dupOk").includes(sig)) continue;
    if (boot.partial) await whenFull();
    const liked = favAll();
    const favourites = new Map<string, number>();
    for (const c of S.ch)
      if (liked.has(c.id)) favourites.set(sourceId(c), (favourites.get(sourceId(c)) ?? 0) + 1);
    const score = (s: Source) => (favourites.get(s.id) ?? 0) * 1e13 + s.at;
    const best = group.reduce((a, b) => (score(b) > score(a) ? b : a));
    const keep = srcAddr(best);
    const others = group.filter((s) => s !== best);
    const lost = lostWith(others, twinIn(best, others));
    const one = await ask({
      title: "Abonnement ajouté deux fois",
      msg: `Le même abonnement est présent ${group.length} fois : ${group.map(srcAddr).join(", ")}.
Cela double les téléchargements et peut occuper la connexion de l'abonnement.

Garder seulement ${keep}${lost ? "" : " (vos favoris sont conservés)"} ? Les autres sont désactivées, pas supprimées.${lost ? `\nFavoris qui ne s'y trouvent pas, et ne seront plus affichés : ${count(lost)}.` : ""}`,
      ok: `Garder ${keep}`,
      cancel: "Garder les deux",
    });
    if (one) {
      addTwins(twinIn(best, others));
      for (const s of others) s.on = false;
      tell("fav");
      tell("catalogue");
      toast("Doublon désactivé (Sources)", "ok");
    } else void setOpt("dupOk", [...opt("dupOk"), sig]);
    save();
  }
}

/** Says why a list couldn't be loaded, and what may help. */
export function fail(el: Element, error: unknown): void {
  const advice = " Le serveur bloque peut-être l'application : téléchargez le fichier et importez-le.";
  draw(el, `Échec : ${message(error)}.${maybeBlocked(error) ? advice : ""}`);
}
