/*
 * Plays three services: a forecast for coordinates, a search for cities by name, and the place of
 * a connection. The last two draw on CITIES, so they agree on names and coordinates, while the
 * forecast has the same temperature and weather code everywhere. The first two refuse in the same
 * words, through refusal().
 */
import { json, type Service } from "./service";

/* The weather, where a city is, and where a connection is. */

const CITIES = [
  {
    id: 2988507,
    name: "Paris",
    lat: 48.85341,
    lon: 2.3488,
    country: "France",
    code: "FR",
    region: "Île-de-France",
  },
  {
    id: 2800866,
    name: "Bruxelles",
    lat: 50.85045,
    lon: 4.34878,
    country: "Belgique",
    code: "BE",
    region: "Bruxelles",
  },
  {
    id: 2792413,
    name: "Louvain",
    lat: 50.87959,
    lon: 4.70093,
    country: "Belgique",
    code: "BE",
    region: "Flandre",
  },
];
/**
 * The second city, Bruxelles, is where geojs places every connection. Changing the order of CITIES
 * moves it.
 */
const [, here] = CITIES as [unknown, (typeof CITIES)[number]];

const REASONS: Record<number, string> = {
  400: "Latitude must be in range of -90 to 90°.",
  429: "Minutely API request limit exceeded. Please try again in one minute.",
};
const refusal = (status: number) => json({ error: true, reason: REASONS[status] ?? "Not found" }, status);

/** It answers for the nearest point of its grid. */
const grid = (degrees: number) => Math.round(degrees * 50) / 50 + 0.001;

/**
 * The coordinates in the answer are not those asked for: latitude 50.85045 goes through grid() as
 * 2542.5, rounded to 2543, and comes back as about 50.861. Compare them with a tolerance.
 */
export const forecast: Service = {
  hosts: ["api.open-meteo.com"],
  refusal,
  routes: [
    [
      /^\/v1\/forecast$/,
      ({ query: q }) => {
        // A missing latitude becomes 91, which is out of range and so refused below. A missing
        // longitude becomes 0.
        const [lat, lon] = [Number(q.get("latitude") ?? 91), Number(q.get("longitude"))];
        // Written as a negation so that NaN, from a latitude that is no number, is refused as
        // well: `> 90` would be false for it and let it through.
        if (!(Math.abs(lat) <= 90)) return refusal(400);
        // Only the values named here are sent. Without `current` the list holds one empty text,
        // which fits no name, and the answer keeps just `time` and `interval`.
        const wanted = (q.get("current") ?? "").split(",");
        const hour = new Date().getHours();
        // Day and night follow the clock of the machine that runs this: 1 from 7:00 to 20:59,
        // otherwise 0. A test that depends on `is_day` has to fix the time.
        const all = { temperature_2m: 14.6, weather_code: 2, is_day: hour >= 7 && hour < 21 ? 1 : 0 };
        return json({
          latitude: grid(lat),
          longitude: grid(lon),
          generationtime_ms: 0.35,
          utc_offset_seconds: 3600,
          timezone: "Europe/Brussels",
          timezone_abbreviation: "GMT+1",
          elevation: 46,
          current_units: {
            time: "iso8601",
            interval: "seconds",
            temperature_2m: "°C",
            weather_code: "wmo code",
          },
          current: {
            time: new Date().toISOString().slice(0, 16),
            interval: 900,
            ...Object.fromEntries(Object.entries(all).filter(([name]) => wanted.includes(name))),
          },
        });
      },
    ],
  ],
};

export const cities: Service = {
  hosts: ["geocoding-api.open-meteo.com"],
  refusal,
  routes: [
    [
      /^\/v1\/search$/,
      ({ query: q }) => {
        // Case is ignored, but the name has to begin with the text: "br" finds Bruxelles, "b"
        // alone finds nothing because two characters are needed, and "xelles" finds nothing
        // either.
        const begins = (q.get("name") ?? "").toLowerCase();
        const results = CITIES.filter(
          (c) => begins.length > 1 && c.name.toLowerCase().startsWith(begins),
        ).map((c) => ({
          id: c.id,
          name: c.name,
          latitude: c.lat,
          longitude: c.lon,
          elevation: 42,
          feature_code: "PPLC",
          country_code: c.code,
          timezone: "Europe/Brussels",
          country: c.country,
          admin1: c.region,
        }));
        // Without a result there is no list at all.
        return json({ ...(results.length && { results }), generationtime_ms: 0.2 });
      },
    ],
  ],
};

/**
 * The request isn't looked at, so every caller gets the same place.
 */
export const geojs: Service = {
  hosts: ["get.geojs.io"],
  routes: [
    [
      /^\/v1\/ip\/geo\.json$/,
      // Numbers are texts here.
      () =>
        json({
          city: here.name,
          accuracy: 20,
          timezone: "Europe/Brussels",
          longitude: String(here.lon),
          organization: "AS64500 EXAMPLE",
          asn: 64500,
          ip: "192.0.2.1",
          area_code: "0",
          country_code: here.code,
          country: here.country,
          region: here.region,
          latitude: String(here.lat),
        }),
    ],
  ],
};
