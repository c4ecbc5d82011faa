import { readdirSync, readFileSync } from "node:fs";
import { parseAst } from "vite";
import { GAP, partsOf, plain } from "../web/js/lib/translate";

/*
 * Every French text that the two faces can show, read from their source. A text with variable parts has a gap for each,
 * "{1} minutes", and comes once in each of its forms: also as "{1} minute".
 */

const DIRS = ["web/js", "web/common", "web/tv", "host/ops", "host/page"];
const PAGES = ["web/desktop.html"];

/** Pages that stay French, words that are compared with texts from outside, and what only journals and reports say. */
const APART = [
  /\.test\.ts$|\/fixture\.ts$|\/i18n|^host\/ops\/oauth/,
  /^web\/(js|tv)\/(detached|version|telemetry|alpha\.worker|types\/.*)\.ts$/,
  /^web\/common\/(care\/makerpanel|care\/notes\/texts|titles\/synopsis\/(cast|sources))\.ts$/,
  /^web\/js\/lib\/((names|telem|trailer|sport)\b|(catname|countries|findrows|keymap|kids|locale|spoken|stalker|title)\.ts)/,
];

/** The files that may hold such texts. */
export const sources = (): string[] => [
  ...PAGES,
  ...DIRS.flatMap((dir) =>
    (readdirSync(dir, { recursive: true }) as string[]).map((name) => `${dir}/${name}`),
  )
    .map((path) => path.replaceAll("\\", "/"))
    .filter((path) => path.endsWith(".ts") && !APART.some((apart) => apart.test(path)))
    .sort(),
];

/** Texts by what fills their gaps, in the words of the code. */
export type Texts = Map<string, string[]>;

export function textsOf(path: string, source = readFileSync(path, "utf8")): Texts {
  return path.endsWith(".html") ? ofPage(source) : new Reader(source).texts;
}

function ofPage(source: string): Texts {
  const texts: Texts = new Map();
  const shown = source.replace(/<!--[\s\S]*?-->|<(script|style|svg)\b[\s\S]*?<\/\1>/g, "");
  for (const [, tag, text] of shown.matchAll(/(<[^>]*>)|([^<]+)/g)) {
    if (text) add(texts, text);
    else for (const [, name, value] of tag!.matchAll(ATTRIBUTE)) if (SPOKEN.test(name!)) add(texts, value!);
  }
  return texts;
}

const ATTRIBUTE = /([\w-]+)="([^"]*)"/g;
const SPOKEN = /^(title|placeholder|aria-label)$/;

// What is known of a text before it is shown

/** What fills the gaps, in the words of the code. A gap has the place of its own among them. */
const codes: string[] = [];
const gap = (code: string): string => `⟦${codes.push(code.replace(/\s+/g, " ")) - 1}⟧`;
/** Gaps that follow each other are one. */
const GAPS = /(?:⟦\d+⟧\s?)*⟦(\d+)⟧/g;
/** Code that gives a number, for all that can be told here. */
const NUMBER =
  /^(n|n\.\w+|ms|min|minutes|days|hours|[\w.!?]+\.(length|size)|(count|decimal|Math\.\w+)\((?:[^()]|\([^()]*\))*\))$/;
/** An element between texts. */
const EDGE = "⟐";

/** A text in one of its forms, with the answers to the questions on which they depend. */
interface Form {
  text: string;
  given: Record<string, boolean>;
}

/** More forms than this come from parts that are texts of their own. */
const MOST = 64;

const join = (left: Form[], right: Form[]): Form[] => {
  if (left.length * right.length > MOST) return left.map(({ text, given }) => ({ text: text + EDGE, given }));
  return left.flatMap((a) =>
    right
      .filter((b) => Object.entries(b.given).every(([k, v]) => (a.given[k] ?? v) === v))
      .map((b) => ({ text: a.text + b.text, given: { ...a.given, ...b.given } })),
  );
};

const just = (text: string): Form[] => [{ text, given: {} }];

/** A word, however short: "à" is one, the letters of "S1E2" are none. */
const letters = /\p{L}{2}|(?<!\S)\p{L}(°\d*)?(?!\S)/u;

function add(texts: Texts, form: string): void {
  for (const run of form.split(EDGE))
    for (const part of partsOf(plain(run))) {
      const gaps: string[] = [];
      // A gap that touches a word is a drawing, or an ending that isn't known here.
      const text = part
        .replace(/(?<!\p{L})⟦\d+⟧(?=\p{L})|(?<=\p{L}{2}|[.!?])⟦\d+⟧/gu, "")
        .replace(GAPS, (all, i) => {
          const one = all.indexOf("⟧") === all.length - 1;
          return `{${one && NUMBER.test(codes[i]!) ? "#" : ""}${gaps.push(codes[i]!)}}`;
        })
        .replace(/&nbsp;/g, " ")
        .trim();
      // Columns stand in a <pre>, which is left as it is.
      if (letters.test(text.replace(GAP, "0")) && !KEY.test(text) && !/ {3}/.test(text))
        texts.set(text, gaps);
    }
}

// Which strings are written for people

/** Calls that take selectors, keys and names, or lines for a journal. */
const ASIDE =
  /^(\$\$?|ic|log|note|mark|opt|setOpt|tell|hear|guarded|later|fetch|getText|getJson|telemEv|ev|flag|tip|createElement|spawn|execFile|searchable|tick|_nativeFail|RegExp|Symbol|Worker|URL|Event|CustomEvent|DOMException|TypeError|TextDecoder)$/;
/** Methods of the page and of the language that do. */
const METHODS =
  /^(add|has|get|set|test|match|matchAll|exec|includes|indexOf|startsWith|endsWith|replace|replaceAll|split|closest|matches|querySelector|querySelectorAll|getElementById|createElementNS|addEventListener|removeEventListener|dispatchEvent|getItem|setItem|removeItem|setProperty|removeProperty|getPropertyValue|getAttribute|removeAttribute|toggleAttribute|hasAttribute|toggle|contains|postMessage|getContext|info|warn|error|supports|setHeader|writeHead)$/;
/** Members whose value is shown, however short it is. */
const LABEL =
  /^(l|d|label|desc|h|hdr|msg|title|sub|ok|cancel|ph|btn|noun|none|txt|text|now|unit|several|one)$/;
/** Names of what people search by, and of what a journal calls things. */
const UNSEEN = /^(words|SYNONYMS|tag)$/;
/** Functions whose texts go into reports and journals. */
const REPORTS = /^(reportText|cutReport|sourceLine|changedOptions|installJournal|jankReport)$/;
/** Names that are the same everywhere, and words for programs. */
const KEY =
  /^(Enter|Escape|Tab|Space|Backspace|Delete|Home|End|Insert|Arrow\w*|Page(Up|Down)|Key\w|Digit\d|Media\w+|Control|Shift|Alt|Meta|Basic|Bearer|Range|Host|Origin|Referer|Accept|Cookie|Location|Vyn|Vyn TV|Android|Windows|Linux|Chrome|Chromium|Mozilla|Unidentified|Sora|Manrope|Pictures|Videos|Trash|Dark|Dune|Active|OK|TV|VLC|MP4|Xtream|Trakt|Google Drive|QR code|Pg(Up|Dn)|Ctrl \+ ,|check|checked|transparent|Web|Allociné|HEVC|Content-Type: .*|openid .*|name contains .*|bande annonce( vf)?|handing over|cols live|X)$/;
const FRENCH =
  /[àâçéèêëîïôûùœÀÂÇÉÈÊÎÔÛ«…]|(^|[\s'(])(de|du|des|le|la|les|un|une|en|au|aux|par|pour|sur|sans|avec|dans|pas|ou|et|est|sont|qui|que|ce|vos?|votre|plus|trop)[\s'),.]| [:;!?]( |$)/;

function forPeople(form: string, as: string): boolean {
  const text = form.replace(GAPS, " ").replaceAll(EDGE, " ").trim();
  if (!letters.test(text) || KEY.test(text)) return false;
  if (/^(https?:|[\w.+-]+\/[\w.+*-]+$|[#@&[]|\.\w|--)|[{}\\]|\S=\S|;$|\bvar\(|::|<\//.test(text))
    return false;
  if (/^(\d+|⟦\d+⟧) \p{Ll}{3,}$/u.test(form)) return true;
  if (FRENCH.test(text) || /^\p{Lu}[\p{Ll}'-]+$/u.test(text)) return true;
  if (/^\p{Lu}[\p{L}'-]*([ ,:!?.()·]+[\p{L}\d'/+()-]+)+[ .!?:·]*$/u.test(text)) return true;
  if (/^\p{Ll}{4,}( [\p{Ll}\d'()-]+| \p{Lu}[\p{Lu}\d-]+)+$/u.test(text)) return true;
  return LABEL.test(as) && /^[\p{L}\d '/+-]+$/u.test(text);
}

// Reading code

interface Node {
  type: string;
  start: number;
  end: number;
  [k: string]: unknown;
}

const isNode = (v: unknown): v is Node => !!v && typeof (v as Node).type === "string";

const children = (node: Node): Node[] =>
  Object.entries(node).flatMap(([k, v]) => (/^type[AP]/.test(k) ? [] : [v].flat().filter(isNode)));

const calleeOf = (node: Node): string => {
  const f = node["callee"] as Node;
  return String((f.type === "MemberExpression" ? (f["property"] as Node) : f)["name"] ?? "");
};

const isTemplate = (node: Node): boolean =>
  node.type === "TaggedTemplateExpression" && (node["tag"] as Node)["name"] === "html";

const isMarkup = (node: Node): boolean =>
  isTemplate(node) ||
  (node.type === "CallExpression" && /^(ic|dlgHead|own)$/.test(calleeOf(node))) ||
  children(node).some(isMarkup);

const treeOf = (source: string): Node => parseAst(source, { lang: "ts" }) as unknown as Node;

/** Holds the ending that all files use. */
const COMMON = treeOf(readFileSync("web/js/lib/locale.ts", "utf8"));

class Reader {
  readonly texts: Texts = new Map();
  /** Endings that depend on a number, by the name of the value or function that gives them. */
  private readonly endings = new Map<string, Node>();

  constructor(private readonly source: string) {
    const tree = treeOf(source);
    this.learn(COMMON);
    this.learn(tree);
    this.walk(tree);
  }

  private code({ start, end }: Node): string {
    return this.source.slice(start, end);
  }

  private learn(node: Node): void {
    const name = node.type === "VariableDeclarator" && (node["id"] as Node)["name"];
    if (name) {
      const value = node["init"] as Node | null;
      const asked = value?.type === "ArrowFunctionExpression";
      const given = asked ? (value["body"] as Node) : value;
      const isText = (n: unknown) =>
        (n as Node).type === "Literal" && String((n as Node)["value"]).length < 12;
      if (
        given?.type === "ConditionalExpression" &&
        isText(given["consequent"]) &&
        isText(given["alternate"])
      )
        this.endings.set(asked ? `${name}()` : String(name), given);
    }
    for (const child of children(node)) this.learn(child);
  }

  /** `asked` is what decides, so that words that depend on the same number agree. */
  private either(asked: string, yes: Form[], no: Form[]): Form[] {
    const k = asked.replace(/ > 1$/, "");
    const with_ = (forms: Form[], v: boolean) =>
      forms
        .filter((f) => (f.given[k] ?? v) === v)
        .map((f) => ({ text: f.text, given: { ...f.given, [k]: v } }));
    return [...with_(yes, true), ...with_(no, false)];
  }

  /** The forms that a value takes as text. */
  private forms(node: Node): Form[] {
    const of = (k: string) => this.forms(node[k] as Node);
    switch (node.type) {
      case "Literal":
        return just(typeof node["value"] === "string" ? node["value"] : gap(this.code(node)));
      case "TemplateLiteral":
        return this.filled(node, (value) => this.forms(value));
      case "ConditionalExpression":
        return this.either(this.code(node["test"] as Node), of("consequent"), of("alternate"));
      case "LogicalExpression":
        if (node["operator"] === "&&")
          return this.either(this.code(node["left"] as Node), of("right"), just(""));
        return [...of("left"), ...of("right")];
      case "BinaryExpression":
        return node["operator"] === "+" ? join(of("left"), of("right")) : just(gap(this.code(node)));
      case "ParenthesizedExpression":
      case "TSAsExpression":
      case "TSNonNullExpression":
        return of("expression");
      case "Identifier":
      case "CallExpression": {
        const name = node.type === "Identifier" ? String(node["name"]) : `${calleeOf(node)}()`;
        const ending = this.endings.get(name);
        if (!ending) break;
        const [about] = (node["arguments"] as Node[] | undefined) ?? [];
        const { text: yes } = this.forms(ending["consequent"] as Node)[0]!;
        const { text: no } = this.forms(ending["alternate"] as Node)[0]!;
        return this.either(this.code(about ?? (ending["test"] as Node)), just(yes), just(no));
      }
    }
    return just(isMarkup(node) ? EDGE : gap(this.code(node)));
  }

  private filled(template: Node, fill: (value: Node) => Form[]): Form[] {
    const values = template["expressions"] as Node[];
    const parts = template["quasis"] as unknown as { value: { cooked: string } }[];
    return parts.reduce<Form[]>((all, { value }, i) => {
      const next = join(all, just(value.cooked));
      return values[i] ? join(next, fill(values[i])) : next;
    }, just(""));
  }

  /** Texts and spoken attributes of markup, and what its values hold. */
  private markup(node: Node): void {
    const template = node["quasi"] as Node;
    const values = template["expressions"] as Node[];
    const [{ text }] = this.filled(template, (value) => just(`⟨${values.indexOf(value)}⟩`)) as [Form];
    const say = (text: string) => {
      const forms = text
        .split(/⟨(\d+)⟩/)
        .reduce<Form[]>((all, s, i) => join(all, i % 2 ? this.forms(values[Number(s)]!) : just(s)), just(""));
      for (const form of forms) add(this.texts, form.text);
    };
    // Some templates are a tag's attributes.
    const whole = /^\s*[\w-]+(="|\s*$)/.test(text) ? `<a ${text}>` : text;
    for (const [, tag, text] of whole.matchAll(/(<(?:"[^"]*"|[^">])*>)|([^<]+)/g))
      if (text) say(text);
      else for (const [, name, value] of tag!.matchAll(ATTRIBUTE)) if (SPOKEN.test(name!)) say(value!);
    for (const value of values) this.within(value);
  }

  /** What a value holds besides the strings that are part of the text around it. */
  private within(node: Node): void {
    if (isTemplate(node)) this.markup(node);
    else if (/^(Call|ArrowFunction)Expression$/.test(node.type)) this.walk(node);
    else for (const child of children(node)) this.within(child);
  }

  private walk(node: Node, as = ""): void {
    const { type } = node;
    const all = (nodes: unknown, as?: string) => {
      for (const n of nodes as Node[]) this.walk(n, as);
    };
    if (/^(Import|ExportAll)|^TS(?!(As|NonNull|Satisfies)E)/.test(type)) return;
    if (type === "FunctionDeclaration" && REPORTS.test(String((node["id"] as Node)["name"]))) return;
    if (isTemplate(node)) return this.markup(node);
    switch (type) {
      case "VariableDeclarator":
        if (UNSEEN.test(String((node["id"] as Node)["name"]))) return;
        return all(children(node));
      case "CallExpression":
      case "NewExpression": {
        const name = calleeOf(node);
        const isMethod = (node["callee"] as Node).type === "MemberExpression";
        const given = node["arguments"] as Node[];
        this.walk(node["callee"] as Node);
        const aside =
          name === "setAttribute"
            ? !SPOKEN.test(String(given[0]!["value"]))
            : ASIDE.test(name) ||
              // What a wait says is set alone, without a key.
              (isMethod && METHODS.test(name) && !(name === "set" && given.length === 1));
        return all(aside ? given.filter((n) => !/Literal$/.test(n.type)) : given);
      }
      case "Property":
      case "PropertyDefinition": {
        const { name, value } = node["key"] as Node;
        const key = String(name ?? value);
        if (isNode(node["value"]) && !UNSEEN.test(key)) this.walk(node["value"], key);
        return;
      }
      case "MemberExpression":
        return this.walk(node["object"] as Node);
      case "SwitchCase":
        return all(node["consequent"]);
      case "BinaryExpression":
        if (node["operator"] !== "+")
          return all([node["left"], node["right"]].filter((n) => (n as Node).type !== "Literal"));
        break;
      case "Literal":
      case "TemplateLiteral":
        break;
      default: {
        const same = /^(Array|Conditional|Logical|Parenthesized|ArrowFunction|TS)/.test(type);
        return all(children(node), same ? as : "");
      }
    }
    for (const { text } of this.forms(node)) if (forPeople(text, as)) add(this.texts, text);
    if (type !== "Literal") this.within(node);
  }
}
