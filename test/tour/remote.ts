import type { Page } from "playwright-core";
import type { Choice, Hand } from "./hand";
import type { Rest } from "./rest";

/* The television, by the keys of its remote control. */

/** So far it goes down and to the right, and so many that only repeat others it passes on the way. */
const DOWN = 45;
const RIGHT = 12;
const REPEATED = 4;

/** What the player does with a key: there the arrows select nothing. */
const PLAYER = [
  ["OK", "Enter"],
  ["Menu", "ContextMenu"],
  ["Gauche", "ArrowLeft"],
  ["Droite", "ArrowRight"],
  ["Bas", "ArrowDown"],
] as const;

/** Something that the arrows reach, by so many steps down and to the right. */
interface Spot {
  name: string;
  key: string;
  down: number;
  right: number;
}

/** Runs in the page: an arrow, so many times. */
async function move([key, times]: [string, number]): Promise<void> {
  for (let left = times; left > 0; left--) {
    (document.activeElement ?? document.body).dispatchEvent(
      new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }),
    );
    await tourPass(20, true);
  }
}

/** Runs in the page: goes down from what is selected, looks to the right of each row, and comes back. */
async function sweep([DOWN, RIGHT, REPEATED]: readonly number[]): Promise<{ spots: Spot[]; isAll: boolean }> {
  const { selected, tidy, kind } = tourEyes;
  const arrow = async (key: string, times = 1) => {
    for (let left = times; left > 0; left--) {
      (document.activeElement ?? document.body).dispatchEvent(
        new KeyboardEvent("keydown", { key: `Arrow${key}`, bubbles: true, cancelable: true }),
      );
      await tourPass(20, true);
    }
  };
  const spots = new Map<string, Spot>();
  /** Where the selection is, in a word. */
  const at = () => {
    const el = selected();
    const { x, y } = el?.getBoundingClientRect() ?? { x: 0, y: 0 };
    return `${el?.textContent} ${Math.round(x)} ${Math.round(y)}`;
  };
  function see(down: number, right: number): boolean {
    const el = selected();
    if (!el) return false;
    const name =
      tidy(el.querySelector("b, span")?.textContent) || tidy(el.textContent) || el.classList[0] || "?";
    const key = `${el.closest(".on")?.classList[0]} ${kind(el) || name}`;
    if (spots.has(key)) return false;
    spots.set(key, { name: name.slice(0, 40), key, down, right });
    return true;
  }
  let down = 0;
  let isAll = false;
  for (let repeated = 0; !isAll && down < DOWN! && repeated < REPEATED!; down++) {
    repeated = see(down, 0) ? 0 : repeated + 1;
    let right = 0;
    for (let before = at(), again = 0; right < RIGHT! && again < 2; right++) {
      await arrow("Right");
      const now = at();
      if (now === before) break;
      before = now;
      if (see(down, right + 1)) repeated = again = 0;
      else again++;
    }
    await arrow("Left", right);
    const before = at();
    await arrow("Down");
    isAll = at() === before;
  }
  await arrow("Up", isAll ? down - 1 : down);
  return { spots: [...spots.values()], isAll };
}

export function remote(page: Page, rest: Rest): Hand {
  const type = (key: string) => Promise.all([page.keyboard.down(key), page.keyboard.up(key)]);
  const go = (key: string, times = 1) => page.evaluate(move, [key, times] as [string, number]);

  async function enter(i: number): Promise<void> {
    for (let left = 5; left && !(await page.locator("body.railon").count()); left--) {
      await type("Escape");
      await rest.pass(500);
    }
    const at = await page.evaluate(() =>
      [...document.querySelectorAll("#rail .it")].findIndex((el) => el.matches(".f")),
    );
    await go(i < at ? "ArrowUp" : "ArrowDown", Math.abs(i - at));
    await type("Enter");
  }

  /** On a page, items have menus, and something may be to the left. */
  async function reached(isPage: boolean): Promise<Choice[]> {
    const { spots, isAll } = await page.evaluate(sweep, [DOWN, RIGHT, REPEATED] as const);
    const choices = spots.flatMap(({ name, key, down, right }): Choice[] => {
      const press = (button: string) => async () => {
        await go("ArrowDown", down);
        await go("ArrowRight", right);
        await type(button);
      };
      const undo = async () => {
        await go("ArrowLeft", right);
        await go("ArrowUp", down);
      };
      const menu = { name: `${name} ☰`, key: `${key} ☰`, press: press("ContextMenu"), undo };
      return [{ name, key, press: press("Enter"), undo }, ...(isPage ? [menu] : [])];
    });
    const key = spots[0]?.key ?? "";
    if (!isAll)
      choices.unshift({
        ...{ name: "⇟", key: `${key} ⇟`, looks: true },
        press: () => go("PageDown", 2),
        undo: () => go("PageUp", 2),
      });
    if (isPage)
      choices.unshift({
        ...{ name: "◀", key: `${key} ◀` },
        press: () => go("ArrowLeft"),
        undo: () => go("ArrowRight"),
      });
    return choices;
  }

  return {
    async parts() {
      const names = await page.locator("#rail .it").allInnerTexts();
      return names.map((name, i) => ({ name, key: name, press: () => enter(i) }));
    },
    async choices() {
      const scene = await page.evaluate(() => {
        const front = tourEyes.front();
        if (front === document.body) return document.body.matches(".railon") ? "rail" : "page";
        return front.matches(".tvp") ? "player" : front.closest(".tvp") ? "list" : "window";
      });
      if (scene === "page" || scene === "window") return reached(scene === "page");
      if (scene !== "player") return [];
      return PLAYER.map(([name, key]) => ({ name, key: `player ${key}`, press: () => type(key) }));
    },
    back: () => type("Escape"),
  };
}
