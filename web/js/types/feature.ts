import type { CatalogItem, ItemType } from "./catalog";
import type { Change } from "./changes";
import type { TabId } from "./ctx";

/** What a tab lists: a part of the catalogue, by categories. */
export interface TabList {
  /** What its items are called, for one and for several. */
  noun: readonly [one: string, several: string];
  /** That there is none, before "à ce nom". */
  none: string;
  /** Hidden categories are kept apart by the type of their items. A tab with several says "live". */
  type: ItemType;
  /** Posters over the whole page, in place of rows beside the player. */
  posters?: boolean;
  /** Its items, hidden ones too, in catalogue order. Don't write to the list. */
  items(): readonly CatalogItem[];
  /** Whether an item belongs here. */
  holds(c: CatalogItem): boolean;
}

/** What fills the page in place of categories, list and player. */
export interface Screen<Shell> {
  draw(at: HTMLElement, ctx: Shell): void;
}

interface InTabBar {
  /** A screen's element has it too, for the style sheet. */
  id: TabId;
  label: string;
  icon: IconName;
  /** False while it isn't offered. */
  when?(): boolean;
}
interface Listing extends InTabBar {
  list: TabList;
  screen?: undefined;
}
interface Showing<Shell> extends InTabBar {
  list?: undefined;
  /** Asked for when the tab is first opened: a heavy screen is imported here. */
  screen(): Promise<Screen<Shell>>;
  /** The changes with which it is drawn again, besides its opening. */
  on: readonly Change[];
}

/** A tab of the PC face: it lists a part of the catalogue, or has a screen of its own. */
export type Tab<Shell = unknown> = Listing | Showing<Shell>;

/**
 * A part of the PC face: what its module exports under these names. The module imports its style sheet, and has its
 * line in `app/features`. `Shell` is what it takes of the shell.
 */
export interface Feature<Shell> {
  tabs?: readonly Tab<Shell>[];
  /** Runs once, before anything is shown. */
  init?(ctx: Shell): void;
  /** Runs once, after the first picture. */
  start?(ctx: Shell): void;
}
