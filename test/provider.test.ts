/*
 * The tests fetch from one provider, started before they are defined, so that its address and
 * sample ids are at hand. The user name in a request picks how the account behaves: "one" has a
 * single connection, "demo-shift60" a guide that is an hour off. Failures set through `fail` live
 * in that shared provider, so `heal` runs after each test to keep them from the next. The last
 * table sets one failure per row and compares a healthy account with the one that is hit.
 */
import { spawnSync } from "node:child_process";
import { gunzipSync } from "node:zlib";
import { afterAll, afterEach, describe, expect, test } from "vitest";
import { which } from "../scripts/find.mjs";
import { type Failure, type Provider, startProvider } from "./provider";

const provider: Provider = await startProvider({ connections: 1 });
const { url, samples } = provider;
/**
 * Without ffmpeg this is empty, which skips the one test that decodes.
 */
const ffmpeg = which("ffmpeg") ?? "";
afterEach(() => provider.heal());
afterAll(() => provider.close());

/**
 * `action` may carry further parameters behind it, as in `get_short_epg&stream_id=5`.
 */
const api = async (user: string, action = "") =>
  (
    await fetch(`${url}/player_api.php?username=${user}&password=demo${action && `&action=${action}`}`)
  ).json();

describe("a stream", () => {
  test.skipIf(!ffmpeg)("goes on for ever without a break in time or numbering", async () => {
    const list = await (await fetch(`${url}/live/demo/demo/${samples.live}.m3u8`)).text();
    const parts = list.split("\n").filter((l) => l.startsWith("/"));
    // `Promise.all` keeps the order of the playlist, whichever segment arrives first. Joined in
    // another order, the times would jump.
    const data = await Promise.all(
      parts.map(async (p) => Buffer.from(await (await fetch(url + p)).arrayBuffer())),
    );
    // Decodes the joined segments and throws the result away. At this log level a sound stream
    // prints nothing, so a single warning fails the test.
    const read = spawnSync(ffmpeg, ["-v", "warning", "-xerror", "-i", "-", "-f", "null", "-"], {
      input: Buffer.concat(data),
    });
    expect(data.length).toBeGreaterThan(5);
    expect(String(read.stderr)).toBe("");
  });

  test("counts as a connection until the viewer lets go", async () => {
    const leave = new AbortController();
    // `fetch` resolves with the headers. The body is left unread, so the stream stays open until
    // `leave` aborts it.
    const watch = (id: number) => fetch(`${url}/live/one/demo/${id}.ts`, { signal: leave.signal });
    expect((await watch(samples.live)).status).toBe(200);
    expect(await provider.open("one")).toBe(1);
    expect((await watch(samples.archive)).status).toBe(458);
    leave.abort();
    // The server learns of the closed connection a little later, hence the polling.
    await expect.poll(() => provider.open("one")).toBe(0);
    // The refused request is on record too: the first found 0 other streams open, the second 1.
    expect((await provider.asked("one")).map((a) => a.others)).toEqual([0, 1]);
  });
});

test("the guide file, the short guide and the channel agree, unless the account's guide is wrong", async () => {
  const programme = async (user: string) => {
    const channels = await api(user, "get_live_streams");
    const { epg_listings } = await api(user, `get_short_epg&stream_id=${samples.live}&limit=1`);
    const tvg = channels.find((c: { stream_id: number }) => c.stream_id === samples.live).epg_channel_id;
    const title = Buffer.from(epg_listings[0].title, "base64").toString();
    const xml = await (await fetch(`${url}/xmltv.php?username=${user}&password=demo`)).text();
    const starts = [
      ...xml.matchAll(
        /start="(\d{8})(\d\d)(\d\d)00 \+0100" stop="\d+ \+0100" channel="([^"]+)">\s*<title lang="fr">([^<]+)/g,
      ),
    ]
      .filter((m) => m[4] === tvg && m[5]?.replaceAll("&amp;", "&") === title)
      .map(
        (m) => Date.parse(`${m[1]?.replace(/(....)(..)(..)/, "$1-$2-$3")}T${m[2]}:${m[3]}:00+01:00`) / 60_000,
      );
    // Minutes by which the file is later than the short guide. If a programme starts at 20:00 in
    // the short guide and at 21:00 in the file, this gives 60. A title may recur, so the callers
    // look for one match among several.
    return starts.map((s) => s - epg_listings[0].start_timestamp / 60);
  };
  expect(await programme("demo")).toContain(0);
  expect(await programme("demo-shift60")).toContain(60);
  const packed = await (await fetch(provider.guideGz)).arrayBuffer();
  expect(gunzipSync(packed).toString()).toMatch(/<\/tv>\n$/);
});

test("a portal gives a box a link that plays until its token runs out", async () => {
  // `ask` reads this object at each call, so the token added after the handshake goes along from
  // then on.
  const headers: Record<string, string> = {
    "user-agent": "MAG250 stbapp",
    cookie: `mac=${encodeURIComponent(provider.portal.mac)}`,
  };
  // Gives text, not JSON, because the refusal before the handshake is a bare sentence.
  const ask = async (query: string) =>
    (await fetch(`${url}/stalker_portal/server/load.php?${query}`, { headers })).text();
  expect(await ask("type=itv&action=get_genres")).toBe("Authorization failed.");
  headers.authorization = `Bearer ${JSON.parse(await ask("type=stb&action=handshake")).js.token}`;
  const { data } = JSON.parse(await ask("type=itv&action=get_all_channels")).js;
  const link = async () =>
    JSON.parse(await ask(`type=itv&action=create_link&cmd=${encodeURIComponent(data[1].cmd)}`)).js.cmd.slice(
      7,
    );
  const playing = await fetch(await link());
  expect(playing.status).toBe(200);
  await playing.body?.cancel();
  await provider.fail({ how: "expire", ms: -1 });
  // A new link is needed here: the end is written into the token when the link is made.
  expect((await fetch(await link())).status).toBe(403);
});

test("replay starts at the time asked, in ranges, and only within the archive", async () => {
  // The Swedish locale writes year, month, day and a 24-hour time. The replacements put a colon
  // before the hour and turn 14:30 into 14-30, in Paris time whatever the machine's zone.
  const at = (hours: number) =>
    new Date(Date.now() - hours * 3_600_000)
      .toLocaleString("sv", { timeZone: "Europe/Paris" })
      .slice(0, 16)
      .replace(" ", ":")
      .replace(/:(\d\d)$/, "-$1");
  const replay = (start: string, range = "") =>
    fetch(`${url}/timeshift/demo/demo/5/${start}/${samples.archive}.ts`, range ? { headers: { range } } : {});
  const whole = Buffer.from(await (await replay(at(2))).arrayBuffer());
  const some = await replay(at(2), "bytes=500000-500999");
  expect(some.headers.get("content-range")).toBe(`bytes 500000-500999/${whole.length}`);
  // A byte range includes its last byte while `subarray` stops before its end, so 500999 pairs
  // with 501000.
  expect(Buffer.from(await some.arrayBuffer()).equals(whole.subarray(500_000, 501_000))).toBe(true);
  // Minus one hour lies in the future, and 30 days back lies before the archive.
  expect((await replay(at(-1))).status).toBe(404);
  expect((await replay(at(24 * 30))).status).toBe(404);
});

/** What a client sees of one request: status and length, or how it broke. Only one that should wait is left soon. */
async function outcome(path: string, waits: boolean): Promise<string> {
  try {
    // The signal also covers reading the body, so a stream that starts and then stalls counts as
    // waiting.
    const r = await fetch(url + path, { signal: AbortSignal.timeout(waits ? 700 : 60_000) });
    return `${r.status} ${(await r.text()).startsWith("<!DOCTYPE html>") ? "page" : "whole"}`;
  } catch (e) {
    return (e as Error).name === "TimeoutError" ? "waits" : "breaks";
  }
}

// A healthy channel never ends, so "200 whole" for `cut` means that the provider ended the stream
// in good order.
test.each<[Failure, string, string]>([
  [{ how: "refuse", status: 403 }, "/player_api.php?", "403 whole"],
  [{ how: "silence" }, "/player_api.php?", "waits"],
  [{ how: "hangup" }, "/player_api.php?", "breaks"],
  [{ how: "slow", ms: 100 }, "/player_api.php?", "200 whole"],
  [{ how: "page" }, "/player_api.php?", "200 page"],
  [{ how: "half" }, "/player_api.php?", "breaks"],
  [{ how: "half" }, "/player_api.php?action=get_vod_streams&", "breaks"],
  [{ how: "redirect" }, "/player_api.php?", "200 whole"],
  [{ how: "cut", ms: 300 }, "/live/ill/demo/1002.ts?", "200 whole"],
  [{ how: "stall", ms: 300 }, "/live/ill/demo/1002.ts?", "waits"],
])("%o on %s: %s", async (failure, path, seen) => {
  await provider.fail({ ...failure, user: "ill", times: 1 });
  const ask = `${path}username=ill&password=demo`;
  const live = path.startsWith("/live");
  // The healthy account asks first, while the failure is pending. This shows that it is neither
  // hit nor uses up the single time meant for "ill".
  expect(await outcome(`${path}username=well&password=demo`.replace("/ill/", "/well/"), live)).toBe(
    live ? "waits" : "200 whole",
  );
  expect(await outcome(ask, seen === "waits")).toBe(seen);
});
