import type { Page } from "playwright-core";
import { DICT, PAT } from "../../web/js/i18n.dict";
import type { Language } from "../../web/js/lib/locale";
import { UNSORTED } from "../../web/js/lib/m3u";
import { plain } from "../../web/js/lib/translate";

await import("../../web/tv/i18n.tv");

/* What is still French on a page that speaks another language, unless others wrote it. */

type Other = Exclude<Language, "fr">;

const words = (text: string): string[] => text.toLowerCase().match(/\p{L}{3,}/gu) ?? [];
const ours = new Set([...Object.keys(DICT), ...PAT.flatMap(({ fixed }) => fixed)].flatMap(words));
const wordsOf = (to: Other): Set<string> =>
  new Set([...Object.values(DICT), ...PAT].flatMap((said) => words(said[to].replace(/\{=?\d\}/g, " "))));
const others = { en: wordsOf("en"), nl: wordsOf("nl") };

/** A word that French texts have, and no text of the other language. */
const isFrench = (text: string, to: Other): boolean =>
  words(text).some((word) => ours.has(word) && !others[to].has(word));

/** Everything that stands on the page. */
const written = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    [...document.querySelectorAll("body, body *")].flatMap((el) => [
      ...[...el.childNodes].flatMap((node) => (node.nodeType === 3 ? node.nodeValue! : [])),
      ...["title", "placeholder", "aria-label"].map((name) => el.getAttribute(name) ?? ""),
    ]),
  );

/** What the page says, without the names and texts from outside that stand on it. */
const said = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const all = new Set<string>();
    const visit = (node: Node) => {
      if (node.nodeType === 3) all.add(node.nodeValue!);
      if (node instanceof Element) {
        // What was closed fades away as it was.
        if (node.hasAttribute("inert")) return;
        if (/^(script|style|textarea|svg|code|pre)$/i.test(node.nodeName)) return;
        if (node.getAttribute("translate") === "no") return;
        for (const name of ["title", "placeholder", "aria-label"]) all.add(node.getAttribute(name) ?? "");
      }
      for (const child of node.childNodes) visit(child);
    };
    visit(document.body);
    // So does what names stand in the middle of, between two signs that nobody sees.
    const own = (text: string) => text.replace(/\u2068[^\u2069]*\u2069/g, " ");
    const texts = [...all].map(own).join("\0");
    // Some come again in tooltips and in the middle of lines.
    const names = [...document.querySelectorAll('[translate="no"], [translate="no"] *')]
      .map((el) => el.textContent.trim())
      .filter((name) => name.length > 3 && /\p{L}/u.test(name));
    return [...new Set(names)]
      .sort((a, b) => b.length - a.length)
      .reduce((rest, name) => rest.replaceAll(name, " "), texts)
      .split("\0");
  });

/** Categories, genres, titles and programmes from outside, folders, and the account of the tests. */
const ELSE = /\b(FR|VOSTFR|XXX) \||^\s*\| |\d:\d\d · |:\/\/|\/tmp\/|^drame$|Phare des cigales|Essai/;

/** Finds the page's state, as `state`: its modules have one. */
const withState = (act: string): string =>
  `for (const { href } of document.querySelectorAll("link[rel=modulepreload]"))
      for (const state of Object.values(await import(href))) if (state?.srcs && state.o) { ${act} }`;

/** Names that are words of ours, which the places walked through have no use for. */
const NAMES = ["Grenouille", "Licorne", "Pieuvre", "Fusée"];
const translated = (to: Other): RegExp =>
  new RegExp(`(?<!\\p{L})(${NAMES.map((name) => DICT[name]![to]).join("|")})(?!\\p{L})`, "u");

/** Gives such names to items, categories, a profile and a list: whoever reads another language finds them as they are. */
export const rename = (page: Page): Promise<void> =>
  page.evaluate(`(async () => {
    const names = ${JSON.stringify(NAMES)};
    ${withState(`
      const of = { live: 0, film: 0, serie: 0 };
      for (const c of state.ch) {
        const i = of[c.type ?? "live"]++;
        if (i < 12) c.name = names[i % 4];
        if (i < 40) c.group = names[(i >> 2) % 4];
        else if (i < 42) c.group = "${UNSORTED}";
      }
      state.profiles[0].name = names[0];
      state.profiles.push({ ...state.profiles[0], id: "p9", name: names[1] });
      state.lists = [{ id: "l1", name: names[2], ids: state.ch.slice(0, 3).map((c) => c.id) }];
      state.fav = state.ch.slice(0, 3).map((c) => c.id);
      state.dead = { [state.ch[0].id]: Date.now() + 1e9 };
      state.o.recWarn = [{ at: Date.now(), msg: "« Ostreval » : il manque environ 1 min d'image et de son." }];
      state.o.recRules = [{ id: "r1", cid: state.ch[0].id, key: "", name: names[0], title: names[1] }];
    `)}
    for (const what of ["catalogue", "fav", "profile"]) dispatchEvent(new CustomEvent("vyn:" + what));
    await new Promise((done) => setTimeout(done, 500));
  })()`);

/** Has the page speak a language as its settings do, whatever is open on it. */
export const speak = (page: Page, lang: Other): Promise<void> =>
  page.evaluate(`(async () => {
    ${withState(`state.o.lang = "${lang}";`)}
    dispatchEvent(new CustomEvent("vyn:option", { detail: "lang" }));
    // A television draws its dates anew after the next paint.
    for (const next of [(done) => setTimeout(done, 50), requestAnimationFrame, requestAnimationFrame, setTimeout])
      await new Promise((done) => next(done));
  })()`);

/** Looks at one place after the other, in both languages, and lists what is still French there. The page is English. */
export function walk(page: Page) {
  let to: Other = "en";
  const seen = new Set<string>();
  const found: string[] = [];
  const judge = (place: string, texts: readonly string[]) => {
    for (const text of texts) {
      if (seen.has(to + text)) continue;
      seen.add(to + text);
      if (!ELSE.test(text) && isFrench(text, to)) found.push(`${place}, ${to}: ${text}`);
    }
  };
  const texts = async () => (await said(page)).map(plain);
  const names = async (place: string) => {
    // What has no category stands among names, and has none.
    const told = (await written(page)).filter((text) => translated(to).test(text) || text === UNSORTED);
    for (const text of told) {
      if (seen.has(`${to}: ${text}`)) continue;
      seen.add(`${to}: ${text}`);
      found.push(`${place}, ${to}, a name: ${text}`);
    }
  };
  return {
    found,
    /** Leaves the page in the other language. */
    async look(place: string): Promise<void> {
      await page.waitForTimeout(150);
      const first = await texts();
      judge(place, first);
      await names(place);
      to = to === "en" ? "nl" : "en";
      await speak(page, to);
      // What is the same in both was judged, or somebody has written it in the first one.
      judge(
        place,
        (await texts()).filter((text) => !first.includes(text)),
      );
      await names(place);
    },
  };
}

/** What starts the application again, or sets it back to French. */
export const AGAIN = /^(Re(load|start|set)|(App|Interface) opnieuw|Instellingen herstellen)/;
