import { hear, tell } from "./changes";
import { type Language, languageOf, speak } from "./lib/locale";
import { partsOf, plain, type Translate, translator } from "./lib/translate";
import { log } from "./log";
import { opt } from "./store";

/*
 * Both faces are written in French. In another language each text is replaced where it stands on the page, also those
 * that come later, and the French one is remembered: it comes back as it was. What stands in an element with
 * translate="no" was written by a provider or a person, and is left alone.
 */

let lang: Language = "fr";

// The dictionaries

const loaders: (() => Promise<unknown>)[] = [];
let translate: Translate | undefined;
let loading: Promise<void> | undefined;

/** Adds a loader that extends the main dictionary. It runs once, when the first other language is chosen. */
export function addLoader(load: () => Promise<unknown>): void {
  loaders.push(load);
}

async function load(): Promise<void> {
  const { DICT, PAT } = await import("./i18n.dict");
  for (const more of loaders)
    try {
      await more();
    } catch (e) {
      log(`Dictionnaire incomplet : ${e}`);
    }
  translate = translator(DICT, PAT);
}

/** Settles once texts can be translated; fails when the dictionary can't be read, and all stays French. */
export const ready = async (): Promise<void> => {
  if (lang !== "fr") await (loading ??= load());
};

// Texts

/** What texts were last translated to: most come again with the next drawing. */
const known = new Map<string, string>();
const KNOWN = 20_000;

function inLanguage(text: string): string {
  if (lang === "fr" || !translate) return text;
  let said = known.get(text);
  if (said === undefined) {
    const found = translate(plain(text), lang);
    said = found ? text.replace(text.trim(), () => found) : text;
    if (known.size >= KNOWN) known.clear();
    known.set(text, said);
  }
  return said;
}

/** Texts as they are written and as they are shown: people look for what they read. */
export const asRead = (...texts: readonly (string | undefined)[]): string[] => [
  ...new Set(texts.flatMap((text) => (text ? [text, inLanguage(text)] : []))),
];

/**
 * A text as it is shown, for what stands on no page of ours: the system's notifications, the clipboard, the host's
 * player. Its names are `asIs`; the signs around them are left out.
 */
export const asShown = (text: string): string => inLanguage(text).replace(/[\u2068\u2069]/g, "");

interface Kept {
  french: string;
  shown: string;
}

/** What to show in place of `now`, which may be French or what was put there before. Nothing when it can stay. */
function change(now: string, kept?: Kept, isName?: (text: string) => boolean): Kept | undefined {
  const french = kept && now === kept.shown ? kept.french : now;
  const said = inLanguage(french);
  const shown = said !== french && isName?.(french) ? french : said;
  return kept || shown !== now ? { french, shown } : undefined;
}

/** Only what was translated has something to remember. */
const ofText = new WeakMap<Node, Kept>();
const ofAttributes = new WeakMap<Element, Record<string, Kept>>();
const ATTRIBUTES = ["title", "placeholder", "aria-label"];

function doText(node: Node): void {
  const now = node.nodeValue ?? "";
  // Half of the texts of a template only keep its lines apart.
  if (!/\S/.test(now)) return;
  const next = change(now, ofText.get(node));
  if (!next) return;
  ofText.set(node, next);
  if (next.shown !== now) node.nodeValue = next.shown;
}

/** Whether a tooltip says a name that the element shows. */
function saysName(el: Element, text: string): boolean {
  const [name] = partsOf(text);
  return (
    !!name &&
    [...el.querySelectorAll('[translate="no"]')].some((own) => plain(own.textContent).startsWith(name))
  );
}

function doAttributes(el: Element): void {
  for (const name of ATTRIBUTES) {
    const now = el.getAttribute(name);
    if (!now) continue;
    const all = ofAttributes.get(el);
    const next = change(now, all?.[name], (text) => saysName(el, text));
    if (!next) continue;
    ofAttributes.set(el, { ...all, [name]: next });
    if (next.shown !== now) el.setAttribute(name, next.shown);
  }
}

// The page

const CLOSED = new Set(["SCRIPT", "STYLE", "TEXTAREA", "svg", "CODE", "PRE"]);

function visit(node: Node): void {
  if (node.nodeType === Node.TEXT_NODE) return doText(node);
  if (node.nodeType !== Node.ELEMENT_NODE || CLOSED.has(node.nodeName)) return;
  const el = node as Element;
  if (el.hasAttributes()) {
    if (el.getAttribute("translate") === "no") return;
    doAttributes(el);
  }
  for (let child = el.firstChild; child; child = child.nextSibling) visit(child);
}

/** Whether what stands in a node of the page is ours. */
const isOurs = (node: Node): boolean =>
  !(node instanceof Element ? node : node.parentElement)?.closest('[translate="no"]');

function follow(changes: readonly MutationRecord[]): void {
  for (const { type, target, addedNodes } of changes) {
    if (!target.isConnected || (type === "childList" && !addedNodes.length) || !isOurs(target)) continue;
    if (type === "attributes") doAttributes(target as Element);
    else if (type === "characterData") doText(target);
    else for (const node of addedNodes) if (node.parentNode === target) visit(node);
  }
}

/** Sees what others write, while the language isn't French. */
let observer: MutationObserver | undefined;

function watch(): MutationObserver {
  const watching = new MutationObserver((changes) => {
    follow(changes);
    // What was written here is no news.
    watching.takeRecords();
  });
  const attributes = { attributes: true, attributeFilter: ATTRIBUTES };
  watching.observe(document.body, { childList: true, subtree: true, characterData: true, ...attributes });
  return watching;
}

/** Puts what was just written into the language, for whoever measures it: afterwards it would be laid out again. */
export function catchUp(): void {
  if (!observer) return;
  follow(observer.takeRecords());
  observer.takeRecords();
}

/** Puts a part of the page into the language at once. In French there is nothing to do. */
export function apply(root: Node | null = document.body): void {
  if (!root || !observer) return;
  catchUp();
  if (isOurs(root)) visit(root);
  observer.takeRecords();
}

function show(): void {
  if (lang !== "fr") observer ??= watch();
  apply();
  if (lang !== "fr") return;
  observer?.disconnect();
  observer = undefined;
}

// The language

/** Android's own player speaks the language too. */
export function pushNative(language: string): void {
  if (globalThis.android) void globalThis.appx?.cfgSet?.({ lang: language || "fr" }).catch(() => {});
}

/** Puts the whole page into a language. */
export function set(language?: string): void {
  const before = lang;
  lang = languageOf(language);
  known.clear();
  speak(lang);
  pushNative(lang);
  document.documentElement.lang = lang;
  // Texts with dates and numbers in them are written anew.
  if (lang !== before) tell("language");
  if (lang === "fr" || translate) return show();
  ready().then(show, (e) => log(`Dictionnaire illisible, l'interface reste en français : ${e}`));
}

/** From then on the page speaks the language that the options name, whoever changes it. */
export function init(): void {
  set(opt("lang"));
  hear("option", (k) => k === "lang" && set(opt("lang")));
}
