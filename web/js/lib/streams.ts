import type { ItemId, Source } from "../types/catalog";
import { parseRef } from "./stalker";

/** An address that players stream, and nothing that a program could read as an option or a file. */
export const isStream = (url: unknown): url is string =>
  typeof url === "string" && /^(https?|rtsp|rtmp|udp|rtp):\/\/[^\s\p{Cc}]+$/iu.test(url);

const bare = (url: string): string => url.replace(/\.(ts|m3u8)(\?.*)?$/i, "");

/** A live stream is offered as a file or as a playlist: both are the same channel. */
export const sameStream = (a: string, b: string): boolean => bare(a) === bare(b);

/** What follows the server in an address. That of a portal names the box and the channel. */
const behind = (url: string): string =>
  bare(url).replace(/^(?:stalker:[^|]*\||[a-z][\w+.-]*:\/\/[^/?#]*)/i, "");

/**
 * A test for the addresses of a source's items: true for the stream at `url` under another name of its server. Another
 * provider may have the same path, so it has to name the account.
 */
export function onOtherServer(url: string): (own: string, source?: Source) => boolean {
  const rest = behind(url);
  const names = new Set(rest.split(/[/?&=]/));
  return (own, source) => {
    // Most end otherwise, which is quick to see.
    if (!rest || !own.includes(rest) || behind(own) !== rest) return false;
    if (source?.kind === "stk") return true;
    return names.has(source?.u || /[?&]username=([^&#]+)/i.exec(source?.url ?? "")?.[1] || "/");
  };
}

const ACCOUNT = /^\/(?:(?:live|movie|series|timeshift)\/([^/]+)\/|([^/]+)\/[^/]+\/\d+(?:\.\w+)?$)/;

/** Whose connection a stream takes, as far as its address tells: a server, and the account that is named to it. */
export function accountOf(url: string): string {
  const portal = parseRef(url);
  const at = portal?.url ?? url;
  if (!URL.canParse(at)) return at;
  const { host, pathname, searchParams: q } = new URL(at);
  const [, named, short] = ACCOUNT.exec(pathname) ?? [];
  return [host, portal?.mac ?? q.get("username") ?? q.get("mac") ?? named ?? short].filter(Boolean).join(" ");
}

/** Where a host serves what it is recording of a channel, and a file of its recorder. */
export const relayOf = (origin: string, id: ItemId): string =>
  `${origin}/recrelay/${encodeURIComponent(id)}.ts`;
export const recordingAt = (origin: string, name: string): string =>
  `${origin}/rec?f=${encodeURIComponent(name)}`;

/**
 * The file of the recorder that an address stands for, however somebody wrote it into a playlist; empty for a recording
 * that runs.
 */
export function recordingIn(origin: string, url = ""): string | undefined {
  if (!URL.canParse(url, origin)) return undefined;
  const { host, pathname, searchParams: q } = new URL(url, origin);
  const [, what] =
    (host === new URL(origin).host && /^\/+(rec|recrelay)(?:\.m3u8$|\/|$)/.exec(pathname)) || [];
  return what && ((what === "rec" && q.get("f")) || "");
}

/** Where the host has the same as a playlist, with its length. Only MPEG-TS needs one. */
export const listedAt = (recording: string): string | undefined =>
  /\/rec\?f=[^&]*\.ts$/i.test(recording) ? recording.replace("/rec?", "/rec.m3u8?") : undefined;

/** An address as a part of another. Texts that a provider has cut may end with half a sign, which has no such form. */
export function inQuery(url: string): string {
  try {
    return encodeURIComponent(url);
  } catch {
    return encodeURIComponent(url.replace(/[\ud800-\udfff]/gu, "\ufffd"));
  }
}
