const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** The value as text that is safe inside markup. `html` does it by itself: call it for text that is not markup yet. */
export const esc = (s: unknown): string =>
  s === undefined || s === null ? "" : String(s).replace(/[&<>"']/g, (c) => ENTITIES[c]!);

/** Markup whose every outside value was escaped. Only `html` makes it. */
export class Markup {
  readonly #text: string;
  constructor(text: string, key: typeof KEY) {
    if (key !== KEY) throw new TypeError("use html``");
    this.#text = text;
  }
  toString(): string {
    return this.#text;
  }
}

const KEY = Symbol("markup");

/** Drawings and other markup that ship with the application. Never for text from outside. */
export const own = (text: string): Markup => new Markup(text, KEY);

type Piece = Markup | string | number | boolean | null | undefined | readonly Piece[];

const piece = (v: Piece): string => {
  if (v instanceof Markup) return v.toString();
  if (Array.isArray(v)) return v.map(piece).join("");
  return v === false || v === true ? "" : esc(v);
};

/** French sets spaces at which no line may end: inside quotes, before high signs, between a number and its unit. */
const TIED =
  /(?<=«) | (?=[»:;!?%])|(?<=\d|^) (?=(?:ms|s|min|h|j|px|[KMGT]o|[kM]bit\/s|°C|€)(?![\p{L}\d'’]))/gu;

/** The same for a text of ours that isn't written in a template. */
export const tieSpaces = (text: string): string => text.replace(TIED, "\u00a0");

/** The same for what is said to the user: names from outside stand in it between quotes, and stay as they are. */
export const tieSaid = (text: string): string =>
  text
    .split(/(?<=«) (.*?) (?=»)/u)
    .map((part, i) => (i % 2 ? `\u00a0${part}\u00a0` : tieSpaces(part)))
    .join("");

/**
 * The literal parts of a template, with their spaces tied. What is written there is our own French; attributes and
 * all values stay as they are.
 */
function tie(parts: TemplateStringsArray): readonly string[] {
  let tag = /^\s*[\w-]+="/.test(parts[0]!);
  let quoted = false;
  return parts.map((part) =>
    part.replace(/[<>"]|[^<>"]+/g, (text) => {
      if (text === '"') quoted = tag && !quoted;
      else if (text === "<" || text === ">") tag = quoted || text === "<";
      else if (!tag) return tieSpaces(text);
      return text;
    }),
  );
}

/** Each template of the code is read once. */
const tied = new WeakMap<TemplateStringsArray, readonly string[]>();

/**
 * Markup from a template. Texts and numbers are escaped, `Markup` and lists of it go in as they are, and
 * absent values, true and false give nothing. Attribute values must stand in double quotes.
 */
export function html(template: TemplateStringsArray, ...values: Piece[]): Markup {
  let parts = tied.get(template);
  if (!parts) tied.set(template, (parts = tie(template)));
  let out = parts[0]!;
  for (let i = 0; i < values.length; i++) out += piece(values[i]) + parts[i + 1]!;
  return own(out);
}

interface Policy {
  createHTML(s: string): string;
}
let policy: Policy | undefined;

/** The page accepts markup from this one policy only. */
function trusted(m: Markup): string {
  policy ??= (
    globalThis as { trustedTypes?: { createPolicy(n: string, r: Policy): Policy } }
  ).trustedTypes?.createPolicy("vyn", { createHTML: (s) => s }) ?? { createHTML: (s) => s };
  return policy.createHTML(m.toString());
}

/** Replaces the content of `el`. */
export function draw(el: Element, m: Markup): void {
  el.innerHTML = trusted(m);
}

const updated = new WeakMap<Element, string>();

/** Replaces the content of `el` when it is another than before: else focus and scroll position stay. */
export function update(el: Element, m: Markup): void {
  const text = String(m);
  if (updated.get(el) === text) return;
  updated.set(el, text);
  draw(el, m);
}

/** Adds markup beside or inside `el` without touching what is there. */
export function insert(el: Element, where: InsertPosition, m: Markup): void {
  el.insertAdjacentHTML(where, trusted(m));
}

/** A new element, the first one of the markup. */
export function make<E extends Element = HTMLElement>(m: Markup): E {
  const t = document.createElement("template");
  t.innerHTML = trusted(m);
  return t.content.firstElementChild as E;
}
