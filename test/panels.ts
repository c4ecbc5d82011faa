import { expect, vi } from "vitest";
import { S } from "../web/js/store";
import type { CatalogItem, Source } from "../web/js/types/catalog";

/*
 * Panels of providers, in memory: a page test of either face moves a subscription between them, or has one of their
 * answers fail.
 */

/** The subscription as it is at first. */
export const ANN = {
  kind: "xt",
  h: "http://one.example",
  u: "ann",
  p: "1",
} as const satisfies Partial<Source>;

/** What is changed of a subscription, and whether it is the same one afterwards. */
export const CHANGES: readonly [what: string, same: boolean, typed: Partial<Source>][] = [
  ["password", true, { p: "2" }],
  ["login", true, { u: "ann2" }],
  ["server", true, { h: "http://two.example" }],
  ["server and login", true, { h: "http://two.example", u: "bob", p: "3" }],
  ["name", true, { name: "Salon" }],
  ["server with other names of categories", true, { h: "http://new.example" }],
  ["provider", false, { h: "http://other.example", u: "eve", p: "4" }],
];

/** The last one is all of them at once. */
const QUESTIONS = [
  ...["live", "vod", "series"].map((type) => `get_${type}_categories`),
  ...["get_live_streams", "get_vod_streams", "get_series"],
  "one.example",
];
const FAILURES: Record<string, () => Response> = {
  missing: () => new Response("", { status: 404 }),
  empty: () => new Response("[]"),
  blank: () => new Response(""),
  unreadable: () => new Response("<html>Maintenance</html>"),
};

/** A list of categories may come without some of those that its items are in. */
const PART = { partial: () => Response.json([{ category_id: 1, category_name: "Une 1" }]) };

/** Titles by the provider that has them: "two" and "new" are where the first one moved. */
function answer({ hostname, searchParams }: URL): unknown {
  const word = hostname.startsWith("other") ? "Autre" : "Une";
  const named = (id: string, more: object = {}) =>
    [1, 2, 3].map((n) => ({ [id]: n, name: `${word} ${n}`, category_id: n, ...more }));
  const action = searchParams.get("action");
  if (!action) return { user_info: { auth: 1, status: "Active", max_connections: "2" }, server_info: {} };
  const called = (name: string) => (hostname.startsWith("new") ? name.replace(word, "Neuve") : name);
  if (action.endsWith("categories"))
    return named("category_id").map((c) => ({ ...c, category_name: called(c.name) }));
  if (action === "get_series") return named("series_id");
  return named("stream_id", { container_extension: "mkv" });
}

const LIST = [1, 2, 3]
  .map((n) => `#EXTINF:-1 group-title="Une ${n}",Une ${n}\nhttp://one.example/${n}`)
  .join("\n");

/** What an account may hold that tells a device nothing: no document, and such as were emptied or damaged. */
export const SILENT = ["", "null", "{}", "<html>", '{"v":1,"at":1,"profiles":[],"data":{}}'];

let trouble: readonly [question: string, failure: () => Response] | undefined;

/** Lets nobody but these panels answer. */
export function openPanels(): void {
  // What receives and reads large answers would go out by itself.
  vi.stubGlobal("Worker", undefined);
  vi.stubGlobal("fetch", async (to: string) => {
    const url = new URL(to, location.href);
    if (trouble && url.href.includes(trouble[0])) return trouble[1]();
    if (url.pathname === "/list.m3u") return new Response(LIST);
    if (url.pathname !== "/player_api.php") return new Response("", { status: 404 });
    return Response.json(answer(url));
  });
}

/** Has each answer fail in each way, and tells after which `shown` differed. */
export async function failing(refresh: () => Promise<unknown>, shown: () => unknown): Promise<string[]> {
  const before = JSON.stringify(shown());
  const lost: string[] = [];
  for (const question of QUESTIONS)
    for (const [how, failure] of Object.entries({
      ...FAILURES,
      ...(question.endsWith("categories") && PART),
    })) {
      trouble = [question, failure];
      await refresh().catch(() => {});
      trouble = undefined;
      if (JSON.stringify(shown()) !== before) lost.push(`${question} ${how}`);
      await refresh();
    }
  return lost;
}

/** A house with two devices of one face. The page is one of them at a time. */
export interface House {
  go(device: string): Promise<unknown>;
  /** Enters the subscription, `ANN` but for this, in the place of the one that is there. */
  type(more: Partial<Source>): Promise<unknown>;
  /**
   * Likes channel 1, which was just seen, lists and names channel 2, begins film 1, hides the channels' category 3 and
   * film 2, and locks category 2.
   */
  mark(): unknown;
  sync(): Promise<unknown>;
  /** What is said of an item. */
  marks(c: CatalogItem): unknown[];
}

const MARKED = [
  "live Une 1: liked,seen",
  "live Une 2: listed,Deux,locked",
  "live Une 3: hidden",
  "film Une 1: 60",
  "film Une 2: hidden,locked",
  "serie Une 2: locked",
];

/** Changes the subscription on one device, and back, while the other one listens. */
export async function move(house: House, same: boolean, typed: Partial<Source>): Promise<void> {
  openPanels();
  const shown = (c: CatalogItem) => {
    const marks = [...house.marks(c), S.lock.includes(c.group) && "locked"].filter(Boolean);
    return marks.length ? [`${c.type} ${c.name}: ${marks}`] : [];
  };
  await house.go("one");
  for (const [more, marked] of [
    [{}, MARKED],
    [typed, same ? MARKED : []],
    [{}, MARKED],
  ] as const) {
    const first = !S.srcs.length;
    await house.type(more);
    if (first) {
      await house.mark();
      S.lock = ["Une 2"];
    }
    // What the second one makes of it comes back to the first.
    for (const device of ["one", "two", "one", "two", "one"]) {
      await house.go(device);
      await house.sync();
      expect(S.ch.flatMap(shown), device).toEqual(marked);
    }
  }
  vi.unstubAllGlobals();
}
