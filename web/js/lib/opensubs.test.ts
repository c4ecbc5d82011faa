/*
 * Checks how a name becomes a subtitle query, what `search` sends and keeps, and how `download`
 * succeeds or fails. No network is used: `answers` stands in for the request function, replies
 * from a prepared list and records what it was called with.
 */
import { expect, test } from "vitest";
import { download, query, type SubtitleRequest, search } from "./opensubs";

// An episode title wins over the name, so "Autre" is ignored. "Dark - s1 e12" is first cut to
// "Dark -", then loses its dash. A year of 0 means none, and `search` leaves it out.
test.each([
  ["Autre", "Dark S02E05 – Le tunnel", { query: "Dark", season: 2, episode: 5 }],
  ["Le Phare S21E1071", undefined, { query: "Le Phare", season: 21, episode: 1071 }],
  ["Dark - s1 e12", undefined, { query: "Dark", season: 1, episode: 12 }],
  ["Le Prénom (2012)", undefined, { query: "Le Prénom", year: 2012 }],
  ["Top Gun [VOSTFR] 1986", undefined, { query: "Top Gun", year: 1986 }],
  ["1917", undefined, { query: "1917", year: 0 }],
])("%s (%s)", (name, episode, q) => expect(query(name, episode)).toEqual(q));

/**
 * Answers are used up in order, one per request, so a request too many rejects. Status 0 isn't ok:
 * it stands for a service that wasn't reached.
 */
const answers = (...list: [number, unknown][]) => {
  const asked: unknown[][] = [];
  const req: SubtitleRequest = async (...args) => {
    asked.push(args);
    const [status, body] = list.shift()!;
    return {
      ok: status < 400 && status > 0,
      status,
      body: typeof body === "string" ? body : JSON.stringify(body),
    };
  };
  return { req, asked };
};

test("the search asks for season and episode, not the year, and keeps 30 results that have a file", async () => {
  // Every tenth entry has no file, which leaves 40 of 45. Entry 0 is one of those, so the first
  // hit is number 1 with 98 downloads.
  const data = Array.from({ length: 45 }, (_, i) => ({
    attributes: {
      files: i % 10 ? [{ file_id: i, file_name: "f" }] : [],
      language: "fr",
      download_count: 99 - i,
    },
  }));
  const { req, asked } = answers([200, { data }]);
  // Season 0 must be sent although it is falsy, and an empty language must fall back to "fr".
  const hits = await search(req, "clé", { query: "Dark", season: 0, episode: 5, year: 2017 }, "");
  expect(hits).toHaveLength(30);
  expect(hits[0]).toEqual({ id: 1, lang: "fr", label: "f", hi: false, n: 98 });
  expect(asked[0]?.[1]).toMatch(
    /\/subtitles\?query=Dark&languages=fr&order_by=download_count&season_number=0&episode_number=5$/,
  );
  expect(asked[0]?.[2]).toMatchObject({
    "Api-Key": "clé",
    "User-Agent": expect.stringMatching(/^VynTV v\d/),
  });
});

test("a download follows the link without the key", async () => {
  const { req, asked } = answers([200, { link: "https://f.example/1.srt" }], [200, "1\n"]);
  expect(await download(req, "clé", 7)).toBe("1\n");
  // The empty headers matter: the link may lead to another host, which must not get the key.
  expect(asked[1]).toEqual(["GET", "https://f.example/1.srt", {}]);
});

// An empty body with status 200 is read as an object without a link, hence the refusal. In the
// last row the link arrives but the file itself fails.
test.each([
  [[[401, ""]], "clé API OpenSubtitles refusée"],
  [[[429, ""]], "limite de téléchargements du jour atteinte chez OpenSubtitles"],
  [[[0, ""]], "OpenSubtitles : erreur 0"],
  [[[200, ""]], "téléchargement refusé par OpenSubtitles"],
  [
    [
      [200, { link: "https://f.example" }],
      [404, ""],
    ],
    "fichier de sous-titres indisponible",
  ],
] as [[number, unknown][], string][])("a download that gets %j says why", async (list, message) => {
  await expect(download(answers(...list).req, "clé", 7)).rejects.toThrow(message);
});
