/** User and password as the two folders after the kind of stream. */
const ACCOUNT_PATH = /(\/(?:live|movie|series|timeshift|playlist|hls)\/)[^/\s"'?]+\/[^/\s"'?]+\//gi;
const USER_INFO = /(\b[a-z][a-z\d+.-]*:\/\/)[^/\s:@]+:[^/\s@]+@/gi;
/** Only a digest is longer than its kind and one word. */
const AUTHORIZATION =
  /(authorization\\*["']?\s*[:=]\s*\\*["']?)(?:digest\s.*|(?:(?:basic|bearer|token)\s+)?[^\s"'\\]+)/gi;
/** JSON, also within another text of JSON, where quotes are escaped. Accounts are stored with `u` and `p`. */
const JSON_FIELD =
  /((\\*")(?:password|passwd|pwd|pass|\w*token|api_key|apikey|\w*secret|username|user|login|mac|u|p)\2\s*:\s*\2).*?(?=\2\s*[,}\]]|$)/gim;

/** Playlist links of many panels: http://host/<user>/<password>/<number>, with or without an extension. */
const SHORT_LINK = /^(\w+:\/\/[^/?#]+\/)[^/?#]+\/[^/?#]+(\/\d+(?:\.\w+)?)(?![\w/%-]|\.\w)/;

const meant = (part: string): string => {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
};

/** What opens an account, as the fields of an address call it. */
const FIELDS = "username|user|login|password|passwd|pwd|pass|mac|auth|key|api_?key|\\w*token|\\w*secret";
const FIELD = new RegExp(`[?&](?:${FIELDS})=([^&#]*)`, "gi");
const NAMED = new RegExp(`(\\b(?:${FIELDS})=)[^&#\\s]+`, "gi");

/** Names, passwords and keys that stand in an address, as their owner knows them. */
export function secretsIn(address = ""): string[] {
  const [, user, password] = /^(?:[a-z][\w+.-]*:\/\/)?([^/?#:]*):?([^/?#]*)@/i.exec(address) ?? [];
  const folders =
    /\/(?:live|movie|series|timeshift|playlist|hls)\/([^/?#]+)\/([^/?#]+)\//i.exec(address) ?? [];
  const values = Array.from(address.matchAll(FIELD), ([, value = ""]) => value.replaceAll("+", " "));
  return [user, password, ...folders.slice(1), ...values].flatMap((part) => (part ? [meant(part)] : []));
}

/** Shorter ones are found in too many words. */
const SHORTEST = 4;

/** A sign of a secret as texts have it: as it is, or escaped by addresses and JSON, however often. */
function sign(c: string): string {
  if (/[a-z\d]/i.test(c)) return c;
  const hex = (n: number, length: number) => n.toString(16).padStart(length, "0");
  const inAddress = Array.from(new TextEncoder().encode(c), (byte) => `%(?:25)*${hex(byte, 2)}`).join("");
  const inJson = Array.from({ length: c.length }, (_, i) => `\\\\+u${hex(c.charCodeAt(i), 4)}`).join("");
  const itself = `\\\\*${c.replace(/[$()*+.?[\\\]^{|}]/, "\\$&")}`;
  return `(?:${inAddress}|${inJson}|${itself}${c === " " ? "|\\+" : ""})`;
}

let ask: () => readonly string[] = () => [];
let known = "";
/** Those that hold other signs than letters and digits, and plain words. */
let forms: [mixed: RegExp[], words: RegExp[]] = [[], []];

/** Tells who knows the secrets of this device: they are masked wherever they stand. */
export function secretsFrom(f: typeof ask): void {
  ask = f;
}

/**
 * Masks what is known, around `shapes`, which mask what looks like a secret. These stop at a sign such as "&", in the
 * midst of some passwords, and need the words that tell a secret, which are some people's user names.
 */
function maskKnown(text: string, shapes: (text: string) => string): string {
  const secrets = [...new Set(ask())].filter((s) => s.length >= SHORTEST);
  const now = JSON.stringify(secrets);
  if (now !== known) {
    known = now;
    // One may be the beginning of another.
    secrets.sort((a, b) => b.length - a.length);
    const isWord = (s: string) => /^[a-z\d]+$/i.test(s);
    const formsOf = (some: string[]) => some.map((s) => new RegExp(Array.from(s, sign).join(""), "gi"));
    forms = [formsOf(secrets.filter((s) => !isWord(s))), formsOf(secrets.filter(isWord))];
  }
  const mask = (part: string, some: RegExp[]) => some.reduce((left, form) => left.replace(form, "***"), part);
  return mask(shapes(mask(text, forms[0])), forms[1]);
}

/**
 * The address without what opens the account: user name, password, box address. Everything else stays, so that
 * the server and the stream can still be told.
 */
export const maskUrl = (url: string): string => maskKnown(url, maskShape);

function maskShape(url: string): string {
  if (/^stalker:/i.test(url)) return url.replace(/\|[^|]*/, "|***");
  return url
    .replace(USER_INFO, "$1***:***@")
    .replace(ACCOUNT_PATH, "$1***/***/")
    .replace(SHORT_LINK, "$1***/***$2")
    .replace(NAMED, "$1***");
}

const maskText = (text: string): string =>
  text
    .replace(/\b(?:\w{2,8}:\/\/|stalker:)[^\s"'<>]+/gi, maskShape)
    .replace(
      /(password|passwd|pwd|pass|token|api_key|api-key|apikey|key|secret|auth|mac)=[^&\s"'<>]+/gi,
      "$1=***",
    )
    .replace(AUTHORIZATION, "$1***")
    .replace(JSON_FIELD, "$1***")
    .replace(/([?&]k=)[^&\s"'<>]+/g, "$1***")
    .replace(/(username|user|login)=[^&\s"'<>]+/gi, "$1=***")
    .replace(ACCOUNT_PATH, "$1***/***/")
    .replace(USER_INFO, "$1***:***@");

/** An address that travels inside another one, as through the host's relay, has its signs escaped. */
function maskNested(address: string): string {
  let plain = address;
  for (let depth = 0; depth < 3 && plain.includes("%"); depth++)
    plain = plain.replace(/%([2-7][0-9a-f])/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
  const masked = maskText(plain);
  return masked === plain ? address : masked;
}

/** Any text without the credentials in it. Everything that leaves the device or enters a journal passes here. */
export function redact(text?: unknown): string {
  return maskKnown(String(text ?? ""), (left) =>
    maskText(left).replace(/\b\w{2,8}%(?:25)*3A%(?:25)*2F[^\s"'<>&]+/gi, maskNested),
  );
}
