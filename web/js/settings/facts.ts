import { S } from "../store";
import { fmtBytes } from "../util";

/* What only the host can tell of what rows are about. It is asked when they are drawn. */

const told = { images: "", folder: "" };

/** How many pictures the host keeps, and what room they take. */
export const images = (): string => told.images;

export const recFolder = (): string => S.rdir || `${told.folder || "Vidéos\\Vyn-IPTV"} (par défaut)`;

/** Asks anew. Settles when everything is there, or can't be had. */
export async function learn(): Promise<void> {
  const [pictures, room] = await Promise.all([
    globalThis.appx?.imgStats?.().catch(() => undefined),
    globalThis.rec?.space?.().catch(() => undefined),
  ]);
  told.images = pictures ? `${pictures.n} image(s) · ${fmtBytes(pictures.bytes)}` : "";
  told.folder = room?.dir ?? "";
}
