import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { type Stock, sizes, stock } from "./catalogue";
import type { Media } from "./media";
import type { Asked, ProviderOptions, Trouble } from "./types";

export const PASSWORD = "demo";
/** That of an account with "signs" in its name: all signs that mean something in an address. */
const SIGNS = "de#mo/1?%";
export const passwordOf = (user = ""): string => (user.split("-").includes("signs") ? SIGNS : PASSWORD);

/** The provider as its rooms see it. */
export interface House {
  url: string;
  options: ProviderOptions;
  media: Media;
  /** When its channels began; every viewer sees the same moment. */
  start: number;
  /** A mark for an address given to this account; the address stops working when `expired` says so. */
  token(user: string): string;
  /** How often this account's playlist was asked for before. */
  loads(user: string): number;
  /** Streams that this account has open. */
  open(user?: string): number;
  /** Counts a stream in. False when the account has no connection left; the call is then refused. */
  enter(call: Call, stream: string, shared: boolean): boolean;
}

/** One request being answered. */
export interface Call {
  house: House;
  req: IncomingMessage;
  res: ServerResponse;
  url: URL;
  asked: Asked;
  trouble: Trouble | undefined;
  /** When that trouble was set. */
  since: number;
}

export type Handler = (call: Call, ...parts: string[]) => unknown;

export const expired = (token: string) => {
  const end = Number.parseInt(token, 36);
  return end > 0 && Date.now() > end;
};

/** What a careless panel prints in front of its answers. */
const NOTICE =
  "<br />\n<b>Notice</b>:  Undefined index: id in <b>/var/www/api.php</b> on line <b>12</b><br />\n";
const isNoticed = ({ trouble }: Call, type: string) => trouble?.how === "notice" && type.endsWith("json");

export function text(call: Call, answer: string | Buffer, type: string, status = 200): void {
  const body = isNoticed(call, type) ? NOTICE + answer : answer;
  call.asked.status = status;
  call.res.writeHead(status, { "content-type": type, "content-length": Buffer.byteLength(body) });
  if (call.trouble?.how === "half") {
    call.res.write(Buffer.from(body).subarray(0, Buffer.byteLength(body) / 2), () => call.res.destroy());
  } else call.res.end(body);
}

export const json = (call: Call, body: unknown) => text(call, JSON.stringify(body), "application/json");
export const refuse = (call: Call, status: number) => text(call, "", "text/html", status);

/** A long answer made while it is sent. */
export async function flow(
  call: Call,
  blocks: Iterable<string | Buffer>,
  type: string,
  through?: NodeJS.ReadWriteStream,
) {
  call.asked.status = 200;
  call.res.writeHead(200, { "content-type": type });
  if (call.trouble?.how === "half") {
    const all = [...blocks];
    for (const b of all.slice(0, Math.ceil(all.length / 2)))
      call.res.write(all.length > 1 ? b : b.slice(0, b.length / 2));
    call.res.write("", () => setTimeout(() => call.res.destroy(), 20));
    return;
  }
  if (isNoticed(call, type)) call.res.write(NOTICE);
  const source = Readable.from(blocks, { objectMode: false });
  await (through ? pipeline(source, through, call.res) : pipeline(source, call.res)).catch(() => {});
}

/** What the words of a user name say. */
export interface Profile {
  user: string;
  words: Set<string>;
  connections: number;
  /** The status by which it says that no connection is left. */
  full: number;
  /** Minutes by which its guide is wrong. */
  shift: number;
  /** Days until its end. */
  days: number;
  /** Seconds of a channel that pass in one. */
  speed: number;
  /** Seconds of a channel that its viewer gets at once. */
  past: number;
  stock: Stock;
}

export function profile({ options, url, start }: House, user: string): Profile {
  const words = user.toLowerCase().split("-");
  const number = (mark: string) => {
    const word = words.find((w) => w.startsWith(mark) && /^-?\d+$/.test(w.slice(mark.length)));
    return word ? Number(word.slice(mark.length)) : undefined;
  };
  const has = new Set(words);
  const size = has.has("empty") ? 0 : (number("s") ?? options.size);
  return {
    user,
    words: has,
    connections: has.has("one") ? 1 : (number("allows") ?? options.connections ?? 2),
    full: number("full") ?? 458,
    shift: number("shift") ?? 0,
    days: has.has("expired") ? -12 : (number("days") ?? 214),
    speed: number("speed") ?? options.speed ?? 1,
    past: number("past") ?? options.past ?? 4,
    stock: stock(sizes(size), url, options.today ? Math.floor(start / 1000) : undefined),
  };
}

/** Accounts that may not watch. */
export const barred = ({ words }: Profile) =>
  ["refused", "expired", "banned", "disabled"].some((w) => words.has(w));
