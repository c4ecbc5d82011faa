import { castPhotos } from "../../../common/titles/synopsis";
import { titleKey } from "../../../js/lib/title";
import { draw, html, initials, type Markup, sleep } from "../../../js/util";
import { hueOf } from "../../cards";
import { imgSrc, opt, yearOf } from "../../data";
import { keyed } from "../../trailers";
import { $ } from "../../ui";
import type { Sheet } from "./frame";

interface Person {
  name: string;
  photo?: string;
}

const MOST = 4;
/** Before each try, ms: photos aren't asked for while the rest of the sheet still is. */
const PAUSES = [900, 2000, 4000];

const face = ({ name, photo }: Person): Markup => html`<span class="act" style="--h:${hueOf(name)}">
  <i translate="no">${initials(name)}${photo && html`<img src="${imgSrc(photo, 120)}" alt="" decoding="async">`}</i><span translate="no">${name}</span></span>`;

const line = (director: string, actors: readonly Person[]): Markup =>
  html`${director && html`<span>Réalisation : ${director}</span>`}${actors.slice(0, MOST).map(face)}`;

/** Names with their photos, as far as these are found; without names, those that the title's own pages list. */
async function portraits({ c }: Sheet, names: readonly string[]): Promise<Person[]> {
  let found: Person[] = (await keyed(c))?.castP.filter((p) => p.photo) ?? [];
  if (!found.length) {
    const about = { year: yearOf(c), serie: c.type === "serie" };
    found = await castPhotos(c.name, { ...about, names });
  }
  if (!names.length) return found;
  const photos = new Map(found.map(({ name, photo }) => [titleKey(name), photo]));
  return names.map((name) => ({ name, photo: photos.get(titleKey(name)) }));
}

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
    const found = await portraits(sheet, names);
    if (box.isConnected && found.some((p) => p.photo)) return void show(found);
  }
}
