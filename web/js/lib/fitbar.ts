/** Nothing of the bar stands beyond its right padding. */
function fits(bar: HTMLElement): boolean {
  if (bar.scrollWidth > bar.clientWidth + 1) return false;
  const box = bar.getBoundingClientRect();
  // Rectangles grow with the page's zoom, a padding does not.
  const zoom = box.width / bar.offsetWidth;
  const limit = box.right - Number.parseFloat(getComputedStyle(bar).paddingRight) * zoom + 1;
  return [...bar.children].every(
    (el) => !el.getClientRects().length || el.getBoundingClientRect().right <= limit,
  );
}

/**
 * Keeps every button of `bar` in sight: the classes f1, f2… are added one by one, each taking a little more
 * away, until all fits. No class at all while `skip` says so. The answer asks for a new fit on the next frame.
 * While it is measured the bar has the class `fitting`: style sheets then give it what it must have room for.
 */
export function fitBar(bar: HTMLElement | null, levels = 5, skip = () => false): () => void {
  if (!bar) return () => {};
  const names = Array.from({ length: levels }, (_, i) => `f${i + 1}`);
  const page = document.documentElement;
  let asked = 0;
  let width = 0;
  /** What takes room in the bar: much is written there that doesn't change it, and to fit it costs two layouts. */
  const contents = () => {
    const hidden = [...bar.querySelectorAll("[hidden]")].map((el) => el.id);
    const classes = [...bar.children].map((el) => el.className);
    return [bar.textContent, bar.querySelectorAll("*").length, hidden.length, hidden, classes].join();
  };
  let fitted = "";

  const adapt = () => {
    asked = 0;
    fitted = contents();
    bar.classList.remove(...names);
    width = bar.clientWidth;
    if (skip() || !bar.clientWidth) return;
    bar.classList.add("fitting");
    for (const name of names) {
      if (fits(bar)) break;
      bar.classList.add(name);
    }
    bar.classList.remove("fitting");
  };
  const again = () => {
    if (!asked) asked = requestAnimationFrame(adapt);
  };

  // It also tells the size that the page has already. The bar has less room in a page that is shown larger.
  const resized = () => width !== bar.clientWidth && again();
  if (globalThis.ResizeObserver) new ResizeObserver(resized).observe(page);
  else addEventListener("resize", again);
  new MutationObserver(() => contents() !== fitted && again()).observe(bar, {
    childList: true,
    subtree: true,
    characterData: true,
    attributeFilter: ["hidden", "class"],
  });
  document.fonts?.ready.then(again);
  adapt();
  return again;
}
