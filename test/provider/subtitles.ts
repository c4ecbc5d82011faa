/*
 * Answers a subtitle client in three steps: a search lists entries with file ids, a download
 * request trades one id for a link, and that link leads to the text itself. The first two refuse a
 * wrong key with 401; the last checks none.
 */
import { type Call, json, text } from "./call";
import { spoken } from "./media";

/** What the service wants in `Api-Key`. */
export const KEY = "cle-de-demo";

/** The search of the subtitle service: more results than one asks for, the most downloaded first. */
export function search(call: Call): unknown {
  if (call.req.headers["api-key"] !== KEY)
    return text(call, '{"message":"invalid api key"}', "application/json", 401);
  const q = call.url.searchParams;
  const name = (q.get("query") ?? "").replace(/\s+/g, ".");
  // Numbers go in as sent, without padding: season 1, episode 2 gives ".S1E2".
  const episode = q.has("season_number") ? `.S${q.get("season_number")}E${q.get("episode_number")}` : "";
  // A name with "introuvable" finds nothing. Otherwise downloads fall from 9000 to 7372, and entry
  // 2 has an empty release name.
  const data = Array.from({ length: /introuvable/i.test(name) ? 0 : 45 }, (_, i) => ({
    id: String(9000 + i),
    type: "subtitle",
    attributes: {
      language: q.get("languages") || "fr",
      download_count: 9000 - i * 37,
      hearing_impaired: i % 5 === 3,
      release: i % 4 === 2 ? "" : `${name}${episode}.${["1080p.WEB", "720p.HDTV", "BluRay"][i % 3]}`,
      // One of them lost its file.
      files: i === 1 ? [] : [{ file_id: 70_000 + i, file_name: `${name}${episode}.srt` }],
    },
  }));
  return json(call, { total_count: data.length, data });
}

export async function download(call: Call): Promise<unknown> {
  if (call.req.headers["api-key"] !== KEY)
    return text(call, '{"message":"invalid api key"}', "application/json", 401);
  let body = "";
  for await (const b of call.req) body += b;
  // An empty body counts as {}, so it meets the 400 below and not a parse error.
  const { file_id } = JSON.parse(body || "{}");
  if (!file_id) return text(call, '{"message":"file_id missing"}', "application/json", 400);
  return json(call, {
    link: `${call.house.url}/subs/${file_id}.srt`,
    file_name: "sous-titres.srt",
    remaining: 19,
  });
}

/**
 * The text is the same whatever id the address has.
 */
export const file = (call: Call) =>
  text(
    call,
    spoken((t) => `Il est ${t}.`),
    "text/plain; charset=utf-8",
  );
