/*
 * Measures what a recording costs in processor time and in memory. The provider is a child
 * process, so its own work stays out of `process.cpuUsage()` and `process.memoryUsage()`. It gets
 * its clip over stdin and answers with a port; then one recording runs at the pace of a live
 * channel, and once that is stopped, another takes an hour's worth as fast as it can.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { room as config } from "../host/ops/config";
import { room as recorder } from "../host/ops/recorder";
import { startHost } from "../test/host";
import { media } from "../test/provider/media";
import { type Bench, median } from "./table";

/** A provider in a process of its own: "/live" sends 8 Mbit/s, "/hour" an hour of it at once. It says its port. */
const PROVIDER = `
const { once } = require("events"); const parts = [];
process.stdin.on("data", (b) => { parts.push(b); }).on("end", () => {
  const clip = Buffer.concat(parts);
  const server = require("http").createServer(async (req, res) => {
    let at = 0; const closed = once(res, "close");
    const next = (n) => { const from = at % clip.length; const b = clip.subarray(from, from + n); at += b.length; return b; };
    if (req.url === "/live") {
      const timer = setInterval(() => res.write(next(40_000)), 40);
      return res.once("close", () => clearInterval(timer));
    }
    while (at < 3.6e9 && !res.destroyed)
      if (!res.write(next(1 << 18))) await Promise.race([once(res, "drain"), closed]);
  }).listen(0, "127.0.0.1", () => console.log(server.address().port));
});`;

const SECONDS = 3;

const bench: Bench = async (add) => {
  const child = spawn(process.execPath, ["-e", PROVIDER], { stdio: ["pipe", "pipe", "inherit"] });
  const loop = await media(undefined, "").live("plain");
  // The provider starts to listen only when its input ends, so this has to come before the wait
  // for the port.
  child.stdin.end(Buffer.concat(Array.from({ length: 40 }, (_, i) => loop.render(i))));
  const [port] = await once(child.stdout, "data");
  const host = await startHost({ rooms: { config, recorder } });
  const record = (path: string) =>
    host.call("rec:start", { id: path, url: `http://127.0.0.1:${Number(port)}/${path}`, name: path });
  // An empty list counts as 0 bytes, so the loops below go on waiting.
  const bytes = async () => ((await host.call("rec:list")) as { bytes: number }[])[0]?.bytes ?? 0;
  try {
    await record("live");
    // The program has long been running when a recording is. A young one tidies its memory up some 8 seconds after its start.
    await sleep(12_000);
    const shares: number[] = [];
    for (let i = 0; i < 5; i++) {
      const before = process.cpuUsage();
      await sleep(SECONDS * 1000);
      const { user, system } = process.cpuUsage(before);
      // `cpuUsage` counts microseconds: 60,000 of them in 3 seconds are 20,000 a second, which
      // gives 2, the limit in %.
      shares.push((user + system) / SECONDS / 10_000);
    }
    await host.call("rec:stop", "live");
    add({
      what: "Enregistrement à 8 Mbit/s : part d'un cœur, %",
      value: median(shares),
      unit: "",
      limit: 2,
    });

    const memory = () => {
      globalThis.gc?.();
      const { heapUsed, external } = process.memoryUsage();
      return (heapUsed + external) / 2 ** 20;
    };
    await record("hour");
    while ((await bytes()) < 3e8) await sleep(50);
    // Taken after 300 MB, so that what a recording needs to get going isn't counted as growth.
    const early = memory();
    // Has to stay below the 3.6 GB that the provider sends, or the loop would never end.
    while ((await bytes()) < 3.5e9) await sleep(50);
    add({
      what: "… mémoire en plus après une heure",
      value: Math.max(0, memory() - early),
      unit: "MB",
      limit: 10,
    });
    await host.call("rec:stop", "hour");
  } finally {
    child.kill();
    host.end();
  }
};

export default bench;
