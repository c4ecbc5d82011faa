/*
 * Writes small catalogues out as a playlist and looks playlist entries up in a catalogue again,
 * comparing whole results so that order and duplicates count too.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { matchFavs, toM3U } from "./favm3u";

const item = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name,
  group: "",
  logo: "",
  tvg: "",
  url: `http://h/${id}`,
  ...more,
});

test("a playlist has one entry an item, without signs that would break it", () => {
  const items = [
    item("a", 'Le "Sept"\r\nHuit', { tvg: "sept", group: "Info", logo: "http://l" }),
    item("b", "Dune", { type: "film", url: undefined }),
  ];
  // The mask changes the first "//" of a text, so the logo shows it as well as the address. Of the
  // two empty strings, the first is the address line that Dune lacks, the second makes the final
  // line break.
  expect(toM3U(items, (text) => text.replace("//", "//***"))).toBe(
    [
      "#EXTM3U",
      `#EXTINF:-1 tvg-id="sept" tvg-logo="http://***l" group-title="Info" vyn-type="live",Le 'Sept' Huit`,
      "http://***h/a",
      '#EXTINF:-1 tvg-id="" tvg-logo="" group-title="" vyn-type="film",Dune',
      "",
      "",
    ].join("\n"),
  );
});

test("entries are found by address, then by type and name", () => {
  const items = [
    item("film", "TF1", { type: "film" }),
    item("tf1", "|FR| TF1 FHD"),
    item("tf1b", "TF1 HD"),
    item("old", "Arte", { url: "http://same" }),
    item("new", "Arte", { url: "http://same" }),
    item("serie", "Lupin", { type: "serie", url: undefined }),
    item("ar1", "الجزيرة HD"),
    item("ar2", "العربية HD"),
  ];
  const entries = [
    { name: "x", url: "http://same" },
    { name: "TF1 HD", url: "http://***", type: "live" as const },
    { name: "TF1", url: "" },
    { name: "العربية HD", url: "" },
    { name: "العراقية HD", url: "" },
    { name: "Absent", url: undefined },
  ];
  // With one address for two items the last wins, with one name the first: "TF1 HD" and "TF1" both
  // lead to "tf1", listed once. The film stays out because an entry without a type counts as live.
  expect(matchFavs(entries, items)).toEqual({ ids: ["new", "tf1", "ar2"], miss: ["العراقية HD", "Absent"] });
});
