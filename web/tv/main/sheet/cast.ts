/*
 * Fills the line of makers and players on an open sheet in passes, each drawn over the one before.
 * The director stands there at once, the actors' names follow when their list or promise is there,
 * and faces come last, if the option `castPhotos` is on and the sheet is still in the page.
 */
import { type Person, portraits, withPhotos } from "../../../common/titles/facts";
import { draw, html, initials, type Markup } from "../../../js/util";
import { hueOf } from "../../cards";
import { imgSrc, opt } from "../../data";
import { keyed } from "../../trailers";
import { $ } from "../../ui";
import type { Sheet } from "./frame";

const MOST = 4;

const face = ({ name, photo }: Person): Markup => html`<span class="act" style="--h:${hueOf(name)}">
  <i translate="no">${initials(name)}${photo && html`<img src="${imgSrc(photo, 120)}" alt="" decoding="async">`}</i><span translate="no">${name}</span></span>`;

/**
 * Either part may be missing: an empty director draws no label, and of a longer cast only the
 * first four are drawn.
 */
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
  const ask = async () => {
    const known = (await keyed(sheet.c, sheet.about))?.castP;
    return portraits(sheet.c.name, await sheet.about, names, known);
  };
  // When no faces are found, the names drawn before simply stay.
  const found = await withPhotos(ask, () => box.isConnected);
  if (found) show(found);
}
