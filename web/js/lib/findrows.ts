import { plain } from "./names";

/** What stands around the words that matter when people write whole sentences. */
const AROUND = new Set(
  (
    "je tu il elle on vous ils mon ma mes le la les un une des du de ce cet cette ces en et ou au aux est sont ai " +
    "ne pas plus trop tout tous avec pour par sur dans quand comment changer mettre faire fait peux veux voudrais"
  ).split(" "),
);

/** What people call things, and what the settings of every face say instead. */
export const COMMON: Readonly<Record<string, string>> = {
  "4k": "double fhd hd",
  uhd: "double",
  fhd: "double",
  hd: "double",
  doublon: "double",
  epg: "guide",
  programme: "guide",
  son: "audio volume",
  code: "pin",
  theme: "couleur apparence",
  vpn: "proxy",
  cacher: "masquer",
  buffer: "tampon",
  voix: "dialogue",
  fort: "volume egalise",
  petit: "taille",
  petite: "taille",
  gros: "taille",
  grosse: "taille",
  grand: "taille",
  grande: "taille",
  gosse: "enfant",
  trailer: "bande-annonce",
  backup: "sauvegarde",
};

/** The words of a text as they are compared: in small letters, without accents. */
const wordsOf = (text: string): string[] =>
  plain(text)
    .toLowerCase()
    .replace(/\b([cdjlmnst]|qu)['’]/g, " ")
    .split(/[^\p{L}\p{N}.]+|\.(?!\p{N})/u)
    .filter(Boolean);

const single = (word: string): string => (word.length > 3 ? word.replace(/[sx]$/, "") : word);

/** Texts in the form in which they are searched. */
export const searchable = (...texts: readonly (string | undefined)[]): string =>
  ` ${wordsOf(texts.join(" ")).map(single).join(" ")} `;

/** What a word is worth that stands in a text by itself, at the beginning of another, or inside one. */
const WORTH = [102, 101, 100];

const worth = (text: string, forms: readonly string[]): number =>
  WORTH[forms.findIndex((form) => text.includes(form))] ?? 0;

/** The forms of a synonym. Rows have no plurals and no hyphens, so it has none either. */
function beginning(synonym: string): string[] {
  const text = searchable(synonym).trimEnd();
  return [text, text, text.trimStart()];
}

/**
 * The rows that hold every word of what was typed, or one of its synonyms; when none does, those that hold the most.
 * Where some have a word by itself, those go that have it in another only: "son" is no part of "personne". Rows have
 * their text from `searchable`; synonyms are beginnings of words, without accents.
 */
export function findRows<R extends { text: string }>(
  rows: readonly R[],
  typed: string,
  synonyms: Readonly<Record<string, string>>,
): R[] {
  const said = wordsOf(typed);
  const meant = said.filter((word) => !AROUND.has(word));
  const asked = (meant.length ? meant : said).map((word) => {
    const own = single(word);
    const known = [word, own].find((w) => Object.hasOwn(synonyms, w));
    const others = known ? synonyms[known]!.split(" ").map(beginning) : [];
    return [[` ${own} `, ` ${own}`, own], ...others];
  });
  const scores = rows.map(({ text }) =>
    asked.reduce((sum, words) => sum + Math.max(...words.map((forms) => worth(text, forms))), 0),
  );
  const best = Math.max(...scores);
  return best > 0 ? rows.filter((_, i) => scores[i] === best) : [];
}
