import { timesTold } from "../../js/changes";
import { letters } from "../../js/lib/names";
import { beginnings, itemsIn, type Named, namesake, originsOf } from "../../js/lib/namesake";
import { sourceId } from "../../js/lib/sources";
import { type Trace, traceOf } from "../../js/lib/trace";
import { boot, S } from "../../js/store";
import { catalogue } from "../catalogue";

/*
 * What is known by its name alone: files of the recorder, what another device sends, lines that were written down. The
 * lock treats it as the item that it is called after.
 */

/** The whole list isn't there yet: nobody can tell whose a name is, and the closed lock hides them all. */
const isUnread = (): boolean => boot.partial || (!S.ch.length && S.srcs.length > 0);

const known = new Map<string, readonly Named[]>();
let isOf: Trace | undefined;
/** The list of a subscription has never come: what no other one knows may be locked there. */
let lacks = false;

function lacksList(): boolean {
  const there = new Set(S.ch.map(sourceId));
  return S.srcs.some(({ id, on }) => on !== false && !there.has(id));
}

/** The items that each name begins with, as their providers call them. */
function look(names: readonly string[]): void {
  const of = [S.ch, S.ch.length, timesTold("catalogue"), timesTold("index")];
  if (!isOf?.(...of)) {
    known.clear();
    lacks = lacksList();
  }
  isOf = traceOf(...of);
  for (const [name, found] of itemsIn(
    names.filter((n) => !known.has(n)),
    S.ch,
  ))
    known.set(name, found);
}

/** The same as the viewer calls them. The name that he gave to an item opens nothing. */
function renamed(name: string): Named[] {
  const begun = new Set(beginnings(name));
  return Object.entries(S.ren).flatMap(([id, own]) => {
    const c = begun.has(letters(own)) && catalogue.get(id);
    return c && catalogue.lock.hides(c) ? { c, n: letters(own).length } : [];
  });
}

const itemOf = (name: string): Parameters<typeof catalogue.lock.hides>[0] | undefined =>
  namesake(
    originsOf(name, [...known.get(name)!, ...renamed(name)]),
    catalogue.lock.hides,
    catalogue.lock.child(),
  );

/** Those of these names that the closed lock hides. All are looked up at once: each pass goes through the catalogue. */
export function hiddenNames(names: readonly string[]): Set<string> {
  if (!names.length || !catalogue.lock.closed()) return new Set();
  if (isUnread()) return new Set(names);
  look(names);
  const other = (name: string) => ({ id: "", type: "film", name, group: "", logo: "", tvg: "" }) as const;
  return new Set(
    names.filter((name) => {
      const c = itemOf(name);
      return (!c && lacks) || catalogue.lock.hides(c ?? other(name));
    }),
  );
}

export const isNameHidden = (name: string): boolean => hiddenNames([name]).size > 0;

/** What a sentence of ours names stands in quotes or after a colon. */
const cited = (text: string): string[] => text.split(/« ?| : /).slice(1);
/** Episodes and programmes have names of their own, which say nothing of their series or channel. */
const PLAYED = /(?:^|\s)Lecture : /;
/** What surely names something. After any other colon a cause may stand, which whoever looks for a fault needs. */
const NAMED = /«|(?:Lecture|cours|enregistré|corbeille|fournisseur|répétées) : /;

/** Tells which texts name something that the closed lock hides. */
export function naming(texts: readonly string[]): (text: string) => boolean {
  if (!catalogue.lock.closed()) return () => false;
  if (isUnread()) return (text) => NAMED.test(text);
  look(texts.flatMap(cited));
  return (text) => {
    const items = cited(text).map(itemOf);
    return items.some((c) => c && catalogue.lock.hides(c)) || (PLAYED.test(text) && !items.some((c) => c));
  };
}
