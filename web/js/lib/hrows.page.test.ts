/*
 * Runs a row through its life in a real page: fitted, turned, resized, given fewer cards,
 * replaced. The work happens in observers and animation frames, so each change is waited for. The
 * browser must report a fine pointer, or no row is fitted.
 */
import "../../css/base.css";
import "../../css/scroll.css";
import { expect, test, vi } from "vitest";
import { initRows } from "./hrows";

function div(className: string, ...inside: Node[]): HTMLElement {
  const el = Object.assign(document.createElement("div"), { className });
  el.append(...inside);
  return el;
}
const cards = (n: number) => Array.from({ length: n }, () => div("hc"));
const arrows = () => [...document.querySelectorAll<HTMLElement>(".hsa")];

test("a row shows whole cards only and turns by pages", async () => {
  // A resize observer whose own changes cause further resizes reports that as an error event on
  // the window.
  const errors = vi.fn();
  addEventListener("error", errors);
  const style = Object.assign(document.createElement("style"), {
    textContent: ".hc { width: 150px; height: 200px }",
  });
  const page = div("");
  page.style.width = "1000px";
  document.body.replaceChildren(style, page);
  initRows();
  const row = div("hscroll", ...cards(15));
  page.append(row);
  await vi.waitFor(() => expect(row.matches(".fit")).toBe(true));
  // Of 1000 px, 996 are for cards: floor(1010 / 164) = 6 fit, each (996 - 5 * 14) / 6 = 154.33 px,
  // cut to a tenth.
  expect(row.style.getPropertyValue("--hcw")).toBe("154.3px");
  const [left, right] = arrows();
  expect([left!.hidden, right!.hidden]).toEqual([true, false]);

  right!.click();
  const edge = row.getBoundingClientRect().left;
  await vi.waitFor(() =>
    expect(Math.abs(row.children[6]!.getBoundingClientRect().left - edge - 2)).toBeLessThan(1.5),
  );
  expect(left!.hidden).toBe(false);

  page.style.width = "120px";
  // Not even one card of 150 px fits in 116, but the count never falls below one.
  await vi.waitFor(() => expect(row.style.getPropertyValue("--hcw")).toBe("116px"));
  page.style.width = "1000px";
  await vi.waitFor(() => expect(row.style.getPropertyValue("--hcw")).toBe("154.3px"));

  row.replaceChildren(...cards(3));
  await vi.waitFor(() => expect([left!.hidden, right!.hidden]).toEqual([true, true]));
  row.remove();
  // Only added nodes start a scan, and that scan also takes away the arrows of the row that left.
  page.append(div("hscroll", ...cards(9)));
  await vi.waitFor(() => expect(arrows()).not.toContain(left));
  expect(arrows()).toHaveLength(2);
  expect(errors).not.toHaveBeenCalled();
});
