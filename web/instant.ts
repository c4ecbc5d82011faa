import { lastPicture, type Snapshot } from "./js/lib/snapshot";

/*
 * Runs while the television's page is read, before its modules: the screen that opens is shown as it was last seen, a
 * second before it can be drawn.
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

try {
  const snap = lastPicture(localStorage);
  if (snap) show(snap);
} catch {
  // The start goes on without it.
}
