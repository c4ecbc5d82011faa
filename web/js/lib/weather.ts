import { asText, isRow, rowsOf } from "./told";
import { DAY, MINUTE } from "./units";

/** The weather of one place, as the option `wx` keeps it. */
export interface WeatherRecord {
  /** The city that the user chose, or "@auto". */
  city: string;
  /** What the place is called; may be empty. */
  name: string;
  lat: number;
  lon: number;
  /** When the place was found, and who told it: its name, the device or the connection. */
  geoAt: number;
  src: "city" | "dev" | "ip";
  /** Whole °C, WMO code, and since when that is so. */
  t: number;
  code: number;
  day: boolean;
  at: number;
}

export interface WeatherView {
  t: number;
  city: string;
  icon: string;
  label: string;
  /** For the drawn icon. */
  code: number;
  night: boolean;
}

type Place = Pick<WeatherRecord, "name" | "lat" | "lon">;
type GetJson = (url: string) => Promise<unknown>;

export interface WeatherWays {
  getJson: GetJson;
  /** The device's own position, where it can tell. */
  getLoc?: (() => Promise<{ ok: boolean; lat?: number; lon?: number; city?: string }>) | undefined;
  now?: number;
}

const FRESH = 30 * MINUTE;
/** A forecast that couldn't be renewed for so long says nothing of now. */
const STALE = 6 * 60 * MINUTE;

const SKIES: readonly [codes: readonly number[], emoji: string, label: string][] = [
  [[0], "☀️", "Ensoleillé"],
  [[1], "🌤️", "Plutôt ensoleillé"],
  [[2], "⛅", "Partiellement nuageux"],
  [[3], "☁️", "Couvert"],
  [[45, 48], "🌫️", "Brouillard"],
  [[51, 53, 55, 56, 57], "🌦️", "Bruine"],
  [[61, 63, 65, 66, 67, 80, 81, 82], "🌧️", "Pluie"],
  [[71, 73, 75, 77, 85, 86], "❄️", "Neige"],
  [[95, 96, 99], "⛈️", "Orage"],
];

/** What a WMO weather code means. */
export function wmo(code: number, night = false): { icon: string; label: string } {
  const [, emoji, label] = SKIES.find(([codes]) => codes.includes(code)) ?? [[], "🌡️", ""];
  return { icon: night && (code === 0 || code === 1) ? "🌙" : emoji, label };
}

export const viewOf = ({ city, name, t, code, day }: WeatherRecord): WeatherView => ({
  t,
  city: name || (city === AUTO ? "" : city),
  ...wmo(code, !day),
  code,
  night: !day,
});

/** Services write some numbers as texts. An empty text is none. */
const number = (v: unknown): number => Number.parseFloat(asText(v));

function placeIn(row: unknown, name: string): Place | null {
  if (!isRow(row)) return null;
  const [lat, lon] = [number(row["latitude"]), number(row["longitude"])];
  return Number.isFinite(lat) && Number.isFinite(lon) ? { name, lat, lon } : null;
}

/** The first place of that name; null when there is none. */
export async function geocode(city: string, getJson: GetJson): Promise<Place | null> {
  const name = city.trim();
  if (!name) return null;
  const query = `name=${encodeURIComponent(name)}&count=1&language=fr&format=json`;
  const answer = await getJson(`https://geocoding-api.open-meteo.com/v1/search?${query}`);
  const [first] = isRow(answer) ? rowsOf(answer["results"]) : [];
  return first ? placeIn(first, asText(first["name"])) : null;
}

/** Roughly where the connection to the internet is. */
export async function ipPlace(getJson: GetJson): Promise<Place | null> {
  const answer = await getJson("https://get.geojs.io/v1/ip/geo.json");
  return isRow(answer) ? placeIn(answer, asText(answer["city"]) || asText(answer["region"])) : null;
}

type Found = Place & Pick<WeatherRecord, "src">;

async function cityPlace(city: string, getJson: GetJson): Promise<Found | null> {
  const place = await geocode(city, getJson);
  return place && { ...place, src: "city" };
}

async function ownPlace({ getJson, getLoc }: WeatherWays): Promise<Found | null> {
  const own = await getLoc?.().catch(() => null);
  if (own?.ok && own.lat !== undefined && own.lon !== undefined) {
    const name = own.city || (await ipPlace(getJson).catch(() => null))?.name || "";
    return { name, lat: own.lat, lon: own.lon, src: "dev" };
  }
  const place = await ipPlace(getJson);
  return place && { ...place, src: "ip" };
}

const AUTO = "@auto";

/** A chosen city stays where it is. The device and its connection move, and the device knows better. */
function placeHolds({ city, geoAt, src }: WeatherRecord, { getLoc, now = Date.now() }: WeatherWays): boolean {
  const age = now - (geoAt || 0);
  return city !== AUTO || (age <= DAY && (src === "dev" || !getLoc || age <= FRESH));
}

/**
 * The weather where the user is, or in the city that he chose: `known` as long as it is fresh or nobody can tell
 * anything newer, else a new record to keep. Null for "off", and when nothing is known. It never fails.
 */
export async function current(
  chosen: string,
  known: WeatherRecord | null | undefined,
  ways: WeatherWays,
): Promise<WeatherRecord | null> {
  const { getJson, now = Date.now() } = ways;
  const city = chosen.trim() || AUTO;
  if (city.toLowerCase() === "off") return null;
  const held = known?.city === city && Number.isFinite(known.lat) ? known : null;
  const age = held ? Math.abs(now - held.at) : Number.POSITIVE_INFINITY;
  if (age < FRESH) return held;

  let last = age < STALE ? held : null;
  try {
    let place: Omit<WeatherRecord, "city" | "t" | "code" | "day" | "at"> | null = held;
    if (!held || !placeHolds(held, ways)) {
      const found = await (city === AUTO ? ownPlace(ways) : cityPlace(city, getJson));
      if (!found) return last;
      // The last weather was that of another place.
      last = null;
      place = { ...found, geoAt: now };
    }
    const { name, lat, lon, src, geoAt } = place!;
    const query = `latitude=${lat}&longitude=${lon}&current=temperature_2m,weather_code,is_day&timezone=auto`;
    const answer = await getJson(`https://api.open-meteo.com/v1/forecast?${query}`);
    const sky = isRow(answer) && isRow(answer["current"]) ? answer["current"] : {};
    const t = Math.round(number(sky["temperature_2m"]));
    if (!Number.isFinite(t)) return last;
    const code = number(sky["weather_code"]);
    const day = number(sky["is_day"]) !== 0;
    return { city, name, lat, lon, geoAt, src, t, code: code >= 0 ? code : -1, day, at: now };
  } catch {
    return last;
  }
}
