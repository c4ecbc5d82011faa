import { lastPicture, type Snapshot } from "./js/lib/snapshot";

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

function show({ css, cls, data, z, html }: Snapshot): void {
  const { trustedTypes: factory } = globalThis as {
    trustedTypes?: { createPolicy(name: string, rules: Policy): Policy };
  };
  document.documentElement.style.cssText = css;
  document.body.className = cls;
  Object.assign(document.body.dataset, data);
  globalThis.appx?.zoom?.(z);
  const el = document.createElement("div");
  el.id = "snap";
  el.setAttribute("aria-hidden", "true");
  const own = { createHTML: (s: string) => s };
  el.innerHTML = (factory?.createPolicy("snap", own) ?? own).createHTML(html);
  document.body.append(el);
  document.getElementById("boot")?.classList.add("gone");
  globalThis.__snapAt = performance.now();
  globalThis.VynAndroid?.booted?.();
}

/** Takes the program's modules out of their template, which sets them going. */
function begin(): void {
  const program = document.querySelector<HTMLTemplateElement>("#program");
  program?.replaceWith(program.content);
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
