import { type Language, language } from "./locale";
import { plain } from "./names";

/** Films or series of a genre, in the words of the person who asked. */
export interface GenreRequest {
  kind: "film" | "serie";
  g: string;
}

/** How a phrase may begin: politely, with a verb, with what kind of thing it names. */
const ORDERS: Record<Language, [polite: string, verb: string, kind: string]> = {
  fr: [
    "est-ce que tu peux|tu peux|peux-tu|s'il te pla[iî]t|stp",
    [
      "mets?|mettre|mettez|regarder?|je veux\\s+(?:voir|regarder)|allez sur|vas? sur|passe[rz]? sur",
      "zappe[rz]?(?: sur)?|(?:lance|ouvre|cherche|recherche|trouve)[rz]?",
    ].join("|"),
    "la cha[iî]ne|le film|la s[ée]rie|le programme",
  ],
  en: [
    "please|(?:can|could) you",
    "play|watch|put on|(?:switch|turn|go) to|open|find|search for|i want to (?:see|watch)",
    "the (?:channel|film|movie|series)",
  ],
  nl: [
    "alsjeblieft|(?:kan|kun) je",
    "speel|start|open|toon|zoek|(?:kijk|ga) naar|ik wil naar",
    "de (?:zender|film|serie|reeks)",
  ],
};

/** French is always understood: some hosts listen in nothing else. */
const spoken = (): Language[] => [...new Set(["fr", language()] as const)];

function order(): RegExp {
  const [polite, verb, kind] = [0, 1, 2].map((i) =>
    spoken()
      .map((l) => ORDERS[l][i])
      .join("|"),
  );
  // A title that only begins like an order ("Metropolis") keeps all its letters.
  return new RegExp(
    `^(?:(?:${polite})\\s+)*(?:(?:${verb})(?:[-\\s]moi)?(?!\\S)\\s*)?(?:(?:${kind})(?!\\S))?`,
    "i",
  );
}

/** The numbers from 1 on. */
const NUMBERS: Record<Language, string> = {
  fr: "un deux trois quatre cinq six sept huit neuf dix onze douze treize",
  en: "one two three four five six seven eight nine ten eleven twelve thirteen",
  nl: "een twee drie vier vijf zes zeven acht negen tien elf twaalf dertien",
};

const withoutOrder = (said: string): string =>
  said
    .replace(/[.!?]+$/, "")
    // Dutch puts half of the verb behind the name.
    .replace(/^zet (.+) (?:op|aan)(?!\S)/i, "$1")
    .replace(order(), "")
    .trim();

const withoutThanks = (text: string): string =>
  text.replace(/(?:s'il (?:te|vous) pla[iî]t|\s(?:please|alsjeblieft))$/i, "").trim();

/** "France deux" as "France 2". */
const inDigits = (text: string): string =>
  text.replace(/(\S)\s+(\S+)$/, (all, before, word) => {
    const said = plain(word).toLowerCase().replace(/^une$/, "un");
    const n = 1 + Math.max(...spoken().map((l) => NUMBERS[l].split(" ").indexOf(said)));
    return n ? `${before} ${n}` : all;
  });

/**
 * What to search for when someone said `text`: without the order, and "France deux" as "France 2". For who searches once:
 * the television tries every way of `spokenNames`.
 */
export function cleanSpoken(text?: string): string {
  const said = (text ?? "").trim();
  return withoutThanks(inDigits(withoutOrder(said))) || said;
}

/** How the name in a phrase may be written: as it was said ("La Une"), then with a digit ("La 1"). */
export function spokenNames(text: string): string[] {
  const name = withoutThanks(withoutOrder(text.trim())) || text.trim();
  return [...new Set([name, inDigits(name)])];
}

const KINDS: Record<Language, [film: string, serie: string, live: string]> = {
  fr: ["film", "s[ée]rie", "cha[iî]ne"],
  en: ["film|movie", "series", "channel"],
  nl: ["film", "serie|reeks", "zender"],
};

/** The kind of item that was named; empty when none was. */
export function spokenKind(text: string): "film" | "serie" | "live" | "" {
  const kinds = ["film", "serie", "live"] as const;
  const names = (i: number) =>
    new RegExp(
      `\\b(?:${spoken()
        .map((l) => KINDS[l][i])
        .join("|")})\\b`,
      "i",
    );
  return kinds.find((_, i) => names(i).test(text)) ?? "";
}

const REQUEST =
  /^(?:mets?|lance|montre|affiche|je veux|on regarde|regarder|cherche)(?:-moi)?\s+(?:moi\s+)?(?:voir\s+)?/;

const request = (text: string): string =>
  plain(text)
    .toLowerCase()
    .trim()
    .replace(/[.!?]+$/, "")
    .replace(REQUEST, "")
    .trim();

const OF_KIND =
  /^(?:(?:une?|[dl]es|le|la) )?(films?|series?|dessins? animes?)\b\s*(?:d'|(?:de|du|des|pour) )?(.*)$/;
const GENRE_ALONE =
  /^(?:(?:[dl]es|une?) )?(comedie romantique|horreur|animation|science[ -]fiction|(?:comedie|thriller|western|documentaire|policier|romance|drame)s?)$/;

/**
 * "Des séries policières", "un western". Whether the genre exists is for the caller to find out. In French only, as the
 * catalogue's genres are.
 */
export function genreQuery(text: string): GenreRequest | undefined {
  const asked = request(text);
  const [, kind, rest = ""] = OF_KIND.exec(asked) ?? [];
  if (!kind) {
    const genre = GENRE_ALONE.exec(asked)?.[1];
    return genre ? { kind: "film", g: genre.replace(/s$/, "") } : undefined;
  }
  if (kind.startsWith("dessin")) return { kind: "film", g: "animation" };
  // Who plays in it, or made it, is no genre.
  if (!rest || /^(?:avec|de)\b/.test(rest)) return undefined;
  const g = rest
    .replace(/s$/, "")
    .replace(/i?ere$/, "ier")
    .trim();
  return { kind: kind.startsWith("serie") ? "serie" : "film", g };
}

/**
 * The name in "films avec jo dupuis", without accents; empty when no actor was asked for. Nothing asks it yet: the
 * television looks for such a phrase as for a title.
 */
export function actorQuery(text: string): string {
  const name = /^(?:[dl]es )?(?:films?|series?)\s+avec\s+(.{3,})$/.exec(request(text))?.[1] ?? "";
  return name.replace(/\b[a-z\d]/g, (letter) => letter.toUpperCase()).trim();
}
