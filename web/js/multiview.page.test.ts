import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { click, desktop, item, reset, texts } from "../../test/desktop";
import { ctx, provide } from "./app/ctx";
import { st } from "./app/state";
import { isPlaying, player } from "./app/video";
import { addChannel, close, count, isOpen } from "./multiview";
import { Player } from "./player";
import { RECS } from "./recui";
import { S, setOpt } from "./store";
import type { MvItem } from "./types/playback";
import { $, $$, sleep } from "./util";

const channel = (id: string, name: string, url = `http://tv/${id}.ts`) => item(id, name, { url });
const un = channel("c1", "Un");
const deux = channel("c2", "Deux");
const trois = channel("c3", "Trois");
const quatre = channel("c4", "Quatre");
const cinq = channel("c5", "Cinq");
const channels = [un, deux, trois, quatre, cinq];

const load = vi.spyOn(Player.prototype, "load").mockImplementation(function (this: Player, what) {
  this.item = { ...what, live: true };
});

const names = () => texts(".mv-cell b");
const heard = () => $$<HTMLVideoElement>(".mv-cell video").flatMap((v, i) => (v.muted ? [] : names()[i]));
const act = (name: string, what: string) =>
  click(
    $(
      `[data-act=${what}]`,
      $$(".mv-cell").find((el) => el.textContent!.includes(name)),
    )!,
  );
const add = async (...list: typeof channels) => {
  for (const c of list) await addChannel(c);
};

let ended = (_: { full: boolean }) => {};

beforeAll(async () => {
  globalThis.appx = { onMvClosed: (f) => (ended = f) };
  await desktop();
});
beforeEach(() => {
  close();
  player.item = null;
  reset({ ch: channels });
  load.mockClear();
});

test("a fifth channel takes the place of the first, and one of them is always heard", async () => {
  void setOpt("maxConn", 4);
  await add(un, deux, trois);
  expect([names(), heard()]).toEqual([["Un", "Deux", "Trois"], ["Un"]]);
  expect(isPlaying()).toBe(true);
  $$(".mv-pic")[1]!.focus();
  act("Trois", "drop");
  expect(heard()).toEqual(["Deux"]);
  await add(trois, quatre, cinq);
  expect([names(), heard()]).toEqual([["Deux", "Trois", "Quatre", "Cinq"], ["Deux"]]);
  act("Deux", "drop");
  expect(heard()).toEqual(["Trois"]);
  await add(trois);
  expect(texts("#toasts .warn")).toEqual(["Cette chaîne est déjà dans la multi-vue"]);
  for (const name of ["Trois", "Quatre", "Cinq"]) act(name, "drop");
  expect([isOpen(), $("#mv")!.hidden]).toEqual([false, true]);
});

test("the arrows choose the channel to add, and not a picture behind", async () => {
  await add(un);
  click("#mvAdd");
  await vi.waitFor(() => expect($(".pr")).not.toBeNull());
  await userEvent.keyboard("{ArrowDown}{Enter}");
  await vi.waitFor(() => expect(names()).toEqual(["Un", "Trois"]));
});

test("the player makes room, and takes back the channel that is wanted alone", async () => {
  const stop = vi.spyOn(player, "stop");
  void setOpt("maxConn", 2);
  player.item = { id: "v", name: "", url: "http://tv/v.mkv", live: false };
  await add(un);
  expect([stop.mock.calls.length > 0, player.item, texts("#toasts > *")]).toEqual([true, null, []]);
  await add(deux, trois);
  expect(texts("#toasts .warn")).toHaveLength(1);
  act("Deux", "solo");
  await vi.waitFor(() => expect(player.item?.id).toBe("c2"));
  expect(count()).toBe(0);

  // A recording has a connection too.
  reset({ ch: channels, o: { ...S.o, maxConn: 2 } });
  player.item = null;
  const rec = vi.spyOn(RECS, "size", "get").mockReturnValue(1);
  await add(un);
  expect(texts("#toasts .warn")).toEqual([]);
  await add(deux);
  expect(texts("#toasts .warn")).toHaveLength(1);
  rec.mockRestore();
});

test("the channel that plays stays beside the new one, where the subscription allows two", async () => {
  for (const [most, shown] of [
    [1, ["Deux"]],
    [2, ["Un", "Deux"]],
  ] as const) {
    void setOpt("maxConn", most);
    st.cur = un;
    Object.assign(player, { item: { id: "c1", name: "Un", url: un.url, live: true }, state: "playing" });
    await add(deux);
    expect([names(), heard()]).toEqual([shown, [shown[0]]]);
    close();
  }
});

test("what this device has of one subscription doesn't use up another", async () => {
  const account = { kind: "xt", name: "", h: "http://tv", u: "u", p: "p", on: true, at: 1 } as const;
  const [one, other] = [item("a1", "Un", { s: "a" }), item("b1", "Deux", { s: "b" })];
  const srcs = [
    { ...account, id: "a" },
    { ...account, id: "b", u: "v" },
  ];
  reset({ ch: [one, other], srcs });
  void setOpt("maxConn", 4);
  const user_info = { auth: 1, status: "Active", active_cons: "1", max_connections: "1" };
  const asked = vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json({ user_info }));
  await add(other);
  expect(await globalThis.__andElsewhere!("a1", 0)).toBe(true);
  expect(await globalThis.__andElsewhere!("b1", 0)).toBe(false);

  // Neither picture is there: what is cast has the connection.
  await add(one);
  st.nCast = 1;
  const cell = load.mock.contexts.at(-1) as Player;
  expect(await cell.elsewhere!(cell.item!)).toBe(false);
  st.nCast = 0;
  asked.mockRestore();
});

test("who leaves finds the player as it was, unless he has taken that out", async () => {
  const film = item("v", "Film", { type: "film", url: "http://tv/v.mkv" });
  const now = (c: typeof film, live: boolean) => {
    st.cur = c;
    Object.assign(player, { item: { id: c.id, name: "", url: c.url, live }, state: "playing" });
  };
  now(film, false);
  player._at = 754;
  await add(un, deux);
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(player.item?.id).toBe("v"));
  expect([isOpen(), load.mock.lastCall![1]]).toEqual([false, { pos: 754 }]);

  now(un, true);
  await add(deux);
  act("Un", "drop");
  await userEvent.keyboard("{Escape}");
  await sleep(50);
  expect([isOpen(), player.item]).toEqual([false, null]);
});

test("what the user may not watch alone he may not watch here", async () => {
  const { mayWatch } = ctx;
  provide({ mayWatch: async (c) => c !== un });
  await add(un, deux);
  expect(names()).toEqual(["Deux"]);
  provide({ mayWatch });
});

test("a host with a player of its own gets the whole list, a portal's references resolved", async () => {
  const shown: MvItem[][] = [];
  globalThis.appx = { mvOpen: async (items) => shown.push(items) && 2 };
  globalThis.__stkResolve = async (url) => {
    if (url.endsWith("bad")) throw new Error();
    return `http://portal/${url.slice(8)}`;
  };
  const portal = [channel("k1", "A", "stalker:1"), channel("k2", "B", "stalker:bad")];
  reset({ ch: [...channels, ...portal] });
  await add(un, ...portal);
  expect(shown.at(-1)!.map(({ url }) => url)).toEqual(["http://tv/c1.ts", "http://portal/1", "stalker:bad"]);
  expect([shown.length, count(), texts("#toasts > *").at(-1)]).toEqual([
    2,
    2,
    "Cet appareil affiche 2 chaînes à la fois au plus",
  ]);
  ended({ full: false });
  await add(deux);
  expect(texts("#toasts > *").at(-1)).toContain("ajoutez une 2e chaîne");
  globalThis.appx = { mvOpen: () => Promise.reject(new Error()) };
  await add(un);
  expect([count(), texts("#toasts > *").at(-1)]).toEqual([0, "Lecture impossible"]);
  globalThis.appx = undefined;
});
