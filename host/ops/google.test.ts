import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { startHost, type TestHost } from "../../test/host";
import { type Outside, startOutside } from "../../test/outside";
import { CLIENT } from "../../test/outside/google";
import { type Visit, visit } from "../../test/outside/remote";
import type { HostOps } from "../../web/js/types/host";
import type { Home } from "../files";

let server: Outside;
let world: Visit;
let tv: TestHost;
/**
 * Numbers the visits, so that no test sees the requests or failures of another on the shared
 * server.
 */
let tests = 0;
beforeAll(async () => {
  server = await startOutside({ control: true });
});
afterAll(() => server.close());

const start = (home?: Home) => startHost({ face: "tv", outside: world.places, ...(home && { home }) });
const call = <N extends keyof HostOps>(name: N, ...args: Parameters<HostOps[N]>) =>
  tv.call(name, ...args) as Promise<ReturnType<HostOps[N]>>;

beforeEach(async () => {
  world = visit(server, `tv${++tests}`);
  tv = await start();
  // The secret must be wrapped by this very host, because the account's code unwraps it with the
  // host's own key before use.
  await call("cfg:set", { gClient: CLIENT.id, gSecret: await call("sec:enc", CLIENT.secret) });
});
afterEach(() => tv.end());

/** Signs in, with a browser in which somebody does what `how` says. */
function signIn(how?: Parameters<Visit["consent"]>[1]) {
  // Saying that a browser opened keeps the host from asking the page to show the address itself.
  tv.host.browse = async (url) => !!world.consent(url, how);
  return call("g:start");
}
const requests = async (what: string) => (await world.asked()).filter((q) => q.address.includes(what)).length;

test("who signed in stays so after a restart, and nobody can read how", async () => {
  expect(await signIn()).toEqual({ ok: true, email: "zoe@example.com" });
  await call("g:put", "un été");
  expect(Math.abs(Date.now() - (await call("g:time")))).toBeLessThan(5000);
  expect(await call("g:status")).toMatchObject({ signedIn: true, name: "Zoé Exemple", configured: true });
  expect(await call("g:photo")).toMatch(/^https:.*=s256-c$/);
  expect(readFileSync(join(tv.data, "google"), "utf8")).toMatch(/^v1:[\w+/=]+$/);

  const before = tv;
  // The new host takes over data and cache, and `tv` now points to it, so the clean-up ends this
  // one; the first is ended by hand below.
  tv = await start({ data: before.data, cache: before.host.cache });
  expect(await call("g:get")).toBe("un été");
  // Reading the document has just set this time.
  expect((await call("g:status")).last).toBeGreaterThan(Date.now() - 60_000);

  await call("g:signout");
  expect(await call("g:status")).toEqual({ signedIn: false, configured: true });
  await expect(call("g:get")).rejects.toThrow("Non connecté");
  // Google takes nothing back: the PC may use the same client.
  expect(await requests("/revoke")).toBe(0);
  before.end();
});

test.each([
  ["refuses", { no: true } as const, "annul"],
  ["keeps Drive to himself", { drive: false }, "laissez cochée"],
])("somebody who %s isn't signed in", async (_, how, error) => {
  expect(await signIn(how)).toEqual({ ok: false, error: expect.stringContaining(error) });
  expect((await call("g:status")).signedIn).toBe(false);
});

test("a wrong client is to be sent again", async () => {
  // Properly wrapped, so it unwraps well and it is Google's side that turns it down.
  await call("cfg:set", { gSecret: await call("sec:enc", "autre") });
  expect((await signIn()).error).toBe(
    "Identifiant client Google invalide (à envoyer de nouveau depuis un téléphone).",
  );
});

test("a sign-in that is given up ends at once", async () => {
  const sent = new Promise<void>((done) => {
    // Reports that the sign-in has got as far as the browser, then gives no consent. Cancelling
    // before that point could come too early to test the waiting.
    tv.host.browse = async () => {
      done();
      return true;
    };
  });
  const answer = call("g:start");
  await sent;
  await call("g:cancel");
  expect(await answer).toEqual({ ok: false, error: "Connexion annulée" });
});

test("two first writes at once make one document", async () => {
  await signIn();
  await Promise.all([call("g:put", "un"), call("g:put", "deux")]);
  // Only the first write creates a file; the second waits for it, finds the document and replaces
  // its text.
  expect([await requests("uploadType=multipart"), await call("g:get")]).toEqual([1, "deux"]);
});

test("what was read from one account isn't written to the next", async () => {
  await signIn();
  await call("g:get");
  await signIn({ who: "max@example.com" });
  // The last reading was done with Zoé's grant, which is no longer the account's. Reading again as
  // Max lifts the refusal.
  expect(await call("g:put", "de Zoé")).toBe(false);
  expect(await call("g:get")).toBe("");
  expect(await call("g:put", "de Max")).toBe(true);
});

test("Drive's troubles are told, and only a grant that was taken back ends the account", async () => {
  await signIn();
  await world.fail({ how: "refuse", status: 403, reason: "storageQuotaExceeded", at: "/upload" });
  await expect(call("g:put", "un")).rejects.toThrow("Votre Google Drive est plein");
  // Without `at` this isn't limited to one address. Losing the network must leave the account
  // signed in, as the write after `heal` shows.
  await world.fail({ how: "hangup" });
  await expect(call("g:get")).rejects.toThrow("Réseau indisponible");
  await world.heal();
  await call("g:put", "deux");

  await world.fail({ how: "refuse", status: 401, at: "drive/v3" });
  // Both failures are needed: the 401 makes the session ask for a new token, and `invalid_grant`
  // there says that the grant itself is over.
  await world.fail({ how: "refuse", status: 400, reason: "invalid_grant", at: "/token" });
  await expect(call("g:get")).rejects.toThrow("reconnectez-vous");
  expect((await call("g:status")).signedIn).toBe(false);
});

test("versions of the document and whole televisions are kept apart", async () => {
  await signIn();
  await call("g:bkput", "document");
  await call("g:boxput", "g1:télé");
  const [copies, boxes] = [await call("g:bklist"), await call("g:boxlist")];
  // The size is in bytes: "g1:télé" has seven characters, and each é takes two in UTF-8, which
  // makes 9.
  expect([copies.length, boxes]).toEqual([
    1,
    [{ id: expect.any(String), createdTime: expect.any(String), size: 9 }],
  ]);
  expect(await call("g:bkget", boxes[0]!.id)).toBe("g1:télé");
});
