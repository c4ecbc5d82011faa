export { posterColor } from "./lib/color";
export { hash } from "./lib/hash";
export { count, s } from "./lib/locale";
export { hydrate, ic, mark } from "./util/icons";
export { draw, esc, html, insert, type Markup, make, setText, update } from "./util/markup";
export { nameLine, setName } from "./util/name";
export { qrCode } from "./util/qr";
export {
  byText,
  dtFr,
  fmtBytes,
  fmtDur,
  fmtT,
  hours,
  initials,
  lum,
  niceDur,
  onColor,
  speedText,
  timeFr,
} from "./util/text";

/** The first element that matches, or nothing. The page is searched unless a root is given. */
export const $ = <E extends HTMLElement = HTMLElement>(
  selector: string,
  root: ParentNode = document,
): E | null => root.querySelector<E>(selector);

export const $$ = <E extends HTMLElement = HTMLElement>(
  selector: string,
  root: ParentNode = document,
): E[] => [...root.querySelectorAll<E>(selector)];

export const sleep = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms));

/**
 * Loads a part of the program when it is first asked for. Whoever asks meanwhile gets the same promise: Safari answers a
 * second `import()` before the module has run. After a failure the next one tries again.
 */
export function loadOnce<T>(load: () => Promise<T>): () => Promise<T> {
  let asked: Promise<T> | undefined;
  return () =>
    (asked ??= load().catch((e) => {
      asked = undefined;
      throw e;
    }));
}

export interface Debounced<A extends unknown[]> {
  (...args: A): void;
  /** Drops the pending call and runs at once, without arguments. */
  flush(): void;
}

/** Runs `f` with the latest arguments once `ms` have passed without another call. */
export function debounce<A extends unknown[]>(f: (...args: A) => void, ms: number): Debounced<A> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const later = (...args: A) => {
    clearTimeout(timer);
    timer = setTimeout(f, ms, ...args);
  };
  return Object.assign(later, {
    flush() {
      clearTimeout(timer);
      (f as () => void)();
    },
  });
}

/** Has the user choose a file; nothing when he closes the choice. Older engines don't tell of that: it stays open. */
export function chooseFile(accept: string): Promise<File | undefined> {
  const input = Object.assign(document.createElement("input"), { type: "file", accept });
  return new Promise((done) => {
    input.addEventListener("change", () => done(input.files?.[0]));
    input.addEventListener("cancel", () => done(undefined));
    input.click();
  });
}

/**
 * Hands a text file to the user. Through the host on a device, whose answer says where it went, and is empty when
 * nothing was saved; else as a download, of whose end nobody hears: without an answer.
 */
export async function saveText(name: string, text: string, mime = "text/plain"): Promise<string | undefined> {
  if (globalThis.android && globalThis.appx?.saveText) {
    const where = await globalThis.appx.saveText(name, text, mime);
    return typeof where === "string" ? where : "";
  }
  const url = URL.createObjectURL(new Blob([text], { type: mime }));
  const a = Object.assign(document.createElement("a"), { href: url, download: name });
  a.click();
  setTimeout(() => URL.revokeObjectURL(url), 4000);
  return undefined;
}
