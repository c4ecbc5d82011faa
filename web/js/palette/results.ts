import { eo } from "../../common/guide/programmes";
import { catalogue } from "../catalogue";
import { told } from "../changes";
import { guideTime, searchGuide } from "../lib/epg";
import { isLive } from "../lib/itemrules";
import { type AllNames, allNames, lookUp } from "../lib/lookup";
import { isSep, normName, type Title } from "../lib/names";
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

/** On an item: its display name as the search compares it, and what it was made from. Neither copied nor stored. */
const FORM = Symbol("search form");
interface Form extends Title {
  from: string;
  clean: boolean;
}
type Formed = CatalogItem & { [FORM]?: Form };

/** Gives the forms of display names, each made once until the item is called otherwise. */
export function forms(): (c: CatalogItem) => Form {
  const cleaned = opt("cleanNames");
  const names: Record<ItemId, string> = S.ren;
  return (c: Formed) => {
    const own = Object.hasOwn(names, c.id) ? names[c.id] : "";
    const from = own || c.name;
    const clean = !own && cleaned;
    const form = c[FORM];
    if (form?.from === from && form.clean === clean) return form;
    return (c[FORM] = { n: normName(catalogue.name(c)), from, clean });
  };
}

/** The same forms as one text, for the list that they belong to. They are old once the catalogue changed. */
const ready = new WeakMap<readonly CatalogItem[], { at: number; names: AllNames }>();

/** Keeps the names of a list, which were made when `catalogue` had been told `at` times. */
export const keepNames = (list: readonly CatalogItem[], at: number, names: readonly string[]): void =>
  void ready.set(list, { at, names: allNames(names) });

function namesNow(): AllNames | undefined {
  const kept = ready.get(S.ch);
  return kept?.at === told("catalogue") ? kept.names : undefined;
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
    title: forms(),
    names: namesNow(),
    shown,
  });
  return (["live", "film", "serie"] as const).flatMap((of) =>
    found[of].sort((a, b) => levels.get(a)! - levels.get(b)!).map((c) => ({ of, c })),
  );
}

function* programmes(text: string): Generator<void, Result[]> {
  const off = eo();
  const channels = catalogue.list("live").filter(catalogue.visible);
  const now = guideTime(Date.now(), off);
  const found = yield* searchGuide(channels, text, { listOf: catalogue.programmes, now, off });
  return found.map((hit) => ({ of: "guide", ...hit }));
}

/** What a typed text leads to, in the order of its rows. A leading ">" asks for commands only. */
export function* find(typed: string): Generator<void, Result[]> {
  const raw = typed.trim();
  const only = raw.startsWith(">");
  const text = normName(only ? raw.slice(1) : raw);
  const commands = (only || text.length > 1 ? actions() : [])
    .filter(({ label }) => normName(label).includes(text))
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
  const text = normName(typed);
  const isFree = (c: CatalogItem) => offered(c) && !without.has(c.id);
  if (text) return yield* items(text, { live: 40, film: 0, serie: 0 }, isFree);
  const isVisible = catalogue.visibles(true);
  const own = [...S.hist.map((h) => h.id), ...S.fav].flatMap((id) =>
    without.has(id) ? [] : (catalogue.get(id) ?? []),
  );
  const found = new Set(own.filter((c) => isLive(c) && !isSep(c) && isVisible(c)).slice(0, 12));
  for (const c of catalogue.list("live")) {
    if (found.size >= 12) break;
    if (isFree(c)) found.add(c);
  }
  return Array.from(found, (c) => ({ of: "live", c }));
}
