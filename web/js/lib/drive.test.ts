import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Outside, startOutside } from "../../../test/outside";
import { CLIENT } from "../../../test/outside/google";
import { type Visit, visit } from "../../../test/outside/remote";
import { type Drive, makeDrive, WEEKLY } from "./drive";
import { exchange, granted, makeSession, personOf, revoke, type Send, type Session, signIn } from "./google";
import { reroute } from "./reroute";

let server: Outside;
let world: Visit;
let lost = 0;
let clients = 0;
beforeAll(async () => {
  server = await startOutside({ control: true });
});
afterAll(() => server.close());
beforeEach(() => {
  // A new name for each test, so that documents, ordered failures and logged requests don't carry
  // over on the shared server.
  world = visit(server, `google${++clients}`);
  lost = 0;
});

/**
 * Reads `world` at the time of the request, so addresses are rerouted to the visit of the running
 * test. A refusal comes back as a status and a text, since `fetch` doesn't reject on one.
 */
const send: Send = async (url, how) => {
  const answer = await fetch(reroute(url, world.places), how);
  return { status: answer.status, text: await answer.text() };
};

interface Device {
  session: Session;
  drive: Drive;
  refresh: string;
}
/**
 * Signs in from start to end: consent, a check that the state came back unchanged, then the code
 * exchanged for tokens. The refresh token is also handed out, for the test that revokes it. Each
 * call makes one request for tokens, which counts towards `requests`.
 */
async function device(who: Parameters<Visit["consent"]>[1] = {}): Promise<Device> {
  const visit = await signIn(CLIENT, `${server.url}/back`);
  const back = await world.consent(visit.url, who);
  expect(back.searchParams.get("state")).toBe(visit.state);
  const tokens = await exchange(granted(send), CLIENT, visit, back.searchParams.get("code") ?? "");
  const refresh = tokens.refresh_token;
  const session = makeSession(
    { send, client: () => CLIENT, grant: () => refresh, renewed() {}, lost: () => lost++ },
    tokens,
  );
  return { session, drive: makeDrive(session.call), refresh };
}
const requests = async (what: string) => (await world.asked()).filter((q) => q.address.includes(what)).length;

test("two devices share one document, and download it only when it changed", async () => {
  const [a, b] = [(await device()).drive, (await device()).drive];
  expect(await a.read()).toBe("");
  await a.write("un été");
  expect(await b.read()).toBe("un été");
  await b.read();
  // The second read asks for the version alone and finds it unchanged, so one download serves
  // both.
  expect(await requests("alt=media")).toBe(1);
  await a.write("deux");
  expect(await b.read()).toBe("deux");
  const other = await device({ who: "max@example.com" });
  expect(await other.drive.read()).toBe("");
});

test("two devices that begin the document at once go on with the same one", async () => {
  const [a, b] = [(await device()).drive, (await device()).drive];
  // Both look for a document before either has made one, hence two uploads. Each forgets its own
  // id after creating, so the next read looks again and both settle on the oldest.
  await Promise.all([a.write("un"), b.write("deux")]);
  expect(await requests("uploadType=multipart")).toBe(2);
  expect(await a.read()).toBe(await b.read());
});

test("a document that somebody deleted is begun anew", async () => {
  const { drive } = await device();
  await drive.write("un");
  // The 404 strikes once, at the version. The read takes it as a deleted document, forgets the id
  // and returns an empty text. The write then looks the id up anew, meets a 404 of its own, and
  // creates a second document.
  await world.fail({ how: "refuse", status: 404, at: "?fields=version", times: 1 });
  expect(await drive.read()).toBe("");
  await world.fail({ how: "refuse", status: 404, at: "uploadType=media", times: 1 });
  await drive.write("deux");
  expect(await requests("uploadType=multipart")).toBe(2);
});

test("an answer that can't be read is no empty folder, and no document", async () => {
  const { drive } = await device();
  await world.fail({ how: "page", at: "/drive/v3/files" });
  await expect(drive.write("un")).rejects.toThrow("Réponse inattendue");
  // The write stops at the list it can't read. Taken for an empty folder, that answer would have
  // led to a second document beside the first.
  expect(await requests("upload")).toBe(0);
  await world.heal();
  await drive.write("un");
  await world.fail({ how: "page", at: "/drive/v3/files" });
  await expect(drive.read()).rejects.toThrow("Réponse inattendue");
});

test("the four newest copies stay", async () => {
  const { drive } = await device();
  // Awaited one by one, because the copies are ordered by the time of creation, not by the date in
  // their names. From the fifth on, each new copy removes the oldest. The hour of 23:30 UTC shows
  // that names take the UTC day whatever the local time zone.
  for (let day = 1; day < 7; day++) await drive.keep(WEEKLY, `copie ${day}`, Date.UTC(2026, 0, day, 23, 30));
  const copies = await drive.copies(WEEKLY);
  // Cuts the ten characters of the date out of the name, in front of the five of ".json".
  expect(copies.map((c) => c.name.slice(-15, -5))).toEqual([
    "2026-01-06",
    "2026-01-05",
    "2026-01-04",
    "2026-01-03",
  ]);
  expect(await drive.copy(copies[3]!.id)).toBe("copie 3");
});

test("a token that ends early is renewed; a grant that was taken back ends the account", async () => {
  const { drive, refresh } = await device();
  await world.fail({ how: "refuse", status: 401, at: "drive/v3", times: 1 });
  expect(await drive.read()).toBe("");
  // One token request came from the sign-in and one from the renewal. The read went through after
  // it, so nothing was reported lost.
  expect([await requests("/token"), lost]).toEqual([2, 0]);
  await revoke(granted(send), refresh);
  await expect(drive.read()).rejects.toThrow("Session expirée : reconnectez-vous.");
  expect(lost).toBe(1);
});

test("a session that ended sends nothing more", async () => {
  const { drive, session } = await device();
  session.end();
  await expect(drive.write("un")).rejects.toThrow("Non connecté");
  expect(await requests("googleapis.com/drive")).toBe(0);
});

// Status 403 covers several causes, so the sentence has to depend on the reason. The failure has
// no `times`: the 401 here outlasts a renewal, unlike the single one above.
test.each([
  [403, "storageQuotaExceeded", "Votre Google Drive est plein"],
  [403, "userRateLimitExceeded", "momentanément saturé"],
  [429, "rateLimitExceeded", "momentanément saturé"],
  [403, "insufficientScopes", "Autorisation Google Drive manquante"],
  [403, "accessNotConfigured", "Activez « Google Drive API »"],
  [403, "domainPolicy", "Accès Google Drive refusé (The domain"],
  [401, "authError", "Connexion Google expirée"],
  [500, "internalError", "momentanément indisponible"],
])("a refusal with %s %s says what it is", async (status, reason, sentence) => {
  const { drive } = await device();
  await world.fail({ how: "refuse", status, reason, at: "drive/v3" });
  await expect(drive.write("un")).rejects.toThrow(sentence);
});

// The code is wrong in all three rows, so the first two also show that a bad client or secret is
// reported ahead of it.
test.each([
  ["client", { ...CLIENT, id: "autre" }, "Identifiant client Google invalide"],
  ["secret", { ...CLIENT, secret: "" }, "Secret client Google manquant"],
  ["code", CLIENT, "Session expirée"],
])("a sign-in with a wrong %s says so", async (_, client, sentence) => {
  const visit = await signIn(CLIENT, `${server.url}/back`);
  await expect(exchange(granted(send), client, visit, "faux")).rejects.toThrow(sentence);
});

test("who it is: accents hold, what isn't told stays, the folder may be missing", async () => {
  // `btoa` takes no character above 255, so the text becomes UTF-8 bytes first. Reading it back
  // without decoding them would garble the é.
  const payload = btoa(
    String.fromCharCode(
      ...new TextEncoder().encode('{"email":"z@e.com","name":"Zoé","picture":"http://x/p=s96-c"}'),
    ),
  );
  const id_token = `x.${payload.replace(/=+$/, "")}.x`;
  const before = { email: "a@e.com", photo: "https://x/old=s256-c", noDrive: true };
  // The new email wins and the missing name is filled in, but the earlier photo stays. Without a
  // `scope` in the answer, `noDrive` keeps its earlier value.
  expect(personOf({ access_token: "a", id_token }, before)).toEqual({
    email: "z@e.com",
    name: "Zoé",
    photo: "https://x/old=s256-c",
    noDrive: true,
  });
  // A payload that can't be decoded must not throw. The scope is told this time and lacks Drive,
  // which sets `noDrive`.
  expect(personOf({ access_token: "a", id_token: "x.%.x", scope: "openid" }).noDrive).toBe(true);
  const { drive } = await device({ drive: false });
  await expect(drive.read()).rejects.toThrow("Autorisation Google Drive manquante");
});
