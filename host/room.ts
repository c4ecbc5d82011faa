import type { IncomingMessage, ServerResponse } from "node:http";
import type { Readable } from "node:stream";
import type { Places } from "../web/js/lib/reroute";
import type { EventName, HostEvents, HostOps, HostResponse, OpName, PhoneSource } from "../web/js/types/host";
import type { Asking, Reached } from "./net";
import type { Journal } from "./ops/journal";

/** Which page this host serves. Each face is a device of its own, with its own folder and address. */
export type Face = "pc" | "tv";

/** What a room of the host works with. */
export interface Host {
  face: Face;
  version: string;
  /** Address of the pages, such as "http://127.0.0.1:27810". */
  origin: string;
  /** The device's data folder, and the folder for what can be fetched again. */
  data: string;
  cache: string;
  /** Nothing goes to the user's own folders: see `ownFolder` in `files.ts`. */
  apart?: boolean;
  /** The folder of the built application. */
  dist: string;
  /** The page's settings that the host owns, as last set. */
  config(): Readonly<Record<string, unknown>>;
  setConfig(map: Record<string, unknown>): Promise<void>;
  /** Runs `f` now and after every change of the settings. */
  onConfig(f: (config: Readonly<Record<string, unknown>>) => void): void;
  /** A request to the outside, with the user agent and the proxy that the user chose. It rejects when nobody answers. */
  ask(url: string, how?: Asking): Promise<Reached>;
  /** Ends what is asked of providers ahead of time: the user wants something now. Absent without ffmpeg. */
  giveWay?(): void;
  /** Opens a web address in the user's browser. Absent without a desktop. */
  browse?(url: string): Promise<boolean>;
  /**
   * Aborted when the page that asked for an operation is gone. Only what the operation does at once may ask for it: to
   * know it later too, Node.js would follow every promise of the program.
   */
  gone(): AbortSignal | undefined;
  /** Pushes an event to the open pages. False when there is none. */
  emit<N extends EventName>(channel: N, data: HostEvents[N]): boolean;
  /** Whether any page is open. */
  seen(): boolean;
  /** A line for the journal. It passes through `redact`. */
  log(line: string): void;
  journal: Journal;
  /** The problem report that a phone may read, as the page last gave it. */
  report: string;
  /** The user has left: ends the host as soon as nothing holds it, unless a page is opened before. */
  quit(): void;
  /** What is at work without a page says so here. */
  holds(f: () => boolean): void;
  /** Runs when the host ends, which waits for what it answers. */
  onClose(f: () => unknown): void;
}

type Check<T> = (v: unknown) => v is T;
type Checks<A extends unknown[]> = { [K in keyof A]-?: Check<Exclude<A[K], undefined>> | Check<A[K]> };
/** Bytes may be given as a stream: they reach the page without being held here. */
type Flowing<T> =
  T extends HostResponse<ArrayBuffer | Uint8Array | Blob>
    ? Omit<T, "body"> & { body: Uint8Array | Readable }
    : T;
type Answer<N extends OpName> = Flowing<ReturnType<HostOps[N]>>;

/** One operation: what its arguments must be, and what it does. A wrong argument never reaches `run`. */
export interface Op<N extends OpName> {
  args: Checks<Parameters<HostOps[N]>>;
  run(...args: Parameters<HostOps[N]>): Answer<N> | Promise<Answer<N>>;
}

type Ops = { [N in OpName]?: Op<N> };

/** A path of the page's own listener. Requests reach it with `Host`, `Origin` and token already checked. */
export interface Route {
  /** "/img", or a beginning such as "/recrelay/". */
  path: string;
  /** Reached by a link of another site, which brings no token: it must give nothing away and change nothing. */
  open?: true;
  handle(req: IncomingMessage, res: ServerResponse, url: URL): void | Promise<void>;
}

/** One area of the host. What it doesn't offer is absent in the page, and its feature hides. */
export interface Room {
  ops?: Ops;
  /** Whether a page that starts now finds the operations. Always, without it. */
  when?(): boolean;
  routes?: Route[];
}

/**
 * Each file of `ops/` exports one of these as `room`, and `ops.ts` names it. It may answer nothing when its
 * programs are missing.
 */
export type MakeRoom = (host: Host) => Room | undefined | Promise<Room | undefined>;

/** What the page's first script knows before anything else runs. */
export interface PageStart {
  face: Face;
  version: string;
  token: string;
  /** The operations that this host really carries out. */
  ops: OpName[];
  /** The sample provider's account, for a page without any source. */
  demo?: PhoneSource;
  /** The state of a device that has none yet. */
  past?: object;
  outside?: Places;
}

export const str = (v: unknown): v is string => typeof v === "string";
export const num = (v: unknown): v is number => typeof v === "number" && Number.isFinite(v);
export const bool = (v: unknown): v is boolean => typeof v === "boolean";
export const list = (v: unknown): v is unknown[] => Array.isArray(v);
export const strings = (v: unknown): v is string[] => Array.isArray(v) && v.every(str);
export const map = <T extends object = Record<string, unknown>>(v: unknown): v is T =>
  typeof v === "object" && v !== null && !Array.isArray(v);
/** An argument that may be left out; the bridge sends absent ones as null. */
export const maybe =
  <T>(check: Check<T>) =>
  (v: unknown): v is T | undefined =>
    v === undefined || v === null || check(v);
/** An http or https address: the only kind that the host fetches. */
export const webUrl = (v: unknown): v is string => str(v) && /^https?:\/\//i.test(v) && URL.canParse(v);
