/*
 * Runs the guide code of the started app against a test provider and checks what is shown, stored
 * and asked for. `subscribe` puts a fresh account and its channels into the shared store `S`; a
 * test then loads through `refreshEPG` or `loadEPG` and reads the result back from `ctx` and `S`.
 * Hooks reset the guide and its main options before a test, and real time and the provider's
 * faults after it. Everything else in `S` carries over, so a test that changes profiles or merging
 * puts them back itself.
 */
import { afterEach, beforeAll, beforeEach, expect, inject, it, vi } from "vitest";
import { answer, desktop, reset } from "../../../test/desktop";
import { remote } from "../../../test/provider/remote";
import { read } from "../../../test/read";
import { shortOf } from "../../common/guide/programmes";
import { newPin } from "../lib/pin";
import { DAY, HOUR } from "../lib/units";
import { xtBase } from "../lib/xtream";
import { idbGet, idbSetMany, S } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import type { GuideMaps } from "../types/guide";
import { $ } from "../util";
import type { Ctx } from "./ctx";
import { epgCovers } from "./guide/keep";
import { setCatalogue } from "./state";

const provider = remote(inject("provider"));
/**
 * Gives every call a user name of its own, such as `demo-guide1-s100`, so faults and request
 * counts, which go by user, don't mix between tests.
 */
let account = 0;

/** A new account of the provider, with its channels as the catalogue. */
async function subscribe(words = ""): Promise<CatalogItem[]> {
  const { h, p } = inject("provider").account;
  const u = `demo-guide${++account}${words}-s100`;
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h, u, p }];
  const list = (await ctx.apiGet(`${xtBase(S.srcs[0]!)}&action=get_live_streams`, "j")) as {
    stream_id: number;
    name: string;
    epg_channel_id: string | null;
  }[];
  // A channel without a guide id gets an empty `tvg`; the filter at the end leaves it out of the
  // answer, though it stays in the catalogue.
  const items = list.map((c) => ({
    id: `x${c.stream_id}`,
    name: c.name,
    tvg: c.epg_channel_id ?? "",
    x: c.stream_id,
    logo: "",
    group: "TV",
  }));
  setCatalogue(items);
  return S.ch.filter((c) => c.tvg && ctx.visible(c));
}

let ctx: Ctx;
beforeAll(async () => {
  ctx = await desktop();
});
beforeEach(async () => {
  // Failures and offsets left by one test would steer the loads of the next.
  Object.assign(S, { eu: "", o: { ...S.o, epgFail: {}, epgAuto: 0, epgSync: undefined }, epgMap: undefined });
  await ctx.clearEPG();
});
afterEach(async () => {
  vi.useRealTimers();
  // Healing goes by the first source, so a test that puts another in front has to take it away
  // again.
  const user = S.srcs[0]?.u;
  if (user) await provider.heal(user);
});

const titles = (list: CatalogItem[]) => list.map((c) => ctx.nowOf(c)?.t);

it("shows what is on, and still does after a restart", async () => {
  const channels = await subscribe();
  await ctx.refreshEPG("manual");
  expect(epgCovers()).toBe(true);
  const on = titles(channels);
  expect(on.filter(Boolean).length).toBeGreaterThan(channels.length * 0.9);
  // Loading doesn't wait for the guide to be written, hence the polling; a missing record counts
  // as empty.
  await vi.waitUntil(async () => Object.keys((await idbGet<GuideMaps>("epg"))?.E ?? {}).length, 5000);
  expect(await idbGet("epg")).toMatchObject({ v: 2, E: ctx.E });
});

it("goes when it is emptied, from a storage without room too", async () => {
  await idbSetMany({ epg: { v: 2, E: { a: [] }, N: {} } });
  // Only `put` fails, as in a full storage, so emptying the guide must not depend on a write.
  const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("", "QuotaExceededError");
  });
  await ctx.clearEPG();
  put.mockRestore();
  expect(await idbGet("epg")).toBeUndefined();
});

it.each([
  ["an error page", { how: "page" }],
  ["a refusal", { how: "refuse", status: 403 }],
  ["a connection that breaks half-way", { how: "half" }],
] as const)("keeps the guide when the provider answers with %s", async (_, trouble) => {
  await subscribe();
  await ctx.refreshEPG("force");
  const before = ctx.E;
  const since = S.elast;
  // Without this, the comparison of `S.elast` below would also hold if nothing had ever loaded.
  expect(since).toBeGreaterThan(0);
  await provider.fail({ ...trouble, user: S.srcs[0]!.u, path: "xmltv" });
  await ctx.refreshEPG("manual");
  // Compares identity: a failed run must not even swap the guide for an equal one.
  expect(ctx.E).toBe(before);
  expect(S.elast).toBe(since);
  expect(JSON.stringify([S.epgBad, S.o.epgFail])).not.toContain(`password=${S.srcs[0]!.p}`);
});

it("keeps what a lost guide had brought when another one comes", async () => {
  const channels = await subscribe("-s300");
  await ctx.refreshEPG("force");
  // The test may go on into the next programme.
  const now = Date.now();
  const on = () => channels.map((c) => ctx.epgOf(c).find((p) => p.s <= now && p.e > now)?.t);
  const before = on();
  await provider.fail({ how: "page", user: S.srcs[0]!.u, path: "xmltv" });
  S.eu = `${inject("provider").guide}?c=3&p=600`;
  await ctx.refreshEPG("manual");
  const [served, ...others] = Object.values(S.o.epgCov!);
  expect(others).toEqual([]);
  // The new guide serves under half of the channels, so the unchanged titles below can only come
  // from the lost one.
  expect(served!.n).toBeLessThan(served!.of / 2);
  expect(on()).toEqual(before);
});

it("finds out that the guide is an hour late, and fills its gaps from the provider in exact time", async () => {
  const channels = await subscribe("-shift60");
  await ctx.refreshEPG("force");
  const check = await ctx.epgVerify(true);
  // The offset is in minutes: a programme that the guide puts at 21:00 really starts at 20:00,
  // hence -60.
  expect(check).toMatchObject({ sure: true, off: -60, bad: 0 });
  const known = channels.find((c) => ctx.nowOf(c))!;
  // Same stream as the known channel, but no guide id and another name, so its programmes have to
  // come from the provider.
  const lone = { ...known, id: "lone", name: "Chaîne locale", tvg: "" };
  for (const c of [known, lone]) {
    const [now] = await shortOf(c);
    await vi.waitUntil(() => ctx.nowOf(c), 5000);
    expect(ctx.nowOf(c)).toMatchObject({ s: now!.s, t: now!.t });
  }

  // What the provider told lasts for some hours only.
  const asked = async () =>
    (await provider.asked(S.srcs[0]!.u)).filter((a) => a.path.includes("short_epg")).length;
  const before = await asked();
  // Only `Date` is faked: the timers behind `waitUntil` must go on running.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 48 * HOUR });
  // Called for its effect: reading a channel whose answer is too old makes the app ask again.
  ctx.nowOf(lone);
  await vi.waitUntil(async () => (await asked()) > before, 5000);
});

it("finds that out from an account whose channels stand behind those of a portal", async () => {
  const channels = await subscribe("-shift60");
  const portal: Source = { id: "p", kind: "stk", name: "", at: 0, on: true, url: "http://portal.test/c/" };
  S.srcs = [portal, ...S.srcs];
  Object.assign(S.o, { merge: "hide" });
  // The portal's copies come first and lack `x`, so merging hides the account's channels behind
  // entries that can't be checked through the account.
  setCatalogue([...channels.map(({ x, ...c }) => ({ ...c, id: `p:${c.id}`, s: "p" })), ...channels]);
  expect(S.ch.filter((c) => ctx.visible(c) && c.s !== "p")).toEqual([]);
  await ctx.refreshEPG("force");
  expect(await ctx.epgVerify(true)).toMatchObject({ sure: true, off: -60 });
  // The account must be first again for the healing after the test, and `merge` isn't reset by the
  // hooks.
  S.srcs = S.srcs.slice(1);
  Object.assign(S.o, { merge: "show" });
});

it("loads once for all who ask during a run, and never by itself when the user turned that off", async () => {
  await subscribe();
  const loads = async () =>
    (await provider.asked(S.srcs[0]!.u)).filter((a) => a.path.includes("xmltv")).length;
  // The calls by hand find a run with the same links and await its end instead of starting
  // another.
  await Promise.all([ctx.refreshEPG("auto"), ctx.refreshEPG("manual"), ctx.refreshEPG("force")]);
  expect(await loads()).toBe(1);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 24 * HOUR });
  // Zero turns automatic loads off once there is a guide, however old it is.
  S.ei = 0;
  await ctx.refreshEPG("auto");
  expect(await loads()).toBe(1);
  S.ei = 6;
  await ctx.refreshEPG("auto");
  expect(await loads()).toBe(2);
});

it("loads a guide that serves few channels no more often than others, while links and sources stay the same", async () => {
  await subscribe("-s300");
  // This source has no address, which leaves `S.eu` as the only guide link.
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 1, on: true }];
  S.eu = `${inject("provider").guide}?c=1&p=600`;
  await ctx.refreshEPG("manual");
  expect(epgCovers()).toBe(false);
  const installed = async (minutes: number) => {
    // `Date.now()` is already the faked clock from the second call on, so the steps add up: 10,
    // 20, 30, then 390 minutes.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + minutes * 60_000 });
    const before = S.elast;
    await ctx.refreshEPG("auto");
    return S.elast !== before;
  };
  expect(await installed(10)).toBe(false);
  S.srcs = [...S.srcs, { id: "b", kind: "m3u", name: "", at: 1, on: true }];
  expect(await installed(10)).toBe(true);
  expect(await installed(10)).toBe(false);
  expect(await installed(6 * 60)).toBe(true);
});

it("gives a link up for a day only when it fails for hours", async () => {
  await subscribe();
  await provider.fail({ how: "refuse", status: 403, user: S.srcs[0]!.u, path: "xmltv" });
  const strikes = [];
  // The steps add up to 0, 2, 7, 67 and 128 minutes. A failure counts only an hour or more after
  // the last counted one: 2 and 7 are too close to 0, 67 makes two, and 128, 61 minutes later,
  // makes three.
  for (const minutes of [0, 2, 5, 60, 61]) {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + minutes * 60_000 });
    await ctx.refreshEPG("force");
    strikes.push(...Object.values(S.o.epgFail!).map((f) => f.n));
  }
  expect(strikes).toEqual([1, 1, 1, 2, 3]);
});

it("removes a link that has failed for days when somebody wants it who may: no child does it alone", async () => {
  const link = `${location.origin}/none.xml`;
  // Four days pass the three after which removal is offered, and `n: 1` stays below the count that
  // pauses a link.
  const at = Date.now() - 4 * DAY;
  reset({
    eu: link,
    pin: await newPin("1234"),
    o: { ...S.o, epgAsked: {}, epgFail: { [link]: { n: 1, at, since: at } } },
  });
  S.profiles[0]!.kids = true;
  await ctx.refreshEPG("manual");
  await vi.waitFor(() => expect(read($("#askT"))).toBe("Lien du guide en panne"));
  await answer();
  // A yes alone removes nothing: the PIN comes first.
  expect(S.eu).toBe(link);
  await vi.waitFor(() => expect(read($("#askM"))).toBe("Code PIN pour gérer les sources"));
  await answer("1234");
  await vi.waitFor(() => expect(S.eu).toBe(""));
  reset();
});

it("takes a guide from a file, and refuses one without programmes", async () => {
  const [c] = await subscribe();
  // Leaves the 14 digits YYYYMMDDHHmmss, in UTC.
  const stamp = (t: number) => new Date(t).toISOString().replace(/\D/g, "").slice(0, 14);
  const file = (channel: string) =>
    new Blob([
      `<tv><channel id="${channel}"/><programme start="${stamp(Date.now() - HOUR)}" stop="${stamp(Date.now() + HOUR)}" channel="${channel}"><title>Le film</title></programme></tv>`,
    ]);
  // A file load waits for runs only, not for another file, so these two overlap: the later wins
  // and the earlier rejects.
  const both = await Promise.allSettled([ctx.loadEPG(file(c!.tvg)), ctx.loadEPG(file(c!.tvg))]);
  expect(both.map((x) => x.status)).toEqual(["rejected", "fulfilled"]);
  // One that is being loaded meanwhile would take its place.
  const run = ctx.refreshEPG("force");
  await ctx.loadEPG(file(c!.tvg));
  await run;
  // The run ended without a failed link, so the file waited for it rather than breaking it off.
  expect(S.epgBad).toBeNull();
  expect(ctx.nowOf(c!)?.t).toBe("Le film");
  // A file without programmes is refused before anything is installed, so the film stays.
  await expect(ctx.loadEPG(new Blob(["<html></html>"]))).rejects.toThrow("aucun programme");
  expect(ctx.nowOf(c!)?.t).toBe("Le film");
});
