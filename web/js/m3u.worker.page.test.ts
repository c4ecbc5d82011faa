import { expect, test } from "vitest";
import { parseInWorker } from "../common/sources/m3u.client";
import { parseM3U } from "./lib/m3u";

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

test("each line of a playlist is read in its own charset: one broken name changes no other", async () => {
  const latin = (text: string) => Uint8Array.from(text, (c) => c.charCodeAt(0));
  const parts = [
    "#EXTM3U\n#EXTINF:-1,Télé 1\nhttp://h.test/1\n",
    latin("#EXTINF:-1,Télé 2\nhttp://h.test/2\n"),
  ];
  const names = async (file: Blob) => (await parseInWorker(file)).map((c) => c.name);
  expect(await names(new Blob(parts))).toEqual(["Télé 1", "Télé 2"]);
  const czech = new Response(latin("#EXTM3U\n#EXTINF:-1,\xc8T 1\nhttp://h.test/1\n"), {
    headers: { "content-type": "text/plain; charset=ISO-8859-2" },
  });
  expect(await names(await czech.blob())).toEqual(["ČT 1"]);
});
