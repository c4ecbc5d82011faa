import { ask, json } from "../../common/sources";
import { srcOf } from "../store";
import type { CatalogItem, Source } from "../types/catalog";

/** The Xtream account that an item came from. */
export function xtOf(c: CatalogItem): Source | undefined {
  const source = srcOf(c);
  return source?.kind === "xt" ? source : undefined;
}

/** The number that the account knows the item by. */
export const xid = (c: CatalogItem): string => String(c.x ?? /^(?:[^:]*:)?x(\d+)$/.exec(c.id)?.[1] ?? "");

/** Asks a provider something; the messages of its errors are for the user. */
export function apiGet(url: string, kind: "j", ms?: number): Promise<unknown>;
export function apiGet(url: string, kind?: "t", ms?: number): Promise<string>;
export function apiGet(url: string, kind?: "j" | "t", ms?: number): Promise<unknown> {
  return ask(url, kind === "j" ? json : (answer) => answer.text(), { ms });
}
