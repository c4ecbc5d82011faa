/** What the player is doing when a key is pressed. */
export interface KeySituation {
  /** The loaded item is live. */
  live: boolean;
  /** An item is loaded. */
  playing: boolean;
  /** The player is what the user looks at. */
  inPlayer: boolean;
  /** No poster grid is in the way of the arrows. */
  anywhere: boolean;
  /** Left and right move in a live stream. */
  liveSeek: boolean;
  shift: boolean;
  /** There is a previous channel. */
  prev: unknown;
  /** An episode is being watched among others. */
  ep: unknown;
}

export type KeyAction =
  | "vol+"
  | "vol-"
  | "zap-"
  | "zap+"
  | "play"
  | "fs"
  | "mute"
  | "pip"
  | "hud"
  | "reconnect"
  | "subs"
  | "shot"
  | "aspect"
  | "prev"
  | "osd"
  | "next"
  | "fav"
  | "seek-"
  | "seek+"
  | "seek-3"
  | "seek+3"
  | "lseek-"
  | "lseek+"
  | "resync"
  | "adj-"
  | "adj+"
  | "speed+"
  | "speed-";

type Keys = ReadonlyMap<string, KeyAction>;
const keys = (table: Record<string, KeyAction>): Keys => new Map(Object.entries(table));

const VOLUME = keys({ "+": "vol+", Add: "vol+", "-": "vol-", Subtract: "vol-" });
const ZAP = keys({ ArrowUp: "zap-", ArrowDown: "zap+" });
const SIDE_VOLUME = keys({ ArrowLeft: "vol-", ArrowRight: "vol+" });
/** Letters count in both cases. */
const PLAYER = keys({
  " ": "play",
  f: "fs",
  m: "mute",
  p: "pip",
  i: "hud",
  r: "reconnect",
  c: "subs",
  s: "shot",
  z: "aspect",
  l: "prev",
  o: "osd",
  PageUp: "zap-",
  ChannelUp: "zap-",
  PageDown: "zap+",
  ChannelDown: "zap+",
  Backspace: "prev",
  n: "next",
  b: "fav",
  "*": "fav",
  Multiply: "fav",
});
const FILM = keys({
  ArrowLeft: "seek-",
  ArrowRight: "seek+",
  ArrowUp: "vol+",
  ArrowDown: "vol-",
  "\\": "resync",
  "[": "adj-",
  "]": "adj+",
  ">": "speed+",
  "<": "speed-",
});
const LIVE_SEEK = keys({ ArrowLeft: "lseek-", ArrowRight: "lseek+" });

/** What a key does now; empty when it does nothing here. */
export function keyAction(key: string, s: KeySituation): KeyAction | "" {
  const volume = VOLUME.get(key);
  if (volume) return s.playing ? volume : "";
  if (s.playing && s.live && (s.inPlayer || s.anywhere)) {
    const action = ZAP.get(key) ?? (s.liveSeek ? undefined : SIDE_VOLUME.get(key));
    if (action) return action;
  }
  if (!s.inPlayer) return "";
  if (key === "k") return "play";
  const action = PLAYER.get(key.length === 1 ? key.toLowerCase() : key);
  if (action === "prev") return s.prev && (key !== "Backspace" || s.live) ? action : "";
  if (action === "next") return s.ep ? action : "";
  if (action) return action;
  if (s.live) return (s.liveSeek && LIVE_SEEK.get(key)) || ZAP.get(key) || "";
  const film = FILM.get(key) ?? "";
  return s.shift && (film === "seek-" || film === "seek+") ? `${film}3` : film;
}
