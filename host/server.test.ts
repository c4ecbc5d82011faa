/*
 * Starts a host and sends it HTTP requests the way its own page, other sites and other users of
 * the machine would, checking what each gets back. Nearly all tests share the one host started at
 * the top, with its token, settings and journal. The tests that expect empty settings must
 * therefore run before the sign-in test, which sets a language. The test of leaving starts a host
 * of its own, because it ends it.
 */
import { execFile } from "node:child_process";
import { readFileSync } from "node:fs";
import { Socket } from "node:net";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test } from "vitest";
import { which } from "../scripts/find.mjs";
import { ask, startHost, type TestHost } from "../test/host";
import { mayEnter } from "./owner";

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.end());

/** What a request of our own page carries, with one thing changed. */
const own = (change: Record<string, string | undefined> = {}) => {
  const all = { cookie: host.cookie, "x-vyn": host.token, "sec-fetch-site": "same-origin", ...change };
  // A key changed to undefined drops out here, so `own({ "x-vyn": undefined })` sends only the
  // cookie and `sec-fetch-site`.
  return Object.fromEntries(Object.entries(all).filter(([, v]) => v !== undefined));
};

/**
 * The changes are functions because this table is built while the file loads, before `beforeAll`
 * has set `host`; the last row reads its cookie.
 */
const OUTSIDERS: [string, () => Record<string, string | undefined>][] = [
  ["a name pointed at loopback", () => ({ host: "evil.example:27810" })],
  ["a page of another site", () => ({ origin: "https://evil.example" })],
  ["a page without an origin", () => ({ origin: "null" })],
  ["another program's page on this machine", () => ({ "sec-fetch-site": "same-site" })],
  [
    "the same in a browser that doesn't say it",
    () => ({ "sec-fetch-site": undefined, referer: "http://127.0.0.1:8080/" }),
  ],
  ["no token", () => ({ cookie: undefined, "x-vyn": undefined })],
  ["a token of another run", () => ({ cookie: `${host.cookie.split("=")[0]}=old`, "x-vyn": "old" })],
];

test.each(OUTSIDERS)("%s gets nothing from the host", async (_who, change) => {
  const headers = own(change());
  const image = encodeURIComponent("http://127.0.0.1:9/a.png");
  // `/events` carries the right token in its query in every row, so its refusal has to come from
  // the headers.
  for (const path of ["/page/pc.js", `/relay?u=${image}`, `/img?u=${image}`, `/events?t=${host.token}`])
    expect((await ask(host.origin + path, { headers })).status, path).toBe(403);
  const op = { method: "POST", headers, body: '[{"ua":"vlc"}]' };
  expect((await ask(`${host.origin}/op/cfg:set`, op)).status).toBe(403);
  // The status alone wouldn't show that the operation never ran; the settings, still empty, do.
  expect(await host.call("cfg:get")).toEqual({});
});

/** The first page as a user of this machine gets it. */
const visit = async (user: number) => {
  // The host judges the owner of the connection, so the request must come from a process that
  // really runs as that user.
  const args = ["--reuid", String(user), "--clear-groups", process.execPath, "-e"];
  const code = `fetch(${JSON.stringify(host.origin)}).then(async (r) => console.log(r.status, r.headers.get("set-cookie"), await r.text()))`;
  return (await promisify(execFile)("setpriv", [...args, code])).stdout;
};

// Only root can take on another user's id. Where `getuid` doesn't exist, the search for `setpriv`
// decides alone.
test.skipIf(process.getuid?.() || !which("setpriv"))(
  "another user of this machine gets nothing",
  async () => {
    expect(await visit(0)).toContain(host.token);
    const seen = await visit(65534);
    // The printed status, then null because no cookie was set.
    expect(seen).toContain("403 null");
    expect(seen).not.toContain(host.token);
    process.env.SUDO_UID = "65534";
    const behind = await visit(65534);
    // Removed before the expectation, so that a failing one doesn't carry the variable into later
    // tests.
    delete process.env.SUDO_UID;
    expect(behind).toContain(host.token);
    // Whoever hangs up at once has no address any more.
    expect(mayEnter(new Socket())).toBe(false);
  },
);

test("who leaves ends the host once nothing holds it, unless somebody comes back", async () => {
  let works = true;
  const other = await startHost({
    rooms: {
      job(host) {
        host.holds(() => works);
        return {};
      },
    },
  });
  const open = () => ask(`${other.origin}/`).then(({ status }) => status);
  // After `quit` the host looks at 300 ms, finds itself held, and looks again 2000 ms later.
  // Waiting 2500 ms gets past that second look at 2300 ms.
  const later = () => new Promise((done) => setTimeout(done, 2500));
  other.host.quit();
  await later();
  // Opening "/" also cancels the pending end. Otherwise the look due at about 4300 ms would find
  // nothing holding the host and close it before the next check at about 5000 ms.
  expect(await open()).toBe(200);
  works = false;
  await later();
  expect(await open()).toBe(200);
  other.host.quit();
  await other.closed;
  other.end();
});

test("our own page gets its operations, but not as a page of its own", async () => {
  const script = await ask(`${host.origin}/page/pc.js`, { headers: own() });
  // If the script doesn't begin with this assignment, the empty string makes `JSON.parse` throw
  // and the test fails.
  const start = JSON.parse(/^globalThis\.__vynStart=(.*);\n/.exec(script.body.toString())?.[1] ?? "");
  expect(start).toMatchObject({ face: "pc", token: host.token });
  expect(start.ops).toContain("sec:enc");
  expect(
    (await ask(`${host.origin}/page/pc.js`, { headers: own({ "sec-fetch-mode": "navigate" }) })).status,
  ).toBe(403);
  // The cookie goes along with any request that a browser makes; it must not be enough to change something.
  const headers = own({ "x-vyn": undefined });
  expect((await ask(`${host.origin}/op/cfg:get`, { method: "POST", headers, body: "[]" })).status).toBe(403);
});

test("a face serves its own page with its scripts and policy, and not the other's", async () => {
  const page = await ask(`${host.origin}/`);
  expect(page.body.toString()).toContain('<title>PC</title><script src="/page/pc.js"></script>');
  expect(page.headers["content-security-policy"]).toContain("require-trusted-types-for 'script'");
  expect(String(page.headers["set-cookie"])).toMatch(/HttpOnly; SameSite=Strict/);
  expect((await ask(`${host.origin}/index.html`)).status).toBe(404);
});

test.each(["/../page/pc.js", "/..%2fpage/pc.js", "/%2e%2e/page/pc.js", "//../page/pc.js", "/assets/%00"])(
  "%s leaves no folder",
  async (path) => {
    // The path goes separately from the address, since parsing it as a URL would fold "/../" away
    // before it is sent.
    expect([403, 404]).toContain((await ask(host.origin, { path })).status);
  },
);

test.each([
  ["no:such", []],
  ["%zz", []],
  ["constructor", []],
  ["cfg:set", []],
  ["cfg:set", ["text"]],
  ["cfg:set", [{ ua: "vlc" }, "more"]],
  ["web:get", ["file:///etc/passwd"]],
  ["web:req", [{ url: "http://127.0.0.1:9/", headers: { a: 1 } }]],
  ["lan:post", ["http://127.0.0.1:9/other", "{}"]],
  ["sync:read", ["relative"]],
  ["shot:save", ["bm90IGEgcGljdHVyZQ=="]],
])("%s %j is refused and changes nothing", async (name, args) => {
  // These words stand in the 404 and 400 answers that `operate` gives before it calls `run`.
  await expect(host.call(name, ...args)).rejects.toThrow(/inconnue|refusés/);
  expect(await host.call("cfg:get")).toEqual({});
});

test("events reach every page that listens", async () => {
  const read = async () => {
    const answer = await fetch(`${host.origin}/events?t=${host.token}`, { headers: { cookie: host.cookie } });
    const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
    // Takes the "retry" greeting, so the next read holds the event. Once it has arrived, the page
    // is among the listeners and `emit` can't miss it.
    await reader.read();
    return reader;
  };
  const tabs = await Promise.all([read(), read()]);
  host.host.emit("remote:cmd", "été\n\nfin");
  for (const tab of tabs) {
    // A blank line ends an event in this format; JSON escapes the line breaks, so the text stays
    // whole.
    expect((await tab.read()).value).toBe('data: ["remote:cmd","été\\n\\nfin"]\n\n');
    await tab.cancel();
  }
});

test("the journal keeps each entry on one line, without credentials", async () => {
  await host.call("log:add", [
    { t: Date.UTC(2026, 0, 2, 12), m: "a\nhttp://x.tv/live/bob/s3cret/1.ts" },
    "b",
  ]);
  const text = String(await host.call("log:read"));
  // Noon UTC falls on the 2nd or the 3rd depending on the local time zone, hence the open digit.
  expect(text).toMatch(/^2026-01-0\d \d\d:\d\d:\d\d a ⏎ http:\/\/x\.tv\/live\/\*\*\*\/\*\*\*\/1\.ts$/m);
  // Masking only when the journal is read would pass the check above, so the file itself is looked
  // at too.
  expect(readFileSync(join(host.data, "journal/vyn-tv.log"), "utf8")).not.toContain("s3cret");
});

test("a sign-in's return is given once, to the page that waits for it", async () => {
  const state = "s".repeat(32);
  const from = { "sec-fetch-site": "cross-site", "sec-fetch-mode": "navigate" };
  const back = await ask(`${host.origin}/oauth?state=${state}&code=abc`, { headers: from });
  expect(back.body.toString()).toContain("Connexion réussie");
  await host.call("cfg:set", { lang: "nl" });
  // Another state, so the code kept under the first one stays untouched.
  const refused = await ask(`${host.origin}/oauth?state=${state}2&error=denied`, { headers: from });
  expect(refused.body.toString()).toContain("Aanmelden geannuleerd");
  expect((await ask(`${host.origin}/oauth/code?state=${state}`, { headers: from })).status).toBe(403);
  const code = async () => JSON.parse((await host.load(`/oauth/code?state=${state}`)).body.toString());
  // The calls run in order: the first still gets the code despite the refused request before it,
  // and uses it up for the second.
  expect([await code(), await code()]).toEqual([{ code: "abc" }, {}]);
});

test("a page that another site opened gets out of its hands first", async () => {
  const open = (site: string) =>
    ask(`${host.origin}/?a=1`, { headers: { "sec-fetch-mode": "navigate", "sec-fetch-site": site } });
  const policy = "cross-origin-opener-policy";
  const { headers } = await open("cross-site");
  expect([headers[policy], headers["refresh"]]).toEqual(["same-origin", `0;url=${host.origin}/?a=1`]);
  // "none" is what browsers send when the user types the address or opens a bookmark.
  for (const site of ["none", "same-origin"])
    expect((await open(site)).headers).toEqual(expect.not.objectContaining({ [policy]: expect.anything() }));
});
