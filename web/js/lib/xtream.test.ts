/*
 * Feeds hand-written provider answers to the functions of `./xtream` and compares what comes out:
 * catalogue items, counts, refusals, notes on the subscription and addresses. The answers are
 * uneven on purpose, with numbers as strings, objects in place of arrays, null rows and error
 * objects. The tests share nothing but `source`, which makes a new account at each call, so a test
 * may write to its own.
 */
import { expect, test } from "vitest";
import type { Source } from "../types/catalog";
import { livePair, xtBase, xtCheck, xtCount, xtEmpty, xtInfo, xtItems } from "./xtream";

/**
 * User and password hold characters that the two kinds of address treat differently: in a path
 * `&`, `@` and `é` stay as they are, in the query they are encoded. The id "a" gives items without
 * a prefix, another id is put before theirs.
 */
const source = (id = "a"): Source => ({
  id,
  kind: "xt",
  name: "",
  at: 0,
  h: "http://h.test:80",
  u: "u é",
  p: "p&@/#?%",
});

test("what the provider marks as being for adults is marked, unless he marks nearly everything", () => {
  const rows = (...marks: unknown[]) => marks.map((is_adult, i) => ({ stream_id: i, is_adult }));
  // Marks are weighed list by list: two of four channels are marked and stay so, two of three
  // films are and lose it. The number 1 and the string "1" both count, and a `stream_id` of 0 is a
  // valid one.
  const items = xtItems(source(), { st: rows("1", 0, "0", 1), vs: rows("1", 1, 0) });
  expect(items.map((c) => c.adult)).toEqual([1, undefined, undefined, 1, ...Array(3).fill(undefined)]);
});

test("answers become items: channels, films, series, each in the order of its categories", () => {
  const items = xtItems(
    source("b"),
    {
      cats: [
        { category_id: "2", category_name: "Sport" },
        { category_id: 1, category_name: "Info" },
      ],
      st: [
        { stream_id: 9, name: 24, category_id: "77" },
        {
          stream_id: 8,
          name: "Un",
          category_id: "1",
          num: "4",
          tv_archive: "1",
          tv_archive_duration: "3",
          added: "1700000000",
          epg_channel_id: "un.fr",
        },
        null,
        { stream_id: "7", name: "Deux", category_id: 2, stream_icon: null },
        { name: "sans numéro" },
      ],
      vs: {
        "0": { stream_id: 5, name: "Dune", rating: "7.5" },
        "1": { stream_id: 6, name: "Heat", container_extension: "mkv" },
      },
      ss: [{ series_id: 3, name: "Lost", cover: "c", plot: [], release_date: "2004", last_modified: "0" }],
      sc: { user_info: { auth: 0 } },
    },
    { liveExt: "m3u8" },
  );
  // "Deux" comes first because its category does, though it stands later in the list; 9 goes last,
  // as no category has the number 77. The null row and the one without `stream_id` are dropped.
  // `sc` is an error object and has no categories, so the series is unsorted.
  expect(items.map((c) => [c.id, c.name, c.group, c.url])).toEqual([
    ["b:x7", "Deux", "Sport", "http://h.test:80/live/u%20é/p&@%2F%23%3F%25/7.m3u8"],
    ["b:x8", "Un", "Info", "http://h.test:80/live/u%20é/p&@%2F%23%3F%25/8.m3u8"],
    ["b:x9", "24", "Sans catégorie", "http://h.test:80/live/u%20é/p&@%2F%23%3F%25/9.m3u8"],
    ["b:v5", "Dune", "Sans catégorie", "http://h.test:80/movie/u%20é/p&@%2F%23%3F%25/5.mp4"],
    ["b:v6", "Heat", "Sans catégorie", "http://h.test:80/movie/u%20é/p&@%2F%23%3F%25/6.mkv"],
    ["b:s3", "Lost", "Sans catégorie", undefined],
  ]);
  expect(items[1]).toMatchObject({
    x: 8,
    num: 4,
    arch: 1,
    ad: 3,
    added: 1_700_000_000_000,
    tvg: "un.fr",
    logo: "",
  });
  // A plot that is an empty array becomes an empty text, and `release_date` is read because
  // `releaseDate` is absent.
  expect(items[5]).toMatchObject({ type: "serie", sid: 3, logo: "c", plot: "", year: "2004", added: 0 });
});

// An empty array is a list with 0 entries, while an object in which no value has one of the known
// numbers is no list at all and gives -1.
test.each([
  [[], 0],
  [[{ stream_id: 1 }], 1],
  [{ 1: { stream_id: 1 }, 2: { stream_id: 2 } }, 2],
  [{ user_info: { auth: 0 } }, -1],
  [{}, -1],
  [null, -1],
  ["<html>", -1],
])("entries of %o", (answer, n) => expect(xtCount(answer)).toBe(n));

test("an error answer makes no account", () => {
  expect(xtEmpty({ st: { error: "x" }, vs: [], ss: undefined })).toBe(true);
  expect(xtEmpty({ ss: { a: { series_id: 1 } } })).toBe(false);
});

// The login is looked at before the status, so `auth` "0" is refused even when the status says
// "Active". An absent `auth` is no refusal; then the status decides, in upper or lower case.
test.each([
  [{ auth: "0", status: "Active" }, "identifiants refusés par le serveur"],
  [{ auth: 0 }, "identifiants refusés par le serveur"],
  [{ auth: 1, status: "EXPIRED" }, "abonnement expiré"],
  [{ status: "Banned" }, "compte suspendu par le fournisseur"],
  [{ status: "Disabled" }, "compte désactivé"],
])("an account with %o is refused", (user_info, message) =>
  expect(() => xtCheck({ user_info })).toThrow(message),
);

test("what the provider says of the subscription", () => {
  // These two calls pass by not throwing: an active account, and an answer that is missing
  // altogether.
  xtCheck({ user_info: { auth: 1, status: "Active" } });
  xtCheck(null);
  const s = { ...source(), tz: "Europe/Paris" };
  const user_info = {
    status: "Active",
    exp_date: "1700000000",
    max_connections: "2",
    active_cons: "1",
    is_trial: "1",
  };
  xtInfo(s, { user_info }, 5);
  expect(s).toMatchObject({
    tz: "Europe/Paris",
    info: { status: "Active", exp: 1_700_000_000_000, maxc: 2, act: 1, trial: true, at: 5 },
  });
  // With `trial` false the key is left out entirely; a `trial: false` in the result would fail the
  // comparison. The earlier values aren't merged in, so what this answer lacks becomes 0 or empty.
  xtInfo(s, { user_info: { exp_date: null }, server_info: { timezone: "Asia/Tokyo" } }, 6, false);
  expect([s.tz, s.info]).toEqual(["Asia/Tokyo", { status: "", exp: 0, maxc: 0, act: 0, at: 6 }]);

  // A refused login says nothing of the subscription.
  s.info = { ...s.info!, exp: 9, maxc: 2 };
  // "Active" contradicts the refused login and is replaced, while `exp` and `maxc` stay from
  // before.
  xtInfo(s, { user_info: { auth: 0, status: "Active" } }, 7, false);
  expect(s.info).toEqual({ status: "Identifiants refusés", exp: 9, maxc: 2, act: 0, at: 7 });
});

test("addresses of an account", () => {
  expect(xtBase(source())).toBe(
    "http://h.test:80/player_api.php?username=u%20%C3%A9&password=p%26%40%2F%23%3F%25",
  );
  expect(livePair({ h: "http://h", u: "u", p: "p" }, 3, "m3u8")).toEqual([
    "http://h/live/u/p/3.m3u8",
    "http://h/live/u/p/3.ts",
  ]);
});
