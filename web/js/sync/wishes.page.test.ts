import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { desktop, item, reset } from "../../../test/desktop";
import { atEachPause, type Meeting } from "../../../test/sync/pauses";
import { forgetPlaces, goBack } from "../../common/account/exchange";
import type { Ctx } from "../app/ctx";
import { breathe } from "../pacing";
import { opt, S, type State, setOpt } from "../store";
import type { SyncTransport } from "../types/sync";
import { touch } from "./way";

/*
 * What somebody wishes while a run is in progress, at each of its pauses: afterwards device and account say what he
 * wished, and nobody has heard what wasn't for him.
 */

let ctx: Ctx;

/** The documents by their owners, and by the folders where they lie. */
let docs: Record<string, string> = {};
/** Whether the run has begun to write: what it tells can't be called back. */
let told = false;

const read = async (where: string) => {
  await breathe();
  return docs[where] ?? "";
};
async function write(where: string, text: string): Promise<boolean> {
  told = true;
  await breathe();
  docs[where] = text;
  return true;
}
/** As on a phone, whose native side goes by whoever is signed in. */
const google: SyncTransport = {
  id: "gdrive",
  read: () => read(S.cloud!.email!),
  write: (text) => write(S.cloud!.email!, text),
};
const sync = () => ctx.Sync.syncWith(google, true);

const said = () => [opt("skip"), S.lists.map((l) => l.name).join(), S.hidK.length, S.ren["x2"] ?? ""];
type Said = ReturnType<typeof said>;
const [OLD, HELD, HERE]: Said[] = [
  [15, "Vieux", 0, ""],
  [20, "Films", 0, "Deux"],
  [30, "Foot", 1, "Zwei"],
];
const set = ([skip, name, hidden, called]: Said) => {
  S.lists = [{ id: "l1", name: String(name), ids: ["x1"] }];
  S.hidK = hidden ? ["U|http://tv/1"] : [];
  S.ren = called ? { x2: String(called) } : {};
  return setOpt("skip", Number(skip));
};

const signIn = (email: string) => {
  S.cloud = { email, rt: "", noDrive: false };
};

let before: State;
const first: typeof docs = {};
let version = "";

beforeAll(async () => {
  ctx = await desktop();
  const source = { id: "a", kind: "m3u" as const, url: "http://tv/list", name: "TV", at: 1, on: true };
  const ch = ["Une", "Deux"].map((name, i) => item(`x${i + 1}`, name, { url: `http://tv/${i + 1}` }));
  // Another person, who has a television, and whose folder it was.
  reset({ ch, srcs: [source], grenK: { Infos: ["Chez Bob", 5] } });
  signIn("bob");
  await setOpt("devId", "bobtv");
  await sync();
  first["bob"] = first["/b"] = docs["bob"]!;
  reset({ ch, srcs: [source] });
  signIn("ann");
  await setOpt("devId", "anntv");
  await set(OLD!);
  await sync();
  version = docs["ann"]!;
  await set(HELD!);
  await setOpt("devId", "annpc");
  await sync();
  first["ann"] = first["/a"] = docs["ann"]!;
  await set(HERE!);
  before = { ...S };
});

beforeEach(() => {
  globalThis.appx = { syncRead: read, syncWrite: write };
});
afterEach(() => {
  globalThis.appx = undefined;
});

const WISHES: Record<string, Pick<Meeting, "wish" | "after"> & Partial<Meeting>> = {
  "take everything from the account": {
    async wish() {
      const late = told;
      ctx.Sync.forgetLocalMarks();
      await sync();
      expect(said()).toEqual(late ? HERE : HELD);
      // What is done from here on is the user's own.
      await setOpt("skip", 40);
      await sync();
    },
    after: () => expect([opt("skip"), JSON.parse(docs["ann"]!).shared.set.skip[0]]).toEqual([40, 40]),
  },
  "go back to a version": {
    async wish() {
      await goBack(google, version, ctx.Sync.forgetLocalMarks);
      await sync();
    },
    after: () => expect(said()).toEqual(OLD),
  },
  "another folder": {
    run: () => ctx.Sync.run(),
    async wish() {
      await setOpt("syncDir", "/b");
      await ctx.Sync.restart();
    },
    after() {
      expect([docs["/a"]!.includes("Chez Bob"), docs["/b"]!.includes("Foot")]).toEqual([false, true]);
      expect(S.grenK).toMatchObject({ Infos: ["Chez Bob", 5] });
    },
  },
  "another account": {
    async wish() {
      signIn("bob");
      await ctx.Sync.whenFree("gdrive");
      await sync();
    },
    after() {
      const { ann, bob } = docs;
      expect([ann!.includes("Chez Bob"), bob!.includes("anntv")]).toEqual([false, false]);
      expect([bob!.includes("bobtv"), bob!.includes("Foot")]).toEqual([true, true]);
    },
  },
};

test.each(Object.entries(WISHES))("%s: wished at any pause of a run, that is what happens", (_, wished) =>
  atEachPause({
    before(pause) {
      docs = { ...first };
      told = false;
      forgetPlaces();
      reset(structuredClone({ ...before, o: { ...before.o, syncDir: "/a" } }));
      // At first, a run waits for the keys to rest.
      if (!pause) touch();
    },
    run: () => ctx.Sync.syncWith(google),
    ...wished,
  }),
);
