import type { CatalogItem } from "../types/catalog";
import type { ChannelProgramme, Programme } from "../types/guide";
import { titleFinder } from "./epg";
import { placeAt } from "./epgtidy";
import { MINUTE } from "./units";

/** Any of these, as a whole word. An accented letter ends a word. */
const words = (list: string): RegExp => new RegExp(`(?<!\\w)(?:${list})(?!\\w)`, "i");

const SPORTS = words(
  [
    "ligue|champions league|premier league|liga|serie a|bundesliga|coupe (?:de france|du monde|d['’]europe)",
    "euro 20\\d\\d|mondial|ldc|uefa|fifa|jupiler|pro league|match|football|foot|rugby|top 14|six nations",
    "tennis|roland[ -]garros|wimbledon|us open|open d['’]australie|atp|wta|formule 1|f1|grand prix|motogp",
    "nba|nfl|nhl|euroleague|basket|handball|volley|ufc|mma|boxe|cyclisme|tour de france|jeux olympiques",
    "biathlon|ski|golf|pga|snooker|fléchettes|darts|catch|wwe",
  ].join("|"),
);
/** Talk about sport is no match, and neither is one seen again. */
const TALK = words(
  [
    "magazine|mag|journal|r[eé]sum[eé]|d[eé]brief|talk|l['’]équipe du soir|late football club|téléfoot|stade 2",
    "jt|replay|best of|rediffusion|multiplex? info",
  ].join("|"),
);
const VERSUS = /\S\s+(?:[-–]|vs?\.?|contre)\s+\S/i;
const CHANNELS = /sport|foot|bein|dazn|l['’]?[ée]quipe|golf|tennis|automoto|motors|nba|extreme/i;

/** Of two signs in a title, a sport's name and "one against the other", how many there are. None in mere talk. */
function signs(title: string): number {
  if (!title || TALK.test(title)) return Number.NEGATIVE_INFINITY;
  return Number(SPORTS.test(title)) + Number(VERSUS.test(title));
}

const isSportChannel = (c?: Pick<CatalogItem, "name" | "group">): boolean =>
  !!c && CHANNELS.test(`${c.name} ${c.group}`);

/** True for a match or a competition: two signs out of its title's two and its channel. */
export const isSportEvent = (p: Pick<Programme, "t">, c?: Pick<CatalogItem, "name" | "group">): boolean =>
  signs(p.t) + Number(isSportChannel(c)) >= 2;

/** A channel's programmes, tidy and in shown time. */
type ProgrammesOf = (c: CatalogItem) => readonly Programme[];

function* between(list: readonly Programme[], now: number, last: number): Generator<Programme> {
  for (let i = placeAt(list, now); i < list.length && list[i]!.s <= last; i++) yield list[i]!;
}

/** Channels between two stops. */
const STEP = 20;

/**
 * The matches and competitions of the next hours, those that run first; each once, on the first channel that has it.
 * It stops now and then: there are a million programmes to look at.
 */
export function* sportList(
  channels: readonly CatalogItem[],
  programmesOf: ProgrammesOf,
  { now = Date.now(), hours = 14, max = 30 } = {},
): Generator<void, ChannelProgramme[]> {
  const known = new Map<string, number>();
  const found = new Map<string, ChannelProgramme>();
  for (const [i, c] of channels.entries()) {
    if (i % STEP === STEP - 1) yield;
    const own = Number(isSportChannel(c));
    for (const p of between(programmesOf(c), now, now + hours * 60 * MINUTE)) {
      let told = known.get(p.t);
      if (told === undefined) known.set(p.t, (told = signs(p.t)));
      if (told + own < 2) continue;
      const key = `${p.t.toLowerCase().replace(/\s+/g, " ")}|${Math.round(p.s / (10 * MINUTE))}`;
      if (!found.has(key)) found.set(key, { c, p });
    }
  }
  return [...found.values()]
    .sort((a, b) => Number(b.p.s <= now) - Number(a.p.s <= now) || a.p.s - b.p.s)
    .slice(0, max);
}

/**
 * Programmes whose titles hold one of these names and that begin about now, in the order of the names. It reads the
 * guide once, and stops now and then.
 */
export function* startingNow(
  channels: readonly CatalogItem[],
  programmesOf: ProgrammesOf,
  names: readonly string[],
  now = Date.now(),
): Generator<void, ChannelProgramme[]> {
  const wanted = names.flatMap((name) => titleFinder(name) ?? []);
  if (!wanted.length) return [];
  const found = wanted.map((): ChannelProgramme[] => []);
  for (const [i, c] of channels.entries()) {
    if (i % STEP === STEP - 1) yield;
    for (const p of between(programmesOf(c), now, now + 3 * MINUTE)) {
      if (p.s < now - 20 * MINUTE || p.e <= now + 10 * MINUTE) continue;
      const at = wanted.findIndex((has) => has(p.t));
      if (at >= 0) found[at]!.push({ c, p });
    }
  }
  return found.flatMap((list) => list.sort((a, b) => a.p.s - b.p.s));
}
