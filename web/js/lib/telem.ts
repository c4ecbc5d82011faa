import type {
  DeviceTold,
  LogLine,
  NetTold,
  NowPlaying,
  PanelCommand,
  PanelEvent,
  SubSummary,
  Telemetry,
} from "../types/telemetry";
import { redact } from "./redact";
import { crashSig } from "./reports";
import { makeAlong } from "./telem/along";
import { makeLink } from "./telem/link";
import { makeOrders } from "./telem/orders";
import type { Ask } from "./telem/speed";
import { Viewings } from "./telem/viewings";
import { MINUTE, SECOND } from "./units";
import { RELEASE_KEY } from "./updates";

/*
 * Tells the maker's panel how this device does, and carries out what it asks. Each face supplies what it knows of the
 * device. No word leaves without a panel's address, nor while the user has it off, and none holds credentials.
 */

type Store = Pick<Storage, "getItem" | "setItem">;

export interface TelemetryHooks {
  kind: "tv" | "phone" | "tablet" | "pc";
  ver: string;
  /** Where the panel is, and the key that it wants. Without an address nothing is sent. */
  panel(): { url: string; key: string };
  enabled(): boolean;
  /** The way out: an answer of any status, or a failure when nobody answers. */
  ask(url: string, how: RequestInit): Promise<Response>;
  /** Settles when the user isn't busy. */
  idle?(): Promise<unknown>;
  info(): DeviceTold;
  net(): Promise<NetTold | null>;
  now(): NowPlaying | null;
  subs(): SubSummary[];
  perf(): Promise<unknown>;
  /** Lines of the device's journal from then on. */
  logs(since: number): Promise<LogLine[]>;
  /** Does what the panel asks, and says how that went. */
  onCmd(cmd: string, arg: unknown): Promise<string>;
}

export interface TelemetryClient extends Telemetry {
  id: string;
  /** The first heartbeat follows after `delay` ms. Only the first call counts. */
  start(delay: number): void;
  /** An error that nobody caught; the same one is told once in ten minutes. */
  jsError(message: string, stack?: string): void;
  /** Sends a heartbeat now. */
  flush(): Promise<void>;
}

/** Between two heartbeats: at rest, while something plays, and while the journal is read along. */
const BEATS = { idle: 5 * MINUTE, play: MINUTE, log: 5 * SECOND };
const POLL = 10 * SECOND;
const MOST = { events: 300, errors: 50, crash: 6000 };

/** What the panel knows this device by: a text without meaning, made once. */
export function devId(store: Store): string {
  const KEY = "vynDevId";
  try {
    const known = store.getItem(KEY);
    if (known && /^[a-z\d]{16,40}$/.test(known)) return known;
  } catch {}
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  const id = Array.from(bytes, (b) => b.toString(36).padStart(2, "0"))
    .join("")
    .slice(0, 24);
  try {
    store.setItem(KEY, id);
  } catch {}
  return id;
}

export function createTelem(h: TelemetryHooks, store: Store = localStorage): TelemetryClient {
  const id = devId(store);
  const seen = new Viewings();
  const link = makeLink(h);
  const along = makeAlong((since) => h.logs(since));
  let events: PanelEvent[] = [];
  let started = false;
  let busy = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const errors = new Map<string, number>();

  const on = (): boolean => h.enabled() && !!h.panel().url;
  const ask: Ask = (path, how) => h.ask(h.panel().url + path, { cache: "no-store", ...how });
  const withKey = (headers = {}) => ({ headers: { ...headers, "x-vyn-key": h.panel().key } });
  const orders = makeOrders(h, ask, along, () => schedule(1.5 * SECOND));

  // When

  /** The earliest time that was asked for while a heartbeat is being sent, ms after it. */
  let next: number | undefined;

  /** The next heartbeat: after `ms`, else in its own time. */
  function schedule(ms?: number): void {
    if (busy && ms !== undefined) next = Math.min(next ?? ms, ms);
    clearTimeout(timer);
    if (!started || !on()) return;
    const pace = along.on() ? "log" : h.now() ? "play" : "idle";
    timer = setTimeout(flush, ms ?? BEATS[pace]);
  }

  async function poll(): Promise<void> {
    await h.idle?.();
    setTimeout(poll, POLL);
    if (!on() || busy || document.hidden) return;
    try {
      const answer = await ask(`/v1/cmd?d=${id}`, withKey());
      if (answer.ok && (await answer.json()).n > 0) schedule(0);
    } catch {
      // It is asked again.
    }
  }

  // What is told

  async function flush(): Promise<void> {
    if (busy || !on()) return schedule();
    busy = true;
    try {
      if (h.idle) await Promise.race([h.idle(), new Promise((go) => setTimeout(go, 20 * SECOND))]);
      await heartbeat();
    } catch {
      // Everything waits for the next one.
    }
    busy = false;
    schedule(next);
    next = undefined;
  }

  async function heartbeat(): Promise<void> {
    const { info, ...device } = h.info();
    const subs = h.subs();
    const now = h.now();
    const connected = await link.net(!!now);
    const ms = await link.ping(subs);
    const logs = await along.lines();
    const perf = await h.perf().catch(() => undefined);
    // The user may have turned it off meanwhile.
    if (!on()) return;

    const { now: viewing } = seen;
    if (viewing && now?.kbps) viewing.kbps = now.kbps;
    const { start: since, cuts, restarts, q } = viewing ?? {};
    const sent = { watch: seen.told(), ev: events, ...orders.told() };
    const body = JSON.stringify({
      d: id,
      dev: { kind: h.kind, ver: h.ver, ...device, info: { ...info, perf } },
      net: { ...connected, ...(ms && { ping: ms }), ...(now?.kbps && { kbps: now.kbps }), speed: sent.speed },
      now: now && viewing ? { ...now, since, cuts, restarts, q } : null,
      watch: sent.watch,
      ev: sent.ev,
      subs: subs.map(({ base: _, ...sub }) => ({ ...sub, ping: ms })),
      logs,
      ack: sent.ack,
    });
    const how = withKey({ "content-type": "application/json" });
    const answer = await ask("/v1/hb", { method: "POST", body, ...how });
    if (!answer.ok) return;

    // What came meanwhile goes with the next one.
    seen.forget(sent.watch);
    events = events.filter((e) => !sent.ev.includes(e));
    orders.forget(sent);
    heed(await answer.json().catch(() => null));
  }

  // What the panel says

  function heed(reply: { rel?: object; tester?: unknown; cmds?: PanelCommand[] } | null): void {
    try {
      store.setItem(RELEASE_KEY, JSON.stringify({ ...reply?.rel, tester: !!reply?.tester }));
    } catch {
      // Full: no version is held back here.
    }
    for (const command of Array.isArray(reply?.cmds) ? reply.cmds : []) void orders.run(command);
  }

  // What happens here

  const ev: TelemetryClient["ev"] = (k, d) => {
    if (!on()) return;
    events = [...events, { k, at: Date.now(), d }].slice(-MOST.events);
    if (k === "report" || k === "crash" || k === "dead") schedule(3 * SECOND);
  };

  const trouble = (k: "cut" | "restart", count: "cuts" | "restarts") => (why: string) => {
    const { now } = seen;
    if (now) now[count]++;
    ev(k, { ch: now?.ch || now?.title || "", why: why || "" });
  };

  return {
    id,
    ev,
    flush,
    start(delay) {
      if (started) return;
      started = true;
      schedule(delay);
      setTimeout(poll, delay + 5 * SECOND);
    },
    watchStart(what) {
      // What is watched while it is off stays here.
      if (on()) seen.start(what);
      else seen.end();
      schedule(8 * SECOND);
    },
    watchEnd() {
      if (seen.end()) schedule(10 * SECOND);
    },
    cut: trouble("cut", "cuts"),
    restart: trouble("restart", "restarts"),
    qual: (sample) => seen.quality(sample),
    jsError(message, stack) {
      const [told, trace] = [redact(message), redact(stack)];
      const sig = crashSig(`${told}\n${trace}`);
      const now = Date.now();
      if (now - (errors.get(sig) ?? 0) < 10 * MINUTE) return;
      if (errors.size >= MOST.errors) errors.clear();
      errors.set(sig, now);
      const text = (trace || told).slice(0, MOST.crash);
      ev("crash", { title: `Erreur : ${told.slice(0, 120)}`, sig, text });
      schedule(10 * SECOND);
    },
  };
}
