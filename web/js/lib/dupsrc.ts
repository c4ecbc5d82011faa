import type { ItemId, Source } from "../types/catalog";

/** The server's address, when it has one that can be read. */
function server(source: Source): URL | undefined {
  try {
    const url = new URL(source.h ?? "");
    return url.hostname ? url : undefined;
  } catch {}
}

/** Host name and port, to tell the sources of a group apart. */
export const srcAddr = (source: Source): string => server(source)?.host ?? source.h ?? "";

/** Stands for a group in the answers that the user already gave. */
export const dupSig = (group: readonly Source[]): string =>
  group
    .map((s) => s.id)
    .sort()
    .join("+");

/** The accounts that were added more than once: same host and user, whatever the port. */
export function dupSources(sources: readonly Source[]): Source[][] {
  const groups = new Map<string, Source[]>();
  for (const source of sources) {
    const host = server(source)?.hostname.replace(/^www\./, "");
    const user = source.u?.trim().toLowerCase();
    if (source.kind !== "xt" || source.on === false || !host || !user) continue;
    const key = `${host} ${user}`;
    groups.set(key, [...(groups.get(key) ?? []), source]);
  }
  return [...groups.values()].filter((group) => group.length > 1);
}

/** Favourites with the twin of each beside it, where it has one that isn't among them yet. */
export function besideTwins(ids: readonly ItemId[], twin: (id: ItemId) => ItemId | undefined): ItemId[] {
  const held = new Set(ids);
  const both = ids.flatMap((id) => {
    const other = twin(id);
    return other && !held.has(other) ? [id, other] : id;
  });
  return [...new Set(both)];
}
