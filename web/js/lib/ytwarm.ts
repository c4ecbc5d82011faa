/** Whom the trailers' player talks to before its first picture. */
const HOSTS = [
  "www.youtube-nocookie.com",
  "www.youtube.com",
  "i.ytimg.com",
  "www.google.com",
  "static.doubleclick.net",
];

/** Connections that nobody uses close by themselves after a while. */
const RENEWED = 60_000;
let last = Number.NEGATIVE_INFINITY;

/** Opens the connections that a trailer will need: up to a second less to wait. False when they are still open. */
export function ytWarm(doc: Document | undefined = globalThis.document, now = Date.now()): boolean {
  if (!doc?.head || now - last < RENEWED) return false;
  last = now;
  for (const link of doc.head.querySelectorAll("link[data-ytw]")) link.remove();
  for (const host of HOSTS) {
    const link = Object.assign(doc.createElement("link"), { rel: "preconnect", href: `https://${host}` });
    link.dataset.ytw = "1";
    doc.head.append(link);
  }
  return true;
}
