import { indexed, keeper } from "../../common/account/exchange/shelf";
import { sourceId } from "../../js/lib/sources";
import { gKey } from "../../js/lib/synchide";
import { remembering } from "../../js/lib/synckeys";
import type { ItemId } from "../../js/types/catalog";
import { D, groupOf, nameOf, S } from "../data";
import type { TvView } from "./records";

/*
 * The catalogue as the account's records see it. What the lock hides for a while is there; what belongs to a source
 * that is off isn't.
 */

const sourcesOn = (): string[] => S.srcs.flatMap((s) => (s.on === false ? [] : [s.id]));
let made = 0;

function* make() {
  const [of, on] = [S.ch, sourcesOn()];
  const { length: n } = of;
  const all = yield* indexed(
    of.filter((c) => on.includes(sourceId(c))),
    groupOf,
  );
  return { ...all, rev: ++made, of, n, on: on.join() };
}

export const shelf = keeper(
  ({ of, n, on }) => of === S.ch && n === S.ch.length && on === sourcesOn().join(),
  make,
);

/** What records need to know of the catalogue; `ks` are the keys of what they cite. */
export function viewFor(ks: Readonly<Record<ItemId, string>> = {}): TvView {
  const { rev, idx, groups } = shelf.now();
  return {
    rev,
    idx: remembering(idx, ks),
    hasCategory: (type, name) => groups.has(gKey(type, name)),
    nameOf(id) {
      const c = D.byId.get(id);
      return c && { n: nameOf(c), logo: c.logo || "" };
    },
  };
}
