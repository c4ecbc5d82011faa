import type { Page } from "playwright-core";
import { packState } from "../web/js/lib/packkeys";
import { mergeAll } from "../web/js/lib/syncmerge";
import type { Profiles, SyncTransport } from "../web/js/types/sync";
import { stored, withApp } from "./app";
import { timed } from "./sample";
import { type Bench, median } from "./table";

declare global {
  /** An account in the page itself: what is measured is the page's part. */
  var __account: SyncTransport & { text: string; reads: number; writes: number; looks: number };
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
    Object.assign(S, record(0));
    S.pd = { p1: record(20_000), p2: record(40_000) };
    // Whoever goes through the catalogue passes here.
    const lastOne = S.ch.at(-1)!;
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
    Object.defineProperty(lastOne, "_k", { get, set() {}, enumerable: true });
    ctx.commit();
  });

const run = (page: Page): Promise<unknown> => page.evaluate(() => __vyn.ctx.Sync!.syncWith(__account, true));

/** What another device did: a film was watched, and a channel hidden. */
const elsewhere = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const doc = JSON.parse(__account.text);
    const now = Date.now();
    const d = doc.data.p0;
    d.pos[`http://films/${now}.mkv`] = { t: 60, d: 6000, at: now };
    d.hidAt = { [`C|L|elsewhere|${now}`]: now };
    __account.text = JSON.stringify({ ...doc, at: now });
  });

/** Two devices' records of one profile with 50,000 hidden marks and 400 resume points. */
function twins(): [Profiles, Profiles] {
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

    await run(page);
    await app.calm();
    await page.evaluate(() => Object.assign(__account, { reads: 0, writes: 0, looks: 0 }));
    const quiet: number[] = [];
    for (let i = 0; i < 5; i++) quiet.push(await app.heaviest(() => run(page)));
    add({ what: "… sans nouvelles, arrêt", value: median(quiet), unit: "ms", limit: 8 });
    const { reads, writes, looks } = await page.evaluate(() => ({ ...__account }));
    add({ what: "… demandes au compte", value: reads / 5, unit: "", limit: 1 });
    add({ what: "… documents écrits, parcours du catalogue", value: writes + looks, unit: "", limit: 0 });

    const news: number[] = [];
    for (let i = 0; i < 5; i++) {
      await elsewhere(page);
      await app.calm();
      news.push(await app.heaviest(() => run(page)));
    }
    add({ what: "… avec des nouvelles, arrêt", value: median(news), unit: "ms", limit: 50 });
  });
};

export default bench;
