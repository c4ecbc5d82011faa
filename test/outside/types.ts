/** What may go wrong at a service. */
export type Trouble =
  /** Refused with this status, in the service's own words. `retry`: seconds, in `Retry-After`. */
  | { how: "refuse"; status: number; retry?: number; reason?: string }
  /** The connection is taken and nothing ever comes. */
  | { how: "silence" }
  /** The connection is closed without an answer. */
  | { how: "hangup" }
  /** The answer comes after `ms`. */
  | { how: "slow"; ms: number }
  /** An error page, with status 200. */
  | { how: "page" }
  /** The service was rebuilt: nothing stands where it stood. */
  | { how: "changed" }
  /** Pages ask for consent first, unless the request brings the cookie that gives it. */
  | { how: "consent" }
  /** It knows no title. */
  | { how: "unknown" }
  /** The embedded player loads and then reports this error; `unasked` also to a page that didn't ask for errors. */
  | { how: "player"; error: number; unasked?: boolean };

/** A trouble, and the requests that meet it: all that fit every condition given. */
export type OutsideFailure = Trouble & {
  /** Only addresses, from the host name on, that contain this text, such as "themoviedb.org/search". */
  at?: string;
  /** Only the next so many requests. */
  times?: number;
};

/** A request as the service saw it. */
export interface Question {
  /** From the host name on, such as "itunes.apple.com/search?term=…". */
  address: string;
  status: number;
  agent: string;
  language: string;
}

/** Where everything is. Plain data: page tests get it with `inject("outside")`. */
export interface OutsideInfo {
  url: string;
  /** Every host name that is played here. */
  hosts: string[];
}

export interface OutsideOptions {
  /** A free port by default. */
  port?: number;
  /** For tests: opens the control door, and lets pages ask without the host. */
  control?: boolean;
}
