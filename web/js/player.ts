export { httpMsg } from "./lib/refusals";
export { getLog, log, type PlayerLogEntry } from "./log";
export { Player } from "./player/engine";
export { Jobs } from "./player/jobs";
export { isOver } from "./player/restart";
export { Hls, Mpegts, warm } from "./player/streams";
export { pauseLive } from "./player/timeshift";
export { audioBad, audioLabel, pickAudio } from "./player/tracks";
export { inTurn } from "./player/turns";
export type {
  AudioTrackEntry,
  EngineSession,
  LiveWindow,
  Mode,
  PlayerSignals,
  PlayerState,
  PlayerStats,
} from "./player/types";
