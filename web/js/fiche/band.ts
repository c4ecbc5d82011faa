import { blend, colorIn, miniature } from "../lib/color";
import { breathe } from "../pacing";
import { pictures } from "../pictures";
import { opt } from "../store";
import { $, html, ic, type Markup } from "../util";

/* The picture behind a sheet, and the colours of the whole sheet. */

/** The top of a sheet, behind all the rest: a picture, and the place of the trailer with its buttons. */
export const heroHtml = (): Markup =>
  html`<div id="dbd" class="dbd"><div class="dim"></div><div id="dtv"></div></div>
  <button type="button" id="dmu" class="tctl" hidden title="Couper / remettre le son" aria-label="Couper / remettre le son"></button>
  <button type="button" id="dst" class="tctl" hidden title="Arrêter la bande-annonce">${ic("x", 18)}<span>Arrêter</span></button>`;

/** The way to the picture behind a sheet. */
export const backdropSrc = (url: string): string => pictures.src(url, 1280);

/** Shows a picture in the top of the sheet `D` once it is there. False when it can't be had. */
export async function setBackdrop(D: HTMLElement, url: string): Promise<boolean> {
  const band = $("#dbd", D);
  if (!band || !url) return false;
  if (band.dataset["u"] === url) return true;
  band.dataset["u"] = url;
  const img = Object.assign(new Image(), { className: "big", alt: "", referrerPolicy: "no-referrer" });
  img.src = backdropSrc(url);
  try {
    await img.decode();
  } catch {
    // Whoever asks again tries again.
    if (band.dataset["u"] === url) delete band.dataset["u"];
    return false;
  }
  if (!band.isConnected || band.dataset["u"] !== url) return false;
  const old = $(".big", band);
  if (old) old.replaceWith(img);
  else $(".dim", band)!.append(img);
  // A frame later, so that it fades in.
  requestAnimationFrame(() => D.classList.add("hasbd"));
  return true;
}

/** A picture so small that the page, which makes it large again, shows its colours only. No filter costs less. */
function small(drawn: HTMLCanvasElement): string {
  const canvas = Object.assign(document.createElement("canvas"), { width: 24, height: 36 });
  const surface = canvas.getContext("2d")!;
  surface.filter = "blur(1.5px) saturate(1.5)";
  surface.drawImage(drawn, -2, -2, 28, 40);
  return canvas.toDataURL("image/jpeg", 0.7);
}

type Colours = [picture: string, main: string | null];
const MOST = 200;
const known = new Map<string, Colours>();

async function read(url: string): Promise<Colours> {
  const drawn = await miniature(url);
  const main = colorIn(drawn);
  await breathe();
  return [small(drawn), main];
}

/** What a poster leaves to a sheet; nothing when it can't be read. */
async function coloursOf(url: string): Promise<Colours | undefined> {
  const found = known.get(url) ?? (await read(url).catch(() => undefined));
  if (known.size >= MOST) known.clear();
  if (found) known.set(url, found);
  return found;
}

/**
 * Shows a poster out of focus behind the top of the sheet `D`, until there is a better picture, and gives all the rest a
 * shade of its colours if the user wants that. Without an address the sheet is plain.
 */
export async function softBg(D: HTMLElement, url: string): Promise<void> {
  D.classList.remove("tint", "sbgx");
  for (const name of ["--pbg", "--deep", "--paper"]) D.style.removeProperty(name);
  if (!url) return;
  const { id } = D.dataset;
  const found = await coloursOf(url);
  if (D.dataset["id"] !== id) return;
  // What can't be read may still be shown.
  const [picture, main] = found ?? [url, null];
  D.style.setProperty("--pbg", `url(${JSON.stringify(picture)})`);
  D.classList.toggle("sbgx", !found);
  if (!main || !opt("posterTint")) return;
  D.style.setProperty("--deep", blend(main, "#06070c", 0.15));
  D.style.setProperty("--paper", blend(main, "#fbf9f6", 0.08));
  D.classList.add("tint");
}
