import type { CatalogItem } from "../types/catalog";
import { isLive } from "./itemrules";
import { cleanOnce, isSep, letters } from "./names";
import { sourceId } from "./sources";
import { titleOnce } from "./title";

/** An item that a name begins with, and with how many of its letters. */
export interface Named {
  c: CatalogItem;
  n: number;
}

const WORD = /[\p{L}\p{N}]+/gu;
const firstWord = (text: string): string => text.match(WORD)?.[0] ?? "";

/** Whole words only: "Canal 1" has nothing to do with "Canal 10". */
export function beginnings(name: string): string[] {
  const found = new Set<string>();
  for (const text of [name, cleanOnce(name)]) {
    let begun = "";
    for (const [word] of text.matchAll(WORD)) found.add((begun += letters(word)));
  }
  return [...found];
}

/**
 * The items that each of these names begins with, as those of recordings do: their programme and date follow. One pass
 * for all of them, since catalogues are large. Others may leave out the year of a title.
 */
export function itemsIn(names: readonly string[], items: readonly CatalogItem[]): Map<string, Named[]> {
  const found = new Map(names.map((name) => [name, [] as Named[]]));
  const wanted = new Map<string, Named[][]>();
  for (const [name, into] of found)
    for (const begun of beginnings(name)) {
      const others = wanted.get(begun);
      if (others) others.push(into);
      else wanted.set(begun, [into]);
    }
  if (!wanted.size) return found;
  // Reading a name takes long, and most have none of the first words.
  const first = new Set([...found.keys()].flatMap((name) => [name, cleanOnce(name)].map(firstWord)));
  const isNear = new RegExp(
    `(?<![\\p{L}\\p{N}])(?:${[...first].filter(Boolean).join("|")})(?![\\p{L}\\p{N}])`,
    "iu",
  );
  for (const c of items) {
    const name = c.name ?? "";
    if (!isNear.test(name) || (isLive(c) && isSep(c))) continue;
    const forms = [name, cleanOnce(name), isLive(c) ? name : titleOnce(name).title];
    for (const form of new Set(forms.map(letters)))
      for (const into of wanted.get(form) ?? []) into.push({ c, n: form.length });
  }
  return found;
}

/** What the name of a file tells of its origin: a recording ends with its date, and an episode with its number. */
const KINDS: [RegExp, (c: CatalogItem) => boolean][] = [
  [/ \d{4}-\d\d-\d\d \d\dh\d\d/, isLive],
  [/ S\d+ ?E\d+\.\w+$/, ({ type }) => type === "serie"],
  [/\.\w{3,4}$/, ({ type }) => type === "film"],
];

/**
 * Those of the items that a file may be from. A film may have the name of a channel or a series, or be what the channel
 * showed: that says nothing of their recordings.
 */
export function originsOf(name: string, all: readonly Named[]): readonly Named[] {
  const isOne = KINDS.find(([ends]) => ends.test(name))?.[1];
  const own = isOne ? all.filter(({ c }) => isOne(c)) : [];
  return own.length ? own : all;
}

function longest(all: readonly Named[]): Named[] {
  const most = Math.max(...all.map(({ n }) => n));
  return all.filter(({ n }) => n === most);
}

/**
 * The item that a name is from: the one with the longest name. What a child may see under that name elsewhere, he may see
 * here, for he has no code to give. For others the longest of each source counts: a list that somebody adds opens nothing.
 */
export function namesake(
  all: readonly Named[],
  isShut: (c: CatalogItem) => boolean,
  child: boolean,
): CatalogItem | undefined {
  const best = longest(all);
  const sources = child ? [] : new Set(all.map(({ c }) => sourceId(c)));
  const own = [...sources].flatMap((id) => longest(all.filter(({ c }) => sourceId(c) === id)));
  const found = child ? best.find(({ c }) => !isShut(c)) : own.find(({ c }) => isShut(c));
  return (found ?? best[0])?.c;
}
