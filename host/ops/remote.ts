import { createHash, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { IncomingMessage, Server } from "node:http";
import { join } from "node:path";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { backupOf } from "../../web/js/lib/backup";
import { MOST_BACKUP } from "../../web/js/lib/remotelist";
import { isStream } from "../../web/js/lib/streams";
import type { EventName, HostEvents, PhoneSource } from "../../web/js/types/host";
import { put } from "../files";
import { type Host, type MakeRoom, map, num, str } from "../room";
import { type Answer, addresses, listen, onePage, openDoor, type Way } from "./remote/door";
import { openKey, unwrap, wrap } from "./secrets";

/* Phones of the same network: they drive what plays, and type a subscription more easily than a remote control. */

const PORT = 47_832;
/** The most bytes of a subtitle file: 2 MB, which grow on their way. */
const SUBTITLES = 8_000_000;
/** How long a phone may correct what it sent after the PC's dialog went on, ms. */
const CORRECTING = 5 * 60_000;
/** How long the way stays open while the dialog shows it, ms. */
const LONGEST = 30 * 60_000;
const newCode = () => randomBytes(16).toString("hex");

const JSON_TYPE = { "content-type": "application/json", "cache-control": "private, no-cache" };
const done: Answer = { headers: JSON_TYPE, body: '{"ok":true}' };
const unread: Answer = { status: 400, headers: JSON_TYPE, body: '{"ok":false}' };
/** No page of the application is open to hear of it. */
const unheard: Answer = { status: 503, headers: JSON_TYPE, body: '{"ok":false}' };

/** What a phone typed of a source, and nothing else that it may have sent. */
function sourceOf({
  kind,
  h,
  u,
  p,
  url,
  name = "",
  id,
  secret,
}: Record<string, unknown>): PhoneSource | undefined {
  if (!str(name)) return;
  if (kind === "xt" && str(h) && str(u) && str(p)) return { kind, h, u, p, name };
  if (kind === "m3u" && str(url)) return { kind, url, name };
  if (kind === "gclient" && str(id) && str(secret)) return { kind, id, secret };
}

/** What another device hands over of a title that it plays. */
function titleOf(sent: Record<string, unknown>): HostEvents["remote:open"] | undefined {
  const { url, live, type, pos, dur } = sent;
  // A portal's channel goes by its reference, which says how to ask for it.
  if (!isStream(url) && !(str(url) && /^stalker:/i.test(url))) return;
  const text = (k: string) => (str(sent[k]) ? String(sent[k]) : "");
  const more = { name: text("name"), logo: text("logo"), from: text("from") };
  return {
    ...more,
    url,
    live: live === true,
    type: type === "live" || type === "serie" ? type : "film",
    pos: num(pos) ? pos : 0,
    dur: num(dur) ? dur : 0,
  };
}

/**
 * A long text that phones ask for again and again: packed once, and not sent to whoever has it. It holds as long as a
 * page is open.
 */
function kept(empty: string, { seen }: Pick<Host, "seen">) {
  let text = empty;
  let packed: Promise<Buffer> | undefined;
  let tag = "";
  return {
    set(next: string): void {
      text = next;
      packed = undefined;
    },
    async answer({ headers }: IncomingMessage): Promise<Answer> {
      if (!seen()) return { headers: JSON_TYPE, body: empty };
      if (!packed) {
        tag = `"${createHash("sha256").update(text).digest("base64url")}"`;
        packed = promisify(gzip)(text);
      }
      const about = { ...JSON_TYPE, etag: tag };
      if (headers["if-none-match"] === tag) return { status: 304, headers: about };
      if (!/\bgzip\b/.test(String(headers["accept-encoding"]))) return { headers: about, body: text };
      return { headers: { ...about, "content-encoding": "gzip" }, body: await packed };
    },
  };
}

export const room: MakeRoom = async (host) => {
  const pc = host.face === "pc";
  const key = openKey(join(host.data, "key"));
  const file = join(host.data, "remote");
  let code = "";
  try {
    code = unwrap(key, readFileSync(file, "utf8")) ?? "";
  } catch {}
  async function renew(): Promise<void> {
    const next = newCode();
    await put(file, wrap(key, next));
    code = next;
  }
  if (!code) await renew();

  const on = () => host.config().remote === true;
  /** Opens the page that adds a source to a PC, for as long as its dialog shows the way there. */
  let adding = "";
  /** A source came: its sender may have to correct it, though the dialog now shows the form. */
  let came = false;
  let ending: ReturnType<typeof setTimeout> | undefined;
  function endAdding(): Promise<void> {
    adding = "";
    came = false;
    return follow();
  }

  const state = kept("{}", host);
  const channels = kept("[]", host);

  // What phones may do

  const driving = () => (on() ? code : undefined);
  const typing = pc ? () => adding || undefined : driving;
  const page = (name: string, of = driving): Way => ({
    code: of,
    answer: () => onePage(join(host.dist, "phone", `${name}.html`)),
  });
  /** A message that becomes an event, once `read` knows it for one, unless somebody else is to `take` it. */
  const message = <N extends EventName>(
    channel: N,
    read: (sent: Record<string, unknown>) => HostEvents[N] | undefined,
    most = 65_536,
    of = driving,
    take = async (data: HostEvents[N]) => host.emit(channel, data),
  ): Way => ({
    code: of,
    most,
    async answer(_, body) {
      let sent: unknown;
      try {
        sent = JSON.parse(body.toString());
      } catch {}
      const data = map(sent) ? read(sent) : undefined;
      if (data === undefined) return unread;
      return (await take(data)) ? done : unheard;
    },
  });

  const readSource = (sent: Record<string, unknown>) => {
    const source = sourceOf(sent);
    came ||= !!source;
    return source;
  };
  /** A television's host signs in by itself, and so keeps the client for it: the page learns that it can. */
  async function takeSource(source: PhoneSource): Promise<boolean> {
    if (pc || source.kind !== "gclient") return host.emit(pc ? "phone:src" : "remote:src", source);
    await host.setConfig({ gClient: source.id, gSecret: wrap(key, source.secret) });
    host.emit("g:client", undefined);
    return true;
  }

  const door = {
    "GET /": page("remote"),
    "GET /api/state": { code: driving, answer: state.answer },
    "GET /api/list": { code: driving, answer: channels.answer },
    "POST /api/cmd": message("remote:cmd", ({ c }) => (str(c) ? c : undefined)),
    "POST /api/search": message("remote:search", ({ q }) => (str(q) ? { q } : undefined)),
    [pc ? "GET /add" : "GET /setup"]: page(pc ? "phone-add" : "setup", typing),
    "POST /api/src": message("phone:src", readSource, 65_536, typing, takeSource),
    "POST /api/open": message("remote:open", titleOf),
    ...(!pc && {
      "POST /api/import": message(
        "remote:import",
        (file) => (backupOf(file) ? file : undefined),
        MOST_BACKUP,
      ),
    }),
    "POST /api/sub": message(
      "remote:sub",
      ({ name, text }) => (str(name) && str(text) ? { name, text } : undefined),
      SUBTITLES,
    ),
    "GET /api/report": {
      code: driving,
      answer: () => ({
        headers: { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" },
        body: host.report,
      }),
    },
  } satisfies Record<string, Way>;

  // The door opens and closes with the settings

  let server: Server | undefined;
  /** The port that was asked for, and the one that was free. */
  let wanted = 0;
  let port = 0;
  /** Both from the last time: phones keep the address, whichever face starts first. */
  const last = join(host.data, "remote.port");
  function shut(): void {
    server?.close();
    server?.closeAllConnections();
    server = undefined;
    wanted = 0;
  }
  async function settle(): Promise<void> {
    const want = on() || adding ? Number(host.config().remotePort) || PORT : 0;
    if (want === wanted) return;
    shut();
    if (!want) return;
    const next = openDoor(door);
    try {
      const noted = await readFile(last, "utf8").catch(() => "");
      const [asked, got = 0] = noted.split(" ").map(Number);
      port = await listen(next, want, asked === want && got > 0 && got < 65_536 ? got : want);
      server = next;
      wanted = want;
      if (noted !== `${want} ${port}`) await put(last, `${want} ${port}`);
    } catch (e) {
      host.log(`Télécommande : ${(e as Error).message}`);
    }
  }
  let turn = Promise.resolve();
  const follow = () => (turn = turn.then(settle));
  host.onConfig(() => void follow());
  host.onClose(() => turn.then(shut));

  const urls = (path: string, k: string) =>
    server ? addresses().map((at) => `http://${at}:${port}${path}?k=${k}`) : [];

  return {
    ops: {
      "remote:info": {
        args: [],
        async run() {
          await turn;
          return { on: on() && !!server, urls: on() ? urls("/", code) : [], token: code };
        },
      },
      "remote:newtoken": { args: [], run: renew },
      "remote:state": { args: [str], run: state.set },
      "remote:list": { args: [str], run: channels.set },
      ...(pc && {
        "phone:start": {
          args: [],
          async run() {
            clearTimeout(ending);
            // A tab that is closed doesn't say so.
            ending = setTimeout(endAdding, LONGEST).unref();
            adding ||= newCode();
            await follow();
            return server
              ? { ok: true, urls: urls("/add", adding) }
              : { ok: false, error: "aucun port libre" };
          },
        },
        "phone:stop": {
          args: [],
          run() {
            clearTimeout(ending);
            if (!came) return endAdding();
            ending = setTimeout(endAdding, CORRECTING).unref();
          },
        },
      }),
    },
  };
};
