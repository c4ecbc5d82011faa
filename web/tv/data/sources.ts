import type { Check } from "../../js/lib/account";
import { sigOf } from "../../js/lib/infocache";
import { isPlaylist } from "../../js/lib/m3u";
import {
  canReload,
  forget,
  httpLink,
  keepGroups,
  mergeSteps,
  normHost,
  parseXtreamLink,
  removedTwin,
  serverKey,
  srcLabel,
} from "../../js/lib/sources";
import * as Portal from "../../js/lib/stalker";
import { livePair, xtBase, xtCheck, xtInfo } from "../../js/lib/xtream";
import { parseInWorker } from "../../js/m3u.client";
import { inTurns } from "../../js/slices";
import { boot, opt, S, save, saveNow, srcOf } from "../../js/store";
import type { CatalogItem, ItemType, Source, SourceKind } from "../../js/types/catalog";
import type { AccountAnswer } from "../../js/types/ctx";
import { openLists } from "../../js/xtream.client";
import type { ListName } from "../../js/xtream.worker";
import { D, indexAhead, reindex, saveLists, typeOf } from "./catalog";
import { tvLogos } from "./epg";
import { get } from "./request";

export { normHost, parseXtreamLink, srcLabel };

/** What a person enters of a source; `id` when an account that exists is edited. */
export interface SourceEntry {
  kind: SourceKind;
  id?: string;
  h?: string;
  u?: string;
  p?: string;
  url?: string;
  mac?: string;
  name?: string;
}

/** Tells the user how far a load is. */
type Step = (text: string) => void;
type Load = (src: Source, step: Step) => Promise<CatalogItem[]>;

const SECOND = 1000;
const message = (e: unknown): string => (e instanceof Error ? e.message : String(e));
const idOf = (c: CatalogItem): string => c.s || "a";

/** The item's source when it is an Xtream account. */
export function xtOf(c: CatalogItem): Source | null {
  const source = srcOf(c);
  return source?.kind === "xt" ? source : null;
}

/** After a start on the short list: what is changed before the whole one is there would be undone by it. */
async function wholeList(): Promise<void> {
  if (boot.partial) await D.loadFull?.();
}

// Xtream accounts

/** What is asked of an account, in this order. */
const LISTS: Record<ListName, { action: string; ms: number; type: ItemType; names?: true }> = {
  cats: { action: "get_live_categories", ms: 60 * SECOND, type: "live", names: true },
  st: { action: "get_live_streams", ms: 240 * SECOND, type: "live" },
  vc: { action: "get_vod_categories", ms: 60 * SECOND, type: "film", names: true },
  vs: { action: "get_vod_streams", ms: 240 * SECOND, type: "film" },
  sc: { action: "get_series_categories", ms: 60 * SECOND, type: "serie", names: true },
  ss: { action: "get_series", ms: 240 * SECOND, type: "serie" },
};
const NAMES = Object.keys(LISTS) as ListName[];

/** The parser's own words mean nothing to the user. */
export const unreadable = (e: unknown): never => {
  throw e instanceof SyntaxError ? new Error("réponse illisible (vérifiez le serveur)") : e;
};

const account = (src: Source, ms: number, tries?: number): Promise<AccountAnswer> =>
  get(xtBase(src), "j", ms, tries).catch(unreadable) as Promise<AccountAnswer>;

const loadXtream: Load = async (src, step) => {
  step("Connexion au serveur…");
  const about = await account(src, 30 * SECOND);
  xtCheck(about);
  xtInfo(src, about, Date.now(), false);

  step("Chargement des chaînes, films et séries…");
  const lists = openLists();
  /** Entries of each list that came; -1 for an answer that is no list. */
  const sizes = new Map<ListName, number>();
  const ask = async (name: ListName): Promise<void> => {
    const { action, ms } = LISTS[name];
    try {
      const body = await get(`${xtBase(src)}&action=${action}`, "b", ms);
      sizes.set(name, await lists.take(name, body));
    } catch {
      // Asked again below; what is still missing then is told by `sizes`.
    }
  };
  let items: CatalogItem[];
  try {
    await Promise.all(NAMES.map(ask));
    // Servers that choke on many questions at once often answer a single one.
    for (const name of NAMES) {
      if (sizes.has(name)) continue;
      await ask(name);
      // Silent from the first question to this one: the others would take a quarter of an hour more.
      if (!sizes.size) break;
    }
    const { id, h, u, p } = src;
    items = await lists.items({ id, h, u, p }, "ts");
  } finally {
    lists.close();
  }
  if (!items.length)
    throw new Error(
      NAMES.some((name) => !sizes.has(name))
        ? "le serveur ne répond pas (délai dépassé)"
        : "compte vide ou sans accès",
    );

  await wholeList();
  // A list that didn't come, or came as an error page, leaves what is known of its type.
  const missing = NAMES.filter((name) => (sizes.get(name) ?? -1) < 0).map((name) => LISTS[name]);
  if (!missing.length) return items;
  const before = S.ch.filter((c) => idOf(c) === src.id);
  const unsorted = missing.filter((list) => list.names).map((list) => list.type);
  if (unsorted.length) await inTurns(keepGroups(items, before, new Set(unsorted)));
  const lost = new Set(missing.filter((list) => !list.names).map((list) => list.type));
  const kept = before.filter((c) => lost.has(typeOf(c)));
  for (const c of kept) c._k = undefined;
  return kept.length ? [...items, ...kept] : items;
};

// Playlists and portals

const loadM3U: Load = async (src, step) => {
  step("Téléchargement de la liste…");
  const body = await get(src.url ?? "", "b", 180 * SECOND);
  if (!isPlaylist(await body.slice(0, 16_000).text()))
    throw new Error("ce lien ne renvoie pas une liste M3U");
  step("Analyse de la liste…");
  const items = await parseInWorker(body);
  if (!items.length) throw new Error("liste vide");
  if (src.id !== "a") for (const c of items) c.id = `${src.id}:${c.id}`;
  return items;
};

/** Asks a portal with the headers of a set-top box, which only the host may send. */
export const stkReq: Portal.PortalRequest = async (url, headers) =>
  (await globalThis.appx?.stkReq?.(url, headers)) ?? { ok: false, status: 0 };

const loadPortal: Load = async (src, step) => {
  step("Connexion au portail…");
  const items = await Portal.liveItems(stkReq, src);
  src.info = (await Portal.account(stkReq, src)) ?? src.info;
  return items;
};

globalThis.__stkResolve = (ref) => Portal.resolve(stkReq, ref);
/** The host's player waits for an answer, whatever happens. */
globalThis.__stkAsk = async (id, ref) => {
  const url = await Portal.resolve(stkReq, ref).catch(() => "");
  await globalThis.appx?.stkDone?.(id, url)?.catch(() => {});
};

// The catalogue

/**
 * Loads a source and puts its items in the place of the old ones. `accept` runs right before: with false, everything
 * stays as it is.
 */
async function load(src: Source, step: Step, accept: () => boolean): Promise<void> {
  const from = { xt: loadXtream, stk: loadPortal, m3u: loadM3U }[src.kind];
  const items = await from(src, step);
  await wholeList();
  await inTurns(indexAhead(items));
  let before: CatalogItem[];
  let merged: CatalogItem[];
  do {
    before = S.ch;
    merged = await inTurns(mergeSteps(before, items, src.id, Date.now()));
    // Another source was loaded or removed meanwhile: it would be undone.
  } while (S.ch !== before);
  if (!accept()) return;
  S.ch = merged;
  catalogueChanged();
}

function catalogueChanged(): void {
  tvLogos();
  reindex();
  saveLists();
  saveNow();
}

/** Loads a source again. When that fails, or it is removed or given another account meanwhile, its lists stay. */
export async function refreshSource(src: Source, step: Step = () => {}): Promise<void> {
  const before = sigOf(src);
  await load(src, step, () => {
    if (!S.srcs.includes(src) || sigOf(src) !== before) return false;
    src.at = Date.now();
    return true;
  });
}

/** Loads every enabled source again, and tells which failed and why. */
export async function refreshAll(step?: Step): Promise<string[]> {
  const errors: string[] = [];
  for (const src of S.srcs.filter((s) => s.on !== false && canReload(s))) {
    try {
      await refreshSource(src, step);
    } catch (e) {
      errors.push(`${srcLabel(src)} : ${message(e)}`);
    }
  }
  return errors;
}

export function toggleSource(src: Source): void {
  src.on = src.on === false;
  reindex();
  saveNow();
}

/** Removes a source. The same account added within a month takes its id back, and with it favourites and positions. */
export async function removeSource(src: Source): Promise<void> {
  S.srcs = S.srcs.filter((s) => s !== src);
  S.srcGone = forget(S.srcGone, src);
  reindex();
  saveNow();
  await wholeList();
  // A new source may have been given the letter meanwhile.
  if (!S.srcs.some((s) => s.id === src.id)) S.ch = S.ch.filter((c) => idOf(c) !== src.id);
  catalogueChanged();
}

// Adding and editing

/** Sources that are being loaded for the first time: their ids are taken. */
const coming = new Set<Source>();
const known = (): Source[] => [...S.srcs, ...coming];

/** The first free letter. */
export function newSourceId(): string {
  const taken = new Set(known().map((s) => s.id));
  const letter = [..."abcdefghijklmnopqrstuvwxyz"].find((l) => !taken.has(l));
  return letter ?? `s${Date.now().toString(36)}`;
}

type Fields = Pick<Source, "kind" | "h" | "u" | "p" | "url">;

function need(ok: unknown, text: string): asserts ok {
  if (!ok) throw new Error(text);
}

/** What was entered as a source keeps it, and the source that it means when there is one. */
function read(entry: SourceEntry): { fields: Fields; old?: Source } {
  const { kind, id, url = "" } = entry;
  const link = kind === "m3u" ? parseXtreamLink(httpLink(url, "any")) : null;
  if (kind === "xt" || link) {
    const typed = link ?? entry;
    const h = normHost(typed.h ?? "");
    const [u, p] = [typed.u?.trim() ?? "", typed.p?.trim() ?? ""];
    need(h && u && p, "serveur, identifiant et mot de passe sont nécessaires");
    const accounts = S.srcs.filter((s) => s.kind === "xt");
    const same = (s: Source) => serverKey(s.h ?? "") === serverKey(h) && s.u === u;
    const old = accounts.find((s) => s.id === id) ?? accounts.find(same);
    return { fields: { kind: "xt", h, u, p }, old };
  }
  const address = httpLink(url, "any");
  if (kind === "stk") {
    need(address, "adresse du portail invalide");
    const p = Portal.normMac(entry.mac) || Portal.normMac(entry.p);
    need(p, "adresse MAC invalide (format 00:1A:79:XX:XX:XX)");
    const old = S.srcs.find((s) => s.kind === "stk" && s.url === address && Portal.normMac(s.p) === p);
    return { fields: { kind, url: address, p }, old };
  }
  need(address, "lien de la liste invalide");
  return {
    fields: { kind: "m3u", url: address },
    old: S.srcs.find((s) => s.kind === "m3u" && s.url === address),
  };
}

/** Adds a source, or changes the one that the entry means. Nothing is stored before it has loaded. */
export async function addSource(entry: SourceEntry, step: Step = () => {}): Promise<Source> {
  const { fields, old } = read(entry);
  const name = entry.name?.trim() || old?.name || "";
  const twin = !old && fields.kind !== "stk" && removedTwin(S.srcGone, known(), fields);
  const src: Source = {
    ...(old ?? { id: twin ? twin.id : newSourceId(), at: 0 }),
    ...fields,
    name,
    on: true,
  };
  let stored = src;
  coming.add(src);
  try {
    await load(src, step, () => {
      // Much can have happened while it loaded in the background.
      const same = read(entry).old;
      need(!old || same, "cette source a été retirée entre-temps");
      if (same && !old) {
        stored = same;
        return false;
      }
      src.at = Date.now();
      if (same) stored = Object.assign(same, src);
      else S.srcs = [...S.srcs, src];
      S.srcGone = S.srcGone?.filter((gone) => gone.id !== src.id);
      return true;
    });
  } finally {
    coming.delete(src);
  }
  return stored;
}

// Asking

/** One question that is of use only when the answer comes soon. */
export const getJsonQuick = (url: string): Promise<unknown> => get(url, "j", 15 * SECOND, 1);

/** Whether an account answers and how fast. What it says of the subscription is kept. */
export async function accountCheck(src: Source): Promise<NonNullable<Check>> {
  if (src.kind !== "xt") return { na: true };
  const from = performance.now();
  try {
    const answer = await account(src, 15 * SECOND, 1);
    const ms = Math.round(performance.now() - from);
    xtInfo(src, answer, Date.now(), false);
    save();
    return { ms };
  } catch {
    return { err: true };
  }
}

/** The addresses of a channel, the preferred one first. A changed password holds for all channels at once. */
export function liveUrls(c: CatalogItem): [main: string, alternative: string] {
  const src = xtOf(c);
  if (src && c.x && c.url?.includes("/live/"))
    return livePair(src, c.x, opt("xtFmt") === "m3u8" ? "m3u8" : "ts");
  return [c.url ?? "", c.alt ?? ""];
}
