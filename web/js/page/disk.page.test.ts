/*
 * Writes blobs to the real database through toDisk, then reads them back and counts what is left.
 */
import { expect, test } from "vitest";
import { toDisk } from "./disk";

test("data on the disk can be read after its place was given back", async () => {
  const blobs = await Promise.all(["a", "b"].map((text) => toDisk(new Blob([text.repeat(200_000)]))));
  await toDisk(new Blob(["c"]));
  expect((await Promise.all(blobs.map((b) => b.text()))).map((t) => [t.length, t[0]])).toEqual([
    [200_000, "a"],
    [200_000, "b"],
  ]);
  const db = await new Promise<IDBDatabase>((done) => {
    // toDisk has already made the store, so no version is needed here.
    const ask = indexedDB.open("vyn-disk");
    ask.onsuccess = () => done(ask.result);
  });
  // toDisk answers after its delete is complete.
  const left = db.transaction("k").objectStore("k").count();
  await new Promise((done) => {
    left.onsuccess = done;
  });
  expect(left.result).toBe(0);
  db.close();
});
