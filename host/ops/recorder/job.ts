import type { Begun } from "./memory";
import type { Tape } from "./tape";

/** Tells the user, also when no page is open now. `failed`: nothing was recorded. */
export type Warn = (msg: string, failed?: boolean) => void;

/** Where a recording gets its data from. */
export interface Source {
  /** Receives until the provider breaks off. True when there is nothing more to come. `met`: it answers well. */
  receive(signal: AbortSignal, met: () => void): Promise<boolean>;
  /** Writes what was still held back. */
  end(): Promise<void>;
}

/** Ended by the user, at its time, or with the host, which goes on with it at its next start. */
export type End = "stopped" | "over" | "closed";

export interface Job {
  begun: Begun;
  tape: Tape;
  stop: AbortController;
  /** ms of the stream that never came. */
  lost: number;
  /** What `slept` said when `lost` was complete. */
  slept: number;
  /** When its length is over, as `uptime` counts: the clock on the wall may be put right meanwhile. */
  ends: number;
  /** Whoever asked for it was told that it runs. */
  accepted: boolean;
  /** A recording for which the downloads of its account rest: it allows too few connections. */
  alone?: boolean;
  /** Ends its present connection. Absent while it waits for another one. */
  pause?: AbortController | undefined;
  /** Whose connection it takes: a portal's box, and the account that is named in the address which the portal gave. */
  accounts: string[];
  /** When it was begun or taken up, by the program's own clock. */
  since: number;
  /** A download that found no connection left: it asks for none while somebody watches here. */
  crowded?: boolean;
  /** Until when a download asks for nothing. `ms`: how long that is, when its connection kept breaking off. */
  idle?: { until: number; ms?: number } | undefined;
  /** When its connection last went to somebody else who had just asked for one, and when it last broke off by itself. */
  takenAt?: number;
  brokeAt?: number;
  /** When its present connection was there. */
  metAt?: number;
  /** How often it outlasted the requests of others, less how often it didn't: there is a connection for each. */
  beside: Map<unknown, number>;
  /** When the provider last failed it. */
  failedAt?: number;
  /** A recording lacks a connection. When something last gave way to it, and when viewers were asked to. */
  lack?: { at: number; asked?: number } | undefined;
  /** Earlier recordings of its account, which leave it no connection. `asks`: the provider may be asked meanwhile. */
  behind?: { jobs: Job[]; asks: boolean } | undefined;
  /** The user knows that it waits for them. */
  excused?: true;
  /** The disk takes no larger file: 4 GB are the most on many sticks. */
  outgrown?: boolean;
  /** The user knows why it ended. */
  told?: boolean;
  ended: Promise<void>;
}
