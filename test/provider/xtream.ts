import { createGzip } from "node:zlib";
import { barred, type Call, flow, json, PASSWORD, type Profile, passwordOf, profile, refuse } from "./call";
import {
  categoryEntry,
  dice,
  EPISODES,
  episodeId,
  FIRST,
  filmEntry,
  liveEntry,
  playlist,
  seasons,
  serieEntry,
} from "./catalogue";
import { accountGuide, shortGuide, xmltv } from "./guide";
import { PEOPLE } from "./words";

const day = 86_400;

/** `player_api.php`: the account, and its lists by action. */
export function api(call: Call): unknown {
  const q = call.url.searchParams;
  const who = profile(call.house, q.get("username") ?? "");
  if (q.get("password") !== passwordOf(who.user) || who.words.has("refused"))
    return json(call, { user_info: { auth: 0 } });
  const { stock } = who;
  const number = (name: string, first: number) => Number(q.get(name)) - first;
  switch (q.get("action")) {
    case null:
    case "":
      return json(call, account(call, who));
    case "get_live_categories":
      return list(call, who, stock.live.length, (i) => stock.live[i] && categoryEntry(stock.live[i]));
    case "get_vod_categories":
      return list(call, who, stock.films.length, (i) => stock.films[i] && categoryEntry(stock.films[i]));
    case "get_series_categories":
      return list(call, who, stock.series.length, (i) => stock.series[i] && categoryEntry(stock.series[i]));
    case "get_live_streams":
      return list(call, who, stock.sizes.live, (i) => liveEntry(stock.channel(i)));
    case "get_vod_streams":
      return list(call, who, stock.sizes.films, (i) => filmEntry(stock.film(i)));
    case "get_series":
      return list(call, who, stock.sizes.series, (i) => serieEntry(stock.serie(i)));
    case "get_vod_info":
      return json(call, filmInfo(call, who, number("vod_id", FIRST.films)));
    case "get_series_info":
      return json(call, serieInfo(call, who, number("series_id", FIRST.series)));
    case "get_short_epg":
    case "get_simple_data_table": {
      const i = number("stream_id", FIRST.live);
      const station = i >= 0 && i < stock.sizes.live ? stock.channel(i).station : undefined;
      return json(call, station ? shortGuide(station, Number(q.get("limit")) || 4) : { epg_listings: [] });
    }
    default:
      return json(call, []);
  }
}

function account({ house }: Call, who: Profile) {
  const now = Math.floor(Date.now() / 1000);
  const { hostname, port } = new URL(house.url);
  const status = { expired: "Expired", banned: "Banned", disabled: "Disabled" };
  return {
    user_info: {
      username: who.user,
      password: passwordOf(who.user),
      message: "",
      auth: 1,
      status: Object.entries(status).find(([w]) => who.words.has(w))?.[1] ?? "Active",
      exp_date: who.words.has("forever") ? null : String(now + who.days * day),
      is_trial: who.words.has("trial") ? "1" : "0",
      active_cons: String(house.open(who.user)),
      created_at: String(now - 151 * day),
      max_connections: who.words.has("untold") ? "0" : String(who.connections),
      allowed_output_formats: ["m3u8", "ts"],
    },
    server_info: {
      url: hostname,
      port,
      https_port: "",
      server_protocol: "http",
      rtmp_port: "",
      timezone: "Europe/Paris",
      timestamp_now: now,
      time_now: new Date().toISOString().slice(0, 19).replace("T", " "),
    },
  };
}

function list(call: Call, who: Profile, n: number, entry: (i: number) => unknown) {
  const keyed = who.words.has("objects");
  function* blocks() {
    let out = keyed ? "{" : "[";
    for (let i = 0; i < n; i++) {
      out += `${i ? "," : ""}${keyed ? `"${i}":` : ""}${JSON.stringify(entry(i))}`;
      if (out.length > 60_000) {
        yield out;
        out = "";
      }
    }
    yield out + (keyed ? "}" : "]");
  }
  return flow(call, blocks(), "application/json");
}

const clock = (s: number) => new Date(s * 1000).toISOString().slice(11, 19);

function filmInfo({ house }: Call, { stock }: Profile, i: number) {
  if (!(i >= 0 && i < stock.sizes.films)) return { info: [], movie_data: [] };
  const t = stock.film(i);
  const entry = filmEntry(t);
  return {
    info: {
      name: t.title,
      o_name: t.title,
      cover_big: t.poster,
      movie_image: t.poster,
      releasedate: `${t.year}-0${1 + (i % 9)}-12`,
      director: PEOPLE[i % PEOPLE.length],
      actors: PEOPLE.slice(i % 9, (i % 9) + 3).join(", "),
      cast: PEOPLE.slice(i % 9, (i % 9) + 3).join(", "),
      plot: t.plot,
      description: t.plot,
      genre: t.category.theme,
      rating: t.rating,
      backdrop_path: i % 6 ? [`${house.url}/image/${i}.png`] : [],
      youtube_trailer: "",
      duration_secs: house.media.length,
      duration: clock(house.media.length),
      bitrate: 90,
    },
    movie_data: {
      stream_id: entry.stream_id,
      name: entry.name,
      added: entry.added,
      category_id: t.category.id,
      container_extension: t.ext,
      direct_source: "",
    },
  };
}

function serieInfo({ house }: Call, { stock }: Profile, i: number) {
  if (!(i >= 0 && i < stock.sizes.series)) return { seasons: [], info: [], episodes: [] };
  const t = stock.serie(i);
  const numbers = Array.from({ length: seasons(i) }, (_, s) => s + 1);
  return {
    seasons: numbers.map((s) => ({
      season_number: s,
      name: `Saison ${s}`,
      episode_count: EPISODES,
      cover: t.poster,
    })),
    info: { ...serieEntry(t), name: t.name, backdrop_path: [`${house.url}/image/${i}.png`] },
    episodes: Object.fromEntries(
      numbers.map((s) => [
        String(s),
        Array.from({ length: EPISODES }, (_, k) => ({
          id: String(episodeId(i, s, k + 1)),
          episode_num: k + 1,
          title: `${t.title} - S0${s}E0${k + 1}`,
          container_extension: "mkv",
          info: {
            duration_secs: house.media.length,
            duration: clock(house.media.length),
            plot: t.plot,
            movie_image: dice(i + k, 5) ? `${house.url}/image/${i * 10 + k}.png` : "",
          },
          added: String(t.added),
          season: s,
          direct_source: "",
        })),
      ]),
    ),
  };
}

/** The account's playlist. */
export function m3u(call: Call): unknown {
  const q = call.url.searchParams;
  const size = q.get("n") ? `-s${q.get("n")}` : "";
  const u = (q.get("username") ?? "demo") + size;
  const who = profile(call.house, u);
  if ((q.get("password") ?? PASSWORD) !== passwordOf(u) || barred(who)) return refuse(call, 403);
  const { live, films, series } = who.stock.sizes;
  const n = live + films + series;
  const h = call.house.url;
  const guide = `${h}/guide.xml.gz${size && `?n=${n}`}`;
  const output = q.get("output")?.replace("hls", "m3u8");
  const [extgrp, stamps] = ["extgrp", "stamps"].map((word) => who.words.has(word));
  const account = { h, u, p: encodeURIComponent(passwordOf(u)) };
  const loads = call.house.loads(u);
  // Without an end of its own, an address lasts for a day.
  const until = Number.parseInt(call.house.token(u), 36) || Date.now() + day * 1000;
  const addresses = {
    ...(who.words.has("places") && { ahead: loads }),
    ...(who.words.has("pass") && { token: () => until.toString(36) }),
    ...(who.words.has("passes") && { token: (i: number) => (until + i).toString(36) }),
    ...(who.words.has("script") && { script: true }),
    ...(who.words.has("editions") && { edition: ` (${loads})` }),
  };
  function* blocks() {
    yield* playlist(n, { account, guide, output, extgrp, stamps, ...addresses });
    // Neither its address nor its category says that it is a channel.
    if (who.words.has("cinema"))
      yield `#EXTINF:-1 group-title="Cinéma",Ciné Nuit\n${h}/flux/${u}/${FIRST.live + 1}/mono.m3u8\n`;
  }
  return flow(call, blocks(), "audio/x-mpegurl");
}

/** The guide of an account, of a playlist with `n` entries, or of `c` channels with `p` programmes. */
export function guide(call: Call, packed = ""): unknown {
  const q = call.url.searchParams;
  const n = q.get("n");
  const u = q.get("username");
  const who = profile(call.house, u ?? (n ? `s${n}` : "demo"));
  if (u !== null && (q.get("password") !== passwordOf(who.user) || barred(who))) return refuse(call, 403);
  const shift = who.shift + Number(q.get("shift") ?? 0);
  const blocks = q.has("p")
    ? xmltv(Number(q.get("c")) || 3000, Number(q.get("p")), { shift })
    : accountGuide(who.stock, { shift });
  return packed
    ? flow(call, blocks, "application/gzip", createGzip({ level: 1 }))
    : flow(call, blocks, "application/xml");
}
