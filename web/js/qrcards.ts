import "../css/qrcards.css";
import { html, type Markup, qrCode } from "./util";

/** The addresses at which a phone finds this PC, each with its QR code; `what` says what is done there. */
export async function qrCards(urls: readonly string[], what: string): Promise<Markup> {
  const codes = await Promise.all(urls.map(qrCode));
  return html`<div class="qrcards">${codes.map(
    (code, i) => html`<figure>
      ${code}
      <figcaption><b>Scannez avec votre téléphone</b><span>${what}</span><code>${urls[i]}</code></figcaption>
    </figure>`,
  )}</div>`;
}
