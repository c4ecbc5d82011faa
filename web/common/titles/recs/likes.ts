import { isLive } from "../../../js/lib/itemrules";
import { formerKey, vodKeyOf } from "../../../js/lib/names";
import { upToDate } from "../../../js/pacing";
import { opt, S, setOpt } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import { homeChanged } from "./offer";

const MOST = 500;
/** Items between two stops. */
const STEP = 40;

type Mark = 1 | -1 | 0;

/** What is said once a mark is set, or taken away. */
export const SAID: Readonly<Record<Mark, string>> = {
  1: "Noté : vous aimez",
  "-1": "Noté : il ne sera plus proposé",
  0: "Avis retiré",
};

/** The same for all versions of a title, and on all devices. */
const keyOf = (c: CatalogItem): string => vodKeyOf(c) || c.name.toLowerCase();

const markIn = (likes: Readonly<Record<string, Mark>>, c: CatalogItem): Mark => {
  const key = [keyOf(c), formerKey(c.name)].find((k) => Object.hasOwn(likes, k));
  return key === undefined ? 0 : likes[key]!;
};

/** Whether the user likes a title (1) or dislikes it (-1). */
export const likeOf = (c: CatalogItem): Mark => markIn(opt("likes"), c);

/** Marks a title, or takes its mark away when it has this one already. Answers the mark that it has now. */
export function setLike(c: CatalogItem, mark: Mark): Mark {
  const now = likeOf(c) === mark ? 0 : mark;
  const { [keyOf(c)]: _, [formerKey(c.name)]: __, ...others } = opt("likes");
  const marks = Object.entries({ ...others, ...(now && { [keyOf(c)]: now }) });
  void setOpt("likes", Object.fromEntries(marks.slice(-MOST)));
  return now;
}

/** The liked titles of the catalogue, in its order. */
const find = upToDate(function* (items: readonly CatalogItem[], likes: ReturnType<typeof opt<"likes">>) {
  const found: CatalogItem[] = [];
  let n = 0;
  for (const c of items) {
    if (isLive(c)) continue;
    if (++n % STEP === 0) yield;
    if (markIn(likes, c) === 1) found.push(c);
  }
  return found;
}, homeChanged);

export function liked(): readonly CatalogItem[] {
  const likes = opt("likes");
  return (Object.values(likes).includes(1) && find(S.ch, likes)) || [];
}
