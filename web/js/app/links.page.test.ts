import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { desktop, item, reset } from "../../../test/desktop";
import { tell } from "../changes";
import { start as startRemote } from "../remote";
import { S, setPos } from "../store";
import type { HostEvents } from "../types/host";
import { $ } from "../util";
import { start } from "./links";
import { play, stopAll } from "./play";
import { st } from "./state";
import { player } from "./video";

/* What reaches the application from phones, the launcher and other devices. */

let open: (o: HostEvents["remote:open"]) => void;
let go: (what: string) => void;
let command: (what: string) => void;

beforeAll(async () => {
  // Has to exist before the application is set up, because `init` in `links.ts` reads `appx` once
  // and registers nothing without it.
  globalThis.appx = {
    onGo: (f) => (go = f),
    remote: { onOpen: (f) => (open = f), onCmd: (f) => (command = f) },
  };
  await desktop();
  // Until this has run, requests that go through `way` are only kept, not carried out.
  start();
});
beforeEach(() =>
  reset({
    ch: [item("one", "one", { url: "http://tv/live/u/p/1.m3u8?x=1" })],
    srcs: [{ id: "a", kind: "xt", name: "", at: 0, h: "http://tv", u: "u", p: "p" }],
  }),
);

// The last column holds the name and position of what plays, or undefined when the address is
// refused. Every request is named "film", so "one" proves that the catalogue's channel was taken.
// Live items start at 0 despite the 12 that is sent.
test.each([
  ["the same channel in its other form", { url: "http://tv/live/u/p/1.ts", live: true }, ["one", 0]],
  ["it under another name of its server", { url: "https://tv2:8443/live/u/p/1.ts", live: true }, ["one", 0]],
  ["that of another account", { url: "http://tv2/live/v/p/1.ts", live: true }, ["film", 0]],
  ["an address of the web that isn't in the catalogue", { url: "https://tv/film.mkv" }, ["film", 12]],
  ["a file of this device", { url: "file:///etc/passwd" }, undefined],
  ["a stream that only the host's tools read", { url: "concat:/a|/b", live: true }, undefined],
])("another device hands over %s", async (_, what, played) => {
  open({ name: "film", pos: 12, ...what });
  if (played) await vi.waitFor(() => expect([st.cur?.name, player.time()]).toEqual(played));
  else expect([await settled(), st.cur]).toEqual([undefined, null]);
});

const settled = () => new Promise<void>((done) => setTimeout(done, 50));

// `go` and `open` share one waiting place, so the film replaces the favourites and the tab stays
// "live". The command isn't kept at all.
test("nothing passes a lock, and whoever was let in gets what he asked for last", async () => {
  const lock = Object.assign(document.createElement("div"), { id: "curfew" });
  document.body.append(lock);
  go("fav");
  command("play:one");
  open({ name: "", url: "https://tv/film.mkv" });
  await settled();
  expect([st.tab, st.cur]).toEqual(["live", null]);
  lock.remove();
  // Removing the element tells nobody; this makes `links.ts` look at the lock again.
  tell("cover");
  await vi.waitFor(() => expect([st.tab, st.cur?.url]).toEqual(["live", "https://tv/film.mkv"]));
});

test("a phone lists the favourites first, as they were chosen, and nothing of hidden categories", async () => {
  const list = vi.fn();
  Object.assign(globalThis.appx!.remote!, { list });
  const ch = [item("hd", "TF1 HD"), item("un", "Un"), item("two", "Deux", { group: "Loin" })];
  // The favourites stand last in the catalogue, so their lead can only come from `S.fav`. "far" is
  // told although its category is hidden; "two", no favourite, is not.
  reset({ ch: [...ch, item("sd", "TF1 SD"), item("far", "Trois", { group: "Loin" })], hg: ["live|Loin"] });
  Object.assign(S, { fav: ["sd", "far"] });
  Object.assign(S.o, { remote: true });
  startRemote();
  const told = () => JSON.parse(list.mock.lastCall?.[0] ?? "[]") as { id: string; no: number }[];
  await expect.poll(() => told().map((c) => c.id)).toEqual(["sd", "far", "hd", "un"]);
});

test("a shortcut that comes twice counts once", () => {
  go("fav");
  expect([st.tab, S.o.lastTab]).toEqual(["fav", "fav"]);
  // Set by hand, so that a second shortcut that was obeyed would show.
  st.tab = "live";
  go("fav");
  expect(st.tab).toBe("live");
});

test("the shortcut to go on leads to what was watched last", async () => {
  // Only the date is faked: `settled` and the polling still need real timers.
  vi.useFakeTimers({ toFake: ["Date"] });
  const film = item("film", "film", { type: "film", url: "http://tv/movie/u/p/9.mkv" });
  reset({ ch: [...S.ch, film] });
  const resumed = async () => {
    stopAll();
    // Gets past the 6 seconds in which a second shortcut is ignored.
    vi.advanceTimersByTime(10_000);
    go("resume");
    await settled();
    return st.cur?.id;
  };
  setPos(film.url!, 600, 6000);
  vi.advanceTimersByTime(10_000);
  await play(S.ch[0]!);
  expect(await resumed()).toBe("one");
  vi.advanceTimersByTime(10_000);
  // The film's position is now newer than the channel's last viewing, which turns the answer
  // round.
  setPos(film.url!, 900, 6000);
  expect(await resumed()).toBe("film");
  vi.useRealTimers();
});

test.each([
  ["search", "dPal"],
  ["menu", "dSet"],
])("the %s key of a phone opens what it stands for", async (key, id) => {
  globalThis.__andKey(key);
  await vi.waitFor(() => expect($<HTMLDialogElement>(`#${id}`)?.open).toBe(true));
  $<HTMLDialogElement>(`#${id}`)!.close();
});
