import { saverHtml, saverPaint } from "../../js/lib/saverview";
import type { Weather } from "../../js/types/ctx";

/** Covers the page with the screensaver's clock. It answers the function that takes it away. */
export function coverPage(weatherNow?: () => Promise<Weather | null>): () => void {
  const face = Object.assign(document.createElement("div"), { id: "saver", ariaHidden: "true" });
  face.append(saverHtml());
  document.body.append(face);
  let weather: Weather | null = null;
  let turn = 0;
  const paint = () => {
    const moves = turn++ % 3 === 0;
    saverPaint(face, weather, moves);
    // The face may stay for days: the weather changes meanwhile.
    if (!moves) return;
    weatherNow?.()
      .then((w) => {
        weather = w;
        saverPaint(face, w, false);
      })
      .catch(() => {});
  };
  paint();
  const painting = setInterval(paint, 20_000);
  return () => {
    clearInterval(painting);
    face.remove();
  };
}
