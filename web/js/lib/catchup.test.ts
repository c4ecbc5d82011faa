/*
 * Checks the way from a playlist's catch-up attributes to a replay address. `cuInfo` makes the
 * descriptor, `fill` writes the moments into a template, and `catchupUrl` joins both with the live
 * address. Xtream sources go through `timeshiftBase` instead, without a descriptor. An empty
 * string means that there is nothing to replay.
 */
import { expect, test } from "vitest";
import { catchupUrl, cuInfo, fill, startText, timeshiftBase } from "./catchup";

/**
 * One programme of an hour on the last evening of January, seen an hour after its end. The date
 * lets a shift of zone change day and month too.
 */
const S = Date.UTC(2024, 0, 31, 20, 30);
const E = S + 3_600_000;
const NOW = S + 7_200_000;
const [s, now] = [S / 1000, NOW / 1000];

// The channel's own attributes win over the header's, and its own zero days switch catch-up off
// even when the header offers 3. "constructor" is there because a lookup in a plain object would
// find an inherited member.
test.each([
  [{ "catchup-days": "3" }, {}, { t: "shift", src: "", days: 3 }],
  [{ "catchup-source": "?a={utc}" }, {}, { t: "default", src: "?a={utc}", days: 7 }],
  [{ catchup: "Flussonic-HLS" }, {}, { t: "fs", src: "", days: 7 }],
  [
    { "tvg-rec": "2" },
    { catchup: "append", "catchup-source": "?x", timeshift: "9" },
    { t: "append", src: "?x", days: 2 },
  ],
  [{ catchup: "none", "catchup-days": "3" }, { catchup: "shift" }, null],
  [{ catchup: "constructor" }, {}, null],
  [{ "tvg-rec": "0" }, {}, null],
  [{ "catchup-days": "0" }, { catchup: "shift", "catchup-days": "3" }, null],
  [{ catchup: "timeshift" }, {}, { t: "shift", src: "", days: 7 }],
  [{ catchup: "append", "catchup-source": "?a={channel}" }, {}, null],
  [{}, {}, null],
])("descriptor of %o under %o", (a, d, want) => expect(cuInfo(a, d)).toEqual(want));

test("template variables", () => {
  expect(fill(`{Y}-{m}-{d} \${H}:{M}:{S} {utcend}`, S, E, NOW)).toBe(`2024-01-31 20:30:00 ${s + 3600}`);
  // Letters change meaning with the style: a single `m` is the month and `M` the minutes, but `MM`
  // is the month and `mm` the minutes.
  const stamps = `{utc:YmdHMS} {utcend:Y-m-d:H-M} \${start:yyyyMMddHHmmss} \${timestamp:HH:mm}`;
  expect(fill(stamps, S, E, NOW)).toBe("20240131203000 2024-01-31:21-30 20240131203000 22:30");
  // The Swedish format runs from year to second, so its digits alone give the expected stamp in
  // whatever zone the test runs.
  const local = new Date(S).toLocaleString("sv").replace(/\D/g, "");
  expect(fill(`\${(b)yyyyMMddHHmmss} \${(e)yyyyMMddHHmmss|UTC}`, S, E, NOW)).toBe(`${local} 20240131213000`);
  // One unknown variable empties the whole result, even beside a known one.
  expect(fill("{utc} {other}", S, E, NOW)).toBe("");
  // 30 seconds are raised to the minimum of 60, which is 1 unit of 60. The offset is 7200 seconds:
  // divided by 3601 it rounds down to 1.
  expect(fill("{duration} {duration:60} {offset:3601} -{offset}", S, S + 30_000, NOW)).toBe("60 1 1 -7200");
});

const live = "http://h.test/live/u/p/12.ts?t=1";
// The hour becomes 3600 seconds in Flussonic names but 65 minutes in Xtream paths, which add five.
// A template that can't be filled gives nothing, not the bare live address.
test.each([
  ["default", "", live, `${live}&utc=${s}&lutc=${now}`],
  ["default", "", "http://h.test/1", `http://h.test/1?utc=${s}&lutc=${now}`],
  ["default", "https://arch.test/{start}", live, `https://arch.test/${s}`],
  ["default", "&at={channel}", live, ""],
  ["default", "&at={utc}", live, `${live}&at=${s}`],
  ["append", "", live, `${live}&utc=${s}&lutc=${now}`],
  ["fs", "", "http://h.test/tf1/mono.m3u8?token=1", `http://h.test/tf1/mono-${s}-3600.m3u8?token=1`],
  ["fs", "", "http://h.test/tf1/playlist.M3U8", `http://h.test/tf1/index-${s}-3600.m3u8`],
  ["fs", "", "http://h.test/tf1/mpegts?u=/a", `http://h.test/tf1/timeshift_abs-${s}.ts?u=/a`],
  ["xc", "", live, "http://h.test/timeshift/u/p/65/2024-01-31:20-30/12.ts"],
  ["xc", "", "http://h.test/u/p/12", "http://h.test/timeshift/u/p/65/2024-01-31:20-30/12.ts"],
  ["xc", "", "http://h.test/hls/tf1.m3u8", ""],
  ["odd", "", live, ""],
])("%s address, template '%s', of %s", (t, src, url, want) =>
  expect(catchupUrl(url, { t, src, days: 7 }, S, E, NOW)).toBe(want),
);

test("only what has begun can be replayed", () => {
  const cu = { t: "shift", src: "", days: 7 };
  expect(catchupUrl(live, cu, S, E, S - 1)).toBe("");
  // A programme still running can be replayed from its first millisecond on; it need not have
  // ended.
  expect(catchupUrl(live, cu, S, E, S + 1)).not.toBe("");
  expect(catchupUrl(live, cu, E, S, NOW)).toBe("");
});

test("an Xtream archive is asked in the provider's zone", () => {
  const source = {
    id: "a",
    kind: "xt",
    name: "",
    at: 0,
    h: "http://h.test:80",
    u: "u",
    p: "p",
    tz: "Asia/Tokyo",
  } as const;
  // Tokyo is nine hours ahead, so 20:30 UTC becomes 05:30 on 1 February. The extension is left to
  // the caller.
  expect(timeshiftBase(source, 12, S, E)).toBe("http://h.test:80/timeshift/u/p/65/2024-02-01:05-30/12");
  // An unknown zone makes the formatting throw, and the device's zone is used instead.
  expect(startText(S, "Nowhere/Land")).toBe(startText(S));
  // Midnight must be hour 00 of the new day, not 24.
  expect(startText(Date.UTC(2024, 0, 1), "UTC")).toBe("2024-01-01:00-00");
});
