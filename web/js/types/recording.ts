import type { ItemId } from "./catalog";

export interface RecordingStart {
  /** The channel's id; for a download "dl" and the hash of its address. */
  id: string;
  /** A portal's reference ("stalker:…") is resolved anew for each connection, as long as a page is open. */
  url: string;
  name: string;
  /** Empty: the host's folder. */
  dir?: string;
  /** How long the host records. */
  ms?: number;
  /**
   * When a planned recording should have begun. What the recording before it on the same channel has of it, because
   * their margins overlap, is taken over.
   */
  from?: number;
  /** How much of its end is margin, ms. */
  after?: number;
  /** A film that is kept for watching without a connection. */
  vod?: boolean;
}

export interface RunningRecording {
  id: string;
  /** Path of the file. */
  file: string;
  start: number;
  bytes: number;
  /** Size of the whole download; 0 while it is unknown. */
  total?: number;
  dl?: boolean;
  /** It has begun, and comes when a connection is free. */
  waits?: boolean;
  /** It is refused a connection, or cut off again and again: something else uses the only one. */
  lacks?: boolean;
  /** Who began it on this device. */
  by?: string;
}

export interface LibraryFile {
  name: string;
  size: number;
  at: number;
  /** Still being written. */
  live: boolean;
}

/** Every day, from Monday to Friday, or every week. */
export type Repeat = "day" | "wd" | "week";

/** A recording to come. Its times are shown times, with the margins in them. */
export interface RecordingPlan {
  cid: ItemId;
  url: string;
  name: string;
  title: string;
  s: number;
  e: number;
  /** Start of the programme itself, when the guide named it. */
  ps?: number;
  /** How much of its end is margin, ms: when connections are few, the next recording has it. */
  after?: number;
  /** The rule that made it. */
  rule?: string;
  rep?: Repeat;
  /** The minute of the day when its programme begins, while a change to summer time has moved it from there. */
  clock?: number | undefined;
  /** Who planned it, and may call it off without an adult. */
  by?: string;
}

export interface RecordingSchedule extends RecordingPlan {
  id: string;
  /** 1 once it was started: what the user then stops isn't started again. */
  on?: 0 | 1;
}

/** Records every broadcast of a programme on a channel. */
export interface RecordingRule {
  id: string;
  cid: ItemId;
  /** The title as the face that made the rule compares it. */
  key: string;
  title: string;
  name: string;
  /** Who made it, as with a plan. */
  by?: string;
  /** Airings that the user called off, until they are over: start and end. */
  off?: [s: number, e: number][];
}

export interface FinishedRecording {
  file: string;
  bytes: number;
  at: number;
}

/** Something that went wrong, as far as it is known with a recording of which channel. */
export interface RecorderWarning {
  at: number;
  msg: string;
  cid?: ItemId;
  /** Nothing was recorded. */
  failed?: boolean;
}
