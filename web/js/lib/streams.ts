/** An address that players stream, and nothing that a program could read as an option or a file. */
export const isStream = (url: unknown): url is string =>
  typeof url === "string" && /^(https?|rtsp|rtmp|udp|rtp):\/\/[^\s\p{Cc}]+$/iu.test(url);

const bare = (url: string): string => url.replace(/\.(ts|m3u8)(\?.*)?$/i, "");

/** A live stream is offered as a file or as a playlist: both are the same channel. */
export const sameStream = (a: string, b: string): boolean => bare(a) === bare(b);
