import type { SubtitleQuery } from "../types/playback";
import { titleInfo } from "./title";

/** Where the service is. */
export const service = { api: "https://api.opensubtitles.com/api/v1" };

export interface SubtitleHit {
  /** The file to download. */
  id: number;
  lang: string;
  label: string;
  /** For deaf and hard of hearing people. */
  hi: boolean;
  /** Downloads so far. */
  n: number;
}

/** Makes the request; status 0 when the service wasn't reached. */
export type SubtitleRequest = (
  method: string,
  url: string,
  headers: Record<string, string>,
  body?: string,
) => Promise<{ ok: boolean; status: number; body: string }>;

/** What to search for: a series with season and episode, or a film with its year. */
export function query(name: string, episode?: string): SubtitleQuery {
  const [, series, season, number] = /^(.*?)\s+S(\d+)\s*E(\d+)\b/i.exec(episode || name) ?? [];
  if (series !== undefined)
    return {
      query: series.trim().replace(/[\s\-–—:|·]+$/, ""),
      season: Number(season),
      episode: Number(number),
    };
  const { title, year } = titleInfo(name);
  return { query: title, year: Number(year) };
}

const MESSAGES = new Map([
  [401, "clé API OpenSubtitles refusée"],
  [403, "clé API OpenSubtitles refusée"],
  [406, "limite de téléchargements du jour atteinte chez OpenSubtitles"],
  [429, "limite de téléchargements du jour atteinte chez OpenSubtitles"],
]);

async function ask<T>(answer: ReturnType<SubtitleRequest>): Promise<T> {
  const { ok, status, body } = await answer;
  if (!ok) throw new Error(MESSAGES.get(status) ?? `OpenSubtitles : erreur ${status}`);
  try {
    return JSON.parse(body || "{}");
  } catch {
    throw new Error("OpenSubtitles : réponse illisible");
  }
}

/** The application, as the service wants to know it. Whoever comes as a browser is refused. */
const tag = "VynTV v1.0.0";
const asking = (key: string) => ({ "Api-Key": key, Accept: "application/json", "User-Agent": tag });

interface Found {
  data?: {
    attributes?: {
      files?: { file_id: number; file_name?: string }[];
      language?: string;
      release?: string;
      hearing_impaired?: boolean;
      download_count?: number;
    };
  }[];
}

/** The most downloaded subtitles first. Rejects with a sentence for the user. */
export async function search(
  req: SubtitleRequest,
  key: string,
  q: SubtitleQuery,
  lang = "fr",
): Promise<SubtitleHit[]> {
  const params = new URLSearchParams({
    query: q.query || "",
    languages: lang || "fr",
    order_by: "download_count",
  });
  // Specials are season 0.
  if (q.season !== undefined) params.set("season_number", String(q.season));
  if (q.episode !== undefined) params.set("episode_number", String(q.episode));
  if (q.year && q.season === undefined) params.set("year", String(q.year));
  const { data } = await ask<Found>(req("GET", `${service.api}/subtitles?${params}`, asking(key)));
  return (data ?? [])
    .flatMap(({ attributes: a }) => {
      const file = a?.files?.[0];
      if (!a || !file) return [];
      return [
        {
          id: file.file_id,
          lang: a.language ?? "",
          label: (a.release || file.file_name || "").slice(0, 90),
          hi: !!a.hearing_impaired,
          n: a.download_count || 0,
        },
      ];
    })
    .slice(0, 30);
}

/** The text of a subtitle file, as SRT. Rejects with a sentence for the user. */
export async function download(req: SubtitleRequest, key: string, fileId: number): Promise<string> {
  const headers = { ...asking(key), "Content-Type": "application/json" };
  const body = JSON.stringify({ file_id: fileId, sub_format: "srt" });
  const { link } = await ask<{ link?: string }>(req("POST", `${service.api}/download`, headers, body));
  if (!link) throw new Error("téléchargement refusé par OpenSubtitles");
  const file = await req("GET", link, {});
  if (!file.ok) throw new Error("fichier de sous-titres indisponible");
  return file.body;
}
