import "./patient";
import { standStill } from "./still";

/* Test files share a browser: each begins on a device that remembers nothing. */
localStorage.clear();
for (const { name } of await indexedDB.databases()) {
  const gone = indexedDB.deleteDatabase(name!);
  await new Promise((done, failed) => {
    gone.onsuccess = done;
    gone.onerror = failed;
  });
}

standStill();
