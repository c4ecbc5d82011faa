import { accountOf, idIn, isList, streamOf } from "../../js/lib/deleted";
import { isBag } from "../../js/lib/objects";
import { canReload, hostName, itemKey, sourceId } from "../../js/lib/sources";
import { TYPES } from "../../js/lib/synchide";
import { portableKey } from "../../js/lib/synckeys";
import { TextMap } from "../../js/lib/textmap";
import { cutName } from "../../js/lib/told";
import { inSlices } from "../../js/pacing";
import { S } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import { records } from "./hidden";

/*
 * A playlist's entries have no numbers. Their ids are made of the first address and name that they had here, and go from
 * one load to the next. Where a load lacks an entry, or there is none before it, only its last form can tell that it is
 * back: that of entries which the user's records cite is remembered.
 */

/** By account, with ids as if of source "a". */
export type Cited = Map<string, CatalogItem[]>;

/** The id of a playlist's entry. Some words look alike, which costs nothing. */
const ENTRY = /^(?:[a-z][a-z\d]*:)?c[\da-z]{1,7}$/;

/** What tells nothing of the user's: lists, what was found out by trying, and what can be fetched again. */
const OTHERS = new Set(
  "ch srcs ks dead bad fl reports repIn syn cph rcm trc pph tid otit tart tlogo tst tcoll pop".split(" "),
);

/** All in the state that may tell of the user's items, by its name there. */
export const userRecords = (): [field: string, v: unknown][] =>
  Object.entries(S).filter(([field]) => !OTHERS.has(field));

/** Tells of an item whether the records of any profile, on either face, cite it: by its id, its address or its key. */
function citations(): (c: CatalogItem) => boolean {
  const ids = new TextMap<true>();
  const look = (v: unknown): void => {
    if (typeof v === "string") {
      if (ENTRY.test(v)) ids.set(v, true);
    } else if (Array.isArray(v)) v.forEach(look);
    else if (isBag(v))
      for (const key in v) {
        look(key);
        look(v[key]);
      }
  };
  for (const [, v] of userRecords()) look(v);
  const textsOf = (of: (d: ReturnType<typeof records>[number]) => string[]) =>
    new TextMap(records().flatMap((d) => of(d).map((text) => [text, true] as const)));
  const begun = textsOf(({ pos = {} }) => Object.keys(pos));
  const hidden = textsOf(({ hidK = [], tvHidK = [] }) => [...hidK, ...tvHidK]);
  return (c) =>
    ids.has(c.id) ||
    (begun.size > 0 && begun.has(c.url ?? "")) ||
    (hidden.size > 0 && hidden.has(itemKey(c, S.srcs)));
}

/** What is remembered of an entry. Its key is that of an earlier address, or can be worked out. */
function formOf({ id, type, name, group, _og, tvg, url, _k }: CatalogItem): CatalogItem {
  const form: CatalogItem = { id: idIn("a", id), type, name, logo: "", group: _og ?? group, tvg, url };
  if (_k !== undefined && _k !== portableKey(form)) form._k = _k;
  return form;
}

/** What is remembered, with the entries that the records cite among the items of these sources. */
export async function withCited(
  cited: Cited,
  items: readonly CatalogItem[],
  sources: readonly Source[],
): Promise<Cited> {
  const lists = new Map(sources.map((source) => [source.id, accountOf(source)]));
  for (const [id, account] of lists) if (!isList(account)) lists.delete(id);
  const all = new Map(cited);
  if (!lists.size || !items.length) return all;
  const found = new Map<string, CatalogItem[]>();
  const isCited = citations();
  await inSlices(items, (c) => {
    const account = lists.get(sourceId(c));
    if (!account || !isCited(c)) return;
    const forms = found.get(account);
    if (forms) forms.push(formOf(c));
    else found.set(account, [formOf(c)]);
  });
  for (const [account, forms] of found) all.set(account, joined(forms, all.get(account)));
  return all;
}

/** The entries of both, and of two with one id the first. */
export function joined(news: readonly CatalogItem[], old: readonly CatalogItem[] = []): CatalogItem[] {
  const ids = new TextMap(news.map((c) => [c.id, true]));
  return [...news, ...old.filter((c) => !ids.has(c.id))];
}

/** What is remembered of a source, as its items. */
export const formerOf = (cited: Cited, source: Source, account = accountOf(source)): CatalogItem[] =>
  (cited.get(account) ?? []).map((c) => ({ ...c, id: idIn(source.id, c.id, "a"), s: source.id }));

/** Whose an entry is. A file doesn't say it: only its addresses do. */
const providerOf = (source: Source, { url }: CatalogItem): string => (canReload(source) ? "" : hostName(url));

/** What names a stream as long as the provider is the same. */
export const streamAt =
  (source: Source) =>
  (c: CatalogItem): string =>
    providerOf(source, c) + streamOf(c.url);

/** What an entry is called: with its category, and without, for that may have another name too. */
export function namesIn(source: Source): ((c: CatalogItem) => string)[] {
  const name = (c: CatalogItem) => `${c.type ?? "live"}\n${providerOf(source, c)}\n${cutName(c.name)}`;
  return [(c) => `${name(c)}\n${cutName(c._og ?? c.group)}`, name];
}

// In a backup

/** The fields of an entry, each on a line of its own: no playlist has a name of two lines. */
const FIELDS = ["id", "type", "name", "group", "tvg", "url", "_k"] as const;

/** How many signs two texts have in common at their beginning. */
function common(a: string, b: string): number {
  let n = 0;
  while (n < a.length && a.charCodeAt(n) === b.charCodeAt(n)) n++;
  return n;
}

/**
 * A line says how much of it is as in the entry before, and goes on from there: who hides thousands of entries has them
 * all at nearly one address.
 */
async function written(forms: readonly CatalogItem[]): Promise<string> {
  const lines: string[] = [];
  const last: string[] = [];
  const line = (text: string, i: number): string => {
    const n = common(text, last[i] ?? "");
    last[i] = text;
    return `${n || ""} ${text.slice(n)}`;
  };
  await inSlices(forms, (c) => {
    for (const [i, field] of FIELDS.entries()) lines.push(line((c[field] ?? "").replace(/\n/g, " "), i));
  });
  return lines.join("\n");
}

function read(text: string): CatalogItem[] {
  const forms: CatalogItem[] = [];
  const last: string[] = [];
  for (const [at, line] of text.split("\n").entries()) {
    const i = at % FIELDS.length;
    const gap = line.indexOf(" ");
    last[i] = (last[i] ?? "").slice(0, Number(line.slice(0, gap)) || 0) + line.slice(gap + 1);
    if (i < FIELDS.length - 1) continue;
    const [id = "", type, name = "", group = "", tvg = "", url, key] = last;
    if (!ENTRY.test(id)) continue;
    const form: CatalogItem = { id, type: TYPES.find((t) => t === type), name, logo: "", group, tvg, url };
    forms.push(key ? { ...form, _k: key } : form);
  }
  return forms;
}

export async function citedText(cited: Cited): Promise<Record<string, string>> {
  const texts: [account: string, text: string][] = [];
  for (const [account, forms] of cited) texts.push([account, await written(forms)]);
  return Object.fromEntries(texts);
}

export const readCited = (texts: unknown): Cited =>
  new Map(Object.entries(isBag(texts) ? texts : {}).map(([account, text]) => [account, read(String(text))]));
