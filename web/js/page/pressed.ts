/* What was pressed shows that something comes of it. */

let pressed: Element | null = null;
addEventListener(
  "click",
  ({ target }) => {
    pressed = target instanceof Element ? target.closest("button") : null;
  },
  true,
);

/** What takes no longer needs no sign that it is coming, ms. */
const SILENT = 300;

/** Has the button that was pressed last show a wheel while `work` goes on. */
export async function onItsWay<T>(work: Promise<T>): Promise<T> {
  const button = pressed;
  const slow = setTimeout(() => button?.setAttribute("aria-busy", "true"), SILENT);
  try {
    return await work;
  } finally {
    clearTimeout(slow);
    button?.removeAttribute("aria-busy");
  }
}
