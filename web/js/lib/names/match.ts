/** A name to search with what the search has already worked out of it. */
export interface Title {
  /** As `searchName` gives it; several names are lines. */
  n: string;
  /** Without its spaces. */
  nc?: string;
  /** How `nc` sounds. */
  sn?: string;
  /** Its words of 3 characters or more. */
  nt?: string[];
}

/** Texts that a French ear takes for the same get the same form: "philadelphie" and "filadelfie". */
export const sounds = (text: string): string =>
  text
    .replace(/ph/g, "f")
    .replace(/ck|qu|[kq]/g, "c")
    .replace(/y/g, "i")
    .replace(/([^cs])h/g, "$1")
    .replace(/^h/, "")
    .replace(/(.)\1+/gs, "$1");

/** Insertions, deletions and substitutions between two texts; some number above `max` when there are more. */
export function editDist(a: string, b: string, max: number): number {
  let i = 0;
  while (i < a.length && a[i] === b[i]) i++;
  const [restA, restB] = [a.length - i, b.length - i];
  if (!restA || !restB || Math.abs(restA - restB) > max) return Math.max(restA, restB);
  if (!max) return 1;
  const [x, y] = [a.slice(i), b.slice(i)];
  const [x1, y1] = [x.slice(1), y.slice(1)];
  return 1 + Math.min(editDist(x1, y1, max - 1), editDist(x1, y, max - 1), editDist(x, y1, max - 1));
}

const noSpaces = (text: string): string => (text.includes(" ") ? text.replaceAll(" ", "") : text);

/** Fills what the search needs of a title, so that the first search finds it ready. */
export function prepMatch<T extends Title>(title: T): T {
  title.nc ??= noSpaces(title.n);
  title.sn ??= sounds(title.nc);
  title.nt ??= title.n.match(/[^ \n]{3,}/g) ?? [];
  return title;
}

/** Whether a typed word may stand for a word of the catalogue. Answers are kept: the same words come again. */
function resembles(typed: string): (word: string) => boolean {
  const known = new Map<string, boolean>();
  const max = typed.length > 5 ? 2 : 1;
  return (word) => {
    let answer = known.get(word);
    if (answer === undefined) {
      answer =
        word.startsWith(typed) ||
        editDist(typed, word.slice(0, typed.length + 1), max) <= max ||
        editDist(typed, word, max) <= max;
      known.set(word, answer);
    }
    return answer;
  };
}

const escaped = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

/** The source of a pattern that finds a text with its spaces, without them or with others. */
export const spacedAnyhow = (text: string): string =>
  Array.from(text.replaceAll(" ", ""), escaped).join(" ?");

/** The same for one of several words, which only a number in it may have joined: "sport360". */
const joined = (word: string): string => word.split(/(\d+)/).filter(Boolean).map(escaped).join(" ?");

/** Finds what a pattern finds where a word begins. */
const asWord = (source: string): RegExp => new RegExp(`(?:^|\\s)${source}`);

/** Finds a word of several by its beginning. One letter is a whole word, unless it is the last: more may be to come. */
const beginning = (word: string, i: number, { length }: readonly string[]): RegExp =>
  asWord(joined(word) + (word.length === 1 && i < length - 1 ? "(?!\\S)" : ""));

/**
 * Prepares what is typed, as `searchName` gives it. The function ranks a title: 0 it starts with the text, 1 contains
 * it, 2 has words that begin with all of its own, or the same letters with other spaces, 3 (with `typo`) comes close, -1
 * none of these.
 */
export function makeMatcher(query: string): (title: Title, typo?: boolean) => number {
  const words = query.split(" ").filter(Boolean);
  const letters = words.join("");
  const several = words.length > 1;
  const line = `\n${query}`;
  /** Made for the first name that may need them. */
  let begin: RegExp[] | undefined;
  let spaced: RegExp | undefined;
  let sound: string | undefined;
  const alike = words.every((w) => w.length > 2) ? words.map(resembles) : null;

  return (title, typo = false) => {
    if (!letters) return -1;
    const { n } = title;
    const at = n.indexOf(query);
    if (at >= 0) return at && !n.includes(line) ? 1 : 0;
    const holdsAll = several && words.every((w) => (title.nc ??= noSpaces(n)).includes(w));
    // "la une" isn't "Planète jeunesse".
    if (holdsAll && (begin ??= words.map(beginning)).every((w) => w.test(n))) return 2;
    if (letters.length > 2 && (title.nc ??= noSpaces(n)).includes(letters)) {
      spaced ??= asWord(spacedAnyhow(letters));
      if (spaced.test(n)) return 2;
    }
    if (!typo) return -1;
    if (holdsAll && words.every((w) => n.includes(w))) return 3;

    const { sn, nt } = prepMatch(title) as Required<Title>;
    sound ??= sounds(letters);
    if (sound.length > 3 && sn.includes(sound)) return 3;
    return alike?.every((close) => nt.some(close)) ? 3 : -1;
  };
}

/** The rank of one name for one query, both comparable: see `makeMatcher`. */
export const matchRank = (query: string, name: string, typo = false): number =>
  makeMatcher(query)({ n: name }, typo);
