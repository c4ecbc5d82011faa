import { findProgrammes } from "../../common/guide/programmes";
import { searched } from "../../common/titles/searched";
import { catalogue } from "../catalogue";
import { timesTold } from "../changes";
import { asRead } from "../i18n";
import { isLive, TYPES } from "../lib/itemrules";
import { lookUp, type NameBlock } from "../lib/lookup";
import { isSep, makeMatcher, searchName, spelt } from "../lib/names";
import { opt, S } from "../store";
import type { CatalogItem, ItemId, ItemType } from "../types/catalog";
import type { ChannelProgramme } from "../types/guide";
import { actions, type Command } from "./commands";

/** One row of the palette. `of` is the section that it stands in. */
export type Result =
  | { of: ItemType; c: CatalogItem }
  | ({ of: "guide" } & ChannelProgramme)
  | { of: "command"; command: Command }
  | { of: "recent"; text: string };

/** What the items of a list are found by, as a few texts. They are old once the catalogue changed. */
const ready = new WeakMap<readonly CatalogItem[], { at: number; names: readonly NameBlock[] }>();

/** Keeps the names of a list, which were made when `catalogue` had been told `at` times. */
export const keepNames = (list: readonly CatalogItem[], at: number, names: readonly NameBlock[]): void =>
  void ready.set(list, { at, names });

function namesNow(): readonly NameBlock[] | undefined {
  const kept = ready.get(S.ch);
  return kept?.at === timesTold("catalogue") ? kept.names : undefined;
}

const RECENT = 5;

/** Title lines between channels lead nowhere. */
const offered = (c: CatalogItem): boolean => catalogue.visible(c) && !(isLive(c) && isSep(c));

function* items(text: string, max: Record<ItemType, number>, shown = offered): Generator<void, Result[]> {
  const { found, levels } = yield* lookUp(S.ch, text, {
    max,
    // A short text is close to everything.
    few: text.length < 4 ? 0 : 3,
    typoMs: 350,
    title: searched,
    names: namesNow(),
    shown,
  });
  return TYPES.flatMap((of) =>
    found[of].sort((a, b) => levels.get(a)! - levels.get(b)!).map((c) => ({ of, c })),
  );
}

function* programmes(text: string): Generator<void, Result[]> {
  const found = yield* findProgrammes(catalogue.list("live"), text, { shown: catalogue.visibles() });
  return found.map((hit) => ({ of: "guide", ...hit }));
}

/** What a typed text leads to, in the order of its rows. A leading ">" asks for commands only. */
export function* find(typed: string): Generator<void, Result[]> {
  const raw = typed.trim();
  const only = raw.startsWith(">");
  const text = searchName(only ? raw.slice(1) : raw);
  const fits = makeMatcher(text);
  const commands = (only || text.length > 1 ? actions() : [])
    .filter(({ label }) => !text || fits({ n: asRead(label).map(spelt).join("\n") }) >= 0)
    .map((command): Result => ({ of: "command", command }));
  if (only) return commands;
  if (!raw)
    return opt("qhist")
      .slice(0, RECENT)
      .map((text) => ({ of: "recent", text }));
  const found = yield* items(text, { live: 8, film: 8, serie: 6 });
  return [...found, ...(yield* programmes(text)), ...commands];
}

/** Channels to choose from: those that the text finds, or without one what the user watches. */
export function* channels(
  typed: string,
  without: ReadonlySet<ItemId> = new Set(),
): Generator<void, Result[]> {
  const text = searchName(typed);
  const isFree = (c: CatalogItem) => offered(c) && !without.has(c.id);
  if (text) return yield* items(text, { live: 40, film: 0, serie: 0 }, isFree);
  const isVisible = catalogue.visibles(true);
  const own = [...S.hist.map((h) => h.id), ...S.fav].flatMap((id) =>
    without.has(id) ? [] : (catalogue.get(id) ?? []),
  );
  const found = new Set(own.filter((c) => isLive(c) && !isSep(c) && isVisible(c)).slice(0, 12));
  const isListed = catalogue.listed();
  for (const c of catalogue.list("live")) {
    if (found.size >= 12) break;
    if (isFree(c) && isListed(c)) found.add(c);
  }
  return Array.from(found, (c) => ({ of: "live", c }));
}
