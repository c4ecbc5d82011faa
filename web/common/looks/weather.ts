import { together } from "../../js/lib/pending";
import { current, geocode, viewOf, type WeatherRecord, type WeatherView } from "../../js/lib/weather";
import { opt, setOpt } from "../../js/store";
import { getJson } from "../titles/webservices";

export type { WeatherView };

/** Services that could tell nothing are left alone for so long, ms. */
const PAUSE = 60_000;
let asked: { at: number; city: string; record: WeatherRecord | null } | undefined;
const once = together<WeatherRecord | null>();
/** Raised whenever the place is forgotten: what was asked before tells of another one. */
let moves = 0;

async function ask(city: string): Promise<WeatherRecord | null> {
  const loc = globalThis.appx?.loc;
  const known = opt("wx");
  const before = moves;
  const record = await current(city, known, { getJson, getLoc: loc && (() => loc(true)) });
  if (before !== moves) return record;
  if (record && record !== known) void setOpt("wx", record);
  asked = { at: Date.now(), city, record };
  return record;
}

/**
 * The weather where the user is, or in the city that he chose. Null when he wants none, and when nobody can tell. Call
 * it whenever it is drawn: the services are asked every half hour at most.
 */
export async function weatherNow(): Promise<WeatherView | null> {
  const city = opt("wxCity");
  const lately = asked?.city === city && Math.abs(Date.now() - asked.at) < PAUSE;
  const record = lately ? asked!.record : await once(`${moves} ${city}`, () => ask(city));
  return record && viewOf(record);
}

/** The position of the device changed: the weather is that of another place. */
export function forgetPlace(): void {
  moves++;
  asked = undefined;
  void setOpt("wx", undefined);
}

/** What a city that the user typed is really called; empty when there is none. It fails when nobody can tell. */
export const cityName = async (typed: string): Promise<string> => (await geocode(typed, getJson))?.name ?? "";
