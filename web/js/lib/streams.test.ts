/*
 * Pins down what an address alone gives away: accountOf names the server and account whose
 * connection it uses, and recordingIn finds the recorder's file behind it.
 */
import { expect, test } from "vitest";
import { accountOf, recordingIn } from "./streams";

test("an address tells whose connection it takes, whatever it leads to", () => {
  const portal = ["http://tv.test:80/c/", "00:1A:79:12:34:56", "ffmpeg http://localhost/ch/1_"];
  // The order counts, since the checks below slice by position: the first five name one account by
  // path, short path or query, and must all give "tv.test ann".
  const of = [
    "http://tv.test/live/ann/secret/12.m3u8",
    "http://tv.test/ann/secret/12.ts",
    "http://tv.test/movie/ann/secret/7.mkv",
    "http://tv.test/timeshift/ann/secret/60/2024-01-31:20-30/12.ts",
    "http://tv.test/play?username=ann&password=secret&id=3",
    "http://tv.test/movie/bob/secret/7.mkv",
    `stalker:${portal.map(encodeURIComponent).join("|")}`,
    "http://tv.test/play/live.php?mac=00:1A:79:12:34:56&stream=1",
    "http://other.test/news/index.m3u8",
  ].map(accountOf);
  expect(new Set(of.slice(0, 5))).toEqual(new Set(["tv.test ann"]));
  expect(of.slice(5)).toEqual([
    "tv.test bob",
    "tv.test 00:1A:79:12:34:56",
    "tv.test 00:1A:79:12:34:56",
    "other.test",
  ]);
});

test("a playlist can't write the address of a recording so that it isn't known for one", () => {
  const file = (url?: string) => recordingIn("http://127.0.0.1:8080", url);
  // URL parsing evens these out before hosts are compared: upper case, the short 127.1, "x/..", a
  // user name, and a path without a server.
  const ways = [
    "HTTP://127.0.0.1:8080/rec",
    "http://127.1:8080/x/../rec",
    "http://a@127.0.0.1:8080/rec.m3u8",
    "/rec",
  ];
  expect(ways.map((way) => file(`${way}?f=Nuit%201.ts`))).toEqual(ways.map(() => "Nuit 1.ts"));
  expect(file("http://127.0.0.1:8080/recrelay/x1.ts")).toBe("");
  // Undefined, unlike the empty text above, means no recording; the empty address resolves to the
  // origin itself, whose path isn't the recorder's.
  const others = [
    "http://tv.test/rec?f=Nuit%201.ts",
    "http://127.0.0.1:8080/tx?f=1",
    "stalker:a|b",
    "",
    undefined,
  ];
  expect(others.map(file)).toEqual(others.map(() => undefined));
});
