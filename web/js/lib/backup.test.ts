/*
 * Follows a backup from its text to the state it leaves on a device. Clear and encrypted files go
 * through `openBackup`, which refuses what it can't recognise, then `restoredState` merges the
 * settings with the device's own. `ours` is the sample that the refusal and password tests cut,
 * seal and alter.
 */
import { expect, test } from "vitest";
import { openBackup, readBackup, restoredState } from "./backup";
import { decrypt, encrypt, isEncrypted } from "./crypt";

const file = (settings: unknown) => JSON.stringify({ v: 3, at: 1, settings }, null, 1);
const ours = file({ fav: ["x1"], o: { lang: "nl" }, note: "Ça marche 🎬" });
/**
 * Rejects with its own message, so a clear file that led to a password prompt would fail with
 * "asked" instead of "fichier invalide".
 */
const never = () => Promise.reject(new Error("asked"));

test.each([
  ["another program's", '{"settings":{"theme":"dark"}}'],
  ["another program's list", "[1,2]"],
  ["cut short", ours.slice(0, -20)],
  ["an empty one", ""],
])("%s file is refused", async (_, text) => {
  await expect(openBackup(text, never)).rejects.toThrow("fichier invalide");
});

test.each([{ src: { kind: "m3u", url: "http://l" } }, { xt: { h: "h" } }, { srcs: [] }])(
  "a file of an older version is read: %j",
  (settings) => {
    expect(readBackup(file(settings))?.settings).toEqual(settings);
  },
);

test("an encrypted backup opens with its password only", async () => {
  const [sealed, again] = [await encrypt(ours, "secret"), await encrypt(ours, "secret")];
  // The same text and password must not give the same file twice.
  expect(sealed).not.toBe(again);
  expect([isEncrypted(sealed), isEncrypted(ours), isEncrypted("x")]).toEqual([true, false, false]);
  expect(await openBackup(sealed, async () => "secret")).toEqual(JSON.parse(ours));
  // An empty password counts as giving up: null, not an error.
  expect(await openBackup(sealed, async () => "")).toBeNull();

  const { d, ...envelope } = JSON.parse(sealed);
  // Swaps the first character for one that surely differs. Altered data can't be told from a wrong
  // password, hence the same message.
  const altered = JSON.stringify({ ...envelope, d: (d[0] === "A" ? "B" : "A") + d.slice(1) });
  await expect(openBackup(sealed, async () => "Secret")).rejects.toThrow("mot de passe incorrect");
  await expect(decrypt(altered, "secret")).rejects.toThrow("mot de passe incorrect");
  await expect(decrypt(JSON.stringify(envelope), "secret")).rejects.toThrow("mot de passe incorrect");
  await expect(decrypt(ours, "secret")).rejects.toThrow("fichier non chiffré");
});

test("a restored device keeps its identity and its sign-ins", () => {
  // Written as text because `JSON.parse` makes "__proto__" an ordinary own key, while an object
  // literal would set the prototype.
  const text = `{"settings":{"ch":[1],"cloud":"theirs","fav":["x2"],"__proto__":{"bad":1},
    "o":{"lang":"en","devId":"d2","trakt":"theirs","syncLost":{"gdrive":1},"__proto__":{"bad":1}}}}`;
  const own = { cloud: "mine", fav: ["x1"], o: { devId: "d1", skip: 30 } };
  const state = restoredState(readBackup(text)!.settings, own, { skip: 10, lang: "fr" });
  // `skip` is 10, not the device's 30: of its own options only the identity and sign-ins survive,
  // and `under` fills what the file leaves out.
  expect(state).toEqual({ cloud: "mine", fav: ["x2"], o: { devId: "d1", lang: "en", skip: 10 } });
  expect(Object.keys(state).concat(Object.keys(state["o"] as object))).not.toContain("__proto__");
  // A device without an identity doesn't take over the file's.
  expect(restoredState({ o: { devId: "d2" } }, {}, {})).toEqual({ o: {} });
  const [client, theirs] = ["mine", "theirs"].map((who) => ({ gClient: who, gSecret: who }));
  // An empty id or a secret starting with "v1:" makes the pair unusable, so id and secret are both
  // replaced by the device's.
  for (const o of [{ gClient: "" }, { ...theirs, gSecret: "v1:sealed" }])
    expect(restoredState({ o }, { o: client }, {})).toEqual({ o: client });
  expect(restoredState({ o: theirs }, { o: client }, {})).toEqual({ o: theirs });
});
