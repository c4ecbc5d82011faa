const watched = new WeakMap<Element, () => void>();
const observer = new ResizeObserver((entries) => {
  for (const e of entries) watched.get(e.target)?.();
});

/** Runs `f` after each layout that changed the size of `el`, when reading it costs nothing. */
export function watchSize(el: Element, f: () => void): void {
  watched.set(el, f);
  observer.observe(el);
}
