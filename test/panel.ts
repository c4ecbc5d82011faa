/*
 * A heartbeat is parsed, stored under its device's id and answered with that device's `rel` and
 * the commands waiting for it. Tests reach the same records through `/_ctl`, where `control` calls
 * one of the `doors`. An order is thus queued on one path, leaves with the next accepted heartbeat
 * on the other, and its answer is found among the stored beats by the id that `order` gave out.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { PanelCommand, PanelEvent } from "../web/js/types/telemetry";
import { bodyOf, control, listen, permit, type Served } from "./provider/base";

/* The maker's panel, played on loopback: it takes heartbeats, and has devices do things. Tests drive it by `panelOf`. */

/** Page tests get it with `inject("panel")`. */
export interface PanelInfo {
  url: string;
  key: string;
}

/** What a device sends. */
export interface Heartbeat {
  d: string;
  ev: PanelEvent[];
  ack: { id: unknown; r: unknown }[];
  [more: string]: unknown;
}

interface Device {
  beats: Heartbeat[];
  waiting: PanelCommand[];
  rel?: object;
  /** Status of the next answers. */
  refuse?: number;
}

const KEY = "essai-panel-1";

export async function startPanel(): Promise<PanelInfo & Served> {
  const devices = new Map<string, Device>();
  const device = (id: string) => {
    // An unknown id gets its record here, so an order or a setting may come before the first
    // heartbeat.
    const known = devices.get(id) ?? { beats: [], waiting: [] };
    devices.set(id, known);
    return known;
  };
  let orders = 0;

  async function answer(req: IncomingMessage, res: ServerResponse) {
    permit(req, res);
    if (req.method === "OPTIONS") return void res.writeHead(204).end();
    if (req.url === "/_ctl") return control(doors, req, res);
    const { pathname, searchParams: q } = new URL(req.url ?? "/", "http://panel");
    const json = (body: unknown) => void res.end(JSON.stringify(body));
    if (pathname === "/v1/ping") return json({});
    if (pathname === "/v1/speed") return void res.end(Buffer.alloc(Number(q.get("mb")) * 1024 * 1024));
    if (req.headers["x-vyn-key"] !== KEY) return void res.writeHead(401).end();
    if (pathname === "/v1/cmd") return json({ n: device(q.get("d") ?? "").waiting.length });
    if (pathname !== "/v1/hb" || req.method !== "POST") return void res.writeHead(404).end();

    const beat: Heartbeat = JSON.parse(await bodyOf(req));
    const known = device(beat.d);
    if (known.refuse) return void res.writeHead(known.refuse).end();
    known.beats.push(beat);
    // `splice(0)` hands over the queue and empties it, so a command goes out once. A refused beat
    // returned earlier: it isn't stored, and its commands go on waiting.
    json({ rel: known.rel, cmds: known.waiting.splice(0) });
  }

  const doors = {
    beats: async (d: string) => device(d).beats,
    async order([d, cmd, arg]: [string, string, unknown]) {
      const id = ++orders;
      device(d).waiting.push({ id, cmd, arg });
      return id;
    },
    async set([d, what]: [string, Pick<Device, "rel" | "refuse">]) {
      // Only the keys given are replaced. JSON drops undefined, so a refusal is ended by sending
      // 0.
      Object.assign(device(d), what);
    },
  };
  return { ...(await listen("panel", 0, answer)), key: KEY };
}
