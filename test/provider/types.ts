/** How many entries an account has. */
export interface Sizes {
  live: number;
  films: number;
  series: number;
}

export interface ProviderOptions {
  /** A free port by default. */
  port?: number;
  /** Entries of an account: all together, or each kind. A user name such as "demo-s100000" asks for its own. */
  size?: number | Partial<Sizes>;
  /** Answers carry cross-origin permission, so that pages may ask without the host. Real providers don't. */
  cors?: boolean;
  /** Opens the control door that `remote` uses. */
  control?: boolean;
  /** Streams that an account may have open at once (2). The words "one" and "allows5" in a user name make it so many. */
  connections?: number;
  /** Seconds of a channel's past that a viewer gets at once (4), and finds in a list (16). */
  past?: number;
  /** Seconds of a channel that pass in one (1): whoever only waits for its data has it sooner. */
  speed?: number;
  /** false: its own clips only, as on a machine without ffmpeg. */
  ffmpeg?: boolean;
  /** The newest titles were added just before the start, and not on a day that is always the same. */
  today?: boolean;
  /** Folder for the clips that ffmpeg makes; one of the system's by default. */
  cache?: string;
}

/** An Xtream account. */
export interface Account {
  h: string;
  u: string;
  p: string;
}

/** Where everything is. Plain data: page tests get it with `inject("provider")`. */
export interface ProviderInfo {
  url: string;
  /**
   * Any user name is an account; the password is always the same but for one. The words of the name, cut at "-", say what the
   * account is like: refused, expired, banned, disabled, trial, one, allows<number> (connections), empty, objects (lists come as objects),
   * untold (it doesn't say how many connections it allows), older (where there are too many, the older stream is dropped
   * and not the newer one refused), full<number> (the status with which the newer one is refused, 458 without it), signs (its password is "de#mo/1?%"), extgrp (its playlist has categories on lines of their own), stamps (and dates in the addresses of its archives), cinema (its playlist ends with a channel in "Cinéma"), places (its playlist numbers streams by their places, and has one more channel on top with each load), pass (with each load, all addresses of its playlist have another token in their path), passes (each has its own), script (the token stands in their query, and all have one path), editions (with each load, its playlist's categories have other names), unlisted (its archives have no .m3u8), s<number> (entries), days<number> (until its end), forever, speed<number> (seconds of its channels that pass in one), past<number> (seconds of them that come at once), shift<minutes> (its XMLTV guide is wrong by that
   * much). Other words make it unique.
   */
  account: Account;
  /** A playlist with catch-up, logos and guide address; takes `n` (entries) in its query. */
  playlist: string;
  /** The guide of that playlist, plain and gzip. */
  guide: string;
  guideGz: string;
  portal: { url: string; mac: string };
  /** The subtitle service: base address and a key that it takes. */
  subtitles: { api: string; key: string };
  /** Numbers of one entry of each kind, in an account of the usual size. */
  samples: {
    live: number;
    /** A channel with an archive for replay. */
    archive: number;
    radio: number;
    /** Channels whose sound or picture browsers can't decode. */
    ac3: number;
    hevc: number;
    /** A channel that the provider always refuses. */
    dead: number;
    /** Films: the first two play in any browser; "multi" has two languages in AC-3, and subtitles. */
    mp4: number;
    mkv: number;
    multi: number;
    hevcFilm: number;
    series: number;
  };
  /** Seconds of every film and episode. */
  length: number;
  /** True when ffmpeg was found: films have AC-3 and subtitles, some channels HEVC or AC-3. */
  ffmpeg: boolean;
}

/** One thing that goes wrong. `ms` counts from the start of that answer. */
export type Trouble =
  /** Refused with this status: 401, 403, 429, 458, 503… */
  | { how: "refuse"; status: number }
  /** The connection is taken and nothing ever comes. */
  | { how: "silence" }
  /** The connection is closed without an answer. */
  | { how: "hangup" }
  /** The answer comes after `ms`. */
  | { how: "slow"; ms: number }
  /** An error page in HTML, with status 200. */
  | { how: "page" }
  /** A warning of the server stands in front of what it answers in JSON. */
  | { how: "notice" }
  /** An empty list, whatever there is. */
  | { how: "empty" }
  /** Half of the answer, then the connection breaks. */
  | { how: "half" }
  /** A film ends in the middle of what is asked for, as if that were all of it. */
  | { how: "short" }
  /** A film comes from its beginning, whatever part is asked for. */
  | { how: "whole" }
  /** A film comes at so many bytes a second, after its beginning. */
  | { how: "thin"; rate: number }
  /** A film takes its connection at once, and comes after `ms`. */
  | { how: "late"; ms: number }
  /** A stream ends after `ms`, as if it were complete. */
  | { how: "cut"; ms: number }
  /** After `ms` a stream stays open and sends nothing more. */
  | { how: "stall"; ms: number }
  /** After `ms` the picture stands still while the sound goes on. HLS players run out of pictures instead. */
  | { how: "freeze"; ms: number }
  /** After `ms` the sound is missing while the picture goes on. Films have one that browsers can't decode. */
  | { how: "mute"; ms: number }
  /** The address answers by sending elsewhere, to an address with a token. */
  | { how: "redirect" }
  /** The head of an answer has its length twice, and a name in two words. */
  | { how: "careless" }
  /** A viewer gets a cookie with a redirect or a list, and is refused without it. */
  | { how: "cookie" }
  /** The provider has moved: it sends on to its new name, which is "localhost". */
  | { how: "moved" }
  /** Tokens in addresses given out from now on run out after `ms`. */
  | { how: "expire"; ms: number };

/** A trouble, and the requests that meet it: all that fit every condition given. */
export type Failure = Trouble & {
  /** Only this account's requests (for a portal: the MAC address). */
  user?: string;
  /** Only addresses that contain this text, such as "/live/", ".m3u8" or "action=get_vod_streams". */
  path?: string;
  /** Only the next so many requests. */
  times?: number;
};

/** A request as the provider saw it. */
export interface Asked {
  /** ms since the epoch; `end` is 0 while it is being answered. */
  at: number;
  end: number;
  /** Path and query. */
  path: string;
  user: string;
  /** Status sent, 0 when none was. */
  status: number;
  /** What is watched, when it is a stream: number of the channel, film or episode. */
  stream: string;
  /** Other streams that the account had open at that moment. */
  others: number;
  agent: string;
  range: string;
}

/** What tests may do to a provider, from Node.js and from a page. */
export interface ProviderControl {
  /** Adds a failure; it holds until `heal`. */
  fail(failure: Failure): Promise<void>;
  /** Takes back every failure, or those of one account. */
  heal(user?: string): Promise<void>;
  /** Breaks the open streams off now, or those of one account. */
  cut(user?: string): Promise<void>;
  /** The requests so far, or those of one account. */
  asked(user?: string): Promise<Asked[]>;
  /** Streams open now, or those of one account. */
  open(user?: string): Promise<number>;
}
