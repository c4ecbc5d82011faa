import { vi } from "vitest";

/** What the television's window in front offers. One that was closed fades away for a moment. */
export const entries = (sel = ""): string[] =>
  [...document.querySelectorAll(`.layer:not([inert]) .it${sel} b`)].map((b) => b.textContent);

/** Chooses one of them with the arrows. Each press has a turn of its own: a new window may not have the keys yet. */
export async function choose(label: string): Promise<void> {
  const press = (key: string) => globalThis.__tvKey(key, 0);
  await vi.waitUntil(() => entries().includes(label) && entries(".f").length);
  for (const _ of entries()) press("up");
  const there = () => {
    if (entries(".f")[0] === label) return true;
    press("down");
  };
  await vi.waitUntil(there, { timeout: 60_000, interval: 5 });
  press("ok");
}
