/** Of two codes in three letters, Safari knows one. These are the others of languages that the options name. */
const SECOND = new Map([
  ["fre", "fr"],
  ["ger", "de"],
  ["dut", "nl"],
]);

/**
 * The one code of a language. Streams, files and services spell it in two letters or three, and some languages have
 * two of those: "fre", "fra" and "FR" are "fr". Empty when none is named.
 */
export function langOf(code = ""): string {
  try {
    const { language } = new Intl.Locale(code.trim());
    return language && language !== "und" ? (SECOND.get(language) ?? language) : "";
  } catch {
    return code.trim().toLowerCase();
  }
}

const NAMES = new Map(
  Object.entries({
    fr: "Français",
    en: "Anglais",
    nl: "Néerlandais",
    de: "Allemand",
    es: "Espagnol",
    it: "Italien",
    pt: "Portugais",
    ar: "Arabe",
    tr: "Turc",
  }),
);

/** A language as menus call it: by its French name, else by its own code. Empty when none is named. */
export const langName = (code = ""): string =>
  NAMES.get(langOf(code)) ?? (langOf(code) && code.toUpperCase());
