import { noteRemoved } from "../../common/people/account";
import {
  account,
  keepCited,
  load,
  offerPortals,
  place,
  renewKeys,
  type Stage,
  stillWanted,
  stkReq,
  xtOf,
} from "../../common/sources";
import { tell } from "../../js/changes";
import type { Check } from "../../js/lib/account";
import { type Cause, hasNoAccount, Refusal } from "../../js/lib/refusals";
import {
  canReload,
  httpLink,
  normHost,
  parseXtreamLink,
  removedTwin,
  serverKey,
  sourceId,
  srcLabel,
} from "../../js/lib/sources";
import * as Portal from "../../js/lib/stalker";
import { SECOND } from "../../js/lib/units";
import { livePair, xtInfo } from "../../js/lib/xtream";
import { boot, idbGet, opt, rememberGone, S, save, saveNow, takenIds } from "../../js/store";
import type { CatalogItem, Source, SourceKind } from "../../js/types/catalog";
import type { SourceFields } from "../../js/types/sync";
import { D, indexAhead, reindex, saveLists } from "./catalog";
import { tvLogos } from "./epg";
import { get } from "./request";

export { normHost, parseXtreamLink, srcLabel, stkReq, xtOf };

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

const STEPS: Record<Stage, string> = {
  account: "Connexion au serveur…",
  lists: "Chargement des chaînes, films et séries…",
  playlist: "Téléchargement de la liste…",
  entries: "Analyse de la liste…",
  portal: "Connexion au portail…",
};

/** After a start on the short list: what is changed before the whole one is there would be undone by it. */
async function wholeList(): Promise<void> {
  if (boot.partial) await D.loadFull?.();
}

offerPortals();

/** Streams that may be open at a time: as the user says, else as these sources do; 0 when nobody knows. */
export const connLimit = (of: readonly (Source | undefined)[] = S.srcs): number =>
  opt("maxConn") || Math.max(0, ...of.map((src) => (src?.on === false ? 0 : (src?.info?.maxc ?? 0))));

// The catalogue

/**
 * Loads a source and puts its items in the place of the old ones. `accept` runs right before: with false, everything
 * stays as it is.
 */
async function take(src: Source, step: Step, accept: () => boolean): Promise<void> {
  const items = await load(src, {
    voice: "tv",
    tries: 2,
    ext: "ts",
    account: { ms: 30 * SECOND, first: true },
    playlist: 180 * SECOND,
    trial: false,
    step: (stage) => step(STEPS[stage]),
    whole: wholeList,
  });
  let placed = false;
  let logos: typeof D.I;
  try {
    placed = await place(src, items, {
      whole: wholeList,
      newId: newSourceId,
      // The same device may have been tidied up with the other interface.
      trash: (await idbGet<CatalogItem[]>("trash")) ?? [],
      async ready(all, sources) {
        logos = D.I;
        await tvLogos(all);
        await indexAhead(all, sources);
        return true;
      },
      accept,
      put(all) {
        S.ch = all;
        catalogueChanged();
        // Another guide came meanwhile.
        if (D.I !== logos) void tvLogos();
      },
    });
  } finally {
    if (!placed) {
      // The versions of what stays were noted for a catalogue that never came.
      await indexAhead(S.ch, () => S.srcs, true);
      reindex();
    }
  }
}

/** Has the keys of the catalogue follow when names come to be read otherwise. */
export const newKeys = (busy: () => boolean): Promise<void> =>
  renewKeys(busy, async (items) => {
    await indexAhead(items);
    return () => {
      S.ch = items;
      reindex();
    };
  });

function catalogueChanged(): void {
  reindex();
  saveLists();
  saveNow();
}

/**
 * Loads a source again. When that fails, or it is removed or given another account meanwhile, its lists stay. Why it
 * failed is noted: the home tells those who have nothing else to see.
 */
export async function refreshSource(src: Source, step: Step = () => {}): Promise<void> {
  const isWanted = stillWanted(src);
  try {
    await take(src, step, () => {
      if (!isWanted()) return false;
      src.at = Date.now();
      return true;
    });
  } catch (e) {
    if (isWanted()) {
      const why = e instanceof Refusal ? e.why : undefined;
      src.err = { at: Date.now(), msg: (e as Error).message, why };
      save();
      tell("sources");
    }
    throw e;
  }
}

/** Loads every enabled source again, and tells which failed and why. */
export async function refreshAll(step?: Step): Promise<string[]> {
  const errors: string[] = [];
  for (const src of S.srcs.filter((s) => s.on !== false && canReload(s))) {
    try {
      await refreshSource(src, step);
    } catch (e) {
      errors.push(`${srcLabel(src)} : ${(e as Error).message}`);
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
  rememberGone(src);
  noteRemoved(src);
  reindex();
  saveNow();
  await wholeList();
  const { ch } = S;
  // A new source may have been given the letter meanwhile.
  if (!S.srcs.some((s) => s.id === src.id)) S.ch = ch.filter((c) => sourceId(c) !== src.id);
  catalogueChanged();
  await keepCited(ch, src);
}

// Adding and editing

/** Sources that are being loaded for the first time: their ids are taken. */
const coming = new Set<Source>();
const known = (): Source[] => [...S.srcs, ...coming];

/** The first free letter. That of a removed source isn't: what the records still cite would become the new one's. */
export function newSourceId(): string {
  const taken = new Set([...takenIds(), ...Array.from(coming, (s) => s.id)]);
  const letter = [..."abcdefghijklmnopqrstuvwxyz"].find((l) => !taken.has(l));
  return letter ?? `s${Date.now().toString(36)}`;
}

type Fields = Pick<Source, "kind" | "h" | "u" | "p" | "url">;

function need(ok: unknown, why: Cause): asserts ok {
  if (!ok) throw new Refusal(why);
}

/**
 * What was entered as a source keeps it, and the source that it means when there is one. The link of an account's
 * playlist means the account, unless it is `plain`.
 */
function read(entry: SourceEntry, plain = false): { fields: Fields; old?: Source } {
  const { kind, id, url = "" } = entry;
  const link = kind === "m3u" && !plain ? parseXtreamLink(httpLink(url, "any")) : null;
  if (kind === "xt" || link) {
    const typed = link ?? entry;
    const h = normHost(typed.h ?? "");
    const [u, p] = [typed.u?.trim() ?? "", typed.p?.trim() ?? ""];
    need(h && u && p, "incomplete");
    const accounts = S.srcs.filter((s) => s.kind === "xt");
    const same = (s: Source) => serverKey(s.h ?? "") === serverKey(h) && s.u === u;
    const old = accounts.find((s) => s.id === id) ?? accounts.find(same);
    return { fields: { kind: "xt", h, u, p }, old };
  }
  const address = httpLink(url, "any");
  if (kind === "stk") {
    need(address, "portal");
    const p = Portal.normMac(entry.mac) || Portal.normMac(entry.p);
    need(p, "mac");
    const old = S.srcs.find((s) => s.kind === "stk" && s.url === address && Portal.normMac(s.p) === p);
    return { fields: { kind, url: address, p }, old };
  }
  need(address, "link");
  return {
    fields: { kind: "m3u", url: address },
    old: S.srcs.find((s) => s.kind === "m3u" && s.url === address),
  };
}

/** Adds a source, or changes the one that the entry means. Nothing is stored before it has loaded. */
export async function addSource(entry: SourceEntry, step: Step = () => {}, plain = false): Promise<Source> {
  const { fields, old } = read(entry, plain);
  const name = entry.name?.trim() || old?.name || "";
  const twin = !old && removedTwin(S.srcGone, known(), fields);
  const src: Source = {
    ...(old ?? { id: twin ? twin.id : newSourceId(), at: 0 }),
    ...fields,
    name,
    on: true,
  };
  let stored = src;
  coming.add(src);
  try {
    await take(src, step, () => {
      // Much can have happened while it loaded in the background.
      const same = read(entry, plain).old;
      need(!old || same, "removed");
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
  } catch (e) {
    // Where only the list is open, the link is that of a list.
    if (old || entry.kind === fields.kind || !hasNoAccount(e)) throw e;
    coming.delete(src);
    return addSource(entry, step, true);
  } finally {
    coming.delete(src);
  }
  return stored;
}

/** Adds a subscription of the account. It stays when its lists can't be had now: the message says why. */
export async function bringSource(fields: SourceFields, secret: string): Promise<string> {
  const twin = removedTwin(S.srcGone, known(), fields);
  const src: Source = {
    ...fields,
    ...(secret && { p: secret }),
    ...{ id: twin ? twin.id : newSourceId(), at: 0, on: true },
  };
  S.srcs = [...S.srcs, src];
  S.srcGone = S.srcGone?.filter((gone) => gone.id !== src.id);
  saveNow();
  return loaded(src);
}

/** Gives a source what the account says of it now. */
export async function changeSource(src: Source, fields: SourceFields, secret: string): Promise<string> {
  Object.assign(src, fields, secret && { p: secret });
  saveNow();
  return loaded(src);
}

async function loaded(src: Source): Promise<string> {
  tell("sources");
  return refreshSource(src).then(
    () => "",
    (e: Error) => e.message,
  );
}

// Asking

/** One question that is of use only when the answer comes soon. */
export const getJsonQuick = (url: string): Promise<unknown> => get(url, "j", 15 * SECOND, 1);

/** Whether an account answers and how fast. What it says of the subscription is kept. */
export async function accountCheck(src: Source): Promise<NonNullable<Check>> {
  if (src.kind !== "xt") return { na: src.kind };
  const from = performance.now();
  try {
    const answer = await account(src, { ms: 15 * SECOND });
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
  if (src?.p && c.x && c.url?.includes("/live/"))
    return livePair(src, c.x, opt("xtFmt") === "m3u8" ? "m3u8" : "ts");
  return [c.url ?? "", c.alt ?? ""];
}
