import { vi } from "vitest";

/* A busy machine is slow, not wrong: a second is too short a wait. */
const { waitFor } = vi;
vi.waitFor = (f, options = 10_000) => waitFor(f, options);

/* Test files share a browser: each begins on a device that remembers nothing. */
localStorage.clear();
for (const { name } of await indexedDB.databases()) {
  const gone = indexedDB.deleteDatabase(name!);
  await new Promise((done, failed) => {
    gone.onsuccess = done;
    gone.onerror = failed;
  });
}
