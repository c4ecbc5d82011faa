import { rmSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { which } from "../scripts/find.mjs";
import { openOutside } from "./desktop";
import { home } from "./files";
import { player } from "./ops/ext";
import { openKey, wrap } from "./ops/secrets";
import { buildOf } from "./pages";
import { keepPort, portOf } from "./port";
import type { Face } from "./room";
import { type Running, serve } from "./server";

declare const __VERSION__: string;

/** How long a taken port is waited for, ms. */
const PATIENCE = 4000;
/** The trial is a device of its own too, so that it never mixes with a real installation. */
const DEMO = 10;

/** Programs that add something, and what the user does without them. */
const OPTIONAL: [name: string, found: () => unknown, cost: string][] = [
  ["ffmpeg", () => which("ffmpeg") && which("ffprobe"), "beaucoup de films resteront sans son"],
  ["VLC ou mpv", player, "pas de lecture dans un lecteur externe"],
];

function fail(text: string): never {
  console.error(text);
  process.exit(1);
}

function read(args: string[]) {
  try {
    const { port, ...others } = parseArgs({
      args,
      options: { "no-open": { type: "boolean" }, port: { type: "string" }, tv: { type: "boolean" } },
    }).values;
    const number = port === undefined ? undefined : Number(port);
    if (number === undefined || (Number.isInteger(number) && number > 0 && number < 65_536))
      return { ...others, port: number };
  } catch {}
  fail("Options possibles : --no-open, --port <1 à 65535>, --tv (avec demo)");
}

/** What runs at this address, when it is one of ours: its face, version and build. */
async function neighbour(origin: string): Promise<string[] | undefined> {
  const answer = await fetch(origin, { signal: AbortSignal.timeout(3000) }).catch(() => undefined);
  await answer?.body?.cancel();
  return answer?.headers.get("x-vyn-tv")?.split(" ");
}

/** The port at which the host that has the folder of this note is open. A crash leaves the note. */
async function openAt(note: string, face: Face): Promise<number | undefined> {
  const port = Number(await readFile(note, "utf8").catch(() => 0));
  const [other] = (port && (await neighbour(`http://127.0.0.1:${port}`))) || [];
  return other === face ? port : undefined;
}

const beside = (file: string) => import(/* @vite-ignore */ new URL(file, import.meta.url).href);

/** The services that title sheets ask, so that the trial needs no network. */
async function startOutside() {
  const outside = (await beside("./outside.js")) as typeof import("../test/outside");
  const services = await outside.startOutside();
  return { places: outside.placesAt(services), entered: outside.ENTERED, close: services.close };
}

/**
 * Starts as soon as the port is free: what was just closed holds it for a moment. Nothing when this face is open there
 * already.
 */
async function take(
  origin: string,
  face: Face,
  dist: string,
  start: () => Promise<Running>,
): Promise<Running | undefined> {
  // An address leaves its usual port out.
  const port = new URL(origin).port || 80;
  const last = Date.now() + PATIENCE;
  for (;;) {
    try {
      return await start();
    } catch (e) {
      const { code, message } = e as NodeJS.ErrnoException;
      if (code === "EACCES")
        fail(`Le système ne laisse pas Vyn TV utiliser le port ${port} : prenez-en un autre avec --port.`);
      if (code !== "EADDRINUSE") fail(message);
    }
    const [other, version, build] = (await neighbour(origin)) ?? [];
    if (other === face) {
      console.info(`Vyn TV est déjà ouvert : ${origin}`);
      if (version !== __VERSION__)
        console.info(
          `C'est la version ${version} : fermez-la, puis relancez pour passer à la ${__VERSION__}.`,
        );
      else if (build !== buildOf(dist))
        console.info("Une version plus récente est prête : fermez Vyn TV, puis relancez-le.");
      return;
    }
    if (other === "foreign")
      fail(`Un autre utilisateur a ouvert Vyn TV sur le port ${port} : prenez-en un autre avec --port.`);
    if (Date.now() > last)
      fail(`Le port ${port} est pris par un autre programme : fermez-le, puis relancez Vyn TV.`);
    await sleep(300);
  }
}

async function startDemo(
  running: Running,
  port: number,
  entered: Record<"gClient" | "gSecret", string>,
): Promise<void> {
  const { host } = running;
  // A television's host signs in by itself.
  if (host.face === "tv") {
    const gSecret = wrap(openKey(join(host.data, "key")), entered.gSecret);
    await host.setConfig({ gClient: entered.gClient, gSecret });
  }
  const { startProvider, viewer } = (await beside("./provider.js")) as typeof import("../test/provider");
  const provider = await startProvider({ port, today: true });
  host.onClose(() => void provider.close());
  running.demo = { kind: "xt", name: "Démonstration", ...provider.account };
  running.past = viewer(provider, entered);
}

/** Node.js ends only when the last question to a drive is answered, and a drive that is switched off answers none. */
async function leave(): Promise<never> {
  const waits = () => process.getActiveResourcesInfo().some((what) => what.startsWith("FSReq"));
  if (waits()) await sleep(1000);
  if (waits()) process.kill(process.pid, "SIGKILL");
  process.exit(0);
}

/** `start`, `tv` or `demo`, with their options: serves the face until the process is ended. */
export async function main([what = "start", ...args]: string[]): Promise<void> {
  const options = read(args);
  const demo = what === "demo";
  const face: Face = what === "tv" || options.tv ? "tv" : "pc";
  const folders = home(demo ? `demo-${face}` : face);
  const own = portOf(folders.data, face, demo ? DEMO : 0);
  const note = join(folders.data, "open");
  // A second host would write into the recordings of the first, whatever its port.
  const port = (await openAt(note, face)) ?? options.port ?? own;
  const origin = `http://127.0.0.1:${port}`;
  const open = () => {
    if (!options["no-open"] && process.env.VYN_OPEN !== "0") void openOutside?.(origin);
  };

  const outside = demo ? await startOutside() : undefined;
  const dist = fileURLToPath(new URL("..", import.meta.url));
  const running = await take(origin, face, dist, () =>
    serve({
      face,
      port,
      home: folders,
      dist,
      say: (line) => console.warn(line),
      outside: outside?.places,
    }),
  );
  if (!running) {
    void outside?.close();
    return open();
  }
  keepPort(folders.data, port);
  await writeFile(note, String(port)).catch(() => {});
  running.host.onClose(() => rmSync(note, { force: true }));

  if (outside) running.host.onClose(() => void outside.close());
  const end = () => running.close();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, end);
  if (outside)
    await startDemo(running, port + DEMO, outside.entered).catch((e) =>
      fail(`Le fournisseur d'exemple ne démarre pas : ${e.message}`),
    );

  const missing = OPTIONAL.filter(([, found]) => !found()).map(([name, , cost]) => `${name} (${cost})`);
  if (missing.length) console.info(`Non trouvé : ${missing.join(", ")}.`);
  console.info(`Vyn TV est prêt : ${origin}\nCtrl+C pour fermer.`);
  open();
  void running.closed.then(leave);
}
