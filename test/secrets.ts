import { type OptionKey, ROWS, S } from "../web/js/store";
import type { CatalogItem } from "../web/js/types/catalog";

/* A device whose every field holds a secret, as such a field holds it. Nothing that leaves may contain the mark. */

export const MARK = "S3CRET";

/** An address as providers give them, with the account in each place where one can stand. */
export const ADDRESS = `http://${MARK}a:${MARK}b@tv.example:8080/live/${MARK}c/${MARK}d/12.ts?username=${MARK}e&password=${MARK}f&token=${MARK}g`;
const SHORT = `http://tv.example/${MARK}h/${MARK}i/12`;

export const secretItem = (id: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  type: "live",
  name: `Chaîne ${id}`,
  group: "Infos",
  tvg: "",
  logo: ADDRESS,
  url: ADDRESS,
  alt: SHORT,
  ...more,
});

export function fillWithSecrets(): void {
  const word = (n: string) => `${MARK}${n}`;
  S.srcs = [
    {
      id: "a",
      kind: "xt",
      name: "",
      at: 1,
      on: true,
      h: `http://${word("j")}:${word("k")}@127.0.0.1:9`,
      u: word("l"),
      p: word("m"),
    },
    {
      id: "b",
      kind: "m3u",
      name: "",
      at: 1,
      on: true,
      url: ADDRESS.replace("tv.example:8080", "127.0.0.1:9"),
    },
    {
      id: "c",
      kind: "stk",
      name: "",
      at: 1,
      on: false,
      url: `http://${word("n")}:${word("o")}@box.example/c/`,
      p: word("p"),
    },
  ];
  S.ch = [secretItem("x1"), secretItem("b:c2", { s: "b" })];
  Object.assign(S, {
    eu: ADDRESS,
    pin: word("q"),
    tmdb: word("r"),
    pos: { [ADDRESS]: { t: 50, d: 100, at: 1 } },
  });
  const o = S.o as unknown as Record<string, unknown>;
  for (const k of Object.keys(ROWS) as OptionKey[]) {
    const { secret, read } = ROWS[k];
    if (secret) o[k] = word(k);
    // Whatever takes any text may hold an address.
    else if (read(ADDRESS) === ADDRESS) o[k] = ADDRESS;
  }
  o["proxyHost"] = `${word("s")}:${word("t")}@10.0.0.1:3128`;
  o["uaCustom"] = word("u");
  // What features of other versions keep here.
  Object.assign(o, {
    devs: { a: { k: word("v") } },
    shared: { srcs: word("w") },
    trakt: { token: word("x") },
  });
}
