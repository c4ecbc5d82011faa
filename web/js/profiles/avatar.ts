import { tell } from "../changes";
import { cloud, sync } from "../devices";
import { AVATARS } from "../lib/kids";
import { isPicture } from "../lib/profile";
import { curProfile, S, save } from "../store";
import type { MenuPlace } from "../types/ctx";
import type { Profile } from "../types/state";
import { pop, toast } from "../ui";
import { chooseFile, html, initials, type Markup, sleep } from "../util";

/* What stands for a profile: a photo, a picture, a sign or initials. */

/** The account's photo. */
export const PHOTO = "@g";
/** Signs are short; what another version may have stored besides isn't to be shown as text. */
const isSign = (av?: string): av is string => !!av && av !== PHOTO && av.length < 16;

export function avTxt({ av, name }: Profile): Markup {
  const photo = (av === PHOTO || (!av && S.profiles.length < 2)) && cloud.photo();
  if (photo) return html`<img src="${photo}" alt="" referrerpolicy="no-referrer">`;
  if (isPicture(av)) return html`<img src="${av}" alt="">`;
  return isSign(av) ? html`<i>${av}</i>` : html`${initials(name)}`;
}

/** The round picture of a profile, on its colour. */
export function avatar(p: Profile): Markup {
  const color = /^#[\da-f]{6}$/i.test(p.color) ? p.color : "#ff8a3d";
  return html`<span class="pav" style="--c:${color}" aria-hidden="true">${avTxt(p)}</span>`;
}

const SIDE = 192;

/** The middle of a picture, small enough to travel with the profile. Rejects for what isn't a picture. */
export async function square(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file);
  const { width, height } = picture;
  const side = Math.min(width, height);
  const canvas = Object.assign(document.createElement("canvas"), { width: SIDE, height: SIDE });
  const pen = canvas.getContext("2d")!;
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE);
  picture.close();
  const webp = canvas.toDataURL("image/webp", 0.82);
  return isPicture(webp) && webp.includes("webp") ? webp : canvas.toDataURL("image/jpeg", 0.82);
}

async function ownPicture(): Promise<string | undefined> {
  const file = await chooseFile("image/*");
  if (!file) return;
  try {
    return await square(file);
  } catch {
    toast("Image illisible", "err");
  }
}

/** Lets the user choose an avatar. Settles when he has, or has left it. */
export async function avatarMenu(
  p = curProfile(),
  place: MenuPlace = { x: innerWidth / 2 - 120, y: 80 },
): Promise<void> {
  // The account's own photo is one choice of many: nobody waits long for it.
  await Promise.race([cloud.fetchPhoto().catch(() => {}), sleep(700)]);
  const { av = "" } = p;
  let choice: string | undefined | Promise<string | undefined>;
  const entry = (label: string, value: string, icon?: string, cls?: string) => ({
    label,
    ...(icon && { icon }),
    ...(cls && { cls }),
    on: av === value,
    fn: () => {
      choice = value;
    },
  });
  await pop(
    [
      { hdr: `Avatar de « ${p.name} »` },
      ...(cloud.photo() ? [entry("Photo du compte Google", PHOTO, "user")] : []),
      {
        label: "Une image de mon appareil…",
        icon: "camera",
        on: isPicture(av),
        fn: () => {
          choice = ownPicture();
        },
      },
      entry("Initiales", "", "edit"),
      ...AVATARS.map((sign) => entry(sign, sign, "", "pav-sign")),
      { sep: true },
      { label: "Annuler", icon: "x" },
    ],
    place,
  );
  const chosen = await choice;
  if (chosen === undefined) return;
  p.av = chosen;
  save();
  sync.soon(1500);
  tell("profile");
}
