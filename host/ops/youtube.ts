import type { CaptionTrack, VideoHit, VideoSearch } from "../../web/js/types/host";
import { reason, unpacked, userAgent, whole } from "../net";
import { list, type MakeRoom, map, str } from "../room";

const SITE = "https://www.youtube.com";
const VISITOR = {
  "user-agent": userAgent({}),
  "accept-language": "fr-FR,fr;q=0.9",
  "accept-encoding": "gzip, deflate, br",
  // In Europe every page asks for consent first, unless it was given.
  cookie: "SOCS=CAE=",
};
const MOST_PAGE = 16 << 20;
const SILENCE = 10_000;

const videoId = (v: unknown): v is string => str(v) && /^[\w-]{11}$/.test(v);
const search = (v: unknown): v is VideoSearch =>
  map<Partial<VideoSearch>>(v) &&
  str(v.tt) &&
  str(v.yr) &&
  list(v.qs) &&
  v.qs.every((q) => map<{ q?: unknown }>(q) && str(q.q));

type Data = Record<string, unknown>;

/** What a path of keys leads to. Data of this site nests deeply, and any of it may be missing. */
const dig = (from: unknown, ...keys: string[]): unknown =>
  keys.reduce((at, key) => (at as Data | null | undefined)?.[key], from);
const all = (v: unknown): Data[] => (Array.isArray(v) ? v.filter((x) => map(x)) : []);

/** The data that a page's script assigns to this name. */
function dataIn(page: string, name: string): unknown {
  const start = page.indexOf(`${name} = {`);
  if (start < 0) return;
  const from = page.indexOf("{", start);
  let depth = 0;
  let quoted = false;
  for (let i = from; i < page.length; i++) {
    const c = page[i];
    if (quoted) {
      if (c === "\\") i++;
      else quoted = c !== '"';
    } else if (c === '"') quoted = true;
    else if (c === "{") depth++;
    else if (c === "}" && --depth === 0) return JSON.parse(page.slice(from, i + 1));
  }
}

/** The videos that answer a search. Shelves and playlists among them hold other things. */
function videosIn(results: unknown): VideoHit[] {
  const sections = dig(
    results,
    ..."contents twoColumnSearchResultsRenderer primaryContents sectionListRenderer contents".split(" "),
  );
  return all(sections)
    .flatMap((section) => all(dig(section, "itemSectionRenderer", "contents")))
    .map((item) => ({
      id: dig(item, "videoRenderer", "videoId"),
      title: all(dig(item, "videoRenderer", "title", "runs"))
        .map((run) => run["text"])
        .join(""),
    }))
    .filter((hit): hit is VideoHit => videoId(hit.id));
}

/** The lists in turn: all their first entries, then all their second ones. */
function interleave<T>(lists: readonly (readonly T[])[]): T[] {
  const longest = Math.max(0, ...lists.map((l) => l.length));
  return Array.from({ length: longest }, (_, i) => lists.flatMap((l) => l.slice(i, i + 1))).flat();
}

/** Trailers: their search, their captions, and the user's browser for those that play nowhere else. */
export const room: MakeRoom = (host) => {
  /** The data in a page. It rejects when the page has none: refused, or a check for robots. */
  async function read(path: string, query: Record<string, string>, name: string): Promise<unknown> {
    const url = `${SITE}${path}?${new URLSearchParams({ ...query, hl: "fr", gl: "FR" })}`;
    const fail = (why: string) => new Error(`YouTube : ${why}`);
    const { status, page } = await host
      .ask(url, { headers: VISITOR, silence: SILENCE, signal: host.gone() })
      .then(async (a) => ({ status: a.status, page: String(await whole(unpacked(a), MOST_PAGE)) }))
      .catch((e) => Promise.reject(fail(reason(e))));
    if (status !== 200) throw fail(`HTTP ${status}`);
    const data = dataIn(page, name);
    if (!data) throw fail("page inattendue");
    return data;
  }

  return {
    ops: {
      yt: {
        args: [search],
        async run({ qs }) {
          const answers = await Promise.allSettled(
            qs.map(({ q }) => read("/results", { search_query: q }, "ytInitialData").then(videosIn)),
          );
          const found = answers.flatMap((a) => (a.status === "fulfilled" ? [a.value] : []));
          const failed = answers.find((a) => a.status === "rejected");
          if (failed && !found.length) throw failed.reason;
          const hits = new Map(interleave(found).map((hit) => [hit.id, hit]));
          return [...hits.values()];
        },
      },
      ytcc: {
        args: [videoId],
        async run(id): Promise<CaptionTrack[]> {
          const player = await read("/watch", { v: id }, "ytInitialPlayerResponse");
          const status = dig(player, "playabilityStatus", "status");
          // Only a video that plays says whether it has captions.
          if (status !== "OK") throw new Error(`YouTube : ${status ?? "page inattendue"}`);
          const tracks = dig(player, "captions", "playerCaptionsTracklistRenderer", "captionTracks");
          return all(tracks).map((t) => ({ lc: String(t["languageCode"] ?? ""), asr: t["kind"] === "asr" }));
        },
      },
      ...(host.browse && {
        ytwatch: {
          args: [videoId],
          run: (id: string) => void host.browse?.(`${SITE}/watch?v=${id}`),
        },
      }),
    },
  };
};
