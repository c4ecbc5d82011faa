/*
 * Runs a test provider of television and films over HTTP, with faults that can be switched on.
 * `answer` logs a request under its user, looks for a failure that fits, acts out those that
 * concern the whole answer, and passes the rest on in the `Call` to the handler found in `ROUTES`.
 * Handlers reach the shared state through `house`: tokens, clips, and `enter`, which counts open
 * streams against the account's limit. The `doors` change the same failures and streams, from the
 * returned object or through `/_ctl`.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { which } from "../../scripts/find.mjs";
import { control, listen, permit } from "./base";
import { type Call, expired, type Handler, type House, json, PASSWORD, profile, refuse, text } from "./call";
import { FIRST, type LiveKind, sizes, stock } from "./catalogue";
import { media } from "./media";
import { logo, scene } from "./pictures";
import { play, portal } from "./portal";
import { captions, film, filmKind, flux, live, script, segment, timeshift } from "./streams";
import { download, file, KEY, search } from "./subtitles";
import type { Asked, Failure, ProviderControl, ProviderInfo, ProviderOptions } from "./types";
import { title, titleEn } from "./words";
import { api, guide, m3u } from "./xtream";

export interface Provider extends ProviderInfo, ProviderControl {
  close(): Promise<void>;
}

const PAGE = `<!DOCTYPE html><html><head><title>Maintenance</title></head><body><h1>Site en maintenance</h1></body></html>`;

const picture = (call: Call, data: Buffer) => {
  call.res.setHeader("cache-control", "max-age=86400");
  text(call, data, "image/png");
};

/** Every address, and who answers it. */
const ROUTES: [RegExp, Handler][] = [
  [/^\/player_api\.php$/, api],
  [/^\/(?:get\.php|liste\.m3u)$/, m3u],
  [/^\/(?:xmltv\.php|guide\.xml)(\.gz)?$/, guide],
  [/^\/live\/([^/]+)\/([^/]+)\/(\d+)(?:\.(ts|m3u8))?$/, live],
  [/^\/(?:movie|series)\/([^/]+)\/([^/]+)\/(\d+)(?:\.\w+)?$/, film],
  [/^\/timeshift\/([^/]+)\/([^/]+)\/(\d+)\/([^/]+)\/(\d+)\.(ts|m3u8)$/, timeshift],
  [/^\/hls\/(\w+)\/([^/]+)\/([\w.]+)\/(\d+)\.ts$/, segment],
  [/^\/hls\/(\w+)\/([^/]+)\/([\w.]+)\/(\d+)\.vtt$/, captions],
  [/^\/flux\/([^/]+)\/(\d+)\/([\w.-]+)$/, flux],
  [/^\/voir\/([^/]+)\/(\d+)(?:\.ts)?$/, script],
  [/^\/logo\/(\d+)\.png$/, (call, id) => picture(call, logo(Number(id) * 7, station(call, Number(id))))],
  [/^\/affiche\/(\d+)\.png$/, (call, n) => picture(call, scene(Number(n), 300, 450, title(Number(n))))],
  [
    /^\/affiche\/en(\d+)\.png$/,
    (call, n) => picture(call, scene(Number(n) + 50_000, 300, 450, titleEn(Number(n)))),
  ],
  [/^\/image\/(\d+)\.png$/, (call, n) => picture(call, scene(Number(n), 640, 360))],
  [/^\/(?:stalker_portal\/)?(?:server\/load|portal)\.php$/, portal],
  [/^\/play\/live\.php$/, play],
  [/^\/api\/v1\/subtitles$/, search],
  [/^\/api\/v1\/download$/, download],
  [/^\/subs\/\d+\.srt$/, file],
  [/^\/([^/]+)\/([^/]+)\/(\d+)(?:\.(ts|m3u8))?$/, live],
];

/**
 * Looks through the stations of the account with an empty name. An unknown number gives "", for
 * which `logo` draws bars instead of initials.
 */
function station({ house }: Call, id: number): string {
  for (const s of profile(house, "").stock.stations()) if (s.id === id) return s.name;
  return "";
}

/** Whose request it is: the account in the path or query, or a box's MAC address. */
function userOf(req: IncomingMessage, url: URL): string {
  // The query goes first, and even an empty name in it counts. The path is the last resort:
  // "/hls/abc/demo/12/5.ts" and "/demo/secret/12.ts" both give "demo".
  const named = url.searchParams.get("username") ?? url.searchParams.get("mac");
  if (named !== null) return named;
  const mac = /(?:^|; ?)mac=([^;]+)/.exec(req.headers.cookie ?? "")?.[1];
  if (mac) return decodeURIComponent(mac);
  const m =
    /^\/(?:live|movie|series|timeshift|flux|voir|hls\/\w+)\/([^/]+)\//.exec(url.pathname) ??
    /^\/([^/]+)\/[^/]+\/\d+(?:\.\w+)?$/.exec(url.pathname);
  return m && !/^\/(?:api|logo|image|affiche|subs)\//.test(url.pathname)
    ? decodeURIComponent(m[1] ?? "")
    : "";
}

/** Sends an answer whose head says too much. */
function carelessly({ socket }: ServerResponse): void {
  // Must run before anything is sent, since it alters the next write to the socket, which starts
  // with the status line. Behind that line it puts a header name with spaces and a second
  // Content-Length, the same as the real one or 12 if there is none. The original `write` is
  // restored first, so later data passes unchanged.
  if (!socket) return;
  const write = socket.write.bind(socket) as (data: Buffer, ...rest: unknown[]) => boolean;
  socket.write = (data: string | Uint8Array, ...rest: unknown[]) => {
    socket.write = write as typeof socket.write;
    const all = typeof data === "string" ? Buffer.from(data, rest[0] as BufferEncoding) : Buffer.from(data);
    const length = /^content-length: .*\r\n/im.exec(all.toString("latin1"))?.[0] ?? "Content-Length: 12\r\n";
    const at = all.indexOf("\r\n") + 2;
    const more = Buffer.from(`X Powered By: PHP\r\n${length}`);
    return write(Buffer.concat([all.subarray(0, at), more, all.subarray(at)]), ...rest);
  };
}

/** Starts a provider on loopback. */
export async function startProvider(options: ProviderOptions = {}): Promise<Provider> {
  const log: Asked[] = [];
  const failures: { failure: Failure; at: number }[] = [];
  /** Streams being sent, with what is watched. */
  const streams = new Map<Call, { stream: string; shared: boolean }>();

  const fits = (f: Failure, user: string, path: string) =>
    (f.user === undefined || f.user === user) && (f.path === undefined || path.includes(f.path));

  /** What counts as one stream: parts of a film or list together, anything else by itself. */
  const watchedBy = (call: Call): unknown => {
    // Only for calls that are in `streams`. A shared stream is named by a string, so that its
    // parallel requests fall together in a Set; any other call stands for itself.
    const { stream, shared } = streams.get(call)!;
    return shared ? `${call.asked.user}/${stream}` : call;
  };
  /** The oldest first. */
  const watched = (user?: string, but?: Call) => {
    const seen = new Set<unknown>();
    for (const call of streams.keys())
      if (call !== but && (user === undefined || call.asked.user === user)) seen.add(watchedBy(call));
    return seen;
  };

  const ffmpeg = options.ffmpeg === false ? undefined : which("ffmpeg");
  const house: House = {
    url: "",
    options,
    media: media(ffmpeg, options.cache ?? join(tmpdir(), `vyn-provider-${userInfo().uid}`)),
    start: Date.now() - 60_000,
    // The moment of expiry in base 36, so 1296 would be "100"; "0" when no `expire` failure fits.
    // The path is given as "", so a failure limited to some path has no effect on tokens.
    token(user) {
      const f = failures.find(({ failure }) => failure.how === "expire" && fits(failure, user, ""))?.failure;
      return f?.how === "expire" ? (Date.now() + f.ms).toString(36) : "0";
    },
    // The current request is already in the log, hence the 1 less: the first load gives 0.
    loads: (user) => log.filter((a) => a.user === user && a.path.startsWith("/get.php")).length - 1,
    open: (user) => watched(user).size,
    // False means that the call has been refused and the handler must stop. Another request for
    // the same shared stream takes no extra place. Accounts with the word "older" aren't refused:
    // their oldest streams are destroyed until there is room, so with one connection a new channel
    // ends the previous one.
    enter(call, stream, shared) {
      const { user } = call.asked;
      const others = watched(user, call);
      if (shared) others.delete(`${user}/${stream}`);
      call.asked.stream = stream;
      call.asked.others = others.size;
      const { connections, words, full } = profile(house, user);
      if (others.size >= connections && !words.has("older")) {
        refuse(call, full);
        return false;
      }
      for (const oldest of others) {
        if (others.size < connections) break;
        others.delete(oldest);
        for (const old of streams.keys()) if (watchedBy(old) === oldest) old.res.destroy();
      }
      // A viewer may have left while the handler was waiting. The "close" event is then over, and
      // an entry made now would never be removed and would fill a place for good.
      if (!call.res.closed) streams.set(call, { stream, shared });
      return true;
    },
  };

  // Takes the first failure that fits and uses up one of its `times`: 2 becomes 1, then 0, and
  // from then on it is passed over. Without `times` it stays. `expire` is left to `house.token`.
  function take(user: string, path: string) {
    const found = failures.find(
      ({ failure: f }) => f.how !== "expire" && f.times !== 0 && fits(f, user, path),
    );
    if (found?.failure.times) found.failure.times--;
    return found;
  }

  async function answer(req: IncomingMessage, res: ServerResponse) {
    const url = new URL(req.url ?? "/", house.url);
    if (options.cors) permit(req, res);
    if (req.method === "OPTIONS") return void res.writeHead(204).end();
    // Ahead of the log and of `take`, so steering the provider neither shows up as a request nor
    // uses up a failure.
    if (url.pathname === "/_ctl" && options.control) return control(doors, req, res);

    // Addresses that the provider itself sent people to.
    const sent =
      /^\/r\/(\w+)(\/.*)$/.exec(url.pathname) ?? /^\/go\.php\?to=()(\/[^&]*)/.exec(url.pathname + url.search);
    // From here on a redirected address looks like the first one, so log, failures and routes see
    // the same path for both.
    if (sent) url.pathname = sent[2] ?? "/";
    const path = url.pathname + url.search;
    const asked: Asked = {
      at: Date.now(),
      end: 0,
      path,
      user: userOf(req, url),
      status: 0,
      stream: "",
      others: 0,
      agent: req.headers["user-agent"] ?? "",
      range: req.headers.range ?? "",
    };
    if (log.push(asked) > 20_000) log.splice(0, 10_000);
    const found = take(asked.user, path);
    const trouble = found?.failure;
    const call: Call = { house, req, res, url, asked, trouble, since: found?.at ?? 0 };
    res.on("close", () => {
      asked.end = Date.now();
      streams.delete(call);
    });

    if (sent && expired(sent[1] ?? "")) return refuse(call, 403);
    if (trouble?.how === "refuse") return refuse(call, trouble.status);
    if (trouble?.how === "silence") return;
    if (trouble?.how === "hangup") return void req.socket.destroy();
    if (trouble?.how === "empty") return json(call, []);
    if (trouble?.how === "page") return text(call, PAGE, "text/html");
    if (trouble?.how === "slow") await new Promise((done) => setTimeout(done, trouble.ms));
    // The new address begins with /r/ and so counts as `sent`, which keeps the redirect from
    // repeating for ever.
    if (trouble?.how === "redirect" && !sent) {
      asked.status = 302;
      return void res.writeHead(302, { location: `${house.url}/r/${house.token(asked.user)}${path}` }).end();
    }
    if (trouble?.how === "careless") carelessly(res);
    // A playlist comes at once with the cookie, and its parts under /hls/ must bring it back.
    // Other addresses are redirected: /live/u/p/12.ts goes to /r/0/live/u/p/12.ts, where a viewer
    // who didn't keep the cookie gets 403 instead of another redirect.
    if (trouble?.how === "cookie" && !/viewer=1/.test(req.headers.cookie ?? "")) {
      if (sent || url.pathname.startsWith("/hls/")) return refuse(call, 403);
      res.setHeader("set-cookie", "viewer=1; Path=/");
      if (!url.pathname.endsWith(".m3u8")) {
        asked.status = 302;
        return void res.writeHead(302, { location: `${house.url}/r/0${path}` }).end();
      }
    }
    // The next request names localhost as its host, so this happens once per address.
    if (trouble?.how === "moved" && req.headers.host?.startsWith("127.")) {
      asked.status = 301;
      const location = `${house.url.replace("127.0.0.1", "localhost")}${path}`;
      return void res.writeHead(301, { location }).end();
    }
    // The first match wins, so the general pattern at the end must stay last: it would read
    // /voir/demo/12 as user "voir". Parts are decoded after matching, so an encoded slash doesn't
    // split a name. A missing ending stays undefined, and the handler's default applies.
    for (const [pattern, handler] of ROUTES) {
      const m = pattern.exec(url.pathname);
      if (m) return handler(call, ...m.slice(1).map((part) => part && decodeURIComponent(part)));
    }
    refuse(call, 404);
  }

  const doors: ProviderControl = {
    async fail(failure) {
      // In front, so the newest failure is found first. The copy keeps the countdown of `times`
      // out of the caller's object.
      failures.unshift({ failure: { ...failure }, at: Date.now() });
    },
    async heal(user) {
      // With a user, failures set for everybody stay. The array is changed in place because `take`
      // and `house.token` read this very one.
      const rest = user === undefined ? [] : failures.filter(({ failure }) => failure.user !== user);
      failures.splice(0, failures.length, ...rest);
    },
    async cut(user) {
      for (const call of streams.keys())
        if (user === undefined || call.asked.user === user) call.res.destroy();
    },
    asked: async (user) => log.filter((a) => user === undefined || a.user === user),
    open: async (user) => watched(user).size,
  };

  const { url, close } = await listen("provider", options.port ?? 0, answer);
  // Known only once the server listens; answers build their links from it at each request.
  house.url = url;

  return {
    url,
    account: { h: url, u: "demo", p: PASSWORD },
    playlist: `${url}/liste.m3u`,
    guide: `${url}/guide.xml`,
    guideGz: `${url}/guide.xml.gz`,
    portal: { url: `${url}/stalker_portal/c/`, mac: "00:1A:79:12:34:56" },
    subtitles: { api: `${url}/api/v1`, key: KEY },
    samples: samples(options),
    length: house.media.length,
    ffmpeg: !!ffmpeg,
    ...doors,
    close,
  };
}

/** The first entry of each kind in the lists of an ordinary account. */
function samples(options: ProviderOptions): ProviderInfo["samples"] {
  const { channel, sizes: size } = stock(sizes(options.size), "");
  const of = (fits: (c: ReturnType<typeof channel>) => boolean) => {
    for (let i = 0; i < size.live; i++) if (fits(channel(i))) return FIRST.live + i;
    return 0;
  };
  const kind = (k: LiveKind) => of((c) => c.kind === k && !c.archive);
  // `filmKind` repeats every 16 numbers, so 16 are enough to meet each kind: "mp4" is found at 0,
  // "multi" at 1, "mkv" at 2 and "hevc" at 7. A longer cycle there needs a larger range here.
  const work = (k: string) =>
    FIRST.films + [...Array(16).keys()].findIndex((i) => filmKind(FIRST.films + i) === k);
  return {
    live: kind("plain"),
    archive: of((c) => c.kind === "plain" && c.archive > 0),
    radio: kind("radio"),
    ac3: kind("ac3"),
    hevc: kind("hevc"),
    dead: kind("dead"),
    mp4: work("mp4"),
    mkv: work("mkv"),
    multi: work("multi"),
    hevcFilm: work("hevc"),
    series: FIRST.series,
  };
}
