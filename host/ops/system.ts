/*
 * Answers questions about the machine and the host: versions, memory, free disk space, network
 * card, proxy and hardware names. The operations keep no state here; they ask the system, ffmpeg
 * and the host object on each call. Helpers turn a fact that can't be had into undefined, null, a
 * blank or a placeholder, so that one gap doesn't cost the whole answer. Quitting and opening a
 * web address are here too, the latter only where the host has a `browse`.
 */
import { execFile } from "node:child_process";
import { readFile, statfs } from "node:fs/promises";
import { arch, cpus, hostname, networkInterfaces, release, totalmem, type } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { which } from "../../scripts/find.mjs";
import type { NetInfo } from "../../web/js/types/host";
import { type MakeRoom, webUrl } from "../room";
import { openKey, proxyOf } from "./secrets";

const MB = 1_048_576;

async function ffmpegVersion(): Promise<string | undefined> {
  const program = which("ffmpeg");
  if (!program) return;
  // A program that fails to run counts as empty text. The pattern below then finds no version, and
  // `app:info` reports ffmpeg as absent.
  const { stdout } = await promisify(execFile)(program, ["-version"]).catch(() => ({ stdout: "" }));
  return /version (\S+)/.exec(stdout)?.[1];
}

/** What the machine's maker wrote into it; virtual and self-built machines say little. */
const dmi = (name: string) =>
  readFile(`/sys/class/dmi/id/${name}`, "utf8").then(
    (t) => t.trim(),
    () => "",
  );

/** The card that is connected; nothing without one. */
const card = () =>
  Object.entries(networkInterfaces()).find(([, all]) =>
    all?.some((one) => !one.internal && one.address),
  )?.[0];

/** Linux names cards by what they are. */
const CARDS: readonly [name: RegExp, type: NetInfo["type"]][] = [
  [/^(en|eth)/, "eth"],
  [/^wl/, "wifi"],
  [/^ww/, "cell"],
];

function connection(): NetInfo | null {
  const name = card();
  // `wlan0` matches `^wl` and gives "wifi", while `docker0` matches no entry and gives "other".
  // Null means that no outside card has an address.
  return name ? { type: CARDS.find(([of]) => of.test(name))?.[1] ?? "other" } : null;
}

/** The proxy as a report may name it: without its user and password. */
function proxy(config: Readonly<Record<string, unknown>>, data: string): string | undefined {
  if (config.proxyMode === "direct") return;
  if (config.proxyMode !== "custom") return "system";
  try {
    // The pattern is greedy and cuts up to the last @, so a password may contain one:
    // `me:p@ss@box:80` becomes `box:80`. Without an @ the text stays whole.
    return proxyOf(config, () => openKey(join(data, "key"))).replace(/^.*@/, "");
  } catch {
    return "?";
  }
}

/** What this machine is. The page adds what only it can tell, such as its decoders. */
export const room: MakeRoom = (host) => ({
  ops: {
    "app:info": {
      args: [],
      async run() {
        const ffver = await ffmpegVersion();
        return {
          version: host.version,
          platform: `${type()} ${release()} ${arch()}`,
          node: process.versions.node,
          ffmpeg: ffver !== undefined,
          ffver,
          data: host.data,
        };
      },
    },
    "caps:get": {
      args: [],
      async run() {
        // When the folder's disk can't be read, `freeMB` is left undefined and the other facts
        // still arrive.
        const disk = await statfs(host.data).catch(() => undefined);
        return {
          model: (await dmi("product_name")) || hostname(),
          ramMB: Math.round(totalmem() / MB),
          lowRam: totalmem() < 2048 * MB,
          freeMB: disk && Math.round((disk.bavail * disk.bsize) / MB),
          net: card() ? "réseau local" : "aucun",
          proxy: proxy(host.config(), host.data),
          tv: host.face === "tv",
        };
      },
    },
    "sys:info": {
      args: [],
      run: async () => ({
        brand: await dmi("sys_vendor"),
        model: await dmi("product_name"),
        host: hostname(),
        os: `${type()} ${release()}`,
        ram: totalmem(),
        cpu: cpus()[0]?.model ?? "",
      }),
    },
    "net:info": { args: [], run: connection },
    "app:quit": { args: [], run: host.quit },
    ...(host.browse && { "open:url": { args: [webUrl], run: (url: string) => void host.browse?.(url) } }),
  },
});
