import { DAY } from "../../web/js/lib/units";
import { dice, type Station, type Stock, sizes, stock } from "./catalogue";
import { PLOTS, title } from "./words";

export interface Slot {
  /** ms since the epoch. */
  s: number;
  e: number;
  title: string;
  category: string;
  desc: string;
}

/** Days begin at 3 in the morning in Paris. */
const DAWN = 2 * 3_600_000;
const LENGTHS = [30, 55, 25, 90, 110, 45, 60, 20, 52, 95];

const SHOWS: Record<string, string[]> = {
  info: [
    "Le journal",
    "L'édition du soir",
    "Le débat",
    "Météo & trafic",
    "Grand angle",
    "Le point sur l'économie",
  ],
  sport: [
    "Football : le multiplex",
    "Cyclisme : étape 7",
    "Le club du soir",
    "Tennis : demi-finale",
    "Rugby <direct>",
  ],
  musique: ["Top 50", "Concert privé", "Années 80", "Nouveautés", "Le live de minuit"],
  radio: ["La matinale", "Musique non-stop", "Le flash", "Les auditeurs ont la parole"],
  jeunesse: [
    "Les aventures de Pomme",
    "Captain Zouk",
    "Mila & Gaspard",
    "Les p'tits curieux",
    "Dragons en vacances",
  ],
};
const ALL = [
  "Le journal",
  "Météo",
  "Jeux de midi",
  "Questions d'actualité",
  "Cuisine de saison",
  "Maisons d'ailleurs",
];

/** What a station shows on a day, counted from the epoch. The same for ever, whoever asks. */
export function* day(station: Station, n: number): Generator<Slot> {
  const seed = station.id * 7919 + n * 131;
  const shows = SHOWS[station.theme];
  const start = n * DAY + DAWN;
  for (let minute = 0, k = 0; minute < 1440; k++) {
    const luck = dice(seed + k, 6000);
    let end = minute + (LENGTHS[luck % LENGTHS.length] ?? 60);
    if (end > 1420) end = 1440;
    // Long ones are films, unless the station has none.
    const film = !shows && end - minute > 80;
    const list = shows ?? ALL;
    const drama = !shows && !film && luck % 3 === 0;
    yield {
      s: start + minute * 60_000,
      e: start + end * 60_000,
      title: film
        ? title(luck)
        : drama
          ? `${title(luck % 90)} - S0${1 + (luck % 4)}E0${1 + (luck % 8)}`
          : (list[luck % list.length] ?? ""),
      category: film ? "Film" : drama ? "Série" : station.theme === "tout" ? "Magazine" : station.theme,
      desc: PLOTS[luck % PLOTS.length] ?? "",
    };
    minute = end;
  }
}

/** The programmes of a station that end after `from`. */
export function* since(station: Station, from: number): Generator<Slot> {
  for (let n = Math.floor((from - DAWN) / DAY); ; n++)
    for (const p of day(station, n)) if (p.e > from) yield p;
}

/** Some stations are in no guide file; the provider's short guide still knows them. */
const absent = (s: Station) => s.id % 13 === 5;

const xml = (s: string) =>
  s.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;").replace(/"/g, "&quot;");

const two = (n: number) => (n < 10 ? `0${n}` : `${n}`);
/** "20240131203000 +0100" */
function stamp(t: number): string {
  const d = new Date(t + 3_600_000);
  const date = d.getUTCFullYear() * 10_000 + (d.getUTCMonth() + 1) * 100 + d.getUTCDate();
  return `${date}${two(d.getUTCHours())}${two(d.getUTCMinutes())}00 +0100`;
}

export interface GuideOptions {
  now?: number;
  /** Minutes by which every time is wrong. */
  shift?: number;
}

/** An XMLTV document in blocks: so many channels, and so many programmes in all, from the day before yesterday. */
export function* xmltv(channels: number, programmes: number, options: GuideOptions = {}): Generator<string> {
  const all = stock(sizes({ live: channels * 3 }), "http://127.0.0.1:8080");
  const list: Station[] = [];
  for (const s of all.stations()) if (!absent(s) && list.push(s) === channels) break;
  yield* document(list, Math.ceil(programmes / channels), programmes, options);
}

/** Real guides end at about a gigabyte, and leave many channels of the largest accounts without programmes. */
const MOST = 2_000_000;

/** The guide of an account: a week for each of its stations. */
export function* accountGuide(of: Stock, options: GuideOptions = {}): Generator<string> {
  yield* document(
    [...of.stations()].filter((s) => !absent(s)),
    200,
    MOST,
    options,
  );
}

function* document(
  stations: Station[],
  each: number,
  most: number,
  { now = Date.now(), shift = 0 }: GuideOptions,
): Generator<string> {
  let out = `<?xml version="1.0" encoding="UTF-8"?>\n<!DOCTYPE tv SYSTEM "xmltv.dtd">\n<tv generator-info-name="guide">\n`;
  for (const s of stations) {
    out += `  <channel id="${xml(s.tvg)}">\n    <display-name>${xml(s.name)}</display-name>\n`;
    if (s.id % 3 === 0) out += `    <display-name>${xml(`${s.code}: ${s.name} HD`)}</display-name>\n`;
    out += `    <icon src="${s.logo}" />\n  </channel>\n`;
  }
  const from = Math.floor(now / DAY) * DAY - 2 * DAY;
  let total = 0;
  for (const s of stations) {
    const channel = xml(s.tvg);
    // A few stations state no ends, or wrap their texts.
    const open = s.id % 17 === 3;
    const wrap = s.id % 19 === 4 ? (t: string) => `<![CDATA[${t}]]>` : xml;
    let n = 0;
    for (const p of since(s, from)) {
      if (n++ === each || total === most) break;
      total++;
      const stop = open ? "" : ` stop="${stamp(p.e + shift * 60_000)}"`;
      out +=
        `  <programme start="${stamp(p.s + shift * 60_000)}"${stop} channel="${channel}">\n` +
        `    <title lang="fr">${wrap(p.title)}</title>\n    <desc lang="fr">${wrap(p.desc)}</desc>\n` +
        `    <date>${2026 - (n % 40)}</date>\n    <category lang="fr">${xml(p.category)}</category>\n` +
        `    <icon src="${s.logo.replace("/logo/", "/image/")}" />\n  </programme>\n`;
      if (out.length > 60_000) {
        yield out;
        out = "";
      }
    }
  }
  yield `${out}</tv>\n`;
}

const words = (s: string) => Buffer.from(s).toString("base64");

/** The provider's short guide: exact times, texts in Base64. */
export function shortGuide(station: Station, limit: number, now = Date.now()) {
  const list = [];
  for (const p of since(station, now)) {
    if (list.length >= limit) break;
    list.push({
      id: String(p.s / 1000 + station.id),
      epg_id: String(station.id),
      title: words(p.title),
      lang: "fr",
      start: new Date(p.s).toISOString().slice(0, 19).replace("T", " "),
      end: new Date(p.e).toISOString().slice(0, 19).replace("T", " "),
      description: words(p.desc),
      channel_id: station.tvg,
      start_timestamp: String(p.s / 1000),
      stop_timestamp: String(p.e / 1000),
    });
  }
  return { epg_listings: list };
}
