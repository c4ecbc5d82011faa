import { expect, test } from "vitest";
import { accountOf } from "./streams";

test("an address tells whose connection it takes, whatever it leads to", () => {
  const portal = ["http://tv.test:80/c/", "00:1A:79:12:34:56", "ffmpeg http://localhost/ch/1_"];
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
