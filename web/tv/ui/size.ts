const watched = new WeakMap<Element, () => void>();
const observer = new ResizeObserver((entries) => {
  for (const e of entries) watched.get(e.target)?.();
});

/** Runs `f` after each layout that changed the size of `el`, when reading it costs nothing. */
export function watchSize(el: Element, f: () => void): void {
  watched.set(el, f);
  observer.observe(el);
}

/** The same `f` runs after the next layout, whatever it changed: for who has changed the page and needs to measure it. */
export function askSize(el: Element): void {
  observer.unobserve(el);
  observer.observe(el);
}
