import { likeOf } from "../../../common/titles/recs";
import { titleInfo } from "../../../js/lib/title";
import { sagaRelated } from "../../../js/lib/vod";
import { breathe, inTurns } from "../../../js/pacing";
import type { CatalogItem } from "../../../js/types/catalog";
import { sleep } from "../../../js/util";
import { posterCard } from "../../cards";
import { C } from "../../ctx";
import { D } from "../../data";
import { $, popLayer, type RowSpec, type Rows, whenIdle } from "../../ui";
import type { Sheet } from "./frame";

/** Names that are taken apart, or compared, before others may have a turn. */
const PART = 64;

function keyOf(c: CatalogItem): string {
  const { title, year } = titleInfo(c.name);
  const key = title
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim();
  // A name of signs alone leaves nothing to compare.
  return key ? `${key}|${year}` : c.id;
}

/**
 * What else to watch for whoever looks at `c`: the rest of its saga, then what the user likes in its category, then
 * the others there. Each title once, whatever its versions. It stops now and then: categories may hold 50,000 titles.
 */
export function* alsoList(
  c: CatalogItem,
  all: readonly CatalogItem[],
  opinion: (c: CatalogItem) => number = () => 0,
  max = 14,
): Generator<void, { list: CatalogItem[]; saga: Set<string> }> {
  const near: CatalogItem[] = [];
  const liked: CatalogItem[] = [];
  const others: CatalogItem[] = [];
  for (let i = 0; i < all.length; i += PART) {
    yield;
    const part = all.slice(i, i + PART).filter((x) => x.type === c.type);
    near.push(...sagaRelated(c, part, PART));
    for (const x of part) if (x !== c && x.group === c.group) (opinion(x) > 0 ? liked : others).push(x);
  }

  const related = sagaRelated(c, near, 8);
  const list: CatalogItem[] = [];
  const ids = new Set([c.id]);
  const keys = new Set([keyOf(c)]);
  for (const [i, x] of [...related, ...liked, ...others].entries()) {
    if (i % 16 === 15) yield;
    if (list.length === max) break;
    const key = keyOf(x);
    if (ids.has(x.id) || keys.has(key)) continue;
    ids.add(x.id);
    keys.add(key);
    list.push(x);
  }
  return { list, saga: new Set(related.map((x) => x.id)) };
}

/** True when the sheet's content stands above the row: at the largest sizes it may need all the room. */
function fitMore({ el }: Sheet, row: { readonly el: HTMLElement }): boolean {
  const { offsetTop, offsetHeight } = $(".dc", el)!;
  return offsetTop >= 12 && offsetTop + offsetHeight + 6 <= row.el.offsetTop;
}

/** Fills the row under a film, once the remote rests. Fewer than three titles are none. */
export async function moreRow(sheet: Sheet, row: Rows<RowSpec<CatalogItem>>): Promise<void> {
  const { c, el } = sheet;
  await sleep(700);
  await whenIdle(800);
  if (!el.isConnected) return;
  const { list, saga } = await inTurns(alsoList(c, D[c.type ?? "film"], likeOf), breathe);
  if (!el.isConnected || list.length < 3 || !fitMore(sheet, row)) return;
  const title = saga.size ? "Dans la même saga · À voir aussi" : "À voir aussi";
  await row.grow([
    {
      id: "also",
      title,
      items: list,
      card: (x) => posterCard(x, saga.has(x.id) ? { sub: "Saga" } : {}),
      ok(x) {
        C.details(x);
        popLayer(sheet);
      },
    },
  ]);
  row.el.classList.add("in");
  // Before, nothing that one sees would be selected there.
  sheet.links["b"] = { down: row.name };
}
