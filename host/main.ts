import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { which } from "../scripts/find.mjs";
import { openOutside } from "./desktop";
import { home } from "./files";
import { player } from "./ops/ext";
import type { Face } from "./room";
import { type Running, serve } from "./server";

declare const __VERSION__: string;

/** Browser storage belongs to an address: a face keeps its own for ever. */
const PORTS: Record<Face, number> = { pc: 47810, tv: 47811 };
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

/** What runs at this address, when it is one of ours: its face and version. */
async function neighbour(origin: string): Promise<string[] | undefined> {
  const answer = await fetch(origin, { signal: AbortSignal.timeout(3000) }).catch(() => undefined);
  await answer?.body?.cancel();
  return answer?.headers.get("x-vyn-tv")?.split(" ");
}

const beside = (file: string) => import(/* @vite-ignore */ new URL(file, import.meta.url).href);

/** The services that title sheets ask, so that the trial needs no network. */
async function startOutside() {
  const outside = (await beside("./outside.js")) as typeof import("../test/outside");
  const services = await outside.startOutside();
  return { places: outside.placesAt(services), close: services.close };
}

async function startDemo(running: Running, port: number): Promise<void> {
  const { startProvider } = (await beside("./provider.js")) as typeof import("../test/provider");
  const provider = await startProvider({ port });
  running.host.onClose(() => void provider.close());
  running.demo = { kind: "xt", name: "Démonstration", ...provider.account };
}

/** `start`, `tv` or `demo`, with their options: serves the face until the process is ended. */
export async function main([what = "start", ...args]: string[]): Promise<void> {
  const options = read(args);
  const demo = what === "demo";
  const face: Face = what === "tv" || options.tv ? "tv" : "pc";
  const port = options.port ?? PORTS[face] + (demo ? DEMO : 0);
  const origin = `http://127.0.0.1:${port}`;
  const open = () => {
    if (!options["no-open"] && process.env.VYN_OPEN !== "0") void openOutside?.(origin);
  };

  const outside = demo ? await startOutside() : undefined;
  let running: Running;
  try {
    running = await serve({
      face,
      port,
      home: home(demo ? `demo-${face}` : face),
      dist: fileURLToPath(new URL("..", import.meta.url)),
      say: (line) => console.warn(line),
      outside: outside?.places,
    });
  } catch (e) {
    void outside?.close();
    if ((e as NodeJS.ErrnoException).code !== "EADDRINUSE") fail((e as Error).message);
    const [other, version] = (await neighbour(origin)) ?? [];
    if (other !== face)
      fail(`Le port ${port} est pris par un autre programme : fermez-le, puis relancez Vyn TV.`);
    console.info(`Vyn TV est déjà ouvert : ${origin}`);
    if (version !== __VERSION__)
      console.info(`C'est la version ${version} : fermez-la, puis relancez pour passer à la ${__VERSION__}.`);
    return open();
  }

  if (outside) running.host.onClose(() => void outside.close());
  const end = () => running.close();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, end);
  if (demo)
    await startDemo(running, port + DEMO).catch((e) =>
      fail(`Le fournisseur d'exemple ne démarre pas : ${e.message}`),
    );

  const missing = OPTIONAL.filter(([, found]) => !found()).map(([name, , cost]) => `${name} (${cost})`);
  if (missing.length) console.info(`Non trouvé : ${missing.join(", ")}.`);
  console.info(`Vyn TV est prêt : ${origin}\nCtrl+C pour fermer.`);
  open();
  void running.closed.then(() => process.exit(0));
}
