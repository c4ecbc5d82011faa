import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Face } from "../../host/room";
import { ENTERED, placesAt, startOutside } from "../outside";
import { type Provider, startProvider, viewer } from "../provider";
import { sameMachine } from "./machine";
import { NOW, stopDate } from "./now";
import { VARIANTS } from "./variants";

/*
 * One device of the tour, in a process of its own: a built program, of whatever commit, with the sample provider and
 * the outside services of this one. It takes them for those of its own demonstration.
 */

const [main = "", face, variant = "", port = ""] = process.argv.slice(2) as [string, Face, string, string];

/** Names without a mark, or with nothing else. There are enough of them for a list that moves. */
const PLAIN = [
  ..."LCQ,BMF TV,W12,K,4K,Arcadie,6nema,TF+1,L'Équerre,Franche 4,Franche 4 FHD,Télé 13e Rue".split(","),
  ...Array.from(
    { length: 28 },
    (_, i) => `Faubourg ${String.fromCharCode(65 + (i % 26))}${i > 25 ? " bis" : ""}`,
  ),
];

/** So are providers called, wherever they really are. */
const PROVIDER = "tele.example";
const LIST = "liste.example";

async function playlist(): Promise<string> {
  const text = `#EXTM3U\n${PLAIN.map(
    (name, i) => `#EXTINF:-1 group-title="Ma liste",${name}\nhttp://${LIST}/live/${i}.ts\n`,
  ).join("")}`;
  const server = createServer((req, res) => {
    // Streams never come: what they show would be another picture each time.
    if (req.url?.startsWith("/live/")) return;
    if (req.url === "/tv.m3u") res.end(text);
    else res.writeHead(404).end();
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  server.unref();
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const state = (provider: Provider): object => {
  const { state, options } = VARIANTS[variant]!;
  const past = viewer(provider, ENTERED) as { o: object };
  const srcs = [
    { id: "b", kind: "m3u", name: "Ma liste", url: `http://${LIST}/tv.m3u`, at: 0 },
    { id: "a", kind: "xt", name: "Télé", ...provider.account, at: 0 },
  ];
  const o = { ...past.o, padHint: 1, v548: 1, tipsOff: true, ...options };
  return { ...past, srcs, ...state, o };
};

// It never outlives the tour.
process.stdin.resume().once("close", () => process.exit());
stopDate(NOW);
sameMachine();
const list = await playlist();
const real = await startProvider({ size: 400, ffmpeg: false });
for (const path of ["/live/", "/movie/", "/series/", "/timeshift/", "/hls/"])
  await real.fail({ how: "silence", path });
const provider = { ...real, account: { ...real.account, h: `http://${PROVIDER}` } };

/** What a program's own demonstration asks for: `furnish.ts` has it look here. */
Object.assign(globalThis, {
  tourHouse: {
    ENTERED,
    startOutside,
    placesAt: (info: Parameters<typeof placesAt>[0]) => ({
      ...placesAt(info),
      [PROVIDER]: real.url,
      [LIST]: list,
    }),
    startProvider: async () => provider,
    viewer: () => state(provider),
  },
});
const program = (await import(/* @vite-ignore */ main)) as typeof import("../../host/main");
await program.main(["demo", ...(face === "tv" ? ["--tv"] : []), "--no-open", "--port", port]);
