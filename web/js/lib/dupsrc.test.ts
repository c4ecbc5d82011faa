import { expect, test } from "vitest";
import type { Source } from "../types/catalog";
import { dupSig, dupSources, srcAddr } from "./dupsrc";

const source = (id: string, h: string, u: string, more: Partial<Source> = {}): Source => ({
  id,
  kind: "xt",
  name: "",
  at: 0,
  h,
  u,
  ...more,
});

test("the same account is found under another port, case or www", () => {
  // `one.example:80` parses as a URL whose scheme is `one.example:` and which has no host, so the
  // two bad ones never form a group.
  const sources = [
    source("c", "http://tv.example:8080", "Léa"),
    source("x", "http://other.example", "léa"),
    source("a", "https://www.TV.example/panel", " léa "),
    source("off", "http://tv.example", "léa", { on: false }),
    source("m3u", "http://tv.example", "léa", { kind: "m3u" }),
    source("bad1", "one.example:80", "léa"),
    source("bad2", "two.example:80", "léa"),
    source("nobody1", "http://tv.example", ""),
    source("nobody2", "http://tv.example", ""),
  ];
  const groups = dupSources(sources);
  // The ids are sorted, so the signature doesn't depend on the order of the sources.
  expect(groups.map(dupSig)).toEqual(["a+c"]);
  expect([...groups[0]!, sources[5]!].map(srcAddr)).toEqual([
    "tv.example:8080",
    "www.tv.example",
    "one.example:80",
  ]);
});
