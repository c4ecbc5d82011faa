import { afterPicture } from "./pacing";
import { $$, html, type Markup } from "./util";

/** A picture that loads when it comes near. */
export const picture = (src: string): Markup =>
  html`<img src="${src}" loading="lazy" decoding="async" referrerpolicy="no-referrer" alt="">`;

/** A poster with what lies on it. Without a picture it shows the title. */
export const poster = (src: string, title: string, ...more: (Markup | false | null)[]): Markup =>
  html`<span class="po ${!src && "noimg"}">${src && picture(src)}<span translate="no" class="ini">${title}</span>${more}</span>`;

const dropped: Element[] = [];

/** Takes an element out of the page. Its pictures that are still to come would keep those in view waiting. */
export function drop(el: Element): void {
  el.remove();
  if (dropped.push(el) > 1) return;
  afterPicture(() => {
    // Chromium keeps a picture for ever that loses the attribute outside of the page.
    for (const gone of dropped.splice(0))
      for (const img of $$<HTMLImageElement>("img", gone)) if (!img.complete) img.src = "";
  });
}

/** A picture that is there, and can be shown at once. */
export async function loaded(src: string): Promise<HTMLImageElement | undefined> {
  const img = Object.assign(new Image(), { alt: "", referrerPolicy: "no-referrer", src });
  return img.decode().then(
    () => img,
    () => undefined,
  );
}
