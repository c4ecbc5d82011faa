import "./patient";
import { standStill } from "./still";

/** Once in some thousand runs, Chromium loses a request to its database. Here no test's second try would mend that. */
async function answered<T>(ask: () => Promise<T>): Promise<T> {
  for (;;) {
    const late = new Promise<undefined>((done) => setTimeout(done, 10_000));
    const found = await Promise.race([ask().then((answer) => ({ answer })), late]);
    if (found) return found.answer;
  }
}

const remove = (name: string) =>
  new Promise<void>((done, failed) => {
    const gone = indexedDB.deleteDatabase(name);
    gone.onsuccess = () => done();
    gone.onerror = failed;
  });

/* Test files share a browser: each begins on a device that remembers nothing. */
localStorage.clear();
for (const { name } of await answered(() => indexedDB.databases())) await answered(() => remove(name!));

standStill();
