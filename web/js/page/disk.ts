let opened: Promise<IDBDatabase> | undefined;

function open(): Promise<IDBDatabase> {
  opened ??= new Promise((done, failed) => {
    const ask = indexedDB.open("vyn-disk", 1);
    ask.onupgradeneeded = () => ask.result.createObjectStore("k", { autoIncrement: true });
    ask.onerror = failed;
    ask.onsuccess = () => done(ask.result);
  });
  return opened;
}

/**
 * The same data in a blob that lies on the disk, or the given one where that can't be. What a page makes itself
 * browsers hold in memory, up to gigabytes. The room on the disk is free again once nobody holds the blob.
 */
export async function toDisk(blob: Blob): Promise<Blob> {
  try {
    const db = await open();
    const inStore = <T>(work: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> =>
      new Promise((done, failed) => {
        const tx = db.transaction("k", "readwrite");
        const ask = work(tx.objectStore("k"));
        tx.oncomplete = () => done(ask.result);
        tx.onabort = failed;
      });
    const key = await inStore((store) => store.add(blob));
    return await inStore((store) => {
      const stored = store.get(key);
      // The browser keeps the file for as long as a blob stands for it, and no longer.
      stored.onsuccess = () => store.delete(key);
      return stored;
    });
  } catch {
    return blob;
  }
}
