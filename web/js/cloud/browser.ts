import { noteExchange } from "../../common/account/synclost";
import { hearTime } from "../../common/account/truetime";
import { tell } from "../changes";
import { cloud, sync } from "../devices";
import { openPage } from "../fiche";
import { GCFG } from "../google-config";
import { type Drive, makeDrive, WEEKLY } from "../lib/drive";
import {
  exchange,
  type GoogleClient,
  granted,
  makeSession,
  personOf,
  revoke,
  type Send,
  type Session,
  type SignIn,
  signIn,
  squarePhoto,
  type TokenAnswer,
} from "../lib/google";
import { request } from "../net";
import { mayJoin } from "../profiles";
import { decPw, encPw, mine, opt, S, saveNow } from "../store";
import { toast } from "../ui";
import { s, sleep } from "../util";
import type { Way } from "./shell";

/*
 * The account where the page itself reaches it, as on a PC: somebody signs in with his browser, which then comes back to
 * the host's own address.
 */

/** Since the sign-in asks for the name and the photo too. */
const VERSION = 2;
const BACK = "/oauth";
/** Seconds that the user has for Google's page. */
const PATIENCE = 180;
/** The largest document takes its time over a slow line. */
const SILENCE = 120_000;

const send: Send = async (url, how) => {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), SILENCE);
  try {
    const answer = await request(url, { ...how, signal: late.signal });
    hearTime(answer.headers.get("date"));
    return { status: answer.status, text: await answer.text() };
  } finally {
    clearTimeout(timer);
  }
};

function client(): GoogleClient {
  const id = opt("gClient").trim();
  return id ? { id, secret: decPw(opt("gSecret")).trim() } : { id: GCFG.clientId, secret: GCFG.clientSecret };
}

// Who is signed in

let session: Session | undefined;
let drive: Drive | undefined;

/** Keeps what came with new tokens. */
function keep(answer: TokenAnswer, sv = S.cloud?.sv): void {
  const before = S.cloud;
  const rt = encPw(answer.refresh_token ?? before?.rt ?? "");
  S.cloud = { ...before, ...personOf(answer, before), rt, ...(sv && { sv }) };
  saveNow();
  if (S.cloud.photo !== before?.photo) tell("home");
  tell("account");
}

function open(first?: TokenAnswer): void {
  const grant = () => decPw(S.cloud?.rt);
  session = makeSession(
    { send, client, grant, renewed: (answer) => keep(answer), lost: () => void lose() },
    first,
  );
  drive = makeDrive(session.call);
}
function opened(): { session: Session; drive: Drive } {
  if (!session || !drive) open();
  return { session: session!, drive: drive! };
}

/** Forgets the account. Answers with its refresh token. */
function forget(): string {
  const token = decPw(S.cloud?.rt);
  session?.end();
  session = drive = undefined;
  S.cloud = null;
  saveNow();
  return token;
}

/** Google no longer knows the grant. Without a word the devices would part unnoticed. */
function lose(): void {
  forget();
  // What was to come from this account isn't to come from the next one.
  sync.keepLocalMarks();
  // The notice goes by unseen where nobody is.
  noteExchange("gdrive", true);
  tell("home");
  tell("account");
  const action = { label: "Se reconnecter", fn: () => void cloud.login() };
  toast("Session Google expirée : vos appareils ne sont plus synchronisés", "warn", {
    action,
    ms: 20_000,
  });
}

/** True when another device took part lately. What is given back to Google is the grant of all of them. */
const shared = (): boolean => Object.keys(opt("seen")).some((id) => id !== opt("devId"));

// Signing in

/** Only the last sign-in that was begun counts. */
let attempt = 0;

async function codeOf({ state }: SignIn, wanted: () => boolean): Promise<string | undefined> {
  for (let i = 0; i < PATIENCE; i++) {
    await sleep(1000);
    if (!wanted()) return;
    const came: { code?: string; error?: string } = await fetch(`${BACK}/code?state=${state}`)
      .then((answer) => answer.json())
      .catch(() => ({}));
    if (came.error === "access_denied") throw new Error("Connexion refusée.");
    if (came.error) throw new Error(`Connexion annulée : ${came.error}`);
    if (came.code) return came.code;
  }
  throw new Error("Délai dépassé : connexion non terminée.");
}

async function connect(): Promise<boolean> {
  const turn = ++attempt;
  const by = client();
  const visit = await signIn(by, location.origin + BACK);
  openPage(visit.url);
  toast("Terminez la connexion dans votre navigateur…", "info");
  const code = await codeOf(visit, () => turn === attempt);
  if (!code) return false;
  const answer = await exchange(granted(send), by, visit, code);
  if (!(await mayJoin(personOf(answer).email)) || turn !== attempt) return false;
  forget();
  keep(answer, VERSION);
  open(answer);
  const days = Math.round((answer.refresh_token_expires_in ?? 0) / 86_400);
  if (days)
    toast(
      `Votre projet Google est en mode « Test » : il vous déconnectera dans ${days} jour${s(days)}. Publiez-le (« En production ») pour rester connecté.`,
      "warn",
      { ms: 20_000 },
    );
  return true;
}

export const browser: Way = {
  configured: () => !!client().id,
  person: () => S.cloud ?? null,
  halted: () => !!S.cloud?.rt && !!S.cloud.noDrive,
  expired: () => !!S.cloud?.rt && (S.cloud.noDrive || (S.cloud.sv ?? 0) < VERSION),
  connect,
  async disconnect() {
    attempt++;
    const keepGrant = shared();
    const token = forget();
    if (token && !keepGrant) void revoke(granted(send), token);
  },
  async ask(what) {
    const fields = what === "photo" ? (["photoLink", "displayName"] as const) : (["displayName"] as const);
    const { displayName: name, photoLink } = await opened().drive.owner(...fields);
    return { ...(name && { name }), ...(what === "photo" && { photo: squarePhoto(photoLink) }) };
  },
  learn({ name, photo }) {
    if (!S.cloud || !mine()) return;
    if (name) S.cloud.name ??= name;
    if (photo !== undefined) S.cloud.photo = photo;
    saveNow();
  },
  get document() {
    return opened().drive;
  },
  copies() {
    const { drive } = opened();
    return {
      keep: (text) => drive.keep(WEEKLY, text),
      list: () => drive.copies(WEEKLY),
      text: (id) => drive.copy(id),
    };
  },
};
