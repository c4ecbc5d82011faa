import type {
  DeviceTold,
  LogLine,
  NetTold,
  NowPlaying,
  PanelCommand,
  PanelEvent,
  SpeedResult,
  SubSummary,
  Telemetry,
} from "../types/telemetry";
import { redact } from "./redact";
import { crashSig } from "./reports";
import { type Ask, speedOf } from "./telem/speed";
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
const MOST = { events: 300, errors: 50, lines: 300, line: 400, crash: 6000 };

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
  let events: PanelEvent[] = [];
  let acks: { id: unknown; r: unknown }[] = [];
  let started = false;
  let busy = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Until when the journal is read along, and from when its next lines are. */
  let logEnd = 0;
  let cursor = Date.now();
  let speed: SpeedResult | undefined;
  let ping = { ms: 0, at: 0 };
  let net: { told: NetTold | null; at: number } = { told: null, at: 0 };
  const errors = new Map<string, number>();

  const on = (): boolean => h.enabled() && !!h.panel().url;
  const ask: Ask = (path, how) => h.ask(h.panel().url + path, { cache: "no-store", ...how });
  const withKey = (headers = {}) => ({ headers: { ...headers, "x-vyn-key": h.panel().key } });

  // When

  /** The next heartbeat: after `ms`, else in its own time. */
  function schedule(ms?: number): void {
    clearTimeout(timer);
    if (!started || !on()) return;
    const pace = Date.now() < logEnd ? "log" : h.now() ? "play" : "idle";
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

  /** How fast the first subscription's server answers; 0 when it doesn't. */
  async function pinged(subs: readonly SubSummary[]): Promise<number> {
    const base = subs.find((s) => s.base)?.base;
    if (!base || Date.now() - ping.at < 10 * MINUTE) return ping.ms;
    ping = { ms: 0, at: Date.now() };
    const stop = new AbortController();
    const late = setTimeout(() => stop.abort(), 5 * SECOND);
    const from = performance.now();
    try {
      await h.ask(base, { method: "HEAD", mode: "no-cors", cache: "no-store", signal: stop.signal });
      ping.ms = Math.round(performance.now() - from);
    } catch {
      // Nobody there.
    }
    clearTimeout(late);
    return ping.ms;
  }

  async function network(playing: boolean): Promise<NetTold | null> {
    if (net.told && Date.now() - net.at < (playing ? MINUTE : 5 * MINUTE)) return net.told;
    net = { told: await h.net().catch(() => null), at: Date.now() };
    return net.told;
  }

  async function lines(): Promise<LogLine[]> {
    if (Date.now() >= logEnd) return [];
    const found = await h.logs(cursor).catch(() => []);
    cursor = Math.max(cursor, ...found.map(({ at }) => at + 1));
    return found.slice(-MOST.lines).map(({ at, t }) => ({ at, t: redact(t).slice(0, MOST.line) }));
  }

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
    schedule();
  }

  async function heartbeat(): Promise<void> {
    const { info, ...device } = h.info();
    const subs = h.subs();
    const now = h.now();
    const connected = await network(!!now);
    const ms = await pinged(subs);
    const logs = await lines();
    const perf = await h.perf().catch(() => undefined);
    // The user may have turned it off meanwhile.
    if (!on()) return;

    const { now: viewing } = seen;
    if (viewing && now?.kbps) viewing.kbps = now.kbps;
    const { start: since, cuts, restarts, q } = viewing ?? {};
    const sent = { watch: seen.told(), ev: events, ack: acks, speed };
    const body = JSON.stringify({
      d: id,
      dev: { kind: h.kind, ver: h.ver, ...device, info: { ...info, perf } },
      net: { ...connected, ...(ms && { ping: ms }), ...(now?.kbps && { kbps: now.kbps }), speed },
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
    acks = acks.filter((a) => !sent.ack.includes(a));
    if (speed === sent.speed) speed = undefined;
    heed(await answer.json().catch(() => null));
  }

  // What the panel says

  function heed(reply: { rel?: object; tester?: unknown; cmds?: PanelCommand[] } | null): void {
    try {
      store.setItem(RELEASE_KEY, JSON.stringify({ ...reply?.rel, tester: !!reply?.tester }));
    } catch {
      // Full: no version is held back here.
    }
    for (const command of Array.isArray(reply?.cmds) ? reply.cmds : []) void run(command);
  }

  const OWN: Record<string, (arg: unknown) => unknown> = {
    async nettest() {
      const result = await speedOf(ask, h.kind === "pc" ? 25 : 10);
      const type = (await h.net().catch(() => null))?.type;
      speed = { ...result, ...(type && { type }) };
      return speed;
    },
    log(arg) {
      const minutes = Math.min(15, Math.max(0, Number(arg) || 0) || 5);
      logEnd = Date.now() + minutes * MINUTE;
      cursor = Date.now() - 3 * MINUTE;
      return `journal en direct pendant ${minutes} min`;
    },
  };

  async function run({ id, cmd, arg }: PanelCommand): Promise<void> {
    let r: unknown;
    try {
      r = await (Object.hasOwn(OWN, cmd) ? OWN[cmd]!(arg) : h.onCmd(cmd, arg));
    } catch (e) {
      r = `erreur : ${redact((e as Error).message)}`;
    }
    acks = [...acks, { id, r }];
    schedule(1.5 * SECOND);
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
