import type { CatalogItem, ItemId } from "../types/catalog";
import { cleanName, normName, otherScript } from "./names";

const quoted = (value: string): string => value.replaceAll('"', "'").replace(/[\r\n]+/g, " ");

/** Those that have an address of their own: a portal's references mean nothing elsewhere. */
export const exportable = (items: readonly CatalogItem[]): CatalogItem[] =>
  items.filter((c) => c.url && !c.url.startsWith("stalker:"));

/** A playlist that other players read too. `mask` takes what must not leave the device out of what providers wrote. */
export function toM3U(items: readonly CatalogItem[], mask: (url: string) => string = (url) => url): string {
  const lines = ["#EXTM3U"];
  const said = (value?: string) => quoted(mask(String(value ?? "")));
  for (const c of items) {
    const about = {
      "tvg-id": said(c.tvg),
      "tvg-logo": said(c.logo),
      "group-title": said(c.group),
      "vyn-type": c.type ?? "live",
    };
    const attributes = Object.entries(about).map(([name, value]) => `${name}="${value}"`);
    lines.push(`#EXTINF:-1 ${attributes.join(" ")},${said(c.name)}`, c.url ? mask(c.url) : "");
  }
  return `${lines.join("\n")}\n`;
}

type Entry = Pick<CatalogItem, "name" | "url" | "type">;

/** Same for two versions of one title; empty for a name that says nothing. */
function nameKey({ name, type = "live" }: Entry): string {
  const title = otherScript(name) ? cleanName(name).toLowerCase() : normName(name);
  return title && `${type}|${title}`;
}

/** Finds the entries of a playlist in the catalogue, by address, else by type and name. `miss` names the others. */
export function matchFavs(
  entries: readonly Entry[],
  items: readonly CatalogItem[],
): { ids: ItemId[]; miss: string[] } {
  const byUrl = new Map<string, CatalogItem>();
  for (const item of items) if (item.url) byUrl.set(item.url, item);

  let byName: Map<string, CatalogItem> | undefined;
  const named = (entry: Entry): CatalogItem | undefined => {
    if (!byName) {
      byName = new Map();
      for (const item of items) {
        const key = nameKey(item);
        if (key && !byName.has(key)) byName.set(key, item);
      }
    }
    return byName.get(nameKey(entry));
  };

  const ids = new Set<ItemId>();
  const miss: string[] = [];
  for (const entry of entries) {
    const item = byUrl.get(entry.url ?? "") ?? named(entry);
    if (item) ids.add(item.id);
    else miss.push(entry.name);
  }
  return { ids: [...ids], miss };
}
