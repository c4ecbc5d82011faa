/** What the tour knows of a page while it is in it. */
export interface Eyes {
  /** What lies over all else: a window, a menu, the player; else the page. */
  front(): Element;
  /** A text as it is read. */
  tidy(text: string | null | undefined): string;
  /** The same text for all that differ in names and numbers only. */
  kind(el: Element): string;
  inView(el: Element): boolean;
  /** The element that the remote control or the keyboard has selected. */
  selected(): Element | undefined;
  /** The page waits for an answer, its database, a worker or a picture, whose time can't be stopped. */
  busy(): boolean;
}

declare global {
  var tourEyes: Eyes;
}

/** Runs in each page before its own scripts. `endless`: what is in the addresses of answers without an end. */
export function openEyes(endless: string): void {
  const FRONTS = ":modal, .layer:not([inert]), .tvp.full, .tvp.full aside.on, .pop";
  const tidy: Eyes["tidy"] = (text) =>
    (text ?? "")
      .replace(/[\u2068\u2069\u00ad]/g, "")
      .replace(/\s+/g, " ")
      .trim();
  const inView: Eyes["inView"] = (el) => {
    const { left, top, right, bottom, width, height } = el.getBoundingClientRect();
    return width > 0 && height > 0 && right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
  };
  const front = () =>
    [...document.querySelectorAll(FRONTS)].filter((el) => el.checkVisibility() && inView(el)).at(-1) ??
    document.body;

  const now = () => Number(document.timeline.currentTime);
  /** What the page waits for, and until when, ms: some of it never comes. */
  const awaited = new Map<object, number>();
  const PATIENCE = 1500;
  const LONG = 30_000;
  const waitFor = (what: EventTarget, ...ends: string[]) => {
    awaited.set(what, now() + LONG);
    for (const end of ends) what.addEventListener(end, () => awaited.delete(what));
  };
  const { open } = IDBFactory.prototype;
  IDBFactory.prototype.open = function (...args) {
    const request = open.apply(this, args);
    waitFor(request, "success", "error");
    return request;
  };
  const { transaction } = IDBDatabase.prototype;
  IDBDatabase.prototype.transaction = function (...args) {
    const made = transaction.apply(this, args);
    waitFor(made, "complete", "abort");
    return made;
  };

  const { fetch: ask, Worker: Real } = globalThis;
  globalThis.fetch = (...args) => {
    const answer = ask(...args);
    const [to] = args;
    const url = decodeURIComponent(to instanceof Request ? to.url : String(to));
    if (!new RegExp(endless).test(url)) {
      awaited.set(answer, now() + LONG);
      const end = () => awaited.delete(answer);
      answer.then(end, end);
    }
    return answer;
  };
  globalThis.Worker = class extends Real {
    /** Those of streams wait for them, and none ever comes. */
    private readonly answers: boolean;
    constructor(...from: ConstructorParameters<typeof Real>) {
      super(...from);
      this.answers = !/\b(ts|hls)\.worker/.test(String(from[0]));
      this.addEventListener("message", () => awaited.delete(this));
    }
    override postMessage(...args: [unknown]): void {
      if (this.answers) awaited.set(this, now() + PATIENCE);
      super.postMessage(...args);
    }
  };
  /** Pictures that came, or won't, by their address: the page does something about either. */
  const came = new WeakMap<EventTarget, string>();
  for (const end of ["load", "error"])
    document.addEventListener(
      end,
      ({ target }) => target instanceof HTMLImageElement && came.set(target, target.src),
      true,
    );
  /** Since when a picture is awaited, and since when it is there although the page hasn't been told. */
  const [asked, there] = [new WeakMap<Element, [string, number]>(), new WeakMap<Element, [string, number]>()];
  const since = (when: typeof asked, img: HTMLImageElement) => {
    // Lists show another picture in the same element.
    if (when.get(img)?.[0] !== img.src) when.set(img, [img.src, now()]);
    return now() - when.get(img)![1];
  };
  const comes = (img: HTMLImageElement) => {
    // It may have no size before.
    if (!img.src || came.get(img) === img.src || !inView(img.parentElement ?? img)) return false;
    if (!img.complete) return since(asked, img) < LONG;
    // One that came before it stood on the page tells it nothing. Without a size it may not even have been asked for.
    return since(there, img) < (img.naturalWidth ? 100 : PATIENCE);
  };
  const { prototype } = HTMLImageElement;
  const { decode } = prototype;
  prototype.decode = function () {
    const done = decode.call(this);
    const end = () => awaited.delete(done);
    awaited.set(done, now() + LONG);
    done.then(end, end);
    return done;
  };

  globalThis.tourEyes = {
    busy: () => [...awaited.values()].some((until) => now() < until) || [...document.images].some(comes),
    tidy,
    inView,
    front,
    kind(el) {
      if (el.closest('[translate="no"]')) return "•";
      const copy = el.cloneNode(true) as Element;
      for (const own of copy.querySelectorAll('[translate="no"]')) own.textContent = "•";
      return tidy(copy.textContent)
        .replace(/\d+/g, "#")
        .replace(/^\p{Extended_Pictographic}.{0,2}$/u, "☺");
    },
    selected() {
      const at = front();
      if (at.matches("dialog")) return document.activeElement ?? undefined;
      return [...at.querySelectorAll(".on .f")].filter(inView).at(-1);
    },
  };
}
