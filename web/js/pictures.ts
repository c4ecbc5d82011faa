import { pictureSrc } from "../common/looks/pictures";
import { picture } from "./poster";
import { opt } from "./store";
import type { Markup } from "./util";

const scale = (): number =>
  (devicePixelRatio > 1.4 ? 2 : 1) * (document.body.classList.contains("lite") ? 0.7 : 1);

/** Pictures of the catalogue and of the outside, as this device shows them. */
export const pictures = {
  src(url: string | undefined, width = 0): string {
    const host = opt("imgCache") && globalThis.appx;
    const cache = host && (host.imgScheme && !globalThis.android ? "vynimg://i/" : "/img");
    return pictureSrc(url, width, cache, scale);
  },
  /** One that loads when it comes near; nothing without an address. */
  logo: (url: string | undefined, width = 220): Markup | null =>
    url ? picture(pictures.src(url, width)) : null,
};
