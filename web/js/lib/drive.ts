import { type Asking, base64url, type Call, fieldsOf, GoogleError } from "./google";
import { isBag } from "./objects";
import { random } from "./seal";

/*
 * The folder that Google Drive keeps for this program, hidden from the user's own files: the account's document lies
 * there, with copies of it.
 */

const API = "https://www.googleapis.com";
const DOCUMENT = "vyn-iptv-sync.json";
const FOLDER = "appDataFolder";
const ODD = "Réponse inattendue de Google Drive : réessayez.";

/** A copy in the folder. */
export interface DriveCopy {
  id: string;
  name: string;
  createdTime: string;
  /** Bytes, as a text. */
  size?: string;
}

/** Copies that lie side by side: their names begin alike, and the newest few stay. */
export interface CopyKind {
  prefix: string;
  keep: number;
}
/** Versions of the document, one a week. */
export const WEEKLY: CopyKind = { prefix: "vyn-tv-copie-", keep: 4 };

export interface Drive {
  /** The account's document; empty when there is none yet. */
  read(): Promise<string>;
  /** Puts a document in its place. It rejects when it can't. */
  write(text: string): Promise<true>;
  /** Keeps a copy, dated with the day of `now` in UTC, and removes the oldest beyond those to keep. */
  keep(kind: CopyKind, text: string, now?: number): Promise<true>;
  /** The newest first. */
  copies(kind: CopyKind): Promise<DriveCopy[]>;
  copy(id: string): Promise<string>;
  /** What Drive tells of its owner. */
  owner(...fields: ("displayName" | "photoLink")[]): Promise<{ displayName?: string; photoLink?: string }>;
}

const query = (fields: Record<string, string | number>): string =>
  Object.entries(fields)
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join("&");

const isGone = (e: unknown): boolean => e instanceof GoogleError && e.status === 404;

/** A new file as one body: what it is called and where it lies, then its text. */
function newFile(name: string, text: string) {
  const boundary = `vyntv${base64url(random(9))}`;
  const body = [
    `--${boundary}`,
    "Content-Type: application/json; charset=UTF-8",
    "",
    JSON.stringify({ name, parents: [FOLDER] }),
    `--${boundary}`,
    "Content-Type: application/json",
    "",
    text,
    `--${boundary}--`,
  ].join("\r\n");
  return { method: "POST", headers: { "Content-Type": `multipart/related; boundary=${boundary}` }, body };
}

/** The folder of one account: `call` makes requests in its name. `api` is where Google's interface answers. */
export function makeDrive(call: Call, api = API): Drive {
  const files = `${api}/drive/v3/files`;
  const upload = `${api}/upload/drive/v3/files`;
  /** The document as it was last downloaded: while its version stays, nothing is downloaded again. */
  let known = { id: "", version: "", text: "" };

  const json = async (url: string, how?: Asking) => fieldsOf(await call(url, how));

  /** A list that can't be read is no empty list: a second document would be begun beside the first. */
  async function list(fields: string, q: string, orderBy: string, pageSize: number): Promise<DriveCopy[]> {
    const asked = {
      spaces: FOLDER,
      pageSize,
      orderBy,
      fields: `files(${fields})`,
      q: `${q} and trashed=false`,
    };
    const { files: found } = await json(`${files}?${query(asked)}`);
    if (!Array.isArray(found)) throw new GoogleError(ODD);
    return found;
  }

  /** The oldest of that name, should two devices have begun one at once. */
  async function find(): Promise<string> {
    known.id ||= (await list("id", `name='${DOCUMENT}'`, "createdTime", 10))[0]?.id ?? "";
    return known.id;
  }
  const forget = () => {
    known = { id: "", version: "", text: "" };
  };

  /** A page comes from a network or a service in trouble. Taken for a damaged document, it would be replaced. */
  async function content(id: string): Promise<string> {
    const text = await call(`${files}/${encodeURIComponent(id)}?alt=media`);
    if (text.trimStart().startsWith("<")) throw new GoogleError(ODD);
    return text;
  }

  async function create(name: string, text: string): Promise<string> {
    const { id } = await json(`${upload}?uploadType=multipart&fields=id`, newFile(name, text));
    if (typeof id !== "string") throw new GoogleError(ODD);
    return id;
  }

  async function read(): Promise<string> {
    const id = await find();
    if (!id) return "";
    try {
      const { version } = await json(`${files}/${id}?fields=version`).catch((e) => {
        if (isGone(e) || (e as GoogleError).grant) throw e;
        return { version: "" };
      });
      if (!version || version !== known.version) {
        const text = await content(id);
        known = { id, version: String(version ?? ""), text };
      }
      return known.text;
    } catch (e) {
      if (!isGone(e)) throw e;
      forget();
      return "";
    }
  }

  async function write(text: string): Promise<true> {
    const id = await find();
    if (id) {
      const how = { method: "PATCH", headers: { "Content-Type": "application/json" }, body: text };
      try {
        await call(`${upload}/${id}?uploadType=media&fields=id`, how);
        return true;
      } catch (e) {
        if (!isGone(e)) throw e;
        forget();
      }
    }
    await create(DOCUMENT, text);
    // Another device may have begun one at the same moment: the next run finds out which of them counts.
    forget();
    return true;
  }

  const copies = ({ prefix }: CopyKind) =>
    list("id,name,createdTime,size", `name contains '${prefix}'`, "createdTime desc", 20);

  return {
    read,
    write,
    copies,
    copy: content,
    async keep(kind, text, now = Date.now()) {
      await create(`${kind.prefix}${new Date(now).toISOString().slice(0, 10)}.json`, text);
      for (const { id } of (await copies(kind)).slice(kind.keep))
        await call(`${files}/${id}`, { method: "DELETE" }).catch(() => {});
      return true;
    },
    async owner(...fields) {
      const { user } = await json(`${api}/drive/v3/about?${query({ fields: `user(${fields})` })}`);
      return isBag(user) ? user : {};
    },
  };
}
