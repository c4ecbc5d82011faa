import { typedUrls } from "../lib/epg";
import { secretsFrom, secretsIn } from "../lib/redact";
import { SECRET_OPTS } from "./options";
import { opt, S } from "./state";

/* What no text may show that others read: the names, passwords, keys and codes that this device holds. */

function secrets(): string[] {
  const addresses = [
    opt("proxyHost"),
    ...typedUrls(S.eu),
    ...S.srcs.flatMap((s) => [s.h, s.url, ...(s.epg ?? [])]),
  ];
  const keys = SECRET_OPTS.filter((k) => k !== "proxyHost").map((k) => String(opt(k)));
  const plain = [S.tmdb, S.pin, ...keys, ...S.srcs.flatMap((s) => [s.u, s.p])];
  return [...plain, ...addresses.flatMap(secretsIn)].filter((text) => typeof text === "string");
}

let told = "[]";

/** Tells the host what to mask in its own journal. It forgets that when it ends. */
export function tellSecrets(): void {
  const now = secrets();
  const text = JSON.stringify(now);
  if (text === told) return;
  told = text;
  globalThis.appx?.hush?.(now)?.catch(() => {});
}

secretsFrom(secrets);
tellSecrets();
