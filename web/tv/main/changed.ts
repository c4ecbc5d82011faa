import { hear } from "../../js/changes";
import { note } from "../../js/lib/perf";
import { sleep } from "../../js/util";
import { calm } from "../calm";
import { C } from "../ctx";
import { D, S } from "../data";
import type { Page } from "../pages";
import { screens } from "../screens";
import { depth, top } from "../ui";
import { current, PAGES } from "./shell";
import { playing } from "./state";

/** Something has changed since the screen in front was drawn. */
let news = false;
let soon: ReturnType<typeof setTimeout> | undefined;

/** Draws what is in front. Under a video nobody would see it: that waits for its end. */
function update(): void {
  if (!news || playing()) return;
  news = false;
  note("listes mises à jour");
  const page = current();
  if (page?.dirty) renew(page);
  const layer = top();
  if (layer && layer !== page) layer.refresh?.();
}

function renew(page: Page): void {
  page.renew();
  const zone = page.z[page.cur];
  if (zone && !zone.can()) {
    const next = page.entryZone().find((name) => page.z[name]?.can()) ?? "rail";
    // Under a layer the screen only remembers where the focus is to return.
    if (top() === page) page.focus(next);
    else page.cur = next;
  } else if (top() === page) zone?.draw();
}

/** After the next paint: what the key itself has changed is seen first, and many changes are drawn once. */
function updateSoon(): void {
  news = true;
  clearTimeout(soon);
  soon = setTimeout(() => requestAnimationFrame(() => setTimeout(update)), 30);
}

function age(pages: readonly (Page | undefined)[] = Object.values(PAGES)): void {
  for (const page of pages) if (page) page.dirty = true;
}

function changed(): void {
  age();
  news = true;
  update();
}

function changedSoon(): void {
  age();
  updateSoon();
}

/** The catalogue and the guide for which `letGo` ran last. */
let followed: { ch?: typeof S.ch; E?: typeof D.E } = {};

/**
 * A screen keeps the catalogue and the guide that it was drawn from in memory, and a small box has no room for old and
 * new ones. So the screens out of sight are drawn anew, in quiet moments, once new ones have come.
 */
async function letGo(): Promise<void> {
  if (S.ch === followed.ch && D.E === followed.E) return;
  const now = (followed = { ch: S.ch, E: D.E });
  for (const page of Object.values(PAGES)) {
    // Who reads a dialog presses nothing either: that is no quiet moment.
    do {
      await sleep(1000);
      await calm(5000);
      // Newer ones came, with a run of their own: this one would keep the old ones in memory.
      if (followed !== now) return;
    } while (depth() > 1);
    if (page.dirty && page !== current()) page.renew();
  }
}

/** Each screen follows the changes that its record names: the one in front soon, the others when they are shown. */
export function installChanged(): void {
  Object.assign(C, { changed, changedSoon });
  for (const { id, old } of screens()) hear(old, () => age([PAGES[id]]));
  hear([...new Set(screens().flatMap((s) => s.old)), "playing"], updateSoon);
  hear("language", changedSoon);
  hear(["catalogue", "guide"], () => void letGo());
}
