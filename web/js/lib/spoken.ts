import { plain } from "./names";

/** Films or series of a genre, in the words of the person who asked. */
export interface GenreRequest {
  kind: "film" | "serie";
  g: string;
}

const POLITE = "(?:est-ce que tu peux|tu peux|peux-tu|s'il te pla[iî]t|stp)\\s+";
const VERB = [
  "mets?|mettre|mettez|regarder?|je veux\\s+(?:voir|regarder)|allez sur|vas? sur|passe[rz]? sur",
  "zappe[rz]?(?: sur)?|(?:lance|ouvre|cherche|recherche|trouve)[rz]?",
].join("|");
const KIND = "la cha[iî]ne|le film|la s[ée]rie|le programme";
/** A title that only begins like a command ("Metropolis") keeps all its letters. */
const COMMAND = new RegExp(`^(?:${POLITE})*(?:(?:${VERB})(?!\\S)\\s*)?(?:(?:${KIND})(?!\\S))?`, "i");

/** "une" is 1 too: it takes the place of 0. */
const NUMBERS = "une un deux trois quatre cinq six sept huit neuf dix onze douze treize".split(" ");

/** What to search for when someone said `text`: without the order, and "France deux" as "France 2". */
export function cleanSpoken(text?: string): string {
  const said = (text ?? "").trim();
  const query = said
    .replace(/[.!?]+$/, "")
    .replace(COMMAND, "")
    .trim()
    .replace(/(\S)\s+(\S+)$/, (all, before, word) => {
      const n = NUMBERS.indexOf(word.toLowerCase());
      return n < 0 ? all : `${before} ${n || 1}`;
    })
    .replace(/s'il (?:te|vous) pla[iî]t$/i, "")
    .trim();
  return query || said;
}

/** The kind of item that was named; empty when none was. */
export function spokenKind(text: string): "film" | "serie" | "live" | "" {
  if (/\bfilm\b/i.test(text)) return "film";
  if (/\bs[ée]rie\b/i.test(text)) return "serie";
  return /\bcha[iî]ne\b/i.test(text) ? "live" : "";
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

/** "Des séries policières", "un western". Whether the genre exists is for the caller to find out. */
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

/** The name in "films avec jo dupuis", without accents; empty when no actor was asked for. */
export function actorQuery(text: string): string {
  const name = /^(?:[dl]es )?(?:films?|series?)\s+avec\s+(.{3,})$/.exec(request(text))?.[1] ?? "";
  return name.replace(/\b[a-z\d]/g, (letter) => letter.toUpperCase()).trim();
}
