import { sigOf } from "../../js/lib/infocache";
import { count } from "../../js/lib/locale";
import { notList, UNSORTED } from "../../js/lib/m3u";
import { Refusal, sentence } from "../../js/lib/refusals";
import { keepGroups, sourceId } from "../../js/lib/sources";
import * as Portal from "../../js/lib/stalker";
import { DAY, MINUTE } from "../../js/lib/units";
import { isUsedUp, xtBase, xtCheck, xtInfo } from "../../js/lib/xtream";
import { inTurns, someOf } from "../../js/pacing";
import { S, srcOf } from "../../js/store";
import type { CatalogItem, ItemType, Source } from "../../js/types/catalog";
import type { AccountAnswer } from "../../js/types/ctx";
import { fmtBytes } from "../../js/util";
import { type Asking, ask, askLarge, json } from "./ask";
import { isSame, memory } from "./deleted";
import { parseInWorker } from "./m3u.client";
import { stkReq } from "./portal";
import { openLists } from "./xtream.client";
import type { ListName } from "./xtream.worker";

/** A list becomes a text before it is read, and no text is longer. */
const MOST = 2 ** 29;

/** Where a load is. */
export type Stage = "account" | "lists" | "playlist" | "entries" | "portal";

/** What the faces of the program do each in their own way. */
export interface Way extends Pick<Asking, "voice" | "tries"> {
  /** Container in which channels are asked for. */
  ext: "ts" | "m3u8";
  /** Time for the state of an account, ms, and whether its lists are asked for only once it is known to be good. */
  account: { ms: number; first: boolean };
  /** Time for a playlist, ms. */
  playlist: number;
  /** Whether an account is noted to be a trial. */
  trial: boolean;
  /** The load has come further. `detail` tells at any time how far. */
  step(stage: Stage, detail: () => string): void;
  /** Settles when the whole catalogue is in place: a start may stand on a part of it. */
  whole(): Promise<unknown>;
  /** Told of the types whose lists didn't come, as the source's `warn` has them: what was known of them stays. */
  lost?(types: ItemType[], why: string): void;
}

// Xtream accounts

/** What is asked of an account, in this order. */
const LISTS: Record<ListName, { action: string; ms: number; type: ItemType; names?: true }> = {
  cats: { action: "get_live_categories", ms: MINUTE, type: "live", names: true },
  st: { action: "get_live_streams", ms: 4 * MINUTE, type: "live" },
  vc: { action: "get_vod_categories", ms: MINUTE, type: "film", names: true },
  vs: { action: "get_vod_streams", ms: 4 * MINUTE, type: "film" },
  sc: { action: "get_series_categories", ms: MINUTE, type: "serie", names: true },
  ss: { action: "get_series", ms: 4 * MINUTE, type: "serie" },
};
const NAMES = Object.keys(LISTS) as ListName[];
/** Entries of each list that came; -1 for an answer that is no list. */
type Sizes = ReadonlyMap<ListName, number>;

/** Whether items came, or may still come, without a single category: those of a type are missing then. */
function isUnsorted(name: ListName, sizes: Sizes): boolean {
  const { names, type } = LISTS[name];
  const items = NAMES.find((other) => !LISTS[other].names && LISTS[other].type === type)!;
  return !!names && (sizes.get(name) ?? 0) < 1 && (sizes.get(items) ?? 1) > 0;
}

const LABELS: Partial<Record<ListName, string>> = { st: "Chaînes", vs: "Films", ss: "Séries" };

/**
 * Tells at any time whether the source is still there, with the account or link that it has now. What was asked of
 * another one is of no use any more, nor is its failure.
 */
export function stillWanted(source: Source): () => boolean {
  const account = sigOf(source);
  return () => S.srcs.includes(source) && sigOf(source) === account;
}

/** What an account says of itself. */
export async function account(source: Source, how?: Asking): Promise<AccountAnswer> {
  return ask(xtBase(source), json, how) as Promise<AccountAnswer>;
}

/**
 * Who uses up what the subscription of a channel allows: true for other devices, false for this one, which has `ours`
 * connections. Nothing when there is one left, or nobody can tell.
 */
export async function usedElsewhere(c: CatalogItem | undefined, ours: number): Promise<boolean | undefined> {
  const source = c && srcOf(c);
  const answer = source?.kind === "xt" ? await account(source, { ms: 5000 }) : undefined;
  // Who can't tell how many it allows: what this device has open itself is then reason enough.
  if (!Number(answer?.user_info?.["max_connections"]))
    return ours > 0 && S.srcs.filter((s) => s.on !== false).length < 2 ? false : undefined;
  return isUsedUp(answer) ? Number(answer?.user_info?.["active_cons"]) > ours : undefined;
}

/** Whether lists have come from the address that the source has now: it is right then, and its server away. */
const hasWorked = ({ id, h }: Source): boolean =>
  S.ch.some((c) => sourceId(c) === id && c.url?.startsWith(`${h}/`));

async function xtream(source: Source, way: Way): Promise<CatalogItem[]> {
  const { id, h, u, p } = source;
  const { voice, tries } = way;
  const base = xtBase(source);
  const asked = sigOf(source);
  const sizes = new Map<ListName, number>();
  const marks = new Map<ListName, string>();
  const detail = () =>
    Object.entries(LABELS)
      .map(([name, label]) => `${label} ${marks.get(name as ListName) ?? "…"}`)
      .join(" · ");
  const mark = (name: ListName, text: string) => {
    marks.set(name, text);
    if (LABELS[name]) way.step("lists", detail);
  };
  let first: Refusal | undefined;
  const failed = (e: Refusal) => {
    first ??= e;
  };
  let answers = 0;
  /** Ends the questions asked at once. A large list may take minutes, but not where even the account is silent. */
  const silent = new AbortController();

  let about: AccountAnswer | undefined;
  const introduce = async () => {
    about = await account(source, { voice, tries, ms: way.account.ms });
  };
  if (way.account.first) {
    way.step("account", () => "");
    await introduce();
    xtCheck(about);
  }

  const lists = openLists();
  const fetchList = async (name: ListName, stop?: AbortSignal): Promise<void> => {
    const { action, ms } = LISTS[name];
    const read = async (coming: Promise<Blob>) => {
      answers++;
      const body = await coming;
      return lists.take(name, body).catch(() => {
        throw new Refusal("unreadable");
      });
    };
    try {
      const n = await askLarge(`${base}&action=${action}`, read, { voice, tries, ms, stop, most: MOST });
      sizes.set(name, n);
      mark(name, n < 0 ? "✓" : `✓ ${count(n)}`);
    } catch (e) {
      failed(e as Refusal);
      mark(name, "✗");
    }
  };
  let items: CatalogItem[];
  try {
    way.step("lists", detail);
    const unknown = (e: Refusal) => {
      failed(e);
      if (e.why === "late" && !answers) silent.abort();
    };
    await Promise.all([
      !way.account.first && introduce().catch(unknown),
      ...NAMES.map((name) => fetchList(name, silent.signal)),
    ]);
    // Servers that choke on many questions at once often answer a single one.
    for (const name of NAMES) {
      if (sizes.has(name) && !isUnsorted(name, sizes)) continue;
      mark(name, "nouvel essai…");
      await fetchList(name);
      // Silent from the first question to this one: the others would take a quarter of an hour more.
      if (!sizes.size) break;
    }
    xtCheck(about);
    items = await lists.items({ id, h, u, p }, way.ext);
  } finally {
    lists.close();
  }
  if (about && sigOf(source) === asked) xtInfo(source, about, Date.now(), way.trial);
  const lost = (types: ItemType[], why: string) => {
    if (sigOf(source) !== asked) return;
    noteLost(source, types);
    if (types.length) way.lost?.(types, why);
  };
  if (items.length) return withLost(source, items, sizes, { ...way, lost }, first?.message ?? "");
  const complete = sizes.size === NAMES.length;
  if (!first || (about && complete)) throw new Refusal(about?.user_info ? "empty" : "invalid", voice);
  // Some panels answer a wrong password with a status alone.
  if (!about && first.why === "denied") first.message = sentence("denied", "tv");
  else if (!about && !hasWorked(source)) first.message = sentence("nobody", voice, first.message);
  throw first;
}

const typeOf = (c: CatalogItem): ItemType => c.type ?? "live";

const THINGS: Record<ItemType, string> = { live: "chaînes", film: "films", serie: "séries" };

/** Notes on the source which lists didn't come, and whether there are older ones of all of them. */
function noteLost(source: Source, types: readonly ItemType[]): void {
  const { warn } = source;
  source.warn = null;
  if (!types.length) return;
  const had = types.filter((type) => S.ch.some((c) => sourceId(c) === source.id && typeOf(c) === type));
  const kept = had.length === types.length;
  // The provider may have none of what has never come: whatever else is missing isn't passed over with that.
  const asBefore = warn?.kept === false && types.every((type) => warn.msg.includes(THINGS[type]));
  const at = asBefore && !had.length ? warn.at : Date.now();
  source.warn = { at, msg: `${types.map((type) => THINGS[type]).join(", ")} sans réponse`, kept };
}

/** What the source had so far. */
async function known(source: Source, way: Way): Promise<CatalogItem[]> {
  await way.whole();
  return S.ch.filter((c) => sourceId(c) === source.id);
}

/**
 * Leaves items whose categories didn't come in those that they were in, unless another provider sorted them: all of
 * these types, and what stands in `none` for want of one.
 */
async function resort(
  source: Source,
  items: CatalogItem[],
  before: CatalogItem[],
  types: ItemType[],
  none: string,
) {
  if (before.length && isSame(source, await memory()))
    await inTurns(keepGroups(items, before, new Set(types), none));
}

/** The new items, with what must stay of the old ones because a list didn't come. */
async function withLost(
  source: Source,
  items: CatalogItem[],
  sizes: Sizes,
  way: Way,
  reason: string,
): Promise<CatalogItem[]> {
  const missing = NAMES.filter((name) => (sizes.get(name) ?? 0) < 1);
  const isOpen = await someOf(items, (c) => c.group === UNSORTED);
  const before = missing.length || isOpen ? await known(source, way) : [];
  const unsorted = missing.filter((name) => isUnsorted(name, sizes)).map((name) => LISTS[name].type);
  await resort(source, items, before, unsorted, UNSORTED);

  const had = new Set(before.map(typeOf));
  // Another provider may have none.
  const isOther = !isSame(source, await memory());
  const emptyAt = { ...source.emptyAt };
  const now = Date.now();
  const isLost = (name: ListName): boolean => {
    const { type } = LISTS[name];
    const n = sizes.get(name);
    if (!had.has(type) || (n ?? 0) > 0 || isOther) delete emptyAt[type];
    if (!had.has(type)) return n === undefined;
    // An error answer to a list that had something is no empty list, and for a day an empty one may be an error.
    if (n !== 0 || isOther) return (n ?? -1) < 0;
    emptyAt[type] = Math.min(emptyAt[type] ?? now, now);
    return now - emptyAt[type] < DAY;
  };
  const lost = NAMES.filter((name) => !LISTS[name].names && isLost(name)).map((name) => LISTS[name].type);
  source.emptyAt = emptyAt;
  way.lost?.(lost, reason || sentence("blank"));
  const kept = before.filter((c) => lost.includes(typeOf(c)));
  return kept.length ? [...items, ...kept] : items;
}

// Playlists and portals

async function playlist(source: Source, { voice, tries, playlist: ms, step }: Way): Promise<CatalogItem[]> {
  let came = 0;
  const detail = () => (came ? `liste, ${fmtBytes(came)}` : "liste");
  const look = (head: Uint8Array) => {
    const other = notList(head);
    if (other) throw new Refusal(other);
  };
  step("playlist", detail);
  const read = (body: Promise<Blob>) => {
    came = 0;
    return body;
  };
  const taking = { most: MOST, look, came: (n: number) => (came += n) };
  const body = await askLarge(source.url ?? "", read, { voice, tries, ms, ...taking });
  step("entries", detail);
  return entries(source, await parseInWorker(body));
}

/** The entries of a playlist as items of the source. */
export function entries({ id }: Source, list: CatalogItem[]): CatalogItem[] {
  if (!list.length) throw new Refusal("blank");
  if (id !== "a") for (const c of list) c.id = `${id}:${c.id}`;
  return list;
}

async function portal(source: Source, way: Way): Promise<CatalogItem[]> {
  way.step("portal", () => "chaînes du portail");
  let sorted = true;
  const items = await Portal.liveItems(stkReq, source, () => (sorted = false));
  if (!sorted || items.some((c) => c.group === Portal.UNSORTED))
    await resort(source, items, await known(source, way), sorted ? [] : ["live"], Portal.UNSORTED);
  source.info = (await Portal.account(stkReq, source)) ?? source.info;
  return items;
}

/** What the source's provider offers now. It fails with a sentence for the user. */
export function load(source: Source, way: Way): Promise<CatalogItem[]> {
  if (source.kind === "xt") return xtream(source, way);
  return source.kind === "stk" ? portal(source, way) : playlist(source, way);
}
