/*
 * Lays out a real bar in the page and checks which level classes it ends up with as its width, its
 * contents or the page's zoom change. Fits run on a later frame, so results are awaited rather
 * than read at once.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { fitBar } from "./fitbar";

const make = (tag: string, more: object = {}) => Object.assign(document.createElement(tag), more);

/** Six buttons of 100 px; each level takes 20 px off every one. */
beforeEach(() => {
  const bar = make("div", { id: "top" });
  bar.append(...Array.from({ length: 6 }, () => make("button")));
  // With 20 px of padding the bar needs 620 px, then 500, 380 and 260 with f1, f2 and f3. The
  // later rule wins where several classes are set.
  const style = make("style", {
    textContent: `
      #top { display: flex; box-sizing: border-box; padding: 0 10px; }
      #top * { flex: none; box-sizing: border-box; width: calc(100px - 20px * var(--l, 0)); }
      #top .news { min-width: 200px; }
      .f1 { --l: 1; } .f2 { --l: 2; } .f3 { --l: 3; }`,
  });
  document.body.replaceChildren(style, bar);
});

test("the bar gives up only what it must, and takes it back", async () => {
  const bar = document.querySelector<HTMLElement>("#top")!;
  const at = (width: number) => {
    bar.style.width = `${width}px`;
    // A new inline width isn't among the attributes watched, and the size observer looks at the
    // page, so the fit is asked for by hand.
    again();
  };
  let narrow = false;
  bar.style.width = "620px";
  const again = fitBar(bar, 3, () => narrow);
  expect(bar.className).toBe("");
  // At 90 px even f3 doesn't fit, and all the levels stay on.
  for (const [width, levels] of [
    [615, "f1"],
    [400, "f1 f2"],
    [90, "f1 f2 f3"],
    [510, "f1"],
    [730, ""],
  ] as const) {
    at(width);
    await vi.waitFor(() => expect(bar.className, `${width} px`).toBe(levels));
  }

  // Eight buttons need 820 px of the 730, or 660 with f1; hiding one brings the full size down to
  // 720.
  bar.append(make("button"), make("button"));
  await vi.waitFor(() => expect(bar.className).toBe("f1"));
  (bar.lastElementChild as HTMLElement).hidden = true;
  await vi.waitFor(() => expect(bar.className).toBe(""));
  bar.firstElementChild!.className = "news";
  await vi.waitFor(() => expect(bar.className).toBe("f1"));
  narrow = true;
  at(100);
  await new Promise((done) => setTimeout(done, 100));
  expect(bar.className).toBe("");
});

test("a page that is shown larger leaves it less room", async () => {
  const { style } = document.documentElement;
  const bar = document.querySelector<HTMLElement>("#top")!;
  bar.style.maxWidth = "100%";
  document.body.style.width = "620px";
  fitBar(bar, 3, () => false);
  await new Promise((done) => setTimeout(done, 100));
  expect(bar.className).toBe("");
  document.body.style.width = "";
  // Leaves the bar about 620 / 1.2 = 517 px, enough for f1 but not for full size.
  style.zoom = String((1.2 * document.body.clientWidth) / 620);
  await vi.waitFor(() => expect(bar.className).toBe("f1"));
  // The root element outlives the test, and its zoom would distort later measurements.
  style.zoom = "";
});
