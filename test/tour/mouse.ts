import type { Page } from "playwright-core";
import type { Choice, Hand } from "./hand";

/* The PC by its mouse, the phone by a finger. */

/** So many pages further down it looks: lists have thousands. */
const MOST = 4;

/** Something that can be pressed. */
interface Spot {
  name: string;
  key: string;
  /** It stands in the bar that leads everywhere. */
  isPart: boolean;
  /** It has a menu of its own. */
  isItem: boolean;
}

/** Runs in the page: what can be pressed, each kind once; or the middle of the one with the key `want`. */
function spots(want?: string): Spot[] | [x: number, y: number] | undefined {
  const { front, tidy, kind } = tourEyes;
  const PRESSED =
    "button, a[href], summary, select, input, [role=button], [role=tab], [role=switch], [role=menuitem], [role=option], [data-id], [tabindex='0']";
  const found = new Map<string, Spot>();
  const over = front();
  const scrolled = [...over.querySelectorAll("*")].filter((el) => el.scrollHeight > el.clientHeight);
  const tops = scrolled.map((el) => el.scrollTop);
  for (const el of over.querySelectorAll<HTMLElement>(PRESSED)) {
    if (!el.checkVisibility() || el.matches(":disabled")) continue;
    const label = el.ariaLabel || el.title || (el as HTMLInputElement).placeholder || "";
    const about = el.parentElement?.closest("[id]")?.id ?? "";
    const key = `${about} ${el.localName}.${el.classList[0] ?? ""} ${kind(el) || label.replace(/\d+/g, "#")}`;
    if (want ? want !== key : found.has(key)) continue;
    el.scrollIntoView({ block: "nearest" });
    const { x, y, width, height } = el.getBoundingClientRect();
    const middle = [x + width / 2, y + Math.min(height / 2, 40)] as [number, number];
    const hit = document.elementFromPoint(...middle);
    if (!hit || !(el.contains(hit) || hit.contains(el))) continue;
    if (want) return middle;
    const own = tidy(el.querySelector("b, span, h3")?.textContent) || tidy(el.textContent);
    found.set(key, {
      name: (own || label || el.id || el.className).slice(0, 40),
      key,
      isPart: over === document.body && !!el.closest("body > header"),
      isItem: !!el.closest("[data-id], #gl"),
    });
  }
  for (const [i, el] of scrolled.entries()) el.scrollTop = tops[i]!;
  return want ? undefined : [...found.values()];
}

/**
 * Runs in the page: shows what is `page` pages further down in the largest part that scrolls, after all others went up.
 * It answers how many pages that has.
 */
function scroll(page: number): number {
  const scrolling = [...tourEyes.front().querySelectorAll("*")].filter(
    (el) => el.scrollHeight > el.clientHeight + 40 && /auto|scroll/.test(getComputedStyle(el).overflowY),
  );
  for (const el of scrolling) el.scrollTop = 0;
  const size = (el: Element) => el.clientWidth * el.clientHeight;
  const [main] = scrolling.sort((a, b) => size(b) - size(a));
  if (!main) return 0;
  main.scrollTop = page * main.clientHeight * 0.9;
  return Math.ceil((main.scrollHeight - main.clientHeight) / (main.clientHeight * 0.9));
}

export function mouse(page: Page, finger: boolean): Hand {
  async function click(key: string, button: "left" | "right" = "left"): Promise<void> {
    const at = (await page.evaluate(spots, key)) as [number, number] | undefined;
    if (!at) return;
    if (finger && button === "left") await page.touchscreen.tap(...at);
    else await page.mouse.click(...at, { button });
  }
  const undo = () => page.evaluate(scroll, 0);
  const seen = async () => (await page.evaluate(spots, undefined)) as Spot[];
  const choice = ({ name, key }: Spot): Choice => ({ name, key, press: () => click(key), undo });
  const menu = ({ name, key }: Spot): Choice => ({
    name: `${name} ☰`,
    key: `${key} ☰`,
    press: () => click(key, "right"),
    undo,
  });

  return {
    parts: async () => (await seen()).filter(({ isPart }) => isPart).map(choice),
    async choices() {
      const pages = Math.min(MOST, await page.evaluate(scroll, 0));
      const about = await page.evaluate(() => {
        const { front, tidy } = tourEyes;
        return [...front().querySelectorAll("h1, h2")].map((el) => tidy(el.textContent)).join();
      });
      const further = Array.from({ length: pages }, (_, i): Choice => {
        const name = "⇟".repeat(i + 1);
        return {
          name,
          key: `${about} ${name}`,
          looks: true,
          press: () => page.evaluate(scroll, i + 1),
          undo,
        };
      });
      const there = await seen();
      return [
        ...further,
        ...there.flatMap((spot) => (spot.isItem ? [choice(spot), menu(spot)] : [choice(spot)])),
      ];
    },
    back: () => page.keyboard.press("Escape"),
  };
}
