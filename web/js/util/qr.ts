import type { Markup } from "./markup";
import { html } from "./markup";

/** A QR code as a drawing, which takes the size of its place. What draws it is loaded with the first one. */
export async function qrCode(text: string): Promise<Markup> {
  const { encode } = await import("uqr");
  const { data, size } = encode(text, { border: 2 });
  const dots = data.flatMap((row, y) => row.map((on, x) => (on ? `M${x} ${y}h1v1h-1z` : "")));
  return html`<svg viewBox="0 0 ${size} ${size}" shape-rendering="crispEdges" role="img" aria-label="QR code"><path d="${dots.join("")}"/></svg>`;
}
