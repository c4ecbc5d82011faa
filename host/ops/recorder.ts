/*
 * Offers pages the operations and routes by which channels and films are recorded, planned,
 * listed, converted, deleted and played back. A direct request and a plan that falls due both end
 * in `jobs.start`, and `jobs`, `schedules` and the library's check for busy files all look at the
 * one `running` map. Once a second an interval moves the clock, the jobs and the schedules on.
 * What an earlier run began is resumed first: direct starts and the list of recordings wait for
 * that, and until then every channel counts as being recorded for the schedules. On closing, the
 * timers stop before the jobs are closed and the memory is stored.
 */
import { execFile } from "node:child_process";
import { access, constants, stat } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { which } from "../../scripts/find.mjs";
import { isAwaited } from "../../web/js/lib/recrules";
import { withStop } from "../../web/js/lib/refusals";
import { HOUR } from "../../web/js/lib/units";
import type { EventName, HostEvents } from "../../web/js/types/host";
import type { RecordingPlan, RecordingStart } from "../../web/js/types/recording";
import { openClock } from "../clock";
import { hasDesktop, openOutside } from "../desktop";
import { reachFolder } from "../files";
import { askFolder } from "../keeper";
import { bool, type Host, type MakeRoom, map, maybe, num, str, webUrl } from "../room";
import type { Warn } from "./recorder/job";
import { makeJobs, type Running } from "./recorder/jobs";
import { openLibrary, SURE } from "./recorder/library";
import { type Memory, openMemory } from "./recorder/memory";
import { listOf } from "./recorder/parts";
import { makePortal } from "./recorder/portal";
import { makeSchedules } from "./recorder/schedules";
import { serveFile } from "./recorder/serve";
import { first } from "./tx/first";

/** The page goes back to the channel itself soon after a recording's end. Until then it isn't told that it failed. */
const FAREWELL = 5000;
/** How long the last data may take to its file when the program ends. */
const PATIENCE = 10_000;

const isPath = (v: unknown): v is string => str(v) && isAbsolute(v);
/**
 * Addresses that may be recorded: web ones, and those that begin with `stalker:` in upper or lower
 * case. Both a start and a new plan are checked with this before anything else is done with them.
 */
const stream = (url: string): boolean => webUrl(url) || /^stalker:/i.test(url);

const UNKNOWN = { ok: false, error: "cette adresse ne s'enregistre pas" };

/**
 * `shaped` walks these entries and not the object's own, so a field that isn't named here passes
 * unchecked. One that is added to the type needs its check here too.
 */
const START = {
  ...{ id: str, url: str, name: str, dir: maybe(str) },
  ...{ ms: maybe(num), from: maybe(num), after: maybe(num), vod: maybe(bool) },
};
const PLAN = {
  ...{ cid: str, url: str, name: str, title: str, s: num, e: num, ps: maybe(num), rule: maybe(str) },
  ...{ after: maybe(num), clock: maybe(num), by: maybe(str) },
  rep: maybe((v): v is string => ["day", "wd", "week"].includes(v as string)),
};

/** An object with these fields, each as it must be. */
const shaped =
  <T extends object>(shape: Record<string, (v: unknown) => boolean>) =>
  (v: unknown): v is T =>
    map(v) && Object.entries(shape).every(([name, ok]) => ok(v[name]));

/** Programs that let the user choose a folder. */
const CHOOSERS: [program: string, args: string[]][] = [
  ["zenity", ["--file-selection", "--directory", "--title=Vyn TV"]],
  ["kdialog", ["--getexistingdirectory", "--title", "Vyn TV"]],
];

/**
 * Gives an object to spread among the operations. Without a desktop or one of the programs it is
 * empty, so that `rec:dir` doesn't exist at all rather than fail when called. The first program
 * found wins.
 */
function chooser(host: Host): { "rec:dir"?: { args: []; run(): Promise<string | null> } } {
  const found = hasDesktop && CHOOSERS.find(([program]) => which(program));
  if (!found) return {};
  const run = () =>
    new Promise<string | null>((done) => {
      // A user who cancels makes the program exit with an error, which gives null, as does the
      // host's end through the signal. The path is printed with a line break after it, which has
      // to go before it is used.
      execFile(found[0], found[1], { signal: host.gone() }, (e, out) =>
        done(e ? null : out.trimEnd() || null),
      );
    });
  return { "rec:dir": { args: [], run } };
}

/**
 * Events that wait for a page. A recording may end or fail with the pages closed, and the host after it, and the user
 * must still hear of it; a page that asks for the list is one that listens.
 */
function makeTold(host: Host, memory: Memory) {
  // What `emit` couldn't deliver goes to the memory, which is saved at once so that it outlives
  // the host.
  function tell<N extends EventName>(channel: N, data: HostEvents[N]): void {
    if (host.emit(channel, data)) return;
    // Keeps the newest 50 and adds this one, so there are never more than 51: with 51 waiting, the
    // oldest gives way.
    memory.missed = [...memory.missed.slice(-50), [channel, data]];
    memory.save();
  }
  return {
    tell,
    again(): void {
      const late = memory.missed;
      if (!late.length) return;
      // Emptied before the events are sent again: `tell` puts back those that still find no page,
      // and emptying afterwards would wipe them out.
      memory.missed = [];
      memory.save();
      setTimeout(() => late.forEach(([name, data]) => void tell(name, data as never)), 500);
    },
  };
}

/** Records channels and downloads films, at once or at a time, into files that any player opens. */
export const room: MakeRoom = async (host) => {
  const running: Running = new Map();
  const memory = openMemory(host);
  const { tell, again } = makeTold(host, memory);
  const warn: Warn = (msg, failed) => tell("rec:warn", { msg, ...(failed && { failed }) });
  if (memory.lost)
    warn("Les enregistrements prévus sont illisibles et ont été mis de côté : programmez-les à nouveau.");
  const portal = makePortal(host);
  const time = openClock();
  const busy = (file: string) => [...running.values()].some((j) => j.tape.file === file);
  const library = await openLibrary({ host, clock: time, busy, warn });
  // Jobs and schedules need each other. The arrow reads `schedules` only when it is called, so
  // `makeJobs` must not call it while it is still building: the constant doesn't exist yet.
  const freed = () => schedules.tick();
  const jobs = makeJobs({
    host,
    library,
    memory,
    clock: time,
    running,
    tell,
    warn,
    resolve: portal.resolve,
    freed,
  });
  const schedules = makeSchedules({
    memory,
    clock: time,
    warn,
    // Until what an earlier run began is going on, any channel may be one that is recorded.
    isRecording: (cid) => !ready || running.has(cid),
    // Says only that the plans changed, not what they are. It goes out by `emit` and not by
    // `tell`, so it isn't kept when no page is there.
    changed: () => void host.emit("rec:sched", undefined),
    waits: ({ cid, s }) => jobs.share(cid, s),
    async start({ cid: id, url, name, title, s: from, e, after }) {
      // A plan titled "News" on the channel "One" is recorded as "One - News"; without a title the
      // channel's name stands alone.
      const wish = { id, url, name: title ? `${name} - ${title}` : name, from, ...(after && { after }) };
      const answer = await jobs.start(wish, e);
      if (!answer.ok)
        warn(
          `« ${title || name} » n'a pas pu être enregistré : ${withStop(answer.error ?? "disque plein")}`,
          true,
        );
    },
  });

  // `ready` counts here because `running` may still be empty while earlier recordings are being
  // resumed.
  host.holds(() => !ready || running.size > 0 || isAwaited(memory.plans));
  const closing = new AbortController();
  let ready = false;
  // A failure to resume is only logged, so that whoever awaits this still gets on and the
  // schedules still start.
  const resumed = jobs
    .resume()
    .catch((e) => host.log(`Enregistrements : ${e.message}`))
    .then(() => {
      // When the host closes during the resuming, `ready` stays false and no plan is started from
      // here.
      if (closing.signal.aborted) return;
      ready = true;
      schedules.tick();
      void library.sweep();
    });
  const ticking = setInterval(() => {
    time.look();
    jobs.tick();
    schedules.tick();
  }, 1000);
  const tidy = () => void library.tidy();
  tidy();
  const cleaning = [setTimeout(tidy, SURE), setInterval(tidy, HOUR)];
  host.onClose(() => {
    clearInterval(ticking);
    // Holds a timeout and an interval; in Node `clearInterval` clears both kinds.
    cleaning.forEach(clearInterval);
    // Ends a conversion that is under way, and keeps `resumed` from starting plans.
    closing.abort();
    // A drive that doesn't answer keeps nobody here.
    const late = sleep(PATIENCE, undefined, { ref: false });
    // The memory is stored last, whichever of the two came first, so that it includes what closing
    // the jobs changed in time.
    return Promise.race([jobs.close(), late]).then(memory.stored);
  });

  return {
    ops: {
      "rec:start": {
        args: [shaped<RecordingStart>(START)],
        async run(o) {
          if (!stream(o.url)) return UNKNOWN;
          // Only what a page has planned says when it should have begun.
          const planned = o.from && o.ms ? Date.now() + o.ms : undefined;
          // Otherwise a channel about to be resumed could be started a second time.
          await resumed;
          return jobs.start(o, planned);
        },
      },
      "rec:stop": { args: [str], run: jobs.stop },
      "rec:rest": { args: [str], run: jobs.rest },
      "rec:share": { args: [str, num], run: jobs.share },
      "rec:list": {
        args: [],
        async run() {
          await resumed;
          again();
          return jobs.list();
        },
      },
      "rec:space": {
        args: [],
        run: async () => ({ free: await library.free(), dir: library.folder() }),
      },
      ...chooser(host),
      "rec:use": {
        args: [str],
        async run(dir) {
          // Each system has its own idea of a path.
          if (!isAbsolute(dir)) return false;
          try {
            // The setting changes only once the folder has been reached and may be written to. Any
            // failure on the way answers false and leaves the earlier folder in use.
            await askFolder(dir, () => reachFolder(dir).then(() => access(dir, constants.W_OK)));
            await host.setConfig({ recDir: dir });
            return true;
          } catch {
            return false;
          }
        },
      },
      ...(openOutside && {
        "rec:show": {
          args: [isPath],
          async run(file: string) {
            const folder = dirname(file);
            // A folder that is gone or can't be asked gives undefined, and then nothing opens.
            const found = await askFolder(folder, () => stat(folder)).catch(() => undefined);
            if (found?.isDirectory()) await openOutside?.(folder);
          },
        },
      }),
      "rec:library": { args: [], run: library.list },
      "rec:delete": {
        args: [str, maybe(bool)],
        run: (name, forever) =>
          library.remove(name, forever).catch((e) => {
            host.log(`Corbeille : ${e.message}`);
            return false;
          }),
      },
      "rec:convert": {
        args: [str],
        run: (name) =>
          library.convert(name, closing.signal).then(
            () => ({ ok: true }),
            (e: Error) => ({ ok: false, error: e.message }),
          ),
      },
      "rec:sched": { args: [], run: schedules.list },
      "rec:schedAdd": {
        args: [shaped<RecordingPlan>(PLAN)],
        async run(o) {
          if (!stream(o.url)) return UNKNOWN;
          // `undo` is a function for use here only, so it is taken out of what the page receives.
          const { undo, ...answer } = schedules.add(o);
          // After a power cut, one that was only in memory would be missed by who was told that it is planned.
          const error = undo && (await memory.stored());
          if (!error) return answer;
          // The plan is taken back, so that the refusal the page gets is true of the memory as
          // well.
          undo();
          return { ok: false, error };
        },
      },
      "rec:schedDel": { args: [str], run: schedules.remove },
      "stk:done": { args: [str, str], run: portal.done },
    },
    routes: [
      {
        path: "/rec",
        async handle(req, res, { searchParams: q }) {
          const file = library.find(q.get("f") ?? "");
          // A name the library doesn't find, a file that has vanished and a folder all get the
          // same 404.
          if (!file || !(await stat(file).catch(() => undefined))?.isFile())
            return void res.writeHead(404).end();
          await serveFile(req, res, file);
        },
      },
      {
        path: "/rec.m3u8",
        async handle(_req, res, { searchParams: q }) {
          const file = library.find(q.get("f") ?? "");
          const list = file && (await listOf(file).catch(() => ""));
          if (!list) return void res.writeHead(404).end();
          const type = { "content-type": "application/vnd.apple.mpegurl", "cache-control": "no-store" };
          res.writeHead(200, type).end(list);
        },
      },
      {
        path: "/recrelay/",
        async handle(_req, res, { pathname }) {
          const gone = new AbortController();
          // `close` comes when the player leaves, and this ends both the following of the
          // recording and the wait at the end.
          res.once("close", () => gone.abort());
          // The ending is cut off before decoding: `/recrelay/a%20b.ts` gives the id `a b`.
          const id = decodeURIComponent(pathname.slice("/recrelay/".length).replace(/\.ts$/, ""));
          const film = jobs.follow(id, gone.signal);
          // Not "unknown": players would take the channel for one that no longer exists.
          if (!film) return void res.writeHead(503).end();
          res.writeHead(200, { "content-type": "video/mp2t", "cache-control": "no-store" });
          res.flushHeaders();
          // A false `write` means that the buffer is full, so reading pauses until it drains.
          // `close` is awaited too, since a player that has left never drains it and the loop
          // would hang.
          for await (const part of film)
            if (!gone.signal.aborted && !res.write(part)) await first(res, "drain", "close");
          // The sleep rejects when the player leaves early; that is swallowed so that the response
          // is still ended.
          await sleep(FAREWELL, undefined, { signal: gone.signal }).catch(() => {});
          res.end();
        },
      },
    ],
  };
};
