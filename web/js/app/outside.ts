import { isStream } from "../lib/streams";
import { asIs } from "../lib/translate";
import { opt, S } from "../store";
import { pop, toast, whileHere } from "../ui";
import { connFree, fromProvider } from "./connections";
import { later } from "./ctx";
import { outsideUrl, stopPlayer } from "./play";
import { st } from "./state";
import { player, V } from "./video";

/* Where a picture can go besides the page: a file, a small window, another player, another device. */

const WINDOWS = "Disponible dans l'application Windows";

/** Keeps the picture as a file. */
export async function screenshot(): Promise<void> {
  const shot = globalThis.appx?.shot;
  if (!shot) return toast(WINDOWS, "warn");
  // The host looks at its window, whose pixels know nothing of the page's zoom.
  const zoom = globalThis.appx?.zoom ? (S.z || 1) * (opt("tvMode") ? 1.3 : 1) : 1;
  const { x, y, width, height } = V.getBoundingClientRect();
  const file = await shot({
    x: Math.round(x * zoom),
    y: Math.round(y * zoom),
    width: Math.round(width * zoom),
    height: Math.round(height * zoom),
  }).catch(() => null);
  if (!file) return toast("Capture impossible", "err");
  // A folder leads to all others, and so to the recordings.
  const reveal = later.kids() ? undefined : globalThis.rec?.show;
  const folder = file.replace(/[\\/][^\\/]*$/, "");
  toast(
    `Capture enregistrée dans ${folder}`,
    "ok",
    reveal && { action: { label: "Afficher", fn: () => void reveal(file) } },
  );
}

/** The whole application becomes a small window with the picture, or is itself again. */
export async function setMini(on: boolean): Promise<void> {
  const mini = globalThis.appx?.mini;
  if (!mini) return;
  try {
    await mini(on);
  } catch {
    if (on) return toast("Mini-lecteur indisponible pour l'instant", "warn");
  }
  // Where the host has no window to shrink, the picture floats in one of its own and the page stays as it is.
  const floats = !!document.pictureInPictureElement;
  document.body.classList.toggle("mini", on && !floats);
  if (!on || floats) return;
  later.stopAuto();
  toast("Mini-lecteur : double-clic sur l'image pour revenir", "info");
}

/** The address as other players understand it: a portal's reference stands for one that it gives on request. */
export const resolved = async (url: string): Promise<string> => (await globalThis.__stkResolve?.(url)) ?? url;

/** Where no other player may go on: it would know nothing of a child's limits. */
function staysHere(): boolean {
  if (later.kids()) toast("Indisponible sur un profil enfant", "warn");
  return later.kids();
}

/** Opens an address in another player. */
export async function extOpen(url: string): Promise<void> {
  if (staysHere()) return;
  const { ext } = globalThis;
  if (!ext || !url) return;
  let address = "";
  try {
    address = await resolved(url);
  } catch {}
  if (!isStream(address)) return toast("Cette adresse ne s'ouvre pas dans un autre lecteur", "warn");
  if (await ext(address).catch(() => false)) {
    // A pause keeps the connection, which the other player asks for once it is there.
    if (fromProvider() && !connFree()) stopPlayer();
    else V.pause();
    toast("Ouverture dans le lecteur externe…");
  } else toast("VLC est introuvable : installez-le gratuitement depuis videolan.org", "warn");
}

/** Sends what plays to a device of the network. */
export async function castMenu(anchor?: Element): Promise<void> {
  if (staysHere()) return;
  const cast = globalThis.appx?.cast;
  if (!cast?.scan || !cast.play) return toast(WINDOWS, "warn");
  if (!player.item) return toast("Lancez d'abord une chaîne ou un film", "warn");
  toast("Recherche des appareils Chromecast…");
  const isHere = whileHere();
  const found = await cast.scan().catch((e: Error) => ({ ok: false, error: e.message, devices: [] }));
  if (!found.ok) return toast(found.error || "Recherche impossible", "err");
  if (!found.devices?.length) return toast("Aucun appareil Chromecast trouvé sur le réseau", "warn");
  if (!isHere()) return;
  const send = (host: string, device: string) => async () => {
    // Another one may play by now.
    const item = player.item;
    if (!item) return;
    st.nCast = 1;
    try {
      const url = await resolved(outsideUrl());
      const answer = await cast.play!({ host, url, title: item.name, live: item.live });
      if (!answer.ok) throw new Error(answer.error);
      V.pause();
      toast(`Lecture lancée sur ${device}`, "ok");
    } catch (e) {
      st.nCast = 0;
      toast(`Échec : ${(e as Error).message}`, "err");
    }
  };
  pop(
    [
      { hdr: "Envoyer vers" },
      ...found.devices.map((d) => ({ label: asIs(d.name), icon: "cast", fn: send(d.host, d.name) })),
      { sep: true },
      {
        label: "Arrêter la diffusion",
        icon: "stop",
        fn() {
          st.nCast = 0;
          cast.stop?.().catch(() => {});
        },
      },
    ],
    anchor && { anchor },
  );
}
