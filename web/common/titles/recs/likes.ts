import { isLive } from "../../../js/lib/itemrules";
import { formerKey, vodKeyOf } from "../../../js/lib/names";
import { upToDate } from "../../../js/pacing";
import { opt, S, setOpt } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import { viewer } from "../../people/viewer";
import { homeChanged } from "./offer";

const MOST = 500;
/** Items between two stops. */
const STEP = 40;

type Mark = 1 | -1 | 0;
type Marks = Readonly<Record<string, Mark>>;

/** What is said once a mark is set, or taken away. */
export const SAID: Readonly<Record<Mark, string>> = {
  1: "Noté : vous aimez",
  "-1": "Noté : il ne sera plus proposé",
  0: "Avis retiré",
};

/** The same for all versions of a title, and on all devices. */
const keyOf = (c: CatalogItem): string => vodKeyOf(c) || c.name.toLowerCase();

/** The marks of the first profile stand under the titles' keys alone, those of others behind their id. */
const FIRST = "p0";
const SEP = "\u0001";
const ownKey = (who: string, key: string): string => (who === FIRST ? key : who + SEP + key);
const isOwn = (who: string, key: string): boolean =>
  who === FIRST ? !key.includes(SEP) : key.startsWith(who + SEP);

/** Under which keys somebody's mark of a title may stand: the present one, and that of before. */
const keysOf = (who: string, c: CatalogItem): [string, string] => [
  ownKey(who, keyOf(c)),
  ownKey(who, formerKey(c.name)),
];

const markIn = (likes: Marks, who: string, c: CatalogItem): Mark => {
  const key = keysOf(who, c).find((k) => Object.hasOwn(likes, k));
  return key === undefined ? 0 : likes[key]!;
};

/** Whether the user likes a title (1) or dislikes it (-1). */
export const likeOf = (c: CatalogItem): Mark => markIn(opt("likes"), viewer(), c);

/** Marks a title, or takes its mark away when it has this one already. Answers the mark that it has now. */
export function setLike(c: CatalogItem, mark: Mark): Mark {
  const now = likeOf(c) === mark ? 0 : mark;
  const [key, former] = keysOf(viewer(), c);
  const { [key]: _, [former]: __, ...others } = opt("likes");
  const marks = Object.entries({ ...others, ...(now && { [key]: now }) });
  void setOpt("likes", Object.fromEntries(marks.slice(-MOST)));
  return now;
}

/** Gives the marks of a profile to the one that takes its place. */
export function passLikes(from: string, to: string): void {
  const likes = opt("likes");
  const rename = (key: string) => (isOwn(from, key) ? ownKey(to, key.slice(key.indexOf(SEP) + 1)) : key);
  if (Object.keys(likes).some((key) => isOwn(from, key)))
    void setOpt("likes", Object.fromEntries(Object.entries(likes).map(([key, mark]) => [rename(key), mark])));
}

/** The liked titles of the catalogue, in its order. */
const find = upToDate(function* (items: readonly CatalogItem[], likes: Marks, who: string) {
  const found: CatalogItem[] = [];
  let n = 0;
  for (const c of items) {
    if (isLive(c)) continue;
    if (++n % STEP === 0) yield;
    if (markIn(likes, who, c) === 1) found.push(c);
  }
  return found;
}, homeChanged);

export function liked(): readonly CatalogItem[] {
  const [likes, who] = [opt("likes"), viewer()];
  if (!Object.entries(likes).some(([key, mark]) => mark === 1 && isOwn(who, key))) return [];
  // While they are looked for, those of whoever watched before still stand there.
  return (find(S.ch, likes, who) ?? []).filter((c) => markIn(likes, who, c) === 1);
}
