import { lastPicture, type Snapshot } from "./js/lib/snapshot";
import { enlarge } from "./js/page/enlarge";

/*
 * Runs while the television's page is read: the screen that opens is shown as it was last seen, a second before it can be
 * drawn. The program itself begins after that.
 */

declare global {
  /** When the picture was shown, by the page's own clock. */
  var __snapAt: number | undefined;
}

interface Policy {
  createHTML(s: string): string;
}

const boot = document.getElementById("boot");

function show({ css, cls, data, z, html }: Snapshot): void {
  const { trustedTypes: factory } = globalThis as {
    trustedTypes?: { createPolicy(name: string, rules: Policy): Policy };
  };
  document.documentElement.style.cssText = css;
  document.body.className = cls;
  Object.assign(document.body.dataset, data);
  // A PC's own scripts come with the program. Its window is measured when the page has been laid out anyway.
  if (globalThis.appx) appx!.zoom?.(z);
  else requestAnimationFrame(() => enlarge(Math.round(1920 / z)));
  const el = document.createElement("div");
  el.id = "snap";
  el.setAttribute("aria-hidden", "true");
  const own = { createHTML: (s: string) => s };
  el.innerHTML = (factory?.createPolicy("snap", own) ?? own).createHTML(html);
  document.body.append(el);
  // Where nobody has seen it there is nothing to fade.
  if (boot) {
    if (performance.getEntriesByType("paint").length) boot.classList.add("gone");
    else boot.hidden = true;
  }
  globalThis.__snapAt = performance.now();
  globalThis.VynAndroid?.booted?.();
}

/** Completes the picture, and takes the program out of its template, which sets it going: a PC's own scripts first. */
function begin(): void {
  for (const later of document.querySelectorAll<HTMLTemplateElement>("#snap template"))
    later.replaceWith(later.content);
  const program = document.querySelector<HTMLTemplateElement>("#program");
  if (!program) return;
  for (const script of program.content.querySelectorAll("script")) script.async = false;
  program.replaceWith(program.content);
}

addEventListener("DOMContentLoaded", () => {
  if (!globalThis.__snapAt) return begin();
  requestAnimationFrame(() => setTimeout(begin));
  // A page that nobody sees draws nothing.
  setTimeout(begin, 1000);
});

try {
  const snap = lastPicture(localStorage);
  if (snap) show(snap);
} catch {
  // The start goes on without it.
}
if (!globalThis.__snapAt) {
  // Behind the last picture nobody sees it, and the browser would still ask for it.
  const sign = boot?.querySelector("template");
  sign?.replaceWith(sign.content);
}
