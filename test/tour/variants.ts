import { createHash } from "node:crypto";
import type { Face } from "../../host/room";

/** The parental code of those who have one. */
export const CODE = "1234";
const PIN = `tour:${createHash("sha256").update(`tour:${CODE}`).digest("hex")}`;

const LOCKED = ["XXX | ADULTES 18+", "XXX | FILMS ADULTES", "FR | INFO"];

export interface Variant {
  /** The faces that have it; both by default. */
  face?: Face;
  /** What the device remembers otherwise than the plain one. */
  state?: object;
  options?: object;
  phone?: true;
}

export const SCREENS = {
  tv: { viewport: { width: 1920, height: 1080 }, deviceScaleFactor: 0.5 },
  pc: { viewport: { width: 1440, height: 900 }, deviceScaleFactor: 1 },
  phone: { viewport: { width: 390, height: 844 }, deviceScaleFactor: 1, isMobile: true, hasTouch: true },
};

/** The ways in which people have the program. */
export const VARIANTS: Record<string, Variant> = {
  plain: {},
  locked: { state: { pin: PIN, lock: LOCKED } },
  child: {
    state: {
      pin: PIN,
      lock: LOCKED,
      prof: "kid",
      profiles: [
        { id: "p0", name: "Camille", color: "#ff8a3d", kids: false },
        { id: "kid", name: "Zoé", color: "#4db6ac", kids: true },
      ],
    },
  },
  english: { options: { lang: "en" } },
  phone: { face: "pc", phone: true },
};
