/*
 * Measures what syncing costs with very large profiles, first in this process and then in a page.
 * `twins` feeds the merge and the packing directly. `fill` then loads the desktop page and puts
 * `__account` there, with which `run` syncs: a first time, then without news, then after
 * `elsewhere` has changed the document. The television gets its account from `television` before
 * its page starts, and `talk` waits on the counters kept there. They live in the page, so they are
 * zeroed before what they are to count.
 */
import type { Page } from "playwright-core";
import { FIRST } from "../test/provider/catalogue";
import { packState } from "../web/js/lib/packkeys";
import { docText } from "../web/js/lib/syncdoc";
import { hostOf } from "../web/js/lib/synckeys";
import { mergeAll } from "../web/js/lib/syncmerge";
import { KEY } from "../web/js/store";
import type { Gsync } from "../web/js/types/host";
import type { ProfileData, Profiles, SyncTransport } from "../web/js/types/sync";
import { type App, stored, withApp } from "./app";
import { timed } from "./sample";
import { type Bench, median } from "./table";

declare global {
  /** An account in the page itself: what is measured is the page's part. */
  var __account: SyncTransport & { text: string; reads: number; writes: number; looks: number };
  /** The same for a television, which joins it when it is told to. */
  var __google: { text: string; reads: number; writes: number; join(): void };
}

/** Three profiles with 20,000 hidden items each, 400 resume points and 10 lists of 200 items. */
const fill = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const { ctx } = __vyn;
    const { S } = ctx;
    const some = (from: number, n: number) => S.ch.slice(from, from + n);
    const record = (from: number) => {
      const at = Date.now();
      const films = S.ch.filter((c) => c.type === "film").slice(from, from + 400);
      return {
        fav: some(from, 100).map((c) => c.id),
        lists: Array.from({ length: 10 }, (_, i) => ({
          ...{ id: `l${i}`, name: `Liste ${i}` },
          ids: some(from + i * 300, 200).map((c) => c.id),
        })),
        pos: Object.fromEntries(films.map((c) => [c.url!, { t: 600, d: 6000, at, m: { id: c.id } }])),
        hist: some(from, 40).map((c) => ({ id: c.id, at })),
        hidK: some(from + 5000, 20_000).map(ctx.itemKey),
        hg: [],
      };
    };
    S.profiles = ["p0", "p1", "p2"].map((id) => ({ id, name: id, color: "#fff" }));
    // The first record goes into S itself, the other two into `pd`. Their hidden items start at
    // 5,000, 25,000 and 45,000 with 20,000 each, so the ranges meet without overlapping.
    Object.assign(S, record(0));
    S.pd = { p1: record(20_000), p2: record(40_000) };
    // Whoever goes through the catalogue passes here.
    const lastOne = S.ch.at(-1)!;
    // Worked out before the getter goes in, so reading `_k` later gives the same key and this call
    // isn't counted.
    const key = ctx.itemKey(lastOne);
    globalThis.__account = {
      ...{ id: "gdrive", text: "", reads: 0, writes: 0, looks: 0 },
      async read() {
        this.reads++;
        return this.text;
      },
      async write(text) {
        this.writes++;
        this.text = text;
        return true;
      },
    };
    const get = () => {
      __account.looks++;
      return key;
    };
    // The empty setter swallows an assignment, which would throw in strict code if there were only
    // a getter.
    Object.defineProperty(lastOne, "_k", { get, set() {}, enumerable: true });
    ctx.commit();
  });

const run = (page: Page): Promise<unknown> => page.evaluate(() => __vyn.ctx.Sync!.syncWith(__account, true));

/** What another device did: a film was watched, and a channel hidden. */
const elsewhere = (page: Page): Promise<void> =>
  page.evaluate(() => {
    // Needs a document with p0 in it, so an exchange must have gone before. The time in the film's
    // address and in the channel's key makes both new in each round.
    const doc = JSON.parse(__account.text);
    const now = Date.now();
    const d = doc.data.p0;
    d.pos[`http://films/${now}.mkv`] = { t: 60, d: 6000, at: now };
    d.hidAt = { [`C|L|elsewhere|${now}`]: now };
    __account.text = JSON.stringify({ ...doc, at: now });
  });

/** Two devices' records of one profile with 50,000 hidden marks and 400 resume points. */
function twins(): [Profiles, Profiles] {
  // Both devices have the same keys, so the merge has a pair to settle for each. `i` spreads the
  // resume points over 399 ms, less than the second between the devices: the latest of the first,
  // T − 601, is still older than the earliest of the second, T.
  const device = (at: number): Profiles => ({
    profiles: [{ id: "p0", name: "", color: "" }],
    data: {
      p0: {
        hidAt: Object.fromEntries(Array.from({ length: 50_000 }, (_, i) => [`C|F|tv.example|${i}`, at])),
        pos: Object.fromEntries(
          Array.from({ length: 400 }, (_, i) => [`http://tv.example/${i}.mkv`, { t: 1, d: 2, at: at + i }]),
        ),
      },
    },
  });
  return [device(Date.now() - 1000), device(Date.now())];
}

/** What is put before the television's page: an account with this document, and a device that hid these items alone. */
function television({ key, text, hidden }: { key: string; text: string; hidden: string[] }): void {
  // Runs in the page ahead of its own scripts and is sent there as text, so it can use nothing of
  // this module but its argument. The state under `key` must have been saved already, or the parse
  // throws.
  const state = JSON.parse(localStorage[key]);
  localStorage[key] = JSON.stringify({ ...state, tvHidK: hidden });
  let signedIn = false;
  let onAuth: Parameters<NonNullable<Gsync["onAuth"]>>[0];
  const google = {
    ...{ text, reads: 0, writes: 0 },
    join() {
      signedIn = true;
      onAuth({ ok: true });
    },
  };
  globalThis.__google = google;
  // Each reading of `gsync` makes a new object, so what the page strikes from one is there again
  // in the next. The text, the counters, `signedIn` and `onAuth` lie outside it and are shared.
  const host = (): Gsync => ({
    status: async () => ({ signedIn }),
    async get() {
      google.reads++;
      return google.text;
    },
    async put(next) {
      google.writes++;
      google.text = next;
      return true;
    },
    onAuth: (f) => void (onAuth = f),
  });
  // The page takes away from what it finds what its own host can't do.
  Object.defineProperty(Window.prototype, "gsync", { get: host, set() {} });
}

/** Three profiles of which each hid 20,000 films, 400 of them begun, with 10 lists of 200 films. */
function household(host: string): string {
  const film = (i: number) => `F|${host}|${FIRST.films + i}`;
  const at = Date.now() - 60_000;
  const films = (from: number, n: number) => Array.from({ length: n }, (_, i) => film(from + i));
  const map = <T>(keys: string[], value: (key: string) => T) =>
    Object.fromEntries(keys.map((key) => [key, value(key)]));
  // The films begun are the first 400 of the hidden ones. List entries are dealt out by `i % 10`:
  // films 0, 10, 20 and so on go to l0, which makes 200 for each of the ten lists.
  const record = (from: number): ProfileData => ({
    hidAt: map(
      films(from, 20_000).map((key) => `C|${key}`),
      () => at,
    ),
    pos: map(
      films(from, 400).map((key) => `http://films/${key}.mkv`),
      () => ({ t: 600, d: 6000, at }),
    ),
    lm: map(
      Array.from({ length: 10 }, (_, i) => `l${i}`),
      (n) => ({ n, at, del: 0 }),
    ),
    li: map(
      films(from, 2000).map((key, i) => `l${i % 10}\u0001${key}`),
      () => [1, at],
    ),
  });
  const ids = ["p0", "p1", "p2"];
  const profiles = ids.map((id) => ({ id, name: id, color: "#fff" }));
  const data = Object.fromEntries(ids.map((id, i) => [id, record(i * 20_000)]));
  return docText({ v: 1, at, app: "vyn-tv", profiles, data });
}

/** Has the television talk to the account `until` there was this, and do what follows in `ms`. */
async function talk(page: Page, act: () => void, until: "reads" | "writes", ms: number): Promise<void> {
  // Nothing is answered: the text would take longer than the run.
  await page.evaluate(() => void Object.assign(__google, { reads: 0, writes: 0 }));
  await page.evaluate(act);
  // A count of 0 is falsy, so this waits for the first read or write after the reset; had the old
  // counts stayed, it could return at once.
  await page.waitForFunction((what) => __google[what], until);
  await page.waitForTimeout(ms);
}

async function joining(app: App, add: Parameters<Bench>[0]): Promise<void> {
  let { page } = app;
  const CARD = "#view #pg-home .rw .card";
  await page.waitForSelector(CARD);
  await stored(page);
  await app.calm();
  const host = hostOf(await page.evaluate((key) => JSON.parse(localStorage[key]).srcs[0].h, KEY));
  // These films run from 10,000 to 29,999, and those of p0 in the document from 0 to 19,999: half
  // are hidden there already, half are not.
  const hidden = Array.from({ length: 20_000 }, (_, i) => `F|${host}|${FIRST.films + 10_000 + i}`);
  await app.restart(CARD, (page) =>
    page.addInitScript(television, { key: KEY, text: household(host), hidden }),
  );
  // Taken from `app` again, so that what follows uses the page that it holds after the restart.
  ({ page } = app);
  await app.calm();
  add({
    what: "TV, qui rejoint un compte de 3 profils de 20 000 éléments masqués, arrêt",
    value: await app.heaviest(() => talk(page, () => __google.join(), "writes", 3000)),
    unit: "ms",
    limit: 50,
  });
  const resume = () => globalThis.__andEmit("power:event", "resume");
  await talk(page, resume, "reads", 5000);
  await app.calm();
  const quiet: number[] = [];
  for (let i = 0; i < 5; i++) quiet.push(await app.heaviest(() => talk(page, resume, "reads", 300)));
  add({ what: "… sans nouvelles, arrêt", value: median(quiet), unit: "ms", limit: 8 });
  // `talk` zeroes the counters each time, so these are from the last of the five rounds alone: the
  // limit of 1 leaves room for the one read that it waits for, and for no write.
  const { reads, writes } = await page.evaluate(() => ({ ...__google }));
  add({ what: "… demandes au compte, documents écrits", value: reads + writes, unit: "", limit: 1 });
}

const bench: Bench = async (add) => {
  const [a, b] = twins();
  const merged = median([0, 1, 2, 3, 4].map(() => timed(() => mergeAll(a, b))));
  add({ what: "Deux appareils, 50 000 éléments masqués : réunir", value: merged, unit: "ms", limit: 100 });
  const { p0 } = b.data;
  const packed = median([0, 1, 2, 3, 4].map(() => timed(() => packState(p0))));
  const size = (v: unknown) => JSON.stringify(v).length / 1024;
  const note = `${size(p0).toFixed(0)} Ko deviennent ${size(packState(p0)).toFixed(0)} Ko`;
  add({ what: "… les enregistrer sous forme courte", value: packed, unit: "ms", limit: 50, note });

  await withApp("pc", 100_000, async (app) => {
    const { page } = app;
    await page.waitForSelector("#chs .c[data-id]");
    await stored(page);
    await app.calm();
    await fill(page);
    await app.calm();
    const first = await app.heaviest(() => run(page));
    const bytes = await page.evaluate(() => __account.text.length / 1e6);
    add({
      what: "PC, 3 profils de 20 000 éléments masqués : premier échange, arrêt",
      value: first,
      unit: "ms",
      limit: 50,
      note: `un document de ${bytes.toFixed(1)} Mo`,
    });

    // One more exchange goes unmeasured before the counters are zeroed, so that they cover the
    // five quiet rounds and nothing earlier.
    await run(page);
    await app.calm();
    await page.evaluate(() => Object.assign(__account, { reads: 0, writes: 0, looks: 0 }));
    const quiet: number[] = [];
    for (let i = 0; i < 5; i++) quiet.push(await app.heaviest(() => run(page)));
    add({ what: "… sans nouvelles, arrêt", value: median(quiet), unit: "ms", limit: 8 });
    const { reads, writes, looks } = await page.evaluate(() => ({ ...__account }));
    add({ what: "… demandes au compte", value: reads / 5, unit: "", limit: 1 });
    // Summed over the five rounds, not averaged: a single write, or one look at the last item's
    // key, is enough to exceed 0.
    add({ what: "… documents écrits, parcours du catalogue", value: writes + looks, unit: "", limit: 0 });

    const news: number[] = [];
    for (let i = 0; i < 5; i++) {
      await elsewhere(page);
      // The change is made and has settled before the measurement starts, so the cost of rewriting
      // the text in the page stays out of it.
      await app.calm();
      news.push(await app.heaviest(() => run(page)));
    }
    add({ what: "… avec des nouvelles, arrêt", value: median(news), unit: "ms", limit: 50 });
  });
  await withApp("tv", 100_000, (app) => joining(app, add));
};

export default bench;
