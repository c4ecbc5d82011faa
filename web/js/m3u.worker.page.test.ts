import { expect, test } from "vitest";
import { parseM3U } from "./lib/m3u";
import { parseInWorker } from "./m3u.client";

test("a playlist comes back from the worker as the page would parse it, as text and as a file", async () => {
  const text = Array.from(
    { length: 4500 },
    (_, i) => `#EXTINF:-1 group-title="Été",Chaîne ${i}\nhttp://h.test/${i}\n`,
  ).join("");
  const want = parseM3U(text);
  expect(await parseInWorker(text)).toEqual(want);
  expect(await parseInWorker(new Blob([text]))).toEqual(want);
  expect(await parseInWorker("")).toEqual([]);
});
