import { cached, find, type Synopsis, tmdbWebArt } from "../../../common/titles/synopsis";
import { hasKey } from "../../../common/titles/tmdb";
import { sleep } from "../../../js/util";
import { imgSrc, opt, titleOf } from "../../data";
import { ambiance, titleLogo } from "../../pages";
import { keyed, logoOf } from "../../trailers";
import { $ } from "../../ui";
import type { Sheet } from "./frame";

/* What dresses an open sheet, from outside the provider. Whatever fails leaves the sheet as it was. */

/**
 * The colour of the poster, the title as its film writes it and, when the provider's picture doesn't come, one behind
 * the sheet. `pictured`: whether the provider's did.
 */
export async function tmdbExtra(sheet: Sheet, pictured: Promise<boolean>): Promise<void> {
  const { c, el, about } = sheet;
  ambiance(el, c, "59");
  void logoOf(c, about).then((logo) => titleLogo($("h1", el), logo, titleOf(c)));
  if (await pictured) return;
  if (hasKey() && opt("tmdbMode") !== "off") return void sheet.backdrop((await keyed(c, about))?.backdrop);
  // Who leafs through sheets asks nobody.
  await sleep(400);
  if (!el.isConnected) return;
  const { bd } = await tmdbWebArt(c.name, await about);
  void sheet.backdrop(bd.replace("/w1280/", "/w1920_and_h800_multi_faces/"));
}

/** Providers write on their posters: the official one takes the place of theirs. */
export async function cleanPoster(sheet: Sheet): Promise<void> {
  if (!opt("cleanPoster")) return;
  await sleep(700);
  const box = $(".dpo", sheet.el)!;
  if (!box.isConnected) return;
  const { po } = await tmdbWebArt(sheet.c.name, await sheet.about);
  if (!po || !box.isConnected) return;
  const img = new Image();
  img.alt = "";
  img.decoding = "async";
  img.onload = () => {
    box.append(img);
    box.classList.add("li");
  };
  img.src = imgSrc(po, 600);
}

/** What others know of a title of which the provider says nothing. `year`: as the provider tells it. */
export async function morePlot(sheet: Sheet, year: string): Promise<Synopsis> {
  const { name } = sheet.c;
  const about = { ...(await sheet.about), ...(year && { year }) };
  return cached(name, about) ?? find(name, about);
}
