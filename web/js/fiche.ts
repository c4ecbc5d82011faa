import "./fiche.css";
import { watchRest } from "./fiche/warm";
import { installWindow } from "./fiche/window";

/* Trailers and pictures of title sheets on the PC and phone face, and what is prepared before one opens. The sheet itself is `details`. */

export { autoTrailer, haltTrailer, stopAuto } from "./fiche/auto";
export { heroHtml, setBackdrop, softBg } from "./fiche/band";
export { ficheWarm, infoOf, providerTells, titleYear, trailersFor } from "./fiche/warm";
export { endTrailers, openPage, trailer } from "./fiche/window";

export function init(): void {
  installWindow();
  watchRest();
}
