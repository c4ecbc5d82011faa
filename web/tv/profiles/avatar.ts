import "../../css/tv/profiles.css";
import { AVATARS } from "../../js/lib/kids";
import { isPicture } from "../../js/lib/profile";
import type { Profile } from "../../js/types/state";
import { html, type Markup } from "../../js/util";
import { imgSrc, opt, saveNow, setOpt } from "../data";
import { validHex } from "../theme";
import { type ChoiceItem, choose, toast } from "../ui";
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

/** A profile as one chooses it: its circle, its name, and what is special about it. */
export function person(
  p: Profile,
  i: number,
  note = p.kids ? "Enfant" : p.lock ? "🔒 Verrouillé" : "",
): Markup {
  const color = validHex(p.color) ? p.color : "#ff8a3d";
  return html`<div class="it pf" style="--c:${color};--i:${i}">
    <div class="pf-av">${avHtml(p, profiles().length > 1)}</div><b translate="no">${p.name}</b><small>${note}</small>
  </div>`;
}

/** The same in a list of choices. */
export const choiceOf = (p: Profile): Pick<ChoiceItem, "l" | "own" | "color" | "img"> => ({
  l: `${isEmoji(p.av) ? `${p.av}  ` : ""}${p.name}${p.lock ? "  🔒" : ""}`,
  own: true,
  color: p.color,
  ...(p.av === PHOTO && gPhoto() && { img: gPhoto() }),
});

export const avatarName = ({ av }: Profile): string => {
  if (av === PHOTO) return "Photo du compte Google";
  return isPicture(av) ? "" : av || "Initiales";
};

/** Has the user choose how a profile looks. */
export async function pickAvatar(id = cur().id): Promise<boolean> {
  const p = profiles().find((other) => other.id === id) ?? cur();
  const photo = await fetchGPhoto();
  const l = "Photo du compte Google";
  const choices: ChoiceItem<string | null>[] = [
    photo
      ? { l, d: "Celle de votre compte, mise à jour automatiquement", img: photo, v: PHOTO }
      : { l, d: "Connectez-vous à Google (menu Compte) pour l'utiliser", icon: "user", v: null },
    { l: "Initiales", d: (p.name[0] ?? "?").toUpperCase(), icon: "edit", v: "" },
    ...AVATARS.map((emoji) => ({ l: `${emoji}   Avatar`, v: emoji })),
  ];
  const av = await choose(`Photo de « ${p.name} »`, choices, p.av ?? "", { wide: true });
  if (av === undefined || av === null) return false;
  changeProfile(p, { av });
  toast("Photo du profil changée", "ok", 2000);
  return true;
}
