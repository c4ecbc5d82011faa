import { portraits } from "../../../common/titles/facts";
import { draw, html, initials, type Markup, sleep } from "../../../js/util";
import { hueOf } from "../../cards";
import { imgSrc, opt } from "../../data";
import { keyed } from "../../trailers";
import { $ } from "../../ui";
import type { Sheet } from "./frame";

type Person = Awaited<ReturnType<typeof portraits>>[number];

const MOST = 4;
/** Before each try, ms: photos aren't asked for while the rest of the sheet still is. */
const PAUSES = [900, 2000, 4000];

const face = ({ name, photo }: Person): Markup => html`<span class="act" style="--h:${hueOf(name)}">
  <i translate="no">${initials(name)}${photo && html`<img src="${imgSrc(photo, 120)}" alt="" decoding="async">`}</i><span translate="no">${name}</span></span>`;

const line = (director: string, actors: readonly Person[]): Markup =>
  html`${director && html`<span>Réalisation : ${director}</span>`}${actors.slice(0, MOST).map(face)}`;

/** Tells who made a title and who plays in it: names at once, then faces in the room that is kept for them. */
export async function showCast(
  sheet: Sheet,
  director: string,
  actors: readonly string[] | Promise<readonly string[]>,
): Promise<void> {
  const box = $(".dwho", sheet.el)!;
  const show = (people: readonly Person[]) => draw(box, line(director, people));
  show([]);
  const names = await actors;
  show(names.map((name) => ({ name })));
  if (!opt("castPhotos")) return;
  for (const ms of PAUSES) {
    await sleep(ms);
    if (!box.isConnected) return;
    const known = (await keyed(sheet.c, sheet.about))?.castP;
    const found = await portraits(sheet.c.name, await sheet.about, names, known);
    if (box.isConnected && found.some((p) => p.photo)) return void show(found);
  }
}
