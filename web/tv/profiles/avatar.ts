import "../../css/tv/profiles.css";
import { SIGNS } from "../../js/lib/avatars";
import { isPicture, UNNAMED } from "../../js/lib/profile";
import type { Profile } from "../../js/types/state";
import { $, html, type Markup } from "../../js/util";
import { imgSrc, opt, saveNow, setOpt } from "../data";
import { validHex } from "../theme";
import { ask, type ChoiceItem, Layer, Menu, pushLayer, toast } from "../ui";
import { changeProfile, cur, profiles } from "./who";

/** Stands for the photo of the Google account. */
const PHOTO = "@g";

/** The way to the photo of the account; empty without one. */
export const gPhoto = (): string => imgSrc(opt("gPhoto"), 300);

/** Asks the account for its photo. Without an answer the one that is known stays. */
export async function fetchGPhoto(): Promise<string> {
  const photo = await globalThis.gsync?.photo?.().catch(() => "");
  if (photo && photo !== opt("gPhoto")) {
    void setOpt("gPhoto", photo);
    saveNow();
  }
  return gPhoto();
}

/** First letters of the first two words, and the application's own for a profile without a name. */
const letters = (name: string): string => {
  const words = name.trim().split(/\s+/).slice(0, 2);
  const first = words.map((word) => [...word][0] ?? "");
  return first.join("").toUpperCase() || "V";
};

const isEmoji = (av?: string): av is string => !!av && av !== PHOTO && !isPicture(av);

/** What stands in the circle of a profile. Who is alone has the account's photo, unless he chose otherwise. */
export function avHtml({ av, name }: Profile, several: boolean, initials = letters(name)): Markup {
  if (isPicture(av)) return html`<img src="${av}" alt="">`;
  if (isEmoji(av)) return html`<i>${av}</i>`;
  const photo = av === PHOTO || (!av && !several) ? gPhoto() : "";
  // The letters show until the photo is there, and without a network.
  return html`<span>${initials}</span>${photo && html`<img src="${photo}" alt="" referrerpolicy="no-referrer">`}`;
}

const colorOf = ({ color }: Profile): string => (validHex(color) ? color : "#ff8a3d");

/** A profile as one chooses it: its circle, its name, and what is special about it. */
export function person(
  p: Profile,
  i: number,
  note = p.kids ? "Enfant" : p.lock ? "🔒 Verrouillé" : "",
): Markup {
  return html`<div class="it pf" style="--c:${colorOf(p)};--i:${i}">
    <div class="pf-av">${avHtml(p, profiles().length > 1)}</div><b ${p.name !== UNNAMED && html`translate="no"`}>${p.name}</b><small>${note}</small>
  </div>`;
}

/** The same in a list of choices. */
export const choiceOf = (p: Profile): Pick<ChoiceItem, "l" | "own" | "color" | "img"> => ({
  l: `${isEmoji(p.av) ? `${p.av}  ` : ""}${p.name}${p.lock ? "  🔒" : ""}`,
  ...(p.name !== UNNAMED && { own: true }),
  color: p.color,
  ...(isPicture(p.av) ? { img: p.av } : p.av === PHOTO && gPhoto() && { img: gPhoto() }),
});

export const avatarName = ({ av }: Profile): string => {
  if (av === PHOTO) return "Photo du compte Google";
  return isPicture(av) ? "" : av || "Initiales";
};

/** Has the user choose how a profile looks. */
export async function pickAvatar(id = cur().id): Promise<boolean> {
  const p = profiles().find((other) => other.id === id) ?? cur();
  const faces: [av: string, name: string][] = [["", "Initiales"], ...SIGNS.map(([...sign]) => sign)];
  if (await fetchGPhoto()) faces.unshift([PHOTO, "Photo Google"]);
  const layer = new Layer(
    "dlg",
    html`<div class="box faces">
      <header><h2>${`Photo de « ${p.name} »`}</h2></header>
      <div class="pfs">${faces.map(
        ([av, name]) =>
          html`<div class="it pf" style="--c:${colorOf(p)}"><div class="pf-av">${avHtml({ ...p, av }, true)}</div><b>${name}</b></div>`,
      )}</div>
    </div>`,
  );
  const av = await ask<string>(layer, (end) => {
    const menu = layer.zone(
      "list",
      new Menu($(".pfs", layer.el)!, { dir: "h", ok: (i) => end(faces[i]![0]) }),
    );
    pushLayer(layer);
    menu.i = Math.max(
      0,
      faces.findIndex(([face]) => face === (p.av ?? "")),
    );
    layer.focus("list");
  });
  if (av === undefined) return false;
  changeProfile(p, { av });
  toast("Photo du profil changée", "ok", 2000);
  return true;
}
