/*
 * Plays sign-in with Google from the page to the tokens. `ask` shows the form, `consent` stores a
 * code and sends the browser back with it, and `give` trades the code for a refresh token and an
 * access token. The books of `booksOf` link these steps: a code leads to a grant, and so does a
 * refresh token, while an access token merely names its refresh token. Other services learn
 * through `grantOf` what a request may do.
 */
import { createHash, randomBytes } from "node:crypto";
import { portrait } from "../provider/pictures";
import { type Call, esc, json, keeper, page, picture, type Reply, type Service } from "./service";

/*
 * Google's accounts: the page on which people sign in, and the tokens for programs. Clients are of the kind "desktop
 * application": they need their secret, and may have the browser sent back to any port of this machine.
 */

/** The client that a user made for himself. */
export const CLIENT = { id: "270000000000-vyn.apps.googleusercontent.com", secret: "GOCSPX-vyn-essai" };

/** People who have an account here. */
const PEOPLE = {
  "zoe@example.com": { name: "Zoé Exemple", face: 3 },
  "max@example.com": { name: "Max Exemple", face: 8 },
};
export type Email = keyof typeof PEOPLE;

const DRIVE = "https://www.googleapis.com/auth/drive.appdata";
const PROFILE = ["email", "profile"].map((what) => `https://www.googleapis.com/auth/userinfo.${what}`);

/** What somebody granted the program. */
export interface Grant {
  email: Email;
  /**
   * True when the program asked for the Drive scope and the person also left the box ticked.
   */
  drive: boolean;
}
/**
 * A grant with what the exchange of the code must match again. The same object later serves as the
 * entry of the refresh token.
 */
interface Pending extends Grant {
  redirect: string;
  challenge: string;
}

/** Codes hold until used, and refresh tokens until revoked. */
const booksOf = keeper(() => ({
  codes: new Map<string, Pending>(),
  refresh: new Map<string, Pending>(),
  access: new Map<string, { refresh: string; until: number }>(),
}));
type Books = ReturnType<typeof booksOf>;

/** What the token of a request allows; nothing when it isn't valid. */
export function grantOf(call: Call): Grant | undefined {
  const { access, refresh } = booksOf(call);
  // A request without the header looks for the text "undefined" and finds nothing.
  const token = access.get(String(call.headers.authorization).replace("Bearer ", ""));
  // The grant is looked up by way of the refresh token, so revoking that one ends its access
  // tokens at once, even before their time is up.
  return token && token.until > Date.now() ? refresh.get(token.refresh) : undefined;
}

export const nameOf = (email: Email): string => PEOPLE[email].name;
/**
 * The face and size end up in the path that `photos` reads back: face 3 with "s64" gives
 * "visage3=s64".
 */
export const photoOf = (email: Email, size: string): string =>
  `https://lh3.googleusercontent.com/a/visage${PEOPLE[email].face}=${size}`;

// The page

const STYLE = `body{font:16px/1.6 system-ui;max-width:27em;margin:12vh auto;padding:2em;border:1px solid #ccc;border-radius:1em}
h1{margin:0 0 .2em;font-size:1.5em}label{display:block;margin:1em 0}small{color:#666}
button{margin:1em .5em 0 0;padding:.6em 1.2em;border:0;border-radius:2em;font:inherit}button:last-child{background:#0b57d0;color:#fff}`;

/**
 * Title and content are put in as HTML just as they come, so callers must escape what stems from a
 * request, as `ask` does.
 */
const sheet = (title: string, inside: string): Reply =>
  page(`<!doctype html><html lang="fr"><meta charset="utf-8"><title>${title}</title><style>${STYLE}</style>
<h1>${title}</h1><small>Page d'essai de ce PC : aucun compte réel n'est utilisé.</small>${inside}</html>`);

/** Google says what is wrong with a program on its own page: it sends nobody to an address it doesn't trust. */
function wrong({ query: q }: Call): Reply | undefined {
  const error =
    q.get("client_id") !== CLIENT.id
      ? "Erreur 401 : invalid_client"
      : !/^http:\/\/(127\.0\.0\.1|\[::1\]|localhost)(:\d+)?\//.test(q.get("redirect_uri") ?? "")
        ? "Erreur 400 : redirect_uri_mismatch"
        : q.get("response_type") !== "code" || !q.get("scope")?.includes("openid")
          ? "Erreur 400 : invalid_request"
          : "";
  // The status is read from the text itself: "Erreur 401 : invalid_client" gives 401. With no
  // error the result is undefined, and the callers carry on.
  if (error) return { ...sheet("Accès bloqué", `<p>${error}</p>`), status: Number(/\d+/.exec(error)) };
}

function ask(call: Call): Reply {
  // The whole question travels on in hidden fields, because `consent` checks it anew and needs the
  // address, state and challenge from it.
  const kept = [...call.query].map(([k, v]) => `<input type="hidden" name="${esc(k)}" value="${esc(v)}">`);
  const people = Object.entries(PEOPLE).map(
    ([email, { name }], i) =>
      `<label><input type="radio" name="who" value="${email}"${i ? "" : " checked"}> ${name} (${email})</label>`,
  );
  return (
    wrong(call) ??
    sheet(
      "Se connecter avec Google",
      `<form action="consent">${kept.join("")}${people.join("")}
<label><input type="checkbox" name="drive" value="1" checked> Consulter, créer et supprimer ses propres données de configuration dans votre Google Drive</label>
<button name="answer" value="no">Annuler</button> <button name="answer" value="yes">Continuer</button></form>`,
    )
  );
}

/** Where the page's buttons lead: back to the program. A test without a browser goes there at once. */
function consent(call: Call): Reply {
  const { query: q } = call;
  // Checked again because this address can be called without the form. It has to come before `new
  // URL`, which throws on a missing or malformed address.
  const refused = wrong(call);
  if (refused) return refused;
  const back = new URL(q.get("redirect_uri")!);
  // The state goes back after a refusal too, so that the program can match the answer to its
  // question.
  back.searchParams.set("state", q.get("state") ?? "");
  if (q.get("answer") !== "yes") back.searchParams.set("error", "access_denied");
  else {
    const code = `4/${randomBytes(24).toString("base64url")}`;
    // A browser leaves an unticked box out of the form altogether, so it is enough that the name
    // is there.
    const drive = q.has("drive") && !!q.get("scope")?.includes(DRIVE);
    booksOf(call).codes.set(code, {
      email: (q.get("who") ?? "zoe@example.com") as Email,
      drive,
      redirect: q.get("redirect_uri")!,
      challenge: q.get("code_challenge") ?? "",
    });
    back.searchParams.set("code", code);
    back.searchParams.set("scope", scopes(drive).join(" "));
  }
  return { ...page("", 302), headers: { location: back.href } };
}

export const signIn: Service = {
  hosts: ["accounts.google.com"],
  routes: [
    [/^\/o\/oauth2\/v2\/auth$/, ask],
    [/^\/o\/oauth2\/v2\/consent$/, consent],
  ],
};

// The tokens

const scopes = (drive: boolean) => ["openid", ...PROFILE, ...(drive ? [DRIVE] : [])];

const part = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");
/**
 * Builds the three parts of a JWT. The last one is random bytes in place of a signature, so a
 * program can read the claims but not verify them.
 */
function idToken(email: Email): string {
  // JWT times count in seconds, `Date.now()` in milliseconds.
  const now = Math.floor(Date.now() / 1000);
  const { name } = PEOPLE[email];
  const about = {
    iss: "https://accounts.google.com",
    aud: CLIENT.id,
    email,
    email_verified: true,
    name,
    picture: photoOf(email, "s96-c"),
    given_name: name.split(" ")[0],
    iat: now,
    exp: now + 3600,
  };
  return `${part({ alg: "RS256", typ: "JWT" })}.${part(about)}.${randomBytes(32).toString("base64url")}`;
}

const REASONS: Record<string, [status: number, text: string]> = {
  invalid_grant: [400, "Token has been expired or revoked."],
  invalid_client: [401, "The OAuth client was not found."],
  invalid_request: [400, "client_secret is missing."],
  internal_failure: [500, "Backend Error"],
};
function refused(reason: string): Reply {
  const [status, text] = REASONS[reason] ?? [400, "Bad Request"];
  return json({ error: reason, error_description: text }, status);
}

/**
 * Serves both kinds of request: a code first becomes a refresh token, and from there both go the
 * same way to a new access token.
 */
function give({ codes, refresh, access }: Books, q: URLSearchParams): Reply {
  if (q.get("client_id") !== CLIENT.id) return refused("invalid_client");
  // A missing secret gets 400 and "invalid_request", a wrong one 401 and "invalid_client".
  if (!q.get("client_secret")) return refused("invalid_request");
  if (q.get("client_secret") !== CLIENT.secret) return refused("invalid_client");

  let kept = q.get("refresh_token") ?? "";
  const first = q.get("grant_type") === "authorization_code";
  if (first) {
    const code = q.get("code") ?? "";
    const asked = codes.get(code);
    // Removed before the checks, so a failed attempt uses the code up as well.
    codes.delete(code);
    // PKCE: the challenge sent at the start must equal the SHA-256 of the verifier shown now, in
    // base64url without padding.
    const proof = createHash("sha256")
      .update(q.get("code_verifier") ?? "")
      .digest("base64url");
    if (!asked || asked.challenge !== proof || asked.redirect !== q.get("redirect_uri"))
      return refused("invalid_grant");
    refresh.set((kept = `1//${randomBytes(32).toString("base64url")}`), asked);
  }
  const grant = refresh.get(kept);
  // Here a refresh token that is unknown or has been revoked drops out. After a fresh code the
  // entry was set just above.
  if (!grant) return refused("invalid_grant");
  const token = `ya29.${randomBytes(48).toString("base64url")}`;
  // 3,599,000 milliseconds are the 3599 seconds that the answer tells.
  access.set(token, { refresh: kept, until: Date.now() + 3_599_000 });
  return json({
    access_token: token,
    expires_in: 3599,
    // Only the first answer brings it.
    ...(first && { refresh_token: kept }),
    scope: scopes(grant.drive).reverse().join(" "),
    token_type: "Bearer",
    id_token: idToken(grant.email),
  });
}

export const tokens: Service = {
  hosts: ["oauth2.googleapis.com"],
  refusal: (status, reason) =>
    refused(
      reason ?? (status === 401 ? "invalid_client" : status < 500 ? "invalid_grant" : "internal_failure"),
    ),
  routes: [
    [/^\/token$/, (call) => give(booksOf(call), new URLSearchParams(call.body))],
    [
      /^\/revoke$/,
      (call) => {
        const token = call.query.get("token") ?? new URLSearchParams(call.body).get("token") ?? "";
        const { refresh } = booksOf(call);
        // Refresh tokens alone are looked up, so an access token is answered as invalid.
        const email = refresh.get(token)?.email;
        if (!email)
          return json({ error: "invalid_token", error_description: "Token expired or revoked" }, 400);
        // What is taken back is what the person granted the program, on all devices.
        for (const [other, grant] of refresh) if (grant.email === email) refresh.delete(other);
        return json({});
      },
    ],
  ],
};

export const photos: Service = {
  hosts: ["lh3.googleusercontent.com"],
  routes: [
    [
      /^\/a\/visage(\d+)(?:=s(\d+)(?:-c)?)?$/,
      (_, face, size) => {
        // Without a size the side is 96, and above 512 it stays at 512: "=s64" gives 64, "=s2048"
        // gives 512.
        const side = Math.min(512, Number(size ?? 96));
        return picture(portrait(Number(face), side, side));
      },
    ],
  ],
};
