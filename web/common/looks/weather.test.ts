import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { startOutside } from "../../../test/outside";
import { type Visit, visit } from "../../../test/outside/remote";
import { MINUTE } from "../../js/lib/units";
import { current, type WeatherRecord, wmo } from "../../js/lib/weather";

const services = await startOutside({ control: true });
afterAll(services.close);

let outside: Visit;
let weather: typeof import("./weather");
let store: typeof import("../../js/store");
let visits = 0;

beforeEach(async () => {
  // A name of its own for each test: the counts below start from no request.
  outside = visit(services, `w${visits++}`);
  vi.stubGlobal("appx", { webGet: outside.webGet });
  vi.stubGlobal("dispatchEvent", () => true);
  vi.useFakeTimers({ toFake: ["Date"] });
  // The module keeps its last answer and its count of moves in variables. Without a fresh import,
  // one test would answer from what another had asked.
  vi.resetModules();
  store = await import("../../js/store");
  weather = await import("./weather");
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * MINUTE);
/** Who was asked so far. */
const asked = async () => (await outside.asked()).map((q) => q.address.split(/[./]/)[0]);
const count = async () => (await asked()).length;

test("the weather is that of the connection's place, asked every half hour", async () => {
  // Two calls at once share one asking: one request for the place, one for the weather.
  const [view] = await Promise.all([weather.weatherNow(), weather.weatherNow()]);
  expect(view).toMatchObject({ t: 15, city: "Bruxelles", label: "Partiellement nuageux", icon: "⛅" });
  expect(await asked()).toEqual(["get", "api"]);
  // After 29 minutes the pause of a minute is long over, yet the kept record still serves. At 31
  // minutes only the weather is asked anew, not the place.
  later(29);
  await weather.weatherNow();
  expect(await count()).toBe(2);
  later(2);
  await weather.weatherNow();
  expect((await asked()).slice(2)).toEqual(["api"]);
});

test("a device that finds out where it is has the weather of there, whatever was asked before", async () => {
  let place: { ok: boolean; lat?: number; lon?: number; city?: string } = { ok: false };
  vi.stubGlobal("appx", { webGet: outside.webGet, loc: async () => place });
  const before = weather.weatherNow();
  // Lets the first asking read the old position before it is replaced.
  await Promise.resolve();
  place = { ok: true, lat: 50.47, lon: 4.87, city: "Namur" };
  // This changes the key under which askings are shared, so the next call does not join the one
  // under way. It also keeps the late answer for Bruxelles from being stored, which the last line
  // of the test checks.
  weather.forgetPlace();
  const after = weather.weatherNow();
  expect([(await before)?.city, (await after)?.city]).toEqual(["Bruxelles", "Namur"]);
  expect((await weather.weatherNow())?.city).toBe("Namur");
});

test("a chosen city is looked up once; none, an unknown one and « off » have no weather", async () => {
  const inCity = async (city: string) => {
    void store.setOpt("wxCity", city);
    return (await weather.weatherNow())?.city;
  };
  expect([await inCity(" paris "), await inCity("Nulle part"), await inCity(" OFF ")]).toEqual([
    "Paris",
    undefined,
    undefined,
  ]);
  // Paris takes a lookup and a forecast, the unknown city a lookup alone, and « off » nothing.
  expect(await asked()).toEqual(["geocoding-api", "api", "geocoding-api"]);
  // An asking without a result does not replace the stored record, so that of Paris still serves
  // and the count stays at 3.
  expect(await inCity("paris")).toBe("Paris");
  expect(await count()).toBe(3);
  expect([await weather.cityName("louv"), await weather.cityName("xx")]).toEqual(["Louvain", ""]);
});

test("while the service is down the last weather stands for some hours, and it is left alone for a minute", async () => {
  await weather.weatherNow();
  await outside.fail({ how: "refuse", status: 429 });
  later(31);
  // The first call makes the third request, which fails, and gets the old record. The second falls
  // within the pause and asks nobody.
  const views = [await weather.weatherNow(), await weather.weatherNow()];
  expect([views.map((v) => v?.t), await count()]).toEqual([[15, 15], 3]);
  // The record is now 6 h 31 min old, too old to stand in.
  later(6 * 60);
  expect(await weather.weatherNow()).toBeNull();
});

test.each([
  ["with its name", "Namur", []],
  ["without one", "", ["get.geojs.io"]],
])("a device that knows where it is %s needs nobody for it", async (_, city, who) => {
  const hosts: string[] = [];
  const getJson = async (url: string) => {
    hosts.push(new URL(url).host);
    // This answer has other coordinates and no city: the record must keep the device's latitude of
    // 50 and its empty name.
    if (url.includes("geojs")) return { latitude: "50.1", longitude: "4.1" };
    return { current: { temperature_2m: -2.5, weather_code: 1, is_day: 0 } };
  };
  const getLoc = async () => ({ ok: true, lat: 50, lon: 4, city });
  // A record made from the connection's address, 31 minutes old at the `now` below: it must give
  // way to the device's own position.
  const known = { city: "@auto", src: "ip", lat: 1, lon: 1, geoAt: 0, at: 0, t: 9 } as WeatherRecord;
  const record = await current("", known, { getJson, getLoc, now: 31 * MINUTE });
  expect(record).toMatchObject({ name: city, lat: 50, src: "dev", t: -2, day: false });
  expect(hosts).toEqual([...who, "api.open-meteo.com"]);
});

test("the moon shines at night, and an unknown code is no weather", () => {
  expect([wmo(1, true), wmo(2, true).icon, wmo(100)]).toEqual([
    { icon: "🌙", label: "Plutôt ensoleillé" },
    "⛅",
    { icon: "🌡️", label: "" },
  ]);
});
