/*
 * Checks how the host keeps things on disk: keys, settings, backups, journal, pictures, the sync
 * document and the port, and what happens when a file is damaged, half written or refused. Some
 * tests call the storing functions directly in a temporary folder, others go through a started
 * host and its operations. Failures of the system are played by replacing functions of `fs`. The
 * shared clean-up after each test undoes those replacements, ends the host held in `host` and
 * removes the folders listed in `made`, so a test has to register what it opens there or end it
 * itself.
 */
import fs, {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { tidy } from "../../scripts/build.mjs";
import { startHost, type TestHost } from "../../test/host";
import { isStream } from "../../web/js/lib/streams";
import { makeFolder, put, reachFolder, sweep } from "../files";
import { keepPort, portOf } from "../port";
import type { Host } from "../room";
import { openConfig } from "./config";
import { openStore } from "./images/store";
import { openJournal } from "./journal";
import { openMemory } from "./recorder/memory";
import { openKey, unwrap, wrap } from "./secrets";

const made: string[] = [];
function folder(): string {
  const dir = mkdtempSync(join(tmpdir(), "vyn-files-"));
  made.push(dir);
  return dir;
}
let host: TestHost | undefined;
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  // Restoring the mocks mends the `fs` object only; this carries the real functions over to named
  // imports of the built-in modules, which would otherwise keep the refusing ones in the next
  // test.
  syncBuiltinESMExports();
  host?.end();
  host = undefined;
  // `splice(0)` empties the list while handing over its entries, so the next test starts with
  // none.
  for (const dir of made.splice(0)) rmSync(dir, { recursive: true, force: true });
});

test("secrets come back with their own key only, and unchanged only", () => {
  // Each call of `folder` makes a new directory, so these are two files and two independent keys.
  const key = openKey(join(folder(), "key"));
  const other = openKey(join(folder(), "key"));
  const text = "pässwörd v1:";
  const wrapped = wrap(key, text);
  expect(wrapped).toMatch(/^v1:[\w+/]+=*$/);
  // The same text wrapped twice must differ, so that equal secrets can't be recognised by their
  // stored form.
  expect(wrap(key, text)).not.toBe(wrapped);
  expect(unwrap(key, wrapped)).toBe(text);
  const bytes = Buffer.from(wrapped.slice(3), "base64");
  // Flips one bit of the last byte. Length and base64 stay valid, so only a check of the content
  // itself can notice it.
  bytes[bytes.length - 1]! ^= 1;
  for (const bad of [`v1:${bytes.toString("base64")}`, "v1:", "v1:AAAA", text, ""])
    expect(unwrap(key, bad)).toBeNull();
  expect(unwrap(other, wrapped)).toBeNull();
});

test("the key is its owner's alone, stays the same, and is never replaced when damaged", async () => {
  const file = join(folder(), "key");
  const key = openKey(file);
  // Opens the file to other users. Opening the key again must return the same key and also narrow
  // the mode back to 0600.
  chmodSync(file, 0o644);
  expect(openKey(file)).toEqual(key);
  expect(statSync(file).mode & 0o777).toBe(0o600);

  host = await startHost();
  const said: string[] = [];
  const home = { data: host.data, cache: join(host.data, "cache") };
  writeFileSync(join(host.data, "key"), "damaged");
  // Starts a second host on the same data, now with a damaged key. The operations for secrets are
  // then unknown, but the settings still answer: one area that can't start doesn't take the others
  // along.
  const again = await startHost({ home, say: (line) => said.push(line) });
  await expect(again.call("sec:enc", "x")).rejects.toThrow("inconnue");
  expect(await again.call("cfg:get")).toEqual({});
  again.end();
  expect(said.join()).toContain("abîmée");
  // Still the damaged text: a new key written over it would make what was wrapped with the old one
  // unreadable for good.
  expect(readFileSync(join(host.data, "key"), "utf8")).toBe("damaged");
});

test("settings keep only what was set, and survive two changes at once", async () => {
  const file = join(folder(), "config.json");
  const config = openConfig(file);
  const heard: unknown[] = [];
  config.on((c) => heard.push(c));
  // Both changes are asked for before either is stored. Each one starts from the settings as they
  // are when its turn comes, so the second adds `imgMaxMB` to `ua` instead of dropping it.
  await Promise.all([config.set({ ua: "vlc" }), config.set({ imgMaxMB: 100 })]);
  // The first entry is `{}` because a listener is told the present settings as soon as it
  // registers.
  expect(heard).toEqual([{}, { ua: "vlc" }, { ua: "vlc", imgMaxMB: 100 }]);
  expect(openConfig(file).get()).toEqual({ ua: "vlc", imgMaxMB: 100 });

  // Here `config.json` is a file used as if it were a folder, so storing must fail. The change is
  // then not applied in memory either.
  const lost = openConfig(join(file, "config.json"));
  await expect(lost.set({ ua: "vlc" })).rejects.toThrow("introuvable");
  expect(lost.get()).toEqual({});
});

test("settings and plans that can't be read are put aside, and nothing goes out before a page says which way", async () => {
  const data = folder();
  // The comma before the closing brace makes this invalid JSON, though a person could still read
  // the proxy out of it.
  const damaged = '{"proxyMode":"custom","proxyHost":"10.0.0.1",}';
  for (const name of ["config.json", "recorder"]) writeFileSync(join(data, name), damaged);
  const home = { data, cache: join(data, "cache"), apart: true };
  // Gives the error's message instead of failing, so that the reason for a refusal can be
  // compared.
  const far = (running: TestHost) =>
    running.host.ask("http://far.test/", { silence: 1 }).catch((e) => e.message);
  const barred = "adresse du proxy incorrecte";

  const memory = openMemory({ data } as Host);
  expect([memory.lost, await memory.stored()]).toEqual([true, ""]);
  // It is closed and opened again before anybody looks.
  (await startHost({ home })).end();
  host = await startHost({ home });
  // The mark `lost` has outlived a restart during which nothing was set, and requests are still
  // held back.
  expect([await far(host), await host.call("cfg:get")]).toEqual([barred, { lost: true }]);
  await host.call("cfg:set", { ua: "vlc", proxyMode: "direct" });
  // One half of the answer isn't enough: `proxyMode` is known now, but `proxyHost` is still
  // undefined.
  expect(await far(host)).toBe(barred);
  // An empty host counts as told, since only undefined means unknown. With both known, `lost` is
  // dropped from the settings and requests may leave.
  await host.call("cfg:set", { proxyHost: "" });
  expect(await far(host)).not.toBe(barred);
  expect(await host.call("cfg:get")).toEqual({ ua: "vlc", proxyMode: "direct", proxyHost: "" });
  const aside = readdirSync(data).filter((name) => name.includes("illisible"));
  // Both damaged files are still there under other names, with their text unchanged.
  expect(aside.map((name) => readFileSync(join(data, name), "utf8"))).toEqual([damaged, damaged]);
});

test("a file that can't be put in place leaves the old one and no rest", async () => {
  const dir = folder();
  const taken = join(dir, "taken");
  await put(join(taken.replace("taken", "a")), "1");
  // "a" is a file, so nothing can be created below it.
  await expect(put(join(dir, "a", "b"), "2")).rejects.toThrow("introuvable");
  // The target is the folder itself, which a file can't replace. The listing below shows that no
  // temporary file stays behind.
  await expect(put(dir, "3")).rejects.toThrow();
  expect(readdirSync(dir)).toEqual(["a"]);
  expect(readFileSync(join(dir, "a"), "utf8")).toBe("1");
});

/** Has Windows refuse an act on files: always, or the first `times`. */
function refuse(act: "access" | "mkdir" | "rename", code: string, times = 1000): void {
  // The copy differs from the real `process` in its platform only as far as the code under test
  // looks; `unstubAllGlobals` puts the real one back.
  vi.stubGlobal("process", { ...process, platform: "win32" });
  const spy = vi.spyOn(fs.promises, act);
  const refusal = Object.assign(new Error(code), { code });
  // Queues one refusal per call. Once the queue is used up the spy calls the real function again,
  // so with `times` at 2 the third attempt succeeds.
  for (let i = 0; i < times; i++) spy.mockRejectedValueOnce(refusal);
  syncBuiltinESMExports();
}

test("under Windows a file that a virus scanner holds is waited for", async () => {
  const file = join(folder(), "config.json");
  refuse("rename", "EBUSY", 2);
  await put(file, "1");
  expect(readFileSync(file, "utf8")).toBe("1");

  const journal = openJournal(folder(), 1);
  journal.add(["one"]);
  await journal.read();
  // The journal has to get over the same refusals without losing the earlier line or the new one.
  refuse("rename", "EBUSY", 2);
  journal.add(["two"]);
  expect(await journal.read()).toMatch(/one\n.* two\n/);
});

test("the top of a drive is taken though it can't be made, and one that isn't there is told", async () => {
  // Making the folder is refused, but it exists and can be reached, which is enough.
  refuse("mkdir", "EPERM");
  await reachFolder(folder());
  refuse("access", "ENOENT");
  await expect(reachFolder("/films")).rejects.toThrow("Le dossier /films est introuvable.");
  // `makeFolder` works synchronously, so its two functions are replaced separately. The error from
  // `mkdirSync` bears no code; what the message says must come from the access check.
  vi.spyOn(fs, "mkdirSync").mockImplementation(() => {
    throw new Error();
  });
  vi.spyOn(fs, "accessSync").mockImplementation(() => {
    throw Object.assign(new Error(), { code: "ENOENT" });
  });
  syncBuiltinESMExports();
  expect(() => makeFolder("/films")).toThrow("Le dossier /films est introuvable.");
});

test("what a killed host left half written goes at the next start, a broken-off download stays", async () => {
  const dir = folder();
  const old = [".config.json.0123abcd.part", "film.mkv.part", ".other.part"];
  for (const name of [...old, ".config.json.fresh000.part", ".config.json.89abcdef.part"])
    writeFileSync(join(dir, name), "");
  // Sets these three back to 1970. A file goes only if it is old and also has the hidden name with
  // eight characters before ".part": the first one goes, "film.mkv.part" and ".other.part" stay
  // despite their age, and the two fresh ones stay despite their names.
  for (const name of old) utimesSync(join(dir, name), new Date(0), new Date(0));
  await sweep(dir);
  expect(readdirSync(dir).sort()).toEqual([
    ".config.json.89abcdef.part",
    ".config.json.fresh000.part",
    ".other.part",
    "film.mkv.part",
  ]);
});

test("a build leaves the files of the one before to open pages, and no older ones", () => {
  const dir = folder();
  mkdirSync(join(dir, "web/assets"), { recursive: true });
  // Plays one build: writes its files, then has `tidy` compare them with the list that the build
  // before left.
  const build = (n: number) => {
    writeFileSync(join(dir, `web/assets/a-${n}.js`), "");
    writeFileSync(join(dir, "web/index.html"), "");
    tidy(join(dir, "web"), join(dir, "list"), [`assets/a-${n}.js`, "index.html"]);
    return readdirSync(join(dir, "web/assets")).sort();
  };
  writeFileSync(join(dir, "web/assets/old.js"), "");
  // There is no list yet, so `old.js` is spared once; the second build removes it.
  expect(build(1)).toEqual(["a-1.js", "old.js"]);
  expect(build(2)).toEqual(["a-1.js", "a-2.js"]);
  // Building the same again doesn't count as a step: `a-1.js` is still there.
  expect(build(2)).toEqual(["a-1.js", "a-2.js"]);
  expect(build(3)).toEqual(["a-2.js", "a-3.js"]);
});

test("a device keeps the port of its first start", () => {
  const [fresh, old] = [folder(), folder()];
  expect(portOf(fresh, "pc")).toBeLessThan(32_768);
  keepPort(fresh, 30_000);
  // The first port kept wins; this second one is ignored.
  keepPort(fresh, 30_001);
  expect(portOf(fresh, "pc")).toBe(30_000);
  mkdirSync(join(old, "journal"));
  expect(portOf(old, "tv", 10)).toBe(47_821);
  // The disk was full, or the power went.
  writeFileSync(join(old, "port"), "");
  expect(portOf(old, "tv")).toBe(27_811);
  // An empty file doesn't count as a kept port, so this call does write, unlike the second one
  // above.
  keepPort(old, 27_811);
  expect(readFileSync(join(old, "port"), "utf8")).toBe("27811\n");
});

test("seven daily backups stay, and those before an update", async () => {
  host = await startHost();
  const dir = join(host.data, "sauvegardes");
  for (let d = 1; d <= 9; d++) writeFileSync(join(dir, `auto-2025-01-0${d}.json`), "{}");
  // A clock that was wrong for a while has made these.
  for (const d of [1, 2]) writeFileSync(join(dir, `auto-2999-01-0${d}.json`), "{}");
  // Lies just outside the backup folder, as the bait for the paths tried at the end.
  writeFileSync(join(host.data, "config.json"), '{"secret":1}');
  await host.call("bk:write", '{"settings":{}}', "../2.0");
  await host.call("bk:write", '{"settings":{"a":1}}');
  const list = (await host.call("bk:list")) as { name: string; size: number }[];
  // Seven daily files and one from before the update. Today's comes first, then those of 9 down to
  // 4 January; the two from 2999 are gone, so a date in the future doesn't push out real copies.
  expect(list).toHaveLength(8);
  expect(list[0]).toMatchObject({ name: expect.stringMatching(/^auto-20/), size: 20 });
  expect(list[1]?.name).toMatch(/^avant-maj-\d{4}-\d\d-\d\d-v\.\.2\.0\.json$/);
  expect(list.at(-1)?.name).toBe("auto-2025-01-04.json");
  expect(await host.call("bk:read", list[0]?.name)).toBe('{"settings":{"a":1}}');
  for (const name of [
    "../config.json",
    "..\\config.json",
    `${host.data}/config.json`,
    "..",
    "",
    "auto-2020-01-01.json",
  ])
    expect(await host.call("bk:read", name), name).toBeNull();
});

test("the journal masks what the page knows to be secret, and the host stores none of it", async () => {
  host = await startHost();
  // Has characters that URL encoding changes, so the plain and the encoded form differ and both
  // have to be masked.
  const secret = 'p&ss "w/rd';
  await host.call("log:hush", [secret]);
  await host.call("log:add", [`Échec : ${secret}, ${encodeURIComponent(secret)}`]);
  expect(await host.call("log:read")).toMatch(/ Échec : \*\*\*, \*\*\*\n$/);
  // Searches for a piece without the quote: JSON would write that as `\"`, and a search for the
  // whole secret would miss it.
  for (const name of readdirSync(host.data, { recursive: true }) as string[])
    if (statSync(join(host.data, name)).isFile())
      expect(readFileSync(join(host.data, name), "utf8"), name).not.toContain("ss ");
});

test("only the shared document is touched in the sync folder", async () => {
  host = await startHost();
  const dir = folder();
  expect(await host.call("sync:read", dir)).toBeNull();
  expect(await host.call("sync:write", dir, "{}")).toBe(true);
  expect(await host.call("sync:read", dir)).toBe("{}");
  expect(Math.abs(Date.now() - ((await host.call("sync:time", dir)) as number))).toBeLessThan(5000);
  expect(readdirSync(dir)).toEqual(["vyn-iptv-sync.json"]);
  await expect(host.call("sync:write", join(dir, "gone"), "{}")).rejects.toThrow("introuvable");
  // It is for all who may write there, and for nobody else.
  for (const [mode, wanted] of [
    [0o755, 0o600],
    [0o775, 0o660],
    [0o777, 0o666],
  ] as const) {
    // The document follows the folder's write permission: with 0755 the group may read but not
    // write there, and so gets nothing.
    chmodSync(dir, mode);
    await host.call("sync:write", dir, "{}");
    expect(statSync(join(dir, "vyn-iptv-sync.json")).mode & 0o777).toBe(wanted);
  }
  // Lengthens the file to 25 MB without writing them. Too large a document must raise an error,
  // not pass for a missing one.
  truncateSync(join(dir, "vyn-iptv-sync.json"), 25e6);
  await expect(host.call("sync:read", dir)).rejects.toThrow("trop gros");
});

test("the picture store drops what wasn't seen for the longest time, also over a restart", async () => {
  const dir = folder();
  const kb = Buffer.alloc(400_000);
  const before = openStore(dir);
  for (const url of ["a", "b"]) await before.write(url, kb);
  // Gives both pictures the same old time, so that only the later reading of "a" tells them apart.
  for (const name of readdirSync(dir)) utimesSync(join(dir, name), new Date(0), new Date(0));
  writeFileSync(join(dir, ".x.part"), "rest");

  const store = openStore(dir);
  await store.limit(1);
  await store.read("a");
  // Three pictures make 1,200,000 bytes, over the limit, while two make 800,000. "b" goes, since
  // "a" has just been read.
  await store.write("c", kb);
  expect([await store.has("a"), await store.has("b"), await store.has("c")]).toEqual([true, false, true]);
  expect(await store.stats()).toEqual({ n: 2, bytes: 800_000 });
  // The unfinished `.x.part` is gone as well.
  expect(readdirSync(dir)).toHaveLength(2);
});

test("an external player gets streams only", () => {
  for (const url of ["http://a/b", "rtp://@239.0.0.1:1234", "RTSP://a/b?c=d"])
    expect(isStream(url)).toBe(true);
  // These would reach a player as an option, a local file, a network share or broken text. The
  // check looks at the whole address, so a good beginning before a line break isn't enough.
  for (const url of [
    "--input=x",
    " http://a",
    "file:///etc/passwd",
    "http://a b",
    "http://a\n--x",
    "smb://a/b",
    "",
  ])
    expect(isStream(url)).toBe(false);
});
