/** User and password as the two folders after the kind of stream. */
const ACCOUNT_PATH = /(\/(?:live|movie|series|timeshift)\/)[^/\s"'?]+\/[^/\s"'?]+\//gi;
const USER_INFO = /(\b[a-z][a-z\d+.-]*:\/\/)[^/\s:@]+:[^/\s@]+@/gi;
/** Only a digest is longer than its kind and one word. */
const AUTHORIZATION =
  /(authorization\\*["']?\s*[:=]\s*\\*["']?)(?:digest\s.*|(?:(?:basic|bearer|token)\s+)?[^\s"'\\]+)/gi;
/** JSON, also within another text of JSON, where quotes are escaped. Accounts are stored with `u` and `p`. */
const JSON_FIELD =
  /((\\*")(?:password|passwd|pwd|pass|\w*token|api_key|apikey|\w*secret|username|user|login|mac|u|p)\2\s*:\s*\2).*?(?=\2\s*[,}\]]|$)/gim;

/** Playlist links of many panels: http://host/<user>/<password>/<number>, with or without an extension. */
const SHORT_LINK = /^(\w+:\/\/[^/?#]+\/)[^/?#]+\/[^/?#]+(\/\d+(?:\.\w+)?)(?![\w/%-]|\.\w)/;

/**
 * The address without what opens the account: user name, password, box address. Everything else stays, so that
 * the server and the stream can still be told.
 */
export function maskUrl(url: string): string {
  if (/^stalker:/i.test(url)) return url.replace(/\|[^|]*/, "|***");
  return url
    .replace(USER_INFO, "$1***:***@")
    .replace(ACCOUNT_PATH, "$1***/***/")
    .replace(SHORT_LINK, "$1***/***$2")
    .replace(/(\b(?:username|user|password|pass|mac|\w*token)=)[^&#\s]+/gi, "$1***");
}

const maskText = (text: string): string =>
  text
    .replace(/\b(?:\w{2,8}:\/\/|stalker:)[^\s"'<>]+/gi, maskUrl)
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
  return maskText(String(text ?? "")).replace(/\b\w{2,8}%(?:25)*3A%(?:25)*2F[^\s"'<>&]+/gi, maskNested);
}
