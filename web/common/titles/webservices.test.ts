/*
 * Checks that requests fail in short words that can be shown, both through a host's `webGet` and
 * through the page's own `fetch`.
 */
import { afterEach, expect, test, vi } from "vitest";
import { getJson, getText } from "./webservices";

/**
 * Stands in the failing requests with a key in it, so that a message repeating the address would
 * give itself away.
 */
const SECRET = "https://api.example/3/search?api_key=s3cret";

afterEach(() => vi.unstubAllGlobals());

test.each([
  ["a refusal", { ok: false, status: 403, body: "" }, "HTTP 403"],
  ["a dead line", { ok: false, status: 0, body: "", error: "serveur introuvable" }, "serveur introuvable"],
  [
    "an error with the address",
    { ok: false, status: 0, body: "", error: `GET ${SECRET}` },
    "réseau indisponible",
  ],
  ["a page in place of data", { ok: true, status: 200, body: `<a href="${SECRET}">` }, "réponse illisible"],
])("%s fails in words that can be shown", async (_, answer, message) => {
  vi.stubGlobal("appx", { webGet: async () => answer });
  await expect(getJson(SECRET)).rejects.toThrow(new RegExp(`^${message}$`));
});

test("without a host the request is made here, and given up after a while", async () => {
  vi.useFakeTimers();
  // An address ending in "/ok" is answered at once. Any other hangs until it is aborted, then
  // fails with the address in its error, which must not come through.
  vi.stubGlobal("fetch", (url: string, { signal }: RequestInit) =>
    url.endsWith("/ok")
      ? Promise.resolve(new Response("text"))
      : new Promise((_, failed) => signal!.addEventListener("abort", () => failed(new Error(url)))),
  );
  expect(await getText("https://a.example/ok")).toBe("text");
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when the limit of 10,000 ms is reached.
  const late = expect(getText(SECRET)).rejects.toThrow(/^le serveur ne répond pas$/);
  await vi.advanceTimersByTimeAsync(10_000);
  await late;
  vi.useRealTimers();
});
