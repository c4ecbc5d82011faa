import { scene } from "../provider/pictures";
import { embedded } from "./player";
import { type Call, esc, json, page, picture, type Service } from "./service";
import { videoId } from "./tmdb";
import { byId, type Work } from "./works";

/* Trailers: the search, the page of a video, its captions, and the player that other pages embed. */

const NAMES = ["Bande-annonce VF", "Bande-annonce VOSTFR", "Official Trailer"];

/** The title and version that a video's number stands for. */
function video(id: string): { w: Work; version: number } | undefined {
  // Eleven characters: `vynF01003-2` is film 1003 in version 2, and an S in place of the F makes
  // it a series. The leading zero goes when the digits become a number.
  const m = /^vyn([FS])(\d{5})-(\d)$/.exec(id);
  const w = m && byId(Number(m[2]), m[1] === "S");
  // Undefined both for an id of another form and for a number that byId() doesn't know, so callers
  // have one case to handle.
  return w ? { w, version: Number(m?.[3]) } : undefined;
}
/**
 * Only version 2 bears the original title; the others bear the French one.
 */
const titleOf = ({ w, version }: { w: Work; version: number }) =>
  version === 2 ? `${w.original} - ${NAMES[2]} (${w.year})` : `${w.title} - ${NAMES[version]} (${w.year})`;

const runs = (text: string) => ({ runs: [{ text }] });
/**
 * One video as the search lists it. The length and the owner are the same for all, so only the id
 * and the title tell hits apart.
 */
const hit = (id: string, title: string) => ({
  videoRenderer: {
    videoId: id,
    thumbnail: { thumbnails: [{ url: `https://i.ytimg.com/vi/${id}/hq720.jpg`, width: 360, height: 202 }] },
    title: runs(title),
    lengthText: { simpleText: "1:34" },
    ownerText: runs("Distributeur"),
  },
});

/** The answer of a search. Among the hits stand things that are none: a shelf, a playlist, a corrected spelling. */
function results({ named }: Call, question: string) {
  // The word "série" or "séries", with or without its accent, makes it look among series;
  // otherwise it looks among films. The question has to begin with the title, or named() finds
  // nothing.
  const w = named(question, /s[ée]ries?\b/i.test(question));
  // The title with the next number fills the shelf. After the last one there is none, and the
  // shelf stays empty.
  const other = w && byId(w.id + 1, w.serie);
  // The three trailers come in order of version, after the spelling notice. The reaction video
  // that follows has an id of the usual eleven characters, such as `reactio1003`, but video()
  // doesn't know it. The shelf holds a real trailer of another title, so code that gathers every
  // `videoRenderer` at any depth picks up a wrong one.
  const contents = w
    ? [
        { showingResultsForRenderer: { correctedQuery: runs(question) } },
        ...[0, 1, 2].map((version) => hit(videoId(w, version), titleOf({ w, version }))),
        hit(`reactio${String(w.id).slice(-4)}`.padEnd(11, "_"), `${w.title} Trailer REACTION & review`),
        {
          shelfRenderer: {
            title: { simpleText: "Populaires" },
            content: {
              verticalListRenderer: {
                items: other ? [hit(videoId(other, 0), titleOf({ w: other, version: 0 }))] : [],
              },
            },
          },
        },
        { lockupViewModel: { contentId: "PLvyn0000000000", contentType: "LOCKUP_CONTENT_TYPE_PLAYLIST" } },
      ]
    : [{ backgroundPromoRenderer: { title: runs("Aucun résultat") } }];
  return {
    responseContext: {},
    estimatedResults: String(contents.length),
    contents: {
      twoColumnSearchResultsRenderer: {
        primaryContents: { sectionListRenderer: { contents: [{ itemSectionRenderer: { contents } }] } },
      },
    },
  };
}

/** Captions by version of the trailer: none for a dubbed one, written ones, or those that a machine heard. */
const TRACKS: [code: string, name: string, heard?: true][][] = [
  [],
  [["fr", "Français"]],
  [
    ["de", "Allemand"],
    ["en", "Anglais (générés automatiquement)", true],
    ["es", "Espagnol"],
  ],
];

/**
 * `name` wraps the names of the tracks, because the two callers need different shapes: the player
 * request gives them as `runs`, the watch page as `simpleText`.
 */
function playing(id: string, name: (text: string) => unknown) {
  const found = video(id);
  // An unknown video is told inside an ordinary answer, so callers have to read
  // `playabilityStatus` and not the HTTP status.
  if (!found) return { playabilityStatus: { status: "ERROR", reason: "This video is unavailable" } };
  // A track that a machine heard is marked twice, by `kind` and by its `vssId`: "a.en" against
  // ".de" for a written one.
  const captionTracks = (TRACKS[found.version] ?? []).map(([code, text, heard]) => ({
    baseUrl: `https://www.youtube.com/api/timedtext?v=${id}&lang=${code}`,
    name: name(text),
    vssId: `${heard ? "a" : ""}.${code}`,
    languageCode: code,
    ...(heard && { kind: "asr" }),
    isTranslatable: true,
  }));
  // For version 0 the length is 0, and spreading that adds nothing: `captions` is absent, not an
  // empty list.
  return {
    playabilityStatus: { status: "OK", playableInEmbed: true },
    ...(captionTracks.length && { captions: { playerCaptionsTracklistRenderer: { captionTracks } } }),
    videoDetails: { videoId: id, title: titleOf(found), lengthSeconds: "94" },
  };
}

/** Data inside a page's script, as the site writes it. */
const script = (name: string, data: unknown) =>
  `<script nonce="x">var ${name} = ${JSON.stringify(data).replaceAll("&", "\\u0026").replaceAll("<", "\\u003c")};</script>`;
/**
 * The title is escaped here but the body goes in as it is, so what callers put there must already
 * be fit for HTML. script() sees to that for data by escaping "&" and "<", without which a title
 * could end the script early.
 */
const frame = (title: string, body: string) =>
  page(
    `<!DOCTYPE html><html lang="fr-FR"><head><title>${esc(title)} - YouTube</title></head><body dir="ltr">${body}</body></html>`,
  );

const parsed = (body: string): Record<string, unknown> => {
  try {
    // The text "null" is valid JSON, and the fallback keeps callers from reading a field of null.
    return JSON.parse(body) ?? {};
  } catch {
    // An empty or broken body counts as one without fields: a search then looks for "", and the
    // player gets the id "undefined", which is no video.
    return {};
  }
};

export const youtube: Service = {
  hosts: ["www.youtube.com", "www.youtube-nocookie.com"],
  // Whatever the status, the refusal is the same captcha page, in HTML even for the routes that
  // otherwise answer with JSON.
  refusal: (status) =>
    page(
      `<!DOCTYPE html><html><head><title>YouTube</title></head><body><div id="captcha-page"><form action="/das_captcha?fw=1" method="POST"><div class="g-recaptcha" data-sitekey="x"></div></form></div></body></html>`,
      status,
    ),
  routes: [
    [
      /^\/results$/,
      (call) => {
        const question = call.query.get("search_query") ?? "";
        // The page carries the same data as the JSON search below, so both ways of searching find
        // the same hits.
        return frame(question, `<ytd-app></ytd-app>${script("ytInitialData", results(call, question))}`);
      },
    ],
    [/^\/youtubei\/v1\/search$/, (call) => json(results(call, String(parsed(call.body).query ?? "")))],
    [/^\/youtubei\/v1\/player$/, ({ body }) => json(playing(String(parsed(body).videoId), runs))],
    [
      /^\/watch$/,
      ({ query }) => {
        const id = query.get("v") ?? "";
        const found = video(id);
        const data = playing(id, (simpleText) => ({ simpleText }));
        // An unknown id still gets a page, with no title before the site's name and the error in
        // its data.
        return frame(found ? titleOf(found) : "", script("ytInitialPlayerResponse", data));
      },
    ],
    [
      /^\/api\/timedtext$/,
      () => ({
        type: "text/xml; charset=utf-8",
        body: `<?xml version="1.0" encoding="utf-8" ?><timedtext format="3"><body><p t="2000" d="3000">Il était une fois…</p></body></timedtext>`,
      }),
    ],
    [
      /^\/embed\/([\w-]+)$/,
      ({ query, headers, player }, id) => {
        // The error is chosen in a fixed order: an unknown video gives 100 even without a
        // referrer, a known one without a referrer gives 153, and only then does the error set in
        // `player` count.
        const found = video(id ?? "");
        const embedding = Object.fromEntries(query);
        // Without a referrer the player refuses every video.
        const error = found ? (headers.referer ? player?.error : 153) : 100;
        // The origin is handed on only if the address has `enablejsapi=1`; otherwise it is empty,
        // even when the address names one.
        return page(
          embedded({
            id: id ?? "",
            title: found ? titleOf(found) : "",
            picture: found && `../../i.ytimg.com/vi/${id}/maxresdefault.jpg`,
            origin: embedding.enablejsapi === "1" ? (embedding.origin ?? "") : "",
            autoplay: embedding.autoplay === "1",
            muted: embedding.mute === "1",
            error,
            unasked: player?.unasked,
          }),
        );
      },
    ],
  ],
};

/**
 * Only the title's `n` goes into the scene, so all versions of a trailer share one picture.
 * `maxresdefault` is 1280 by 720, and any other name, `hq720` included, gives 480 by 270.
 */
export const thumbnails: Service = {
  hosts: ["i.ytimg.com"],
  routes: [
    [
      /^\/vi\/([\w-]+)\/(\w+)\.jpg$/,
      (_, id = "", size) => {
        const found = video(id);
        // For an unknown video this is undefined and no picture is drawn.
        return (
          found &&
          picture(
            scene(found.w.n, size === "maxresdefault" ? 1280 : 480, size === "maxresdefault" ? 720 : 270),
          )
        );
      },
    ],
  ],
};
