import { isBag } from "./objects";
import { random, toBase64 } from "./seal";

/*
 * A Google account, signed in with the user's own client: the visit to Google's page, the tokens, and what Google's
 * refusals mean. Who sends the requests, and keeps the account, is the caller's matter.
 */

const SIGN_IN = "https://accounts.google.com/o/oauth2/v2/auth";
const TOKEN = "https://oauth2.googleapis.com/token";
const REVOKE = "https://oauth2.googleapis.com/revoke";
const DRIVE = "https://www.googleapis.com/auth/drive.appdata";

export interface Asking {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}
/** Makes a request. It rejects when nobody answers; any status is an answer. */
export type Send = (url: string, how: Asking) => Promise<{ status: number; text: string }>;
/** A request that was granted: its answer's text. It rejects with a `GoogleError`. */
export type Call = (url: string, how?: Asking) => Promise<string>;

/** A refusal, as a sentence for the user. */
export class GoogleError extends Error {
  constructor(
    message: string,
    /** 0 when nobody answered. */
    readonly status = 0,
    /** Google no longer knows what the user granted. */
    readonly grant = false,
  ) {
    super(message);
  }
}

/** What a refusal holds, and what it means. The first row that fits counts: Google says "quota" of a full Drive too. */
const MEANINGS: readonly [test: (said: string, status: number) => boolean, sentence: string][] = [
  [(said) => /invalid_client/i.test(said), "Identifiant client Google invalide (Réglages › Compte, avancé)."],
  [
    (said) => /client_secret is missing/i.test(said),
    "Secret client Google manquant (Réglages › Compte, avancé).",
  ],
  [(said) => /invalid_grant/i.test(said), "Session expirée : reconnectez-vous."],
  [
    (said) => /Drive API has not been used|accessNotConfigured|SERVICE_DISABLED/i.test(said),
    "Activez « Google Drive API » dans le projet Google Cloud.",
  ],
  [
    (said) => /storageQuotaExceeded/i.test(said),
    "Votre Google Drive est plein : libérez de la place, la synchronisation reprendra d'elle-même.",
  ],
  [
    (said, status) => status === 403 && /insufficient/i.test(said),
    "Autorisation Google Drive manquante : cliquez sur « Se reconnecter » et laissez cochée la case « données de configuration de l'application » chez Google.",
  ],
  [
    (said, status) => status === 429 || (status === 403 && /rateLimit|quota/i.test(said)),
    "Google Drive est momentanément saturé : nouvel essai automatique dans quelques minutes.",
  ],
  [(_, status) => status === 401, "Connexion Google expirée : cliquez sur « Se reconnecter »."],
  [
    (_, status) => status >= 500,
    "Google Drive est momentanément indisponible : nouvel essai automatique dans quelques minutes.",
  ],
];

/** Whether a new sign-in helps against what such a sentence says. */
export const asksSignIn = (why: string): boolean => /reconnect|non connecté/i.test(why);

/** The sentence for a refusal: `body` is the JSON that came with it. */
export function errMsg(body: unknown, status: number): string {
  const said = JSON.stringify(body) ?? "";
  const known = MEANINGS.find(([test]) => test(said, status));
  if (known) return known[1];
  const { error, error_description } = isBag(body) ? body : {};
  const m = (isBag(error) && error["message"]) || error_description || error || "";
  const text = typeof m === "string" ? m : JSON.stringify(m);
  if (status !== 403) return text || `Erreur ${status}`;
  return `Accès Google Drive refusé${text && ` (${text.slice(0, 120)})`} : cliquez sur « Se reconnecter ».`;
}

/** What an answer holds; nothing when it can't be read. */
export function fieldsOf(text: string): Record<string, unknown> {
  try {
    const value = JSON.parse(text);
    return isBag(value) ? value : {};
  } catch {
    return {};
  }
}

/** Turns what sends requests into what gives granted answers. */
export const granted =
  (send: Send): Call =>
  async (url, how = {}) => {
    const { status, text } = await send(url, how).catch(() => {
      throw new GoogleError("Réseau indisponible");
    });
    if (status >= 200 && status < 300) return text;
    throw new GoogleError(errMsg(fieldsOf(text), status), status, /invalid_grant/i.test(text));
  };

/** A form; fields without a value stay out. */
function form(fields: Record<string, string>): Asking {
  const body = new URLSearchParams(Object.entries(fields).filter(([, value]) => value)).toString();
  return { method: "POST", headers: { "Content-Type": "application/x-www-form-urlencoded" }, body };
}

// Signing in

/** The user's own OAuth client, of the kind "desktop application". */
export interface GoogleClient {
  id: string;
  secret: string;
}

/** A visit to Google's page. Google then sends the browser to `redirect`, with `state` and a code. */
export interface SignIn {
  url: string;
  state: string;
  redirect: string;
  /** Proves, when the code is exchanged, that it was asked for here. */
  verifier: string;
}

export const base64url = (bytes: ArrayBuffer | Uint8Array): string =>
  toBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");

export async function signIn(client: GoogleClient, redirect: string): Promise<SignIn> {
  const [verifier, state] = [base64url(random(48)), base64url(random(24))];
  const challenge = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(verifier));
  const query = new URLSearchParams({
    client_id: client.id,
    redirect_uri: redirect,
    response_type: "code",
    scope: `openid email profile ${DRIVE}`,
    code_challenge: base64url(challenge),
    code_challenge_method: "S256",
    state,
    access_type: "offline",
    prompt: "consent",
  });
  return { url: `${SIGN_IN}?${query}`, state, redirect, verifier };
}

export interface TokenAnswer {
  access_token: string;
  expires_in?: number;
  refresh_token?: string;
  /** Seconds; only while the client's project is in "Testing". */
  refresh_token_expires_in?: number;
  scope?: string;
  id_token?: string;
}

async function askToken(call: Call, fields: Record<string, string>): Promise<TokenAnswer> {
  const answer = fieldsOf(await call(TOKEN, form(fields)));
  if (!answer["access_token"]) throw new GoogleError("Réponse inattendue de Google : réessayez.");
  return answer as unknown as TokenAnswer;
}

/** The tokens for the code that came back. They hold a refresh token. */
export async function exchange(
  call: Call,
  client: GoogleClient,
  { redirect, verifier }: SignIn,
  code: string,
): Promise<TokenAnswer & { refresh_token: string }> {
  const { refresh_token, ...answer } = await askToken(call, {
    code,
    client_id: client.id,
    client_secret: client.secret,
    code_verifier: verifier,
    redirect_uri: redirect,
    grant_type: "authorization_code",
  });
  if (!refresh_token) throw new GoogleError("Google n'a pas fourni d'autorisation durable : réessayez.");
  return { ...answer, refresh_token };
}

/** Gives the grant back to Google: that of all devices. The token is no part of the address, which others may note. */
export async function revoke(call: Call, token: string): Promise<void> {
  await call(REVOKE, form({ token })).catch(() => {});
}

// Who it is

export interface Person {
  email: string;
  name?: string;
  photo?: string;
  /** The user left the box about the application's own folder unchecked: nothing can be synchronised. */
  noDrive: boolean;
}

/** The address of an account's photo, as a square of 256 pixels. Empty for what isn't on the secure web. */
export const squarePhoto = (url: unknown): string =>
  typeof url === "string" && url.startsWith("https://") ? url.replace(/=s\d+(-c)?$/, "=s256-c") : "";

/** What a token answer tells of the account, over what was known before. */
export function personOf({ id_token, scope }: TokenAnswer, before?: Person | null): Person {
  const part = id_token?.split(".")[1] ?? "";
  let told: Record<string, unknown> = {};
  try {
    const bytes = atob(part.replaceAll("-", "+").replaceAll("_", "/"));
    told = fieldsOf(new TextDecoder().decode(Uint8Array.from(bytes, (c) => c.charCodeAt(0))));
  } catch {
    // The account works without.
  }
  const text = (key: string) => (typeof told[key] === "string" ? told[key] : "");
  const name = text("name") || before?.name;
  const photo = squarePhoto(told["picture"]) || before?.photo;
  return {
    email: text("email") || (before?.email ?? ""),
    ...(name && { name }),
    ...(photo && { photo }),
    noDrive: scope === undefined ? (before?.noDrive ?? false) : !scope.includes("drive.appdata"),
  };
}

// While signed in

interface Keeper {
  send: Send;
  client(): GoogleClient;
  /** The refresh token in the clear. It is asked for only when it is to be sent. */
  grant(): string;
  /** Google gave new tokens, and told of the account with them. */
  renewed(answer: TokenAnswer): void;
  /** Google no longer knows the grant: the user took it back, or it is too old. */
  lost(): void;
}

export interface Session {
  /** Makes a request with the account's access token. */
  call: Call;
  /** Nothing is sent any more in this account's name. */
  end(): void;
}

/** The tokens of one signed-in account, from its sign-in, with `first`, or from a start of the program on. */
export function makeSession({ send, client, grant, renewed, lost }: Keeper, first?: TokenAnswer): Session {
  const ask = granted(send);
  let token = "";
  /** The token is then about to expire. */
  let until = 0;
  let renewing: Promise<string> | undefined;
  let over = false;

  function take({ access_token, expires_in = 3600 }: TokenAnswer): string {
    until = Date.now() + (expires_in - 90) * 1000;
    return (token = access_token);
  }
  if (first) take(first);

  async function renew(): Promise<string> {
    const refresh_token = over ? "" : grant();
    if (!refresh_token) throw new GoogleError("Non connecté");
    const { id, secret } = client();
    const fields = { client_id: id, client_secret: secret, refresh_token, grant_type: "refresh_token" };
    try {
      const answer = await askToken(ask, fields);
      if (!over) renewed(answer);
      return take(answer);
    } catch (e) {
      if (!over && (e as GoogleError).grant) lost();
      throw e;
    }
  }
  const renewOnce = () =>
    (renewing ??= renew().finally(() => {
      renewing = undefined;
    }));

  async function attempt(url: string, how: Asking, last: boolean): Promise<string> {
    const valid = Date.now() < until ? token : await renewOnce();
    if (over) throw new GoogleError("Non connecté");
    try {
      return await ask(url, { ...how, headers: { ...how.headers, Authorization: `Bearer ${valid}` } });
    } catch (e) {
      // A token can end before its time. Whether the grant did, only the next renewal tells.
      if (last || (e as GoogleError).status !== 401) throw e;
      if (token === valid) until = 0;
      return attempt(url, how, true);
    }
  }

  return {
    call: (url, how = {}) => attempt(url, how, false),
    end() {
      over = true;
      token = "";
      until = 0;
    },
  };
}
