import type { MenuItem, MenuPlace } from "../types/ctx";
import { pop } from "../ui";

/** A value, or how it follows from what the menu is about. */
export type Said<T, V> = V | ((about: T) => V);

/** One line of a menu's table. What the table says of it is asked for each time the menu opens. */
export type MenuRow<T = void> = {
  /** Whether it is there at all. */
  when?(about: T): unknown;
} & (
  | { sep: true }
  | { hdr: Said<T, string> }
  | {
      label: Said<T, string>;
      icon?: Said<T, IconName>;
      /** Ticked. */
      on?(about: T): boolean;
      cls?: string;
      run(about: T): unknown;
    }
  /** Lines that are made when the menu opens: tracks, versions… */
  | { each(about: T): MenuItem[] }
);

export const said = <T, V extends string>(v: Said<T, V>, about: T): V =>
  typeof v === "function" ? v(about) : v;

function items<T>(row: MenuRow<T>, about: T): MenuItem[] {
  if (row.when && !row.when(about)) return [];
  if ("each" in row) return row.each(about);
  if ("sep" in row) return [{ sep: true }];
  if ("hdr" in row) return [{ hdr: said(row.hdr, about) }];
  const { label, icon, on, cls, run } = row;
  return [
    {
      label: said(label, about),
      ...(icon && { icon: said(icon, about) }),
      ...(on && { on: on(about) }),
      ...(cls && { cls }),
      fn: () => void run(about),
    },
  ];
}

export const menuItems = <T>(table: readonly MenuRow<T>[], about: T): MenuItem[] =>
  table.flatMap((row) => items(row, about));

/** Opens the menu that a table describes. */
export const openMenu = <T>(table: readonly MenuRow<T>[], about: T, place?: MenuPlace): void =>
  void pop(menuItems(table, about), place);
