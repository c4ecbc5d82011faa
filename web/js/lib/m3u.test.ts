/*
 * Checks the playlist reader from outside, with texts written in place. Small ones show how a
 * header line, an entry line and the lines up to the address combine into one item. Expected ids
 * are built with hash from the whole address and name, so they also hold where the item shows a
 * shortened form. Two large texts make meeting ids and repeated searches show.
 */
import { expect, test } from "vitest";
import { cost } from "../../../test/cost";
import { hash } from "./hash";
import { isPlaylist, notList, parseM3U } from "./m3u";

const names = (text: string) => parseM3U(text).map((c) => c.name);

test("an entry with everything", () => {
  const text = [
    '\uFEFF#EXTM3U catchup-days="5"',
    '#EXTINF:-1 TVG-ID="tf1.fr" tvg-name="x" tvg-logo="http://l.test/1.png?a=b" tvg-chno="12b" group-title="FR, TNT" vyn-type="film",TF1, la Une ',
    "#EXTVLCOPT:http-referrer=http://r.test",
    "http://h.test/u/p/1.ts",
  ].join("\r\n");
  // The comma in "FR, TNT" is passed over with its value; after the attributes the last comma
  // starts the name, so "TF1, la Une " gives "la Une" and beats tvg-name. "12b" becomes 12, and
  // the 5 days come from the header.
  expect(parseM3U(text)).toEqual([
    {
      id: `c${hash("http://h.test/u/p/1.ts|la Une")}`,
      type: "live",
      name: "la Une",
      logo: "http://l.test/1.png?a=b",
      group: "FR, TNT",
      tvg: "tf1.fr",
      num: 12,
      url: "http://h.test/u/p/1.ts",
      seq: 1,
      cu: { t: "shift", src: "", days: 5 },
      arch: 1,
      ad: 5,
    },
  ]);
});

// An entry waits for its address: A is replaced when B's line comes first, and an address with no
// entry waiting is dropped. Without a closing quote, the next quote lies behind a new "#" line, so
// the value is given up and the name is still found.
test.each([
  ["no name after the comma", '#EXTINF:-1 tvg-name="Un",\nu', ["Un"]],
  ["no name at all", "#EXTINF:-1\nu\n#EXTINF:-1,\nu", ["Sans nom", "Sans nom"]],
  ["the only comma in a value", '#EXTINF:-1 group-title="a, b"\nu', ['b"']],
  ["an entry without address, and a stray one", "u\n#EXTINF:-1,A\n\n#EXTINF:-1,B\nu\nu", ["B"]],
  ["no quote at the end", '#EXTINF:-1 tvg-id="a,A\nu\n#EXTINF:-1 tvg-id="b",B\nu', ["A", "B"]],
  ["unquoted values", "#EXTINF:-1 tvg-id=a group-title=b,A\nu", ["A"]],
  ["names of the language", '#EXTM3U __proto__="1"\n#EXTINF:-1 __proto__="x" constructor="y",A\nu', ["A"]],
  ["carriage returns only", "#EXTM3U\r#EXTINF:-1,A\ru\r#EXTINF:-1,B\ru", ["A", "B"]],
  ["tags in lower case", "#extm3u\n#extinf:-1,A\nu", []],
  ["nothing", "", []],
])("%s", (_, text, want) => expect(names(text)).toEqual(want));

// Reading must resume behind the line on which the value closes, or the line with "d'action" would
// be taken for the address.
test("a value that goes on over the next lines leaves the entry its address", () => {
  const text = `#EXTINF:-1 tvg-id="a" group-title="Films\r\n d'action" tvg-name="x",Un\r\nhttp://h.test/1\r\n#EXTINF:-1,Deux\r\nu`;
  expect(parseM3U(text)).toMatchObject([
    { name: "Un", group: "Films d'action", url: "http://h.test/1" },
    { name: "Deux", url: "u" },
  ]);
});

test("headers behind an address are no part of it, but of what names the entry on other devices", () => {
  // "|2" stays because no "=" follows its word; the cut starts at "|User-Agent=".
  const url = "http://h.test/film/1.mkv?a=1|2|User-Agent=Mozilla/5.0 (X11)&Referer=http://h.test/";
  const [c] = parseM3U(`#EXTINF:-1,A | B\n${url}`);
  expect(c).toMatchObject({
    id: `c${hash(`${url}|A | B`)}`,
    url: "http://h.test/film/1.mkv?a=1|2",
    type: "film",
  });
  expect(c!._k).toBe(`U|${url}`);
});

test("endless names are cut, never in the middle of a character, and their ids stay", () => {
  // The picture takes two code units, at indexes 299 and 300, so a cut after 300 units would leave
  // half of it.
  const long = `${"a".repeat(299)}📺${"b".repeat(1e6)}`;
  const [c] = parseM3U(`#EXTINF:-1 group-title="${long}",${long}\nu`);
  expect([c!.id, c!.name, c!.group]).toEqual([`c${hash(`u|${long}`)}`, "a".repeat(299), "a".repeat(299)]);
});

test("a logo without a server is none", () => {
  const logos = ["HTTP://l.test/1.png", "logos/1.png", "//l.test/1.png", " http://l.test/1.png"];
  const text = logos.map((logo) => `#EXTINF:-1 tvg-logo="${logo}",A\nu`).join("\n");
  expect(parseM3U(text).map((c) => c.logo)).toEqual([logos[0], "", "", "http://l.test/1.png"]);
});

test("a category line serves the entry that waits for its address, or the next one, unless that names its own", () => {
  const groups = (text: string) => parseM3U(text).map((c) => c.group);
  const entry = "#EXTINF:-1,A\nu";
  expect(groups(`#EXTGRP: Sport \n${entry}\n${entry}`)).toEqual(["Sport", "Sans catégorie"]);
  expect(groups(`#EXTGRP:Sport\n#EXTINF:-1 group-title="Info",A\nu`)).toEqual(["Info"]);
  expect(groups(`#EXTINF:-1,A\n#EXTGRP:Sport\nu\n${entry}`)).toEqual(["Sport", "Sans catégorie"]);
  expect(groups(`#EXTINF:-1 group-title="Info",A\n#EXTGRP:Sport\nu`)).toEqual(["Info"]);
  expect(parseM3U("#EXTINF:-1,A\n#EXTGRP:Films\nhttp://h.test/vod/1")[0]!.type).toBe("film");
});

test("the type follows address and category, also where entries resemble each other", () => {
  // Types are remembered per category and address, with the digits that begin the last part read
  // as "0": "/u/p/1" and "/u/p/3" share one. Without that "0", "7film" would get the type found
  // for "film".
  const rows = [
    ["TNT", "http://h.test/u/p/1", "live"],
    ["TNT", "http://h.test/u/p/2.mkv?t=1", "film"],
    ["TNT", "http://h.test/u/p/3", "live"],
    ["Films", "http://h.test/u/p/4", "live"],
    ["Films", "http://h.test/vod/p/4", "film"],
    ["Films", "http://h.test/series/u/p/5.mkv", "serie"],
    ["TNT", "http://h.test/u/p/6.mkv?t=1", "film"],
    ["TNT", "http://h.test/u/p/film", "film"],
    ["TNT", "http://h.test/u/p/7film", "live"],
  ];
  const text = rows.map(([group, url]) => `#EXTINF:-1 group-title="${group}",A\n${url}`).join("\n");
  expect(parseM3U(text).map((c) => c.type)).toEqual(rows.map((row) => row[2]));
});

test("whose own line offers its past is a channel in any category, and goes by the key that it had as a film", () => {
  // The header offers three days to all, but only an offer on the entry's own line turns a film
  // into a channel, and not where the address itself is a film's.
  const rows = [
    ['catchup="shift"', "http://h.test/a/mono.m3u8", "live"],
    ["", "http://h.test/b/mono.m3u8", "film"],
    ['tvg-rec="0"', "http://h.test/c/mono.m3u8", "film"],
    ['catchup="shift"', "http://h.test/movie/u/p/1", "film"],
    ['catchup="shift"', "http://h.test/d.mp4?t=1", "film"],
  ];
  const entry = ([own, url]: string[]) => `#EXTINF:-1 tvg-id="a" group-title="Cinéma" ${own},A\n${url}`;
  const list = parseM3U(`#EXTM3U catchup-days="3"\n${rows.map(entry).join("\n")}`);
  expect(list.map((c) => c.type)).toEqual(rows.map((row) => row[2]));
  expect(list[0]!._k).toBe(`U|${rows[0]![1]}`);
});

test("every id is the first free one of its entry, in a list long enough for hashes to meet", () => {
  // Rows i and i + 150,000 share an address and, unless i is divisible by 3, the name: 33,333
  // exact twins. Among 200,000 random 32-bit codes, about 200,000² / 2 / 2^32, or 4 to 5, pairs
  // would meet by chance too.
  const rows = Array.from({ length: 200_000 }, (_, i) => [
    `http://h.test/${i % 150_000}`,
    i % 3 ? "A" : `B${i}`,
  ]);
  const list = parseM3U(rows.map(([url, name]) => `#EXTINF:-1,${name}\n${url}`).join("\n"));
  const taken = new Set<string>();
  let other = 0;
  for (const [i, [url, name]] of rows.entries()) {
    let id = `c${hash(`${url}|${name}`)}`;
    // The plain rule, with counters tried from 1 each time. The parser continues from the last
    // counter of a code and must reach the same ids.
    for (let n = 1; taken.has(id); n++) id = `c${hash(`${url}|${name}|${n}`)}`;
    taken.add(id);
    if (list[i]!.id !== id) other++;
  }
  expect([list.length, other]).toEqual([200_000, 0]);
});

test("what would make a careless parser stop for minutes", () => {
  // The later entries have no "=", so a search that forgot its result would run to the end of the
  // text for each of them. The 60,000 equal ones would need about 60,000² / 2 tries if their
  // counters began again at 1.
  const wide = `#EXTINF:-1 ${'tvg-id="'.repeat(60_000)} ${"=".repeat(500_000)}\nu\n`;
  const same = "#EXTINF:-1,A\nu\n".repeat(60_000);
  const bare = `#EXTINF:-1 ${"a".repeat(20)}\nu\n`.repeat(60_000);
  const spent = cost(() => expect(parseM3U(wide + same + bare)).toHaveLength(120_001));
  expect(spent).toBeLessThan(2000);
});

const bytes = (text: string) => Uint8Array.from(text, (c) => c.charCodeAt(0));
// A stream's own playlist has #EXTM3U too, so its special tags must be looked for first.
// "\xff\xd8" is no audio frame, as its second byte is below \xe0.
test.each([
  ["#EXTM3U\n#EXTINF:-1,A\nu", undefined],
  ["<html>", "page"],
  ["", "page"],
  [`G${"\0".repeat(187)}G@`, "channel"],
  ["\xff\xfb\x90", "channel"],
  ["\xff\xd8\xff\xe0 a picture", "page"],
  ["#EXTM3U\n#EXT-X-TARGETDURATION:6\n#EXTINF:6,\n1.ts", "channel"],
  ["#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nlow.m3u8", "channel"],
])("an answer that begins with %j", (head, other) => expect(notList(bytes(head))).toBe(other));

test("a playlist says so in its first 4,000 characters", () => {
  expect(isPlaylist("<html>")).toBe(false);
  expect(isPlaylist("\n#extinf:-1,A")).toBe(true);
  expect(isPlaylist(`${" ".repeat(4000)}#EXTM3U`)).toBe(false);
});
