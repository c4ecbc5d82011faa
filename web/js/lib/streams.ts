import type { ItemId } from "../types/catalog";

/** An address that players stream, and nothing that a program could read as an option or a file. */
export const isStream = (url: unknown): url is string =>
  typeof url === "string" && /^(https?|rtsp|rtmp|udp|rtp):\/\/[^\s\p{Cc}]+$/iu.test(url);

const bare = (url: string): string => url.replace(/\.(ts|m3u8)(\?.*)?$/i, "");

/** A live stream is offered as a file or as a playlist: both are the same channel. */
export const sameStream = (a: string, b: string): boolean => bare(a) === bare(b);

/** Where a host serves what it is recording of a channel, and a file of its recorder. */
export const relayOf = (origin: string, id: ItemId): string =>
  `${origin}/recrelay/${encodeURIComponent(id)}.ts`;
export const recordingAt = (origin: string, name: string): string =>
  `${origin}/rec?f=${encodeURIComponent(name)}`;

/** An address as a part of another. Texts that a provider has cut may end with half a sign, which has no such form. */
export function inQuery(url: string): string {
  try {
    return encodeURIComponent(url);
  } catch {
    return encodeURIComponent(url.replace(/[\ud800-\udfff]/gu, "\ufffd"));
  }
}
