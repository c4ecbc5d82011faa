import { readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { type CopyKind, type Drive, makeDrive, WEEKLY } from "../../web/js/lib/drive";
import {
  exchange,
  type GoogleClient,
  GoogleError,
  granted,
  makeSession,
  type Person,
  personOf,
  type Send,
  type Session,
  signIn,
  type TokenAnswer,
} from "../../web/js/lib/google";
import type { HostOps } from "../../web/js/types/host";
import { put } from "../files";
import { unpacked, whole, within } from "../net";
import { type MakeRoom, str } from "../room";
import { returnOf } from "./oauth";
import { openKey, unwrap, wrap } from "./secrets";

/* The Google account of a television: its page asks, and here the requests are sent. */

/** How long somebody may take on Google's pages, ms. */
const PATIENCE = 3 * 60_000;
/** How long Google may be silent, ms, and how much of a document it takes in per ms over a slow line, characters. */
const SILENCE = 15_000;
const SLOWEST = 20;
/** The longest answer: a document, with its pictures of people. */
const MOST = 64 << 20;
/** All that a television remembers, for a new one. Several may keep theirs here. */
const BOXES: CopyKind = { prefix: "vyn-tv-box-", keep: 8 };

/** What helps on a PC, and what does on a television. */
const HELP: readonly [pc: string, tv: string][] = [
  ["(Réglages › Compte, avancé)", "(à envoyer de nouveau depuis un téléphone)"],
  ["cliquez sur « Se reconnecter »", "déconnectez-vous dans « Compte », puis reconnectez-vous"],
];
const reason = (e: unknown): string =>
  HELP.reduce((said, [pc, tv]) => said.replace(pc, tv), (e as Error).message);

interface Account extends Person {
  /** The client that it was signed in with: no other one can use its grant. */
  client: string;
  grant: string;
  /** The last time that the document was read or written. */
  last: number;
}

interface Connection {
  session: Session;
  drive: Drive;
}

export const room: MakeRoom = (host) => {
  // The page of a PC speaks with Google by itself.
  if (host.face !== "tv") return;
  const key = openKey(join(host.data, "key"));
  const file = join(host.data, "google");

  const client = (): GoogleClient => {
    const { gClient, gSecret } = host.config();
    return { id: str(gClient) ? gClient : "", secret: (str(gSecret) && unwrap(key, gSecret)) || "" };
  };
  /** How far this machine's clock is ahead of Google's, ms. */
  let ahead: number | undefined;
  const send: Send = async (url, how) => {
    const silence = SILENCE + (how.body?.length ?? 0) / SLOWEST;
    const answer = await host.ask(url, { ...how, silence });
    const time = Date.parse(String(answer.headers["date"]));
    if (time) ahead = Date.now() - time;
    return { status: answer.status, text: (await whole(unpacked(answer), MOST)).toString() };
  };

  // The account

  let kept: Account | undefined;
  try {
    kept = JSON.parse(unwrap(key, readFileSync(file, "utf8")) ?? "null") ?? undefined;
  } catch {}
  const account = () => (kept?.client === client().id ? kept : undefined);

  let turn: Promise<unknown> = Promise.resolve();
  /** Stores the account as it is when its turn comes: a sign-out isn't undone by what was on its way. */
  function save(): Promise<unknown> {
    const done = turn.then(() =>
      kept ? put(file, wrap(key, JSON.stringify(kept))) : rm(file, { force: true }),
    );
    turn = done.catch((e) => host.log(`google : ${e.message}`));
    return done;
  }
  /** The same where nobody waits for it. */
  const note = (change: Partial<Account>): void => {
    if (!kept) return;
    kept = { ...kept, ...change };
    save().catch(() => {});
  };

  let open: Connection | undefined;
  function connect(first?: TokenAnswer): Connection {
    const session = makeSession(
      {
        send,
        client,
        grant: () => account()?.grant ?? "",
        renewed: (answer) => note(personOf(answer, kept)),
        lost: () => void leave().catch(() => {}),
      },
      first,
    );
    return { session, drive: makeDrive(session.call) };
  }
  /** Does something in the account's folder. */
  async function inDrive<T>(f: (drive: Drive) => Promise<T>): Promise<T> {
    try {
      if (!account()) throw new GoogleError("Non connecté");
      open ??= connect();
      return await f(open.drive);
    } catch (e) {
      throw new Error(reason(e));
    }
  }

  /** The grant itself stays with Google: giving it back would sign out every device that uses the same client. */
  function leave(): Promise<unknown> {
    open?.session.end();
    open = kept = undefined;
    return save();
  }

  // Signing in

  let visiting: AbortController | undefined;

  async function visit(stop: AbortSignal): Promise<string> {
    const to = await signIn(client(), `${host.origin}/oauth`);
    const back = returnOf(to.state, within(stop, PATIENCE));
    // Without a desktop the page that asks is in a browser all the same.
    if (!(await host.browse?.(to.url))) host.emit("g:visit", to.url);
    const came = await back;
    if (stop.aborted || came?.error === "access_denied") throw new Error("Connexion annulée");
    if (!came) throw new Error("délai dépassé, connexion non terminée");
    if (!came.code) throw new Error(`Google répond « ${came.error} »`);

    const answer = await exchange(granted(send), client(), to, came.code);
    const person = personOf(answer);
    if (person.noDrive)
      throw new Error(
        "chez Google, laissez cochée la case « données de configuration de l'application », puis recommencez",
      );
    const before = kept;
    kept = { ...person, client: client().id, grant: answer.refresh_token, last: 0 };
    await save().catch((e) => {
      kept = before;
      throw e;
    });
    open?.session.end();
    open = connect(answer);
    return person.email;
  }

  async function start(): Promise<ReturnType<HostOps["g:start"]>> {
    const asking = host.gone();
    visiting?.abort();
    visiting = new AbortController();
    try {
      const email = await visit(visiting.signal);
      // A page that was loaded again meanwhile waits for no answer.
      if (asking?.aborted) host.emit("g:connected", { ok: true, email });
      return { ok: true, email };
    } catch (e) {
      return { ok: false, error: reason(e) };
    }
  }

  // The document

  /** Whose document the page read last. */
  let readWith = "";
  let writing: Promise<unknown> = Promise.resolve();
  /** One after the other: two first documents at once would be two files, of which one is never read. */
  function write(text: string): Promise<true> {
    const done = writing.then(() => inDrive((drive) => drive.write(text)));
    writing = done.catch(() => {});
    return done;
  }

  return {
    when: () => !!client().id,
    ops: {
      "g:status": {
        args: [],
        run() {
          const { email, name, last } = account() ?? {};
          return { signedIn: !!account(), email, name, last, configured: !!client().id };
        },
      },
      "g:start": { args: [], run: start },
      "g:cancel": { args: [], run: () => visiting?.abort() },
      "g:signout": { args: [], run: async () => void (await leave()) },
      "g:name": { args: [], run: () => account()?.name ?? "" },
      "g:photo": { args: [], run: () => account()?.photo ?? "" },
      "g:get": {
        args: [],
        async run() {
          readWith = account()?.grant ?? "";
          const text = await inDrive((drive) => drive.read());
          if (kept) kept.last = Date.now();
          return text;
        },
      },
      "g:put": {
        args: [str],
        async run(text) {
          // A run that began before another sign-in holds the other account's document.
          if (readWith && readWith !== account()?.grant) return false;
          await write(text);
          note({ last: Date.now() });
          return true;
        },
      },
      "g:time": { args: [], run: () => (ahead === undefined ? 0 : Date.now() - ahead) },
      "g:bkput": { args: [str], run: (text) => inDrive((drive) => drive.keep(WEEKLY, text)) },
      "g:bklist": { args: [], run: () => inDrive((drive) => drive.copies(WEEKLY)) },
      "g:bkget": { args: [str], run: (id) => inDrive((drive) => drive.copy(id)) },
      "g:boxput": { args: [str], run: (text) => inDrive((drive) => drive.keep(BOXES, text)) },
      "g:boxlist": {
        args: [],
        async run() {
          const boxes = await inDrive((drive) => drive.copies(BOXES));
          return boxes.map(({ id, createdTime, size }) => ({ id, createdTime, size: Number(size) || 0 }));
        },
      },
    },
  };
};
