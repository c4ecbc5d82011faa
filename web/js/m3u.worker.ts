import "./polyfills";
import { blobText } from "./lib/decode";
import { parseM3U } from "./lib/m3u";
import { sendList } from "./lib/parcels";

/** A file or a download comes unread, so that the page never holds its text. */
self.onmessage = async ({ data }: MessageEvent<{ text: string | Blob }>) => {
  try {
    const text = typeof data.text === "string" ? data.text : await blobText(data.text, { lines: true });
    sendList(parseM3U(text), (parcel) => self.postMessage(parcel));
  } catch (e) {
    self.postMessage({ error: String(e) });
  }
};
