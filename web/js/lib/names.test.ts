/*
 * Pins down by example how names of channels, films and categories are cleaned, compared and
 * classified. Most tests are tables of an input and its exact result, where a row that must change
 * often stands near a similar one that must not. The cleaned forms feed keys that group versions
 * of one channel or title, so a changed row there can split or merge groups. Scores, badges,
 * section titles and search ranks follow, and the last test runs most of these functions on very
 * long repetitive names.
 */
import { describe, expect, test } from "vitest";
import { cost } from "../../../test/cost";
import type { CatalogItem } from "../types/catalog";
import {
  cleanName,
  commonPrefix,
  editDist,
  formerKey,
  isAdultName,
  isRadioGroup,
  isSeparatorName,
  langBadge,
  liveKeyOf,
  makeMatcher,
  matchRank,
  normName,
  posterBadges,
  prepMatch,
  qualBadges,
  qualityRank,
  sepLabel,
  sounds,
  splitMarks,
  stripPrefix,
  tagOf,
  typeOf,
  versionScore,
  vodKey,
  vodKeyOf,
} from "./names";

const live = (name: string, group = "", tvg = "", id = name): CatalogItem => ({
  id,
  name,
  group,
  tvg,
  logo: "",
});

// A number belongs to the end only beside a quality mark: "HD 2" and "12 HD" do, a lone "2"
// doesn't. A name that is nothing but a mark stays a name.
test.each([
  ["Canal Horizon Sport FHD", " FHD"],
  ["Canal Horizon [4K] HEVC", " [4K] HEVC"],
  ["Canal Horizon HD 2", " HD 2"],
  ["Canal Horizon Sport 12 HD", " 12 HD"],
  ["Canal Horizon ᵁᴴᴰ", " ᵁᴴᴰ"],
  ["Canal Horizon 2", ""],
  ["Canal Horizon Shd", ""],
  ["Les Grands Voyages autour du Monde Est", " Est"],
  ["Les Grands Voyages autour du Monde Ouest FHD", " Ouest FHD"],
  ["قناة الرحلات الكبرى حول العالم الشمالي الشرقي", ""],
  ["HD", ""],
  ["", ""],
])("the end of %j that is never cut is %j", (name, marks) => {
  // The first half is cut by length, so both halves must join to the whole name again. Counting
  // from the front also works for no marks, where slice(0, -0) would give an empty text.
  expect(splitMarks(name)).toEqual([name.slice(0, name.length - marks.length), marks]);
});

// Near misses mark the limits of a prefix: "FR: Les Simpson" loses it, but "FR: X" and "ABC: News"
// stay whole. A number behind bars is a year only if a title remains before it: "FR | 1917" gives
// "1917", while "FR | 1917 | 2019 | 8.3" gives "1917 (2019)". An episode mark at the end keeps the
// whole name.
test.each([
  ["|FR| TF1 FHD", "TF1 FHD"],
  ["|FR-HD| TF1", "TF1"],
  ["|FR| |FHD| TF1", "TF1"],
  ["FR-4K DV| The Drop (2014)", "The Drop (2014)"],
  ["BE FHD: La Une", "La Une"],
  ["FR HDR10+ | Dune", "Dune"],
  ["4K| Arte", "Arte"],
  ["PRIME| Dune", "Dune"],
  ["M6 | Info", "M6 | Info"],
  ["Sport | Foot", "Sport | Foot"],
  ["Fr| Dune", "Fr| Dune"],
  ["PRIME VIDEO MOVIES │ Dune", "Dune"],
  ["PRIME VIDEO MOVIES F │ Dune", "PRIME VIDEO MOVIES F │ Dune"],
  ["FR: Les Simpson", "Les Simpson"],
  ["NEW: Dune", "Dune"],
  ["VOD - Dune", "Dune"],
  ["VOD-4K - Dune", "Dune"],
  ["FR: X", "FR: X"],
  ["FBI - Most Wanted", "FBI - Most Wanted"],
  ["ABC: News", "ABC: News"],
  ["Ad: Dune", "Ad: Dune"],
  ["FR 4K HDR Dune 2", "Dune 2"],
  ["MULTI VFF Dune", "Dune"],
  ["VOSTFR Dune", "Dune"],
  ["FR Dune", "FR Dune"],
  ["4K FR HD", "4K FR HD"],
  ["4K TF1 HD", "4K TF1 HD"],
  ["  .: Dune", "Dune"],
  ["|FR| [Rec] (2007)", "[Rec] (2007)"],
  ["|FR| 1917", "1917"],
  ["|FR-4K DV| Tant qu'il y aura des hommes (1953)", "Tant qu'il y aura des hommes (1953)"],
  ["Karla | 2025 | 8.3", "Karla (2025)"],
  ["TENET | 2020 | 7.3", "TENET (2020)"],
  ["Oak | 2025 | 5.5 | BACKUP", "Oak (2025)"],
  ["FR | 1917", "1917"],
  ["PRIME| 1917", "1917"],
  ["DUNE | 2021", "DUNE (2021)"],
  ["FR | 1917 | 2019 | 8.3", "1917 (2019)"],
  // Other races of that year aren't versions of this one.
  ["F1 | 2025 | Monaco", "F1 | 2025 | Monaco"],
  ["Avatar: Fire and Ash | 2025 | 7.3 | LOWQ", "Avatar: Fire and Ash (2025)"],
  ["Dark | 2017 | 8.7 | S01E02", "Dark | 2017 | 8.7 | S01E02"],
  ["The.Greatest.Showman.2017.1080p", "The Greatest Showman 2017 1080p"],
  ["S.W.A.T.", "S.W.A.T."],
  ["9.1.1.Lone.Star..A.Ab.C.", "9.1.1 Lone Star .A Ab C."],
  ["UK| Racing.com", "Racing.com"],
  [undefined, ""],
])("cleanName(%j) is %j", (name, clean) => expect(cleanName(name)).toBe(clean));

test.each([
  ["TF1 HD", "tf1"],
  ["|FR| TF1 FHD", "tf1"],
  ["FR - TF1 HD", "tf1"],
  ["Canal+ Sport", "canal+ sport"],
  ["Eurosport 1 (backup)", "eurosport 1"],
  ["Ciné [VIP) ((1080p", "cine"],
  ["Équipe 21 HD", "equipe 21"],
  ["HD", "hd"],
  ["(Canal+)", "canal"],
  // What is kept under them must be found again.
  ["|UK-4K HEVC| BBC 1", "uk bbc 1"],
  ["Karla | 2025 | 8.3", "karla 2025 8 3"],
  [null, ""],
])("normName(%j) is %j", (name, norm) => expect(normName(name)).toBe(norm));

// A tag is taken more freely than a prefix is cut: "FBI - Most Wanted" has the tag "FBI", though
// cleanName leaves that name as it is.
test.each([
  ["|FR| TNT", "FR"],
  ["  [ fhd ] Canal+ Sport", "FHD"],
  ["BE - Sport", "BE"],
  ["FBI - Most Wanted", "FBI"],
  ["TF1 HD", ""],
  ["ARTE - Info", ""],
  ["CA➾CANADA", "CA"],
  ["Oak | 2025 | 5.5", ""],
  ["|FR| 300 | 2021 | 7.5", "FR"],
])("tagOf(%j) is %j", (name, tag) => expect(tagOf(name)).toBe(tag));

describe("live keys", () => {
  test("versions of a channel share one, by country, name and guide id", () => {
    // The key is country, normalised name and guide id with bars between. The guide id loses its
    // blanks and capitals; a missing one leaves the last place empty, as in "FR|tf1|". The country
    // may come from the name or, failing that, from the category.
    expect(liveKeyOf(live("|FR| TF1 FHD", "FR | TNT", "TF1.fr"))).toBe("FR|tf1|tf1.fr");
    expect(liveKeyOf(live("FR: TF1 HD", "x", " tf1.fr "))).toBe("FR|tf1|tf1.fr");
    for (const name of ["TF1 4K", "TF1 (FR)"]) expect(liveKeyOf(live(name, "FR | TNT"))).toBe("FR|tf1|");
  });

  test("brackets tell channels apart, unless they say the version or the country again", () => {
    const keys = (...names: string[]) => new Set(names.map((n) => liveKeyOf(live(n)))).size;
    expect(keys("Bally Sports (Arizona)", "Bally Sports (Detroit)", "Bally Sports")).toBe(3);
    expect(keys("ELEVEN SPORT 1 (PL)", "ELEVEN SPORT 1 (PT)")).toBe(2);
    const marks = ["FHD", "BACKUP 2", "DRM", "drm-keycrypted", "Geo-blocked", "token", "Not 24/7", "PL"];
    expect(keys("PL: ELEVEN SPORT 1", ...marks.map((m) => `PL: ELEVEN SPORT 1 [${m}]`))).toBe(1);
  });

  test("a changed name, category or guide id gives a new one", () => {
    // One object is changed in place, and the changes add up. A key remembered on it must
    // therefore not outlive the name, category or guide id it was made from.
    const c = live("TF1", "FR | TNT");
    const seen = [liveKeyOf(c)];
    for (const change of [{ name: "M6" }, { group: "BE | TNT" }, { tvg: "m6.fr" }]) {
      seen.push(liveKeyOf(Object.assign(c, change)));
    }
    expect(seen).toEqual(["FR|tf1|", "FR|m6|", "BE|m6|", "BE|m6|m6.fr"]);
  });

  test("names in another script are told apart", () => {
    const keys = (tvg: string) =>
      ["الجزيرة HD", "AR العربية HD", "Первый 1", "Η 1"].map((n) => liveKeyOf(live(n, "", tvg)));
    expect(new Set(keys("")).size).toBe(4);
    expect(new Set(keys("one")).size).toBeLessThan(4);
    // All three items carry the same stored key, "|cgtn|", in which the other script is lost.
    // Russian and Arabic must still come out apart, and the HD version must join its own language.
    const [russian, arabic, better] = ["CGTN Русский", "CGTN العربية", "CGTN Русский HD"].map((n) =>
      liveKeyOf({ ...live(n), _dk: "|cgtn|", _dkn: `${n}\u0001\u0001` }),
    );
    expect([russian === arabic, russian === better]).toEqual([false, true]);
    expect(liveKeyOf(live("24", "", "", "a"))).toBe(liveKeyOf(live("24 HD", "", "", "b")));
  });
});

// The key is title and year. A year in brackets leaves the title, but a bare one at the end stays
// there too, since it may belong to it as in "Blade Runner 2049". "2021" alone is a title, and a
// name with no usable title gives an empty key.
test.each([
  ["Dune (2021)", "dune|2021"],
  ["FR 4K HDR Dune (2021)", "dune|2021"],
  ["Dune (2021) VOSTFR", "dune|2021"],
  ["Dune 2021 ", "dune 2021|2021"],
  ["Blade Runner 2049", "blade runner 2049|2049"],
  ["Dune dolby vision 5 1 x265 h.265", "dune h 265|"],
  ["2021", "2021|"],
  ["(2021)", ""],
  ["AR كازينو 2 x264", ""],
  ["Amélie – L’été 2", "amelie l ete 2|"],
  ["Oak | 2025 | 5.5 | BACKUP", "oak|2025"],
  ["Dune 2021 2160p BluRay", "dune 2021|2021"],
  [undefined, ""],
])("vodKey(%j) is %j", (name, key) => {
  expect(vodKey(name)).toBe(key);
  expect(vodKeyOf({ name: name as string })).toBe(key);
});

test("the key that a title had before is known", () => {
  const names = ["Oak | 2025 | 5.5", "|FR-4K DV| Dune (2021)", "Dune 2021 1080p", "Dune.2021", "Dune (2021)"];
  // "Dune (2021)" gives an empty text here, while the table above has "dune|2021" as its key.
  expect(names.map(formerKey)).toEqual(["oak 2025 5 5|", "fr dune|2021", "dune 2021|", "dune 2021|", ""]);
});

test("versions are scored by language, then by quality within the cap", () => {
  const score = (name: string, pref = {}) => versionScore(name, "", pref);
  // Language outweighs quality: FHD in French scores 75, 4K with subtitles only 48.
  expect(["Dune FHD VF", "Dune 4K VOSTFR", "Dune HD", "Dune 4K MULTI"].map((n) => score(n))).toEqual([
    75, 48, 20, 88,
  ]);
  // Up to the cap a rank counts ten points: FHD is rank 3 and gives 30, an unmarked name rank 1
  // and 10. 4K lies above the cap of 3 and gets 26, so it falls behind FHD but stays before HD.
  expect(["4K", "FHD", "HD", "SD", ""].map((n) => score(n, { maxRank: 3, lang: "en" }))).toEqual([
    26, 30, 20, 0, 10,
  ]);
  expect(score("Dune VOSTFR", { lang: "orig" })).toBe(55);
  expect(score("Dune VF", { lang: "en" })).toBe(10);
  // A country tag counts like "VF": 10 for the unmarked quality and 45 for the language make 55.
  // "Best of" and "France" only begin with the same letters.
  expect(["[FR] Dune", "be-Dune", "Best of", "France"].map((n) => score(n))).toEqual([55, 55, 10, 10]);
});

test("badges", () => {
  expect(qualBadges("Dune 2160p HDR10+ h.265 7.1 MULTI")).toEqual(["4K", "HDR", "HEVC"]);
  // The category supplies marks that the name lacks.
  expect(qualBadges("Dune", "Films FHD VOST")).toEqual(["FHD", "VOST"]);
  expect(posterBadges("Dune 4K HEVC 5.1 VFF")).toEqual(["4K", "VF"]);
  expect(langBadge("Dune STFR VF")).toBe("VOSTFR");
  expect(["TF1 4k", "Dune 2160p", "TF1 1080", "TF1 HD", "TF1", "TF1 SD", "TF1 SDR"].map(qualityRank)).toEqual(
    [4, 4, 3, 2, 1, 0, 1],
  );
});

// Each row has names that must match, then lookalikes that must not. Separators need enough signs
// on both sides, so "### NEWS" and "--" fail. Some stars carry an invisible variation selector,
// which must not count as another sign: two such stars are still too few.
test.each([
  [
    "adult",
    isAdultName,
    ["ADULTES 18+", "Films +18", "Érotique", "x-rated"],
    ["Adulthood", "118+", "Essex", "18"],
  ],
  ["radio", isRadioGroup, ["RADIOS FM", "Fun FM", "FM1", "Radio|BE"], ["Fmradio", "Radiohead"]],
  [
    "separator",
    isSeparatorName,
    [
      ...["--- SPORTS ---", "##### FRANCE #####", "-----", "= = =▼ X * * *"],
      ...["▃ ▅ ▆ █ DE HEVC █ ▆ ▅ ▃", "⭐⭐⭐ Sports ⭐⭐⭐", "⭐️⭐️⭐️ Sports ⭐️⭐️⭐️"],
    ],
    ["★ RMC Sport 1 ★", "★️★️ RMC ★️★️", "### NEWS", "", "--"],
  ],
])("%s names", (_, is, yes, no) => {
  // Filtering to an empty list makes a failure show the names that went wrong.
  expect(yes.filter((n) => !is(n))).toEqual([]);
  expect(no.filter((n) => is(n))).toEqual([]);
});

// The path goes before the category: "/series/" wins over "Films", and "/live/" over "CINÉMA".
// "vod" counts in the path but not in the server's name, and "Filmographie" isn't a film category.
test.each([
  ["http://h/series/u/p/1.mkv", "Films", "serie"],
  ["http://h/1", "MinisÉRIES", "serie"],
  ["http://h/movie/u/p/1", "", "film"],
  ["http://h/a.mp4?t=1", "Divers", "film"],
  ["http://h/a.ts", "CINÉMA", "film"],
  ["http://h/a.ts", "Filmographie", "live"],
  ["http://h/live/u/p/1.ts", "FR | CINÉMA", "live"],
  ["http://h/u/p/1.m3u8?t=1", "Séries", "live"],
  ["http://h/u/p/1.mkv", "Infos", "film"],
  ["http://h/vod/p/1", "Infos", "film"],
  ["http://vod.test/a/1", "Infos", "live"],
  [undefined, undefined, "live"],
])("typeOf(%j, %j) is %j", (url, group, type) => expect(typeOf(url, group)).toBe(type));

test("separator lines give section titles", () => {
  // A country goes only where it frames the title on both sides, so "FR INFO" keeps its "FR".
  const names = [
    "=== BE SPORTS BE ===",
    "~~ |FR| CINEMA |FR| ~~",
    "-----",
    "--- FR INFO ---",
    "█ ⭐️ INFO ⭐️ █",
  ];
  expect(names.map(sepLabel)).toEqual(["SPORTS", "CINEMA", "", "FR INFO", "INFO"]);
});

test("the prefix of most categories is found and taken off", () => {
  const prime = ["Action", "Comédie", "Drame", "Horreur"].map((n) => `PRIME | ${n}`);
  // Four of five names are enough for a prefix, two of five are not.
  expect(commonPrefix([...prime, "Sport"])).toBe("PRIME | ");
  expect(commonPrefix([...prime.slice(2), "Sport", "Info", "Jeunesse"])).toBe("");
  expect(commonPrefix(["FR | Action", "FR | Drame", "FR | Sport"])).toBe("");
  expect(stripPrefix("PRIME | Action ", "PRIME | ")).toBe("Action");
  expect(stripPrefix("Sport", "PRIME | ")).toBe("Sport");
});

// Lower ranks are better: 0 for the beginning of the name, 1 for a later word, 2 for words in
// another order or split differently, 3 for a typing error or a like sound, -1 for no match.
// Allowing errors only turns a -1 into a 3; it leaves better ranks as they are.
test.each([
  ["fra", "france 2", 0, 0],
  ["2", "france 2", 1, 1],
  ["kid karate", "the karate kid", 2, 2],
  ["la une", "planete jeunesse", -1, 3],
  ["s sport", "sky sport", -1, 3],
  ["sport s", "sky sport", 2, 2],
  ["tf 1", "tf1", 2, 2],
  ["tf1", "tf 1", 2, 2],
  ["f1", "f 1", -1, -1],
  ["matirx", "the matrix", -1, 3],
  ["kafe", "cafe society", -1, 3],
  ["shef", "top chef", -1, 3],
  ["tp chef", "top chef", -1, -1],
  ["matrx", "metirx", -1, -1],
  ["", "tf1", -1, -1],
])("%j against %j ranks %d, %d with typing errors", (query, name, exact, typo) => {
  expect(matchRank(query, name)).toBe(exact);
  const match = makeMatcher(query);
  const title = prepMatch({ n: name });
  // The title is prepared once and asked three times, so a lenient question must neither depend on
  // the strict one before it nor change its answer when repeated.
  expect([match(title), match(title, true), match(title, true)]).toEqual([exact, typo, typo]);
});

test("sounds and edit distance", () => {
  expect(["philadelphie", "hockey", "thomas", "chasse", "ahh", "hhello"].map(sounds)).toEqual([
    "filadelfie",
    "ocei",
    "tomas",
    "chase",
    "ah",
    "elo",
  ]);
  expect(editDist("kitten", "sitten", 2)).toBe(1);
  // Two swapped letters count as two changes.
  expect(editDist("matirx", "matrix", 2)).toBe(2);
  // The true distance is 3, but beyond the limit of 2 only "more than 2" is required.
  expect(editDist("kitten", "sitting", 2)).toBeGreaterThan(2);
  expect(editDist("", "ab", 2)).toBe(2);
});

test("hostile names cost no more than their length", () => {
  const parts = [
    "(",
    "[ ",
    " ",
    "-",
    "|",
    "| ",
    "FR ",
    "FR-",
    "FR 4K ",
    "4K",
    "_",
    "= ",
    "1 ",
    "19",
    "h",
    "A ",
    "18 ",
    ": ",
    "| 2019 ",
    " 2019 hd",
  ];
  // The closing "x" makes a pattern that wants the end of the name fail late. One that then tried
  // again from each of 20,000 places would take about 20,000² / 2, or 200 million, steps.
  const names = parts.flatMap((p) => [p.repeat(20_000), `${p.repeat(20_000)}x`, `FR${p.repeat(20_000)}x`]);
  const work = [
    cleanName,
    normName,
    vodKey,
    tagOf,
    isAdultName,
    isRadioGroup,
    isSeparatorName,
    sepLabel,
    sounds,
  ];
  const pairs = [versionScore, qualBadges, typeOf] as ((a: string, b: string, c: object) => unknown)[];
  let slowest = 0;
  for (const name of names) {
    const spent = cost(() => {
      for (const f of work) f(name);
      for (const f of pairs) f(name, name, {});
      commonPrefix([name, `a${name}`, `b${name}`]);
    });
    // The slowest name decides, so one bad pattern can't hide behind many quick names.
    slowest = Math.max(slowest, spent);
  }
  expect(slowest).toBeLessThan(500);
});
