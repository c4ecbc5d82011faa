import { two } from "./localtime";

/*
 * The languages of the interface, and how they write dates and numbers. The translation engine says which one is used.
 * The browser's own formatters would do it too, but to make the first one stops a television for a tenth of a second or
 * two.
 */

interface Habits {
  /** What it calls itself. */
  name: string;
  locale: string;
  /** What a recogniser of speech is to listen for. */
  voice: string;
  point: string;
  thousands: string;
  byte: string;
  playlist: string;
  portal: string;
  days: readonly string[];
  shortDays: readonly string[];
  months: readonly string[];
  shortMonths: readonly string[];
}

export const LANGUAGES = {
  fr: {
    name: "Français",
    locale: "fr-BE",
    voice: "fr-FR",
    point: ",",
    thousands: "\u202f",
    byte: "o",
    playlist: "Liste M3U",
    portal: "Portail",
    days: "dimanche lundi mardi mercredi jeudi vendredi samedi".split(" "),
    shortDays: "dim. lun. mar. mer. jeu. ven. sam.".split(" "),
    months: "janvier février mars avril mai juin juillet août septembre octobre novembre décembre".split(" "),
    shortMonths: "janv. févr. mars avr. mai juin juil. août sept. oct. nov. déc.".split(" "),
  },
  en: {
    name: "English",
    locale: "en-GB",
    voice: "en-GB",
    point: ".",
    thousands: ",",
    byte: "B",
    playlist: "M3U list",
    portal: "Portal",
    days: "Sunday Monday Tuesday Wednesday Thursday Friday Saturday".split(" "),
    shortDays: "Sun Mon Tue Wed Thu Fri Sat".split(" "),
    months: "January February March April May June July August September October November December".split(
      " ",
    ),
    shortMonths: "Jan Feb Mar Apr May Jun Jul Aug Sept Oct Nov Dec".split(" "),
  },
  nl: {
    name: "Nederlands",
    locale: "nl-BE",
    voice: "nl-BE",
    point: ",",
    thousands: ".",
    byte: "B",
    playlist: "M3U-lijst",
    portal: "Portaal",
    days: "zondag maandag dinsdag woensdag donderdag vrijdag zaterdag".split(" "),
    shortDays: "zo ma di wo do vr za".split(" "),
    months: "januari februari maart april mei juni juli augustus september oktober november december".split(
      " ",
    ),
    shortMonths: "jan feb mrt apr mei jun jul aug sep okt nov dec".split(" "),
  },
} satisfies Record<string, Habits>;

export type Language = keyof typeof LANGUAGES;
export const CODES = Object.keys(LANGUAGES) as Language[];

/** The language that a code stands for; French for one that the interface doesn't speak. */
export const languageOf = (code: unknown): Language => CODES.find((known) => known === code) ?? "fr";

let spoken: Language = "fr";
let habits: Habits = LANGUAGES.fr;

export function speak(language: Language): void {
  spoken = language;
  habits = LANGUAGES[language];
}

export const locale = (): string => habits.locale;
export const language = (): Language => spoken;

/** The sign after K, M and G: sizes stand in the middle of lines, where nobody would translate them. */
export const byte = (): string => habits.byte;

/** What sources without a name are called. That stands where names do, which nobody translates. */
export const playlistName = (): string => habits.playlist;
export const portalName = (server: string): string => `${habits.portal} ${server}`;

/** Names of the days from Sunday on, and of the months. */
export const weekday = (i: number): string => habits.days[i]!;
export const month = (i: number): string => habits.months[i]!;

/** "jeudi 24 décembre", "samedi 1 août" */
export const fullDate = (d: Date): string => `${weekday(d.getDay())} ${d.getDate()} ${month(d.getMonth())}`;

/** The same as in a sentence: "samedi 1er août". */
export const longDay = (d: Date): string =>
  spoken === "fr" ? fullDate(d).replace(" 1 ", " 1er ") : fullDate(d);

/** "jeudi" */
export const dayName = (t: number): string => weekday(new Date(t).getDay());
/** "jeu." */
export const shortDayName = (t: number): string => habits.shortDays[new Date(t).getDay()]!;

/** "24 déc." */
export function dayMonth(t: number | Date): string {
  const d = new Date(t);
  return `${d.getDate()} ${habits.shortMonths[d.getMonth()]}`;
}

/** "2 janv. 2026" */
export const dayOfYear = (d: Date): string => `${dayMonth(d)} ${d.getFullYear()}`;

/** "02/01/2026" */
export function shortDay(d: Date): string {
  const [day, month] = [d.getDate(), d.getMonth() + 1].map(spoken === "nl" ? String : two);
  return `${day}/${month}/${d.getFullYear()}`;
}

/** "02/01 20:50" */
export function dayTime(d: Date): string {
  const [day, month, hours, minutes] = [d.getDate(), d.getMonth() + 1, d.getHours(), d.getMinutes()].map(two);
  return `${day}/${month}${spoken === "fr" ? "" : ","} ${hours}:${minutes}`;
}

/** The ending of French words that follow a number: `${n} film${s(n)}`. */
export const s = (n: number): string => (n > 1 ? "s" : "");

/** A number with so many decimals: "7,5". */
export const decimal = (n: number, digits = 1): string => n.toFixed(digits).replace(".", habits.point);

/** A whole number as people read it: "51 000". Without a formatter too. */
export const count = (n: number): string => String(n).replace(/\B(?=(\d{3})+$)/g, habits.thousands);
