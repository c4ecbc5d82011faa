import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { putSync } from "./files";
import type { Face } from "./room";

/** Below the ports that systems lend to outgoing connections. */
const PORTS: Record<Face, number> = { pc: 27810, tv: 27811 };
/** Those of devices that began before ports were noted. */
const EARLIER: Record<Face, number> = { pc: 47810, tv: 47811 };

/** The noted port. Earlier versions could leave an empty note, which is none. */
const noted = (file: string): number => (existsSync(file) && Number(readFileSync(file, "utf8"))) || 0;

/** Notes the port of the device whose folder is `data`, if none is. Browser storage belongs to an address. */
export function keepPort(data: string, port: number): void {
  const file = join(data, "port");
  if (!noted(file)) putSync(file, `${port}\n`);
}

/** The port that a device keeps since its first start. `more` is added to one that nobody chose. */
export function portOf(data: string, face: Face, more = 0): number {
  const file = join(data, "port");
  if (!existsSync(file) && existsSync(join(data, "journal"))) keepPort(data, EARLIER[face] + more);
  return noted(file) || PORTS[face] + more;
}
