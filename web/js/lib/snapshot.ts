import { BOOT_KEY, BOOT_WINDOW } from "./bootguard";
import { WEEK } from "./units";

/** A television's first screen as it was last seen, to be looked at until it is drawn anew. */
export interface Snapshot {
  v: 1;
  /** When it was taken. */
  at: number;
  /** The colours on the page's root, the classes and attributes of its body, and the size of the interface. */
  css: string;
  cls: string;
  data: DOMStringMap;
  z: number;
  /** The screen, and its markup with that of the rail before it. */
  p: string;
  html: string;
}

/** Where the user was when he left, for a start soon after. */
export interface ResumeNote {
  p?: string;
  /** The title whose sheet was open. */
  d?: string;
  at: number;
}

export const SNAP_KEY = "tvSnap";
export const NOTE_KEY = "vynResume";
/** For how long a note counts. */
export const RESUMES = 30 * 60_000;

/**
 * The picture that fits the start under way: the screen that it shows is the one about to open. Nothing also when
 * launches failed lately, in case that was its fault. It is then gone.
 */
export function lastPicture(
  store: Pick<Storage, "getItem" | "removeItem">,
  now = Date.now(),
): Snapshot | undefined {
  const read = (key: string) => JSON.parse(store.getItem(key) ?? "null");
  try {
    const snap: Snapshot | null = read(SNAP_KEY);
    if (!snap?.html || now - snap.at > WEEK) return undefined;
    const note: ResumeNote | null = read(NOTE_KEY);
    if (note && now - note.at < RESUMES && note.p !== snap.p) return undefined;
    const failed: number[] = read(BOOT_KEY) ?? [];
    if (!failed.some((at) => now - at < BOOT_WINDOW)) return snap;
    store.removeItem(SNAP_KEY);
  } catch {
    // What can't be read is written anew before long.
  }
  return undefined;
}
