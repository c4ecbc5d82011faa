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
  // Only declared: for older web views a field of its own costs a call, a `#text` a WeakMap. Drawings make thousands.
  declare private readonly text: string;
  constructor(text: string, key: typeof KEY) {
    if (key !== KEY) throw new TypeError("use html``");
    this.text = text;
  }
  toString(): string {
    return this.text;
  }
}

const KEY = Symbol("markup");

/** Drawings and other markup that ship with the application. Never for text from outside. */
export const own = (text: string): Markup => new Markup(text, KEY);

/** French sets spaces at which no line may end: inside quotes, before high signs, between a number and its unit. */
const TIED = /(«) | (?=[»:;!?%])|(\d|^) (?=(?:ms|s|min|h|j|px|[KMGT]o|[kM]bit\/s|°C|€)(?![\p{L}\d'’]))/gu;

const tieSpaces = (text: string): string => text.replace(TIED, "$1$2\u00a0");

type Piece = Markup | string | number | boolean | null | undefined | readonly Piece[];

const piece = (v: Piece, read: boolean): string => {
  if (v instanceof Markup) return v.toString();
  if (typeof v === "string") return esc(read ? tieSpaces(v) : v);
  if (Array.isArray(v)) return v.map((each) => piece(each, read)).join("");
  return v === false || v === true ? "" : esc(v);
};

interface Template {
  /** The literal parts, with the spaces of their texts tied. */
  parts: readonly string[];
  /** Whether the value after each part is read as text; others stand in a tag and stay as they are. */
  read: readonly boolean[];
}

function understand(template: TemplateStringsArray): Template {
  let tag = /^\s*[\w-]+="/.test(template[0]!);
  let quoted = false;
  const read: boolean[] = [];
  const parts = template.map((part) => {
    const tied = part.replace(/[<>"]|[^<>"]+/g, (text) => {
      if (text === '"') quoted = tag && !quoted;
      else if (text === "<" || text === ">") tag = quoted || text === "<";
      else if (!tag) return tieSpaces(text);
      return text;
    });
    read.push(!tag);
    return tied;
  });
  return { parts, read };
}

/** Each template of the code is read once. */
const understood = new WeakMap<TemplateStringsArray, Template>();

/**
 * Markup from a template. Texts and numbers are escaped, `Markup` and lists of it go in as they are, and
 * absent values, true and false give nothing. Attribute values must stand in double quotes.
 */
export function html(template: TemplateStringsArray, ...values: Piece[]): Markup {
  let known = understood.get(template);
  if (!known) understood.set(template, (known = understand(template)));
  const { parts, read } = known;
  let out = parts[0]!;
  for (let i = 0; i < values.length; i++) out += piece(values[i], read[i]!) + parts[i + 1]!;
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

/** Replaces the content of `el`, by markup or by a text. */
export function draw(el: Element, content: Markup | string): void {
  el.innerHTML = trusted(html`${content}`);
}

const updated = new WeakMap<Element, string>();

/** Replaces the content of `el` when it is another than before: else focus and scroll position stay. */
export function update(el: Element, m: Markup): void {
  const text = String(m);
  if (updated.get(el) === text) return;
  updated.set(el, text);
  draw(el, m);
}

/** Changes a text in place, as `html` would write it: a new node for each would be thrown away at the next change. */
export function setText(el: Element, text: string): void {
  const node = el.firstChild;
  const tied = tieSpaces(text);
  if (!(node instanceof Text) || node.nextSibling) el.textContent = tied;
  else if (node.data !== tied) node.data = tied;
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
