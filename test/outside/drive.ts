/*
 * Answers Drive requests from arrays held in memory, one for each account. The routes run through
 * `within`, which turns the token of a request into a grant and passes on the folder of that
 * account. `create`, `replace` and a DELETE in `one` change that array in place, so later requests
 * find what earlier ones left. File data goes out through `told`, which makes the outward form,
 * and then `chosen`, which cuts it down to the wanted fields. Errors go out through `refused`.
 */
import { randomBytes } from "node:crypto";
import { type Email, grantOf, nameOf, photoOf } from "./google";
import { type Answer, type Call, json, keeper, type Reply, type Service } from "./service";

/* Google Drive, as far as a program reaches it that may see only its own hidden folder. */

interface File {
  id: string;
  name: string;
  createdTime: string;
  /**
   * Starts at 1 in `create` and rises by 2 with each `replace`, so 1, 3, 5. It is a number here
   * and a text in answers.
   */
  version: number;
  text: string;
}
/** The folder of each account, the oldest file first. */
const folders = keeper(() => new Map<Email, File[]>());
/**
 * Gives the stored array itself, not a copy: the push in `create` and the splice in `one` rely on
 * that. An account without a folder gets an empty one first.
 */
function folderOf(call: Call, email: Email): File[] {
  const own = folders(call);
  if (!own.has(email)) own.set(email, []);
  return own.get(email)!;
}

const REASONS: Record<string, [status: number, text: string]> = {
  authError: [401, "Request had invalid authentication credentials. Expected OAuth 2 access token."],
  accessNotConfigured: [
    403,
    "Google Drive API has not been used in project 270000000000 before or it is disabled.",
  ],
  insufficientPermissions: [403, "Insufficient Permission: Request had insufficient authentication scopes."],
  insufficientScopes: [403, "The granted scopes do not give access to all of the requested spaces."],
  storageQuotaExceeded: [403, "The user's Drive storage quota has been exceeded."],
  userRateLimitExceeded: [403, "User rate limit exceeded."],
  domainPolicy: [403, "The domain administrators have disabled Drive apps."],
  notFound: [404, "File not found."],
  rateLimitExceeded: [429, "Resource has been exhausted (e.g. check quota)."],
  internalError: [500, "Internal Error"],
};
/**
 * Picks one reason where a status came without any. 403 needs the choice, since six entries of
 * `REASONS` share it.
 */
const USUAL: Record<number, string> = {
  401: "authError",
  403: "userRateLimitExceeded",
  404: "notFound",
  429: "rateLimitExceeded",
};
/**
 * A reason that `REASONS` doesn't know becomes its own message with status 400: "Invalid Value"
 * gives code 400 and the message "Invalid Value".
 */
function refused(reason: string): Reply {
  const [code, message] = REASONS[reason] ?? [400, reason];
  return json({ error: { code, message, errors: [{ message, domain: "global", reason }] } }, code);
}

/** Only the fields that were asked for: "files(id,name)", "version", "user(photoLink)". */
function chosen(from: Record<string, unknown>, fields: string | null): Record<string, unknown> {
  // Names are compared as they stand and unknown ones are dropped without an error, so "id, name"
  // with a blank yields the id alone.
  const names = (fields ?? "id,name").split(",");
  return Object.fromEntries(names.filter((n) => n in from).map((n) => [n, from[n]]));
}
/**
 * Takes what lies between the first "(" and the last ")": "files(id,name)" gives "id,name".
 * Without brackets it is null, and `chosen` falls back on id and name.
 */
const inner = (fields: string | null) => /\((.*)\)/.exec(fields ?? "")?.[1] ?? null;

/** Drive writes numbers as texts. */
const told = ({ text, version, ...file }: File) => ({
  ...file,
  version: String(version),
  size: String(Buffer.byteLength(text)),
});

function list({ query: q }: Call, files: File[]): Reply {
  if (q.get("spaces") !== "appDataFolder") return json({ files: [] });
  // Two forms of question are understood, and a name with a quote in it fits neither. "contains"
  // compares beginnings: 'set' finds "settings" but not "reset".
  const [, how, name = ""] = /^name(=| contains )'([^']*)' and trashed=false$/.exec(q.get("q") ?? "") ?? [];
  if (!how) return refused("Invalid Value");
  const found = files.filter((f) => (how === "=" ? f.name === name : f.name.startsWith(name)));
  // `filter` has made a new array, so reversing it leaves the folder itself with the oldest file
  // first.
  if (q.get("orderBy") === "createdTime desc") found.reverse();
  return json({
    files: found
      .slice(0, Number(q.get("pageSize") ?? 100))
      .map((f) => chosen(told(f), inner(q.get("fields")))),
  });
}

/** What a program sends to make a file: what it is called and where it lies, then its text. */
function parts({
  headers,
  body,
}: Call): [about: { name?: string; parents?: string[] }, text: string] | undefined {
  const boundary = /^multipart\/related; ?boundary=(\S+)$/.exec(String(headers["content-type"]))?.[1];
  // A good body splits into "", the description, the text and "--". If the boundary also occurs
  // inside the text, there are more pieces and the body is turned down.
  const [before, about, text, end, ...more] = boundary ? body.split(`--${boundary}`) : [];
  if (before !== "" || !about || !text || end !== "--" || more.length) return;
  // Content-Type has to be the part's single header line. The line break before the next boundary
  // doesn't count as content.
  const inside = (part: string) => /^\r\nContent-Type: .*?\r\n\r\n([\s\S]*)\r\n$/.exec(part)?.[1] ?? "";
  return [JSON.parse(inside(about)), inside(text)];
}

function create(call: Call, files: File[]): Reply {
  const [about, text] = (call.query.get("uploadType") === "multipart" && parts(call)) || [];
  // The text is compared with undefined because an empty one is allowed and makes an empty file.
  if (!about?.name || text === undefined) return refused("Bad Request");
  if (about.parents?.[0] !== "appDataFolder") return refused("insufficientPermissions");
  const file = {
    id: `1${randomBytes(33).toString("base64url")}`,
    name: about.name,
    createdTime: new Date().toISOString(),
    version: 1,
    text,
  };
  // Adding at the end keeps the oldest first, which `list` depends on. Names needn't be unique:
  // the same name twice makes two files.
  files.push(file);
  return json(chosen(told(file), call.query.get("fields")));
}

function one({ method, query: q }: Call, files: File[], id: string): Reply {
  // For an unknown id this is -1, and `files[-1]` is undefined, which leads to "notFound".
  const at = files.findIndex((f) => f.id === id);
  const file = files[at];
  if (!file) return refused("notFound");
  if (method === "DELETE") {
    files.splice(at, 1);
    return { ...json(""), body: "", status: 204 };
  }
  return q.get("alt") === "media"
    ? { body: file.text, type: "application/json" }
    : json(chosen(told(file), q.get("fields")));
}

/**
 * The whole body becomes the new text, without the parts that `create` expects. Name, id and
 * creation time stay, and so does the file's place in the order.
 */
function replace({ query: q, body }: Call, files: File[], id: string): Reply {
  const file = files.find((f) => f.id === id);
  if (!file) return refused("notFound");
  file.text = body;
  // One change counts for several.
  file.version += 2;
  return json(chosen(told(file), q.get("fields")));
}

type InFolder = (call: Call, files: File[], id: string) => Reply;
/** With the folder of the account whose token came along. */
const within =
  (answer: InFolder): Answer =>
  (call, id = "") => {
    const grant = grantOf(call);
    if (!grant) return refused("authError");
    // The token is valid here but was granted without Drive, hence 403 and not the 401 above.
    if (!grant.drive)
      return refused(call.query.has("spaces") ? "insufficientScopes" : "insufficientPermissions");
    return answer(call, folderOf(call, grant.email), id);
  };

export const drive: Service = {
  hosts: ["www.googleapis.com"],
  refusal: (status, reason) => refused(reason ?? USUAL[status] ?? "internalError"),
  routes: [
    [/^\/drive\/v3\/files$/, within(list)],
    [/^\/drive\/v3\/files\/([\w-]+)$/, within(one)],
    [/^\/upload\/drive\/v3\/files$/, within(create)],
    [/^\/upload\/drive\/v3\/files\/([\w-]+)$/, within(replace)],
    [
      /^\/drive\/v3\/about$/,
      within((call) => {
        // `within` has just found a grant for this call, so there is one to take the account from.
        const { email } = grantOf(call)!;
        const user = { displayName: nameOf(email), photoLink: photoOf(email, "s64") };
        const fields = call.query.get("fields");
        return fields
          ? json({ user: chosen(user, inner(fields)) })
          : refused("The 'fields' parameter is required.");
      }),
    ],
  ],
};
