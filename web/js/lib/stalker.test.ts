import { expect, test, vi } from "vitest";
import type { Source } from "../types/catalog";
import {
  account,
  endpoints,
  liveItems,
  login,
  normMac,
  type PortalRequest,
  parseRef,
  resolve,
  streamRef,
} from "./stalker";

const MAC = "00:1A:79:AB:CD:EF";
let portals = 0;
/** Logins are remembered by address, so each test has a portal of its own. */
const source = (id = "b"): Source => ({
  id,
  kind: "stk",
  name: "",
  at: 0,
  url: `http://p${++portals}.test/c/`,
  p: MAC,
});

/** A portal that answers each action with a payload, or with one after the other when it is a list of answers. */
function portal(answers: Record<string, unknown | ((n: number) => unknown)>, at = "/portal.php") {
  const asked: { action: string; url: string; headers: Record<string, string> }[] = [];
  const req: PortalRequest = async (url, headers) => {
    const { pathname, searchParams } = new URL(url);
    const action = searchParams.get("action")!;
    if (pathname !== at) return { ok: false, status: 404, body: "" };
    asked.push({ action, url, headers });
    const answer = answers[action] ?? (action === "handshake" ? { token: `T${asked.length}` } : {});
    const js =
      typeof answer === "function" ? answer(asked.filter((a) => a.action === action).length) : answer;
    return { ok: true, status: 200, body: js === "html" ? "<html>" : JSON.stringify({ js }) };
  };
  return { req, asked, actions: () => asked.map((a) => a.action).join(" ") };
}

test.each([
  ["00-1a-79-ab-cd-ef", MAC],
  ["001A79ABCDEF", MAC],
  ["001A79ABCDE", ""],
  [undefined, ""],
])("MAC address %s", (typed, mac) => expect(normMac(typed)).toBe(mac));

test.each([
  ["p.test:8080/c/", ["/portal.php", "/server/load.php", "/stalker_portal/server/load.php"]],
  [
    "http://p.test:8080/stalker_portal/c/index.html",
    [
      "/stalker_portal/server/load.php",
      "/stalker_portal/portal.php",
      "/stalker_portal/stalker_portal/server/load.php",
    ],
  ],
  [
    "http://p.test:8080/tv/server/load.php",
    ["/tv/portal.php", "/tv/server/load.php", "/tv/stalker_portal/server/load.php"],
  ],
  ["http://", []],
])("where the API of %s may be", (typed, paths) =>
  expect(endpoints(typed)).toEqual(paths.map((path) => `http://p.test:8080${path}`)),
);

test("a login tries each place, holds 20 minutes, and sends the box's identity", async () => {
  const { url = "" } = source();
  const p = portal({}, "/server/load.php");
  const first = await login(p.req, url, "001a79abcdef", false, 1000);
  expect(first).toMatchObject({ api: url.replace("/c/", "/server/load.php"), token: "T1", mac: MAC });
  expect(p.asked[1]!.headers).toMatchObject({
    Authorization: "Bearer T1",
    Cookie: expect.stringContaining("mac=00%3A1A"),
  });
  const unasked = vi.fn(p.req);
  expect(await login(unasked, url, MAC, false, 1000 + 19 * 60_000)).toEqual(first);
  expect(unasked).not.toHaveBeenCalled();
  expect((await login(p.req, url, MAC, false, 1000 + 20 * 60_000)).token).toBe("T3");
  expect((await login(p.req, url, MAC, true, 1000 + 20 * 60_000)).token).toBe("T5");
});

test.each([
  ["https://neuf.test/c2/portal.php", "https://neuf.test/c2/portal.php"],
  ["https://neuf.test/stalker_portal/c/", "https://neuf.test/stalker_portal/server/load.php"],
])("a portal that has moved to %s is asked there, and keeps the address that was typed", async (to, api) => {
  const { pathname } = new URL(api);
  const there = portal({ get_all_channels: [{ id: 1, cmd: "c" }] }, pathname);
  const asked: string[] = [];
  const moved =
    (to: string): PortalRequest =>
    async (url, headers) => {
      asked.push(new URL(url).origin);
      if (url.startsWith("https://neuf.test/")) return there.req(url, headers);
      return { ok: false, status: 403, body: "", url: to };
    };
  const s = source();
  const [channel] = await liveItems(moved(to), s);
  expect(channel!.url).toBe(streamRef(s, "c"));
  expect(await login(moved(to), s.url!, MAC)).toMatchObject({ api, token: "T1" });
  expect(asked.filter((origin) => origin !== "https://neuf.test")).toHaveLength(1);
  const safe = s.url!.replace("http:", "https:");
  await expect(login(moved(to.replace("https:", "http:")), safe, MAC)).rejects.toThrow("portail injoignable");
  expect(asked.filter((origin) => origin === "http://neuf.test")).toEqual([]);
});

test.each([
  [{ get_profile: { status: 2 } }, MAC, "portail : adresse MAC refusée ou bloquée"],
  [{ get_profile: { blocked: "1" } }, MAC, "portail : adresse MAC refusée ou bloquée"],
  [{ handshake: {} }, MAC, "portail : adresse MAC refusée ou bloquée"],
  [{ handshake: [] }, MAC, "portail : adresse MAC refusée ou bloquée"],
  [{ handshake: "html" }, MAC, "portail injoignable ou adresse non reconnue"],
  [{}, "12", "adresse MAC invalide (format 00:1A:79:XX:XX:XX)"],
])("a login that fails with %o for %s", async (answers, mac, message) => {
  await expect(login(portal(answers).req, source().url!, mac)).rejects.toThrow(message);
});

test("channels of a portal", async () => {
  const s = source();
  const data = [
    {
      id: 4,
      name: " Un ",
      tv_genre_id: 2,
      logo: "1.png",
      number: "7",
      xmltv_id: "un",
      cmd: "ffmpeg http://x/1",
      censored: 1,
    },
    { id: "5", tv_genre_id: "9", logo: "http://l/2.png", cmd: "c5" },
    { id: 6, name: "sans commande" },
  ];
  const p = portal({ get_genres: [{ id: "2", title: "Sport" }], get_all_channels: { data } });
  expect(await liveItems(p.req, s)).toEqual([
    {
      id: "b:k4",
      type: "live",
      name: "Un",
      group: "Sport",
      logo: "",
      num: 7,
      tvg: "un",
      url: streamRef(s, "ffmpeg http://x/1"),
      s: "b",
      adult: 1,
    },
    {
      id: "b:k5",
      type: "live",
      name: "Chaîne",
      group: "Chaînes",
      logo: "http://l/2.png",
      num: 0,
      tvg: "",
      url: streamRef(s, "c5"),
      s: "b",
    },
  ]);
  const marked = async (get_all_channels: object[]) =>
    (await liveItems(portal({ get_genres: [{ id: "2", censored: "1" }], get_all_channels }).req, s)).map(
      (c) => c.adult,
    );
  const [one, two] = data as [object, object];
  expect(await marked([{ ...one, censored: 0 }, two])).toEqual([1, undefined]);
  expect(await marked([one, { ...two, censored: 1 }, { ...two, id: 7 }])).toEqual(Array(3).fill(undefined));
  await expect(liveItems(portal({ get_all_channels: { data: [data[2]] } }).req, source())).rejects.toThrow(
    "aucune chaîne sur ce portail",
  );
});

test("the subscription behind a portal", async () => {
  const info = (main: unknown, more?: Partial<Source>) =>
    account(portal({ get_main_info: main }).req, { ...source(), ...more }, 9);
  expect(await info({ phone: "2030-05-01 10:00:00" })).toEqual({
    status: "Active",
    exp: Date.parse("2030-05-01T10:00:00"),
    maxc: 1,
    act: 0,
    at: 9,
  });
  const known = { status: "", exp: 0, maxc: 3, act: 0, at: 0 };
  expect(await info({ phone: "+32 470 00 00 00", end_date: "2030-05-01" }, { info: known })).toMatchObject({
    exp: Date.UTC(2030, 4, 1),
    maxc: 3,
  });
  expect(await info("html")).toBeNull();
});

test("an address is asked of the portal only when the command holds none", async () => {
  const s = source();
  const play = (p: { req: PortalRequest }, cmd: string) => resolve(p.req, streamRef(s, cmd));
  const quiet = portal({});
  expect(await resolve(quiet.req, "http://h.test/1.ts")).toBe("http://h.test/1.ts");
  expect(await play(quiet, "ffrt3 http://h.test/1|2.ts")).toBe("http://h.test/1|2.ts");
  expect(quiet.actions()).toBe("");

  const slow = portal({ create_link: (n: number) => ({ cmd: n > 1 ? "ffmpeg http://cdn.test/1?t=2" : "" }) });
  expect(await play(slow, "ffmpeg http://localhost/ch/1")).toBe("http://cdn.test/1?t=2");
  expect(slow.actions()).toBe("handshake get_profile create_link handshake get_profile create_link");
  expect(slow.asked.at(-1)!.url).toContain(`cmd=${encodeURIComponent("ffmpeg http://localhost/ch/1")}&`);
  await expect(
    play(portal({ create_link: { cmd: "file:///etc/passwd" } }), "http://h/?play_token="),
  ).rejects.toThrow("le portail n'a pas fourni le lien de la chaîne");
});

test("a damaged reference is no reference", () => {
  expect(parseRef("stalker:a|b")).toBeNull();
  expect(parseRef("stalker:%|b|c")).toBeNull();
});
