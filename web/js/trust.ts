import "./polyfills";

/*
 * The pages demand trusted types. Stream players and workers are started by address, so the default policy lets
 * scripts of the page's own origin and of blobs through, and nothing else. Every page loads this module first.
 */
interface Rules {
  createScriptURL(url: string): string;
}

const factory = (globalThis as { trustedTypes?: { createPolicy(n: string, r: Rules): unknown } })
  .trustedTypes;

factory?.createPolicy("default", {
  createScriptURL(url) {
    const to = new URL(url, location.href);
    if (to.protocol === "blob:" || to.origin === location.origin) return url;
    throw new TypeError(`script refused: ${to.origin}`);
  },
});
