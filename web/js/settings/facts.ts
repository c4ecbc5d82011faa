import { S } from "../store";
import { count, fmtBytes, s } from "../util";

/* What only the host can tell of what rows are about. It is asked when they are drawn. */

const told = { images: "", folder: "", program: [] as string[] };

/** How many pictures the host keeps, and what room they take. */
export const images = (): string => told.images;

export const recFolder = (): string => S.rdir || `${told.folder || "Vidéos\\Vyn-IPTV"} (par défaut)`;

/** What the application runs on, and how it is installed. */
export const program = (): readonly string[] => told.program;

/** Asks anew, but for what stays the same. Settles when everything is there, or can't be had. */
export async function learn(): Promise<void> {
  const [pictures, room, info] = await Promise.all([
    globalThis.appx?.imgStats?.().catch(() => undefined),
    globalThis.rec?.space?.().catch(() => undefined),
    told.program.length ? undefined : globalThis.appx?.info?.().catch(() => undefined),
  ]);
  told.images = pictures ? `${count(pictures.n)} image${s(pictures.n)} · ${fmtBytes(pictures.bytes)}` : "";
  told.folder = room?.dir ?? "";
  if (info)
    told.program = [...(info.node ? [`Node.js ${info.node}`] : []), ...(info.portable ? ["portable"] : [])];
}
