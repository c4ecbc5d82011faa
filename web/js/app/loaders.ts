import { expiryWarning } from "../lib/account";
import { isPlaylist } from "../lib/m3u";
import { keepGroups } from "../lib/sources";
import * as Portal from "../lib/stalker";
import { xtBase, xtCheck, xtInfo } from "../lib/xtream";
import { parseInWorker } from "../m3u.client";
import { request } from "../net";
import { inTurns } from "../slices";
import { boot, S, save, whenFull } from "../store";
import type { CatalogItem, ItemType, Source } from "../types/catalog";
import type { AccountAnswer } from "../types/ctx";
import { toast } from "../ui";
import { fmtBytes } from "../util";
import { openLists } from "../xtream.client";
import type { ListName } from "../xtream.worker";
import { ctx, provide } from "./ctx";

declare module "./ctx" {
  interface Core {
    /** True while the source is being loaded, whoever asked for it. */
    isLoading(source: Source): boolean;
    /** Reads the state of every account again, and warns of those that end soon. */
    checkAccounts(): Promise<void>;
    /** Warns of accounts that have ended or soon will. With `first`, only if nothing has since the start. */
    xtWarnings(first?: boolean): void;
  }
}

const MINUTE = 60_000;

const message = (e: unknown): string => (e instanceof Error ? e.message : String(e));
const count = (n: number): string => n.toLocaleString("fr-BE");

// Asking a provider

const LATE = "le serveur ne répond pas (délai dépassé)";

/** Browsers say in English that a request failed, and not why. */
const unreached = (e: unknown): string =>
  `serveur injoignable (${(!(e instanceof TypeError) && message(e)) || "réseau"})`;

/** One request, read to its end within `ms`. The messages of its errors are for the user. */
async function ask<T>(url: string, ms: number, read: (answer: Response) => Promise<T>): Promise<T> {
  const abort = new AbortController();
  let late = false;
  const timer = setTimeout(() => {
    late = true;
    abort.abort();
  }, ms);
  let status: number;
  try {
    const answer = await request(url, { signal: abort.signal });
    if (answer.ok) return await read(answer);
    status = answer.status;
  } catch (e) {
    throw new Error(late ? LATE : unreached(e));
  } finally {
    clearTimeout(timer);
    // The rest of an answer would keep one of the account's connections.
    abort.abort();
  }
  throw new Error(`HTTP ${status}`);
}

const unreadable = (): never => {
  throw new Error("réponse illisible");
};

function apiGet(url: string, kind: "j", ms?: number): Promise<unknown>;
function apiGet(url: string, kind?: "t", ms?: number): Promise<string>;
function apiGet(url: string, kind?: "j" | "t", ms = 90_000): Promise<unknown> {
  return ask(url, ms, async (answer) => {
    const text = await answer.text();
    if (kind !== "j") return text;
    try {
      return JSON.parse(text);
    } catch {
      return unreadable();
    }
  });
}

const account = (source: Source, ms?: number): Promise<AccountAnswer> =>
  apiGet(xtBase(source), "j", ms) as Promise<AccountAnswer>;

// Loads

const running = new Map<Source, number>();

/** Notes that a source is being loaded: many accounts allow one connection. */
const noted =
  <A extends unknown[]>(load: (source: Source, ...rest: A) => Promise<void>) =>
  async (source: Source, ...rest: A): Promise<void> => {
    running.set(source, (running.get(source) ?? 0) + 1);
    try {
      await load(source, ...rest);
    } finally {
      const left = running.get(source)! - 1;
      if (left) running.set(source, left);
      else running.delete(source);
    }
  };

/** The last step of every load. Nothing is left of a source that was removed meanwhile. */
async function keep(source: Source, list: CatalogItem[]): Promise<void> {
  if (!(await ctx.mergeSource(source, list))) return;
  source.at = Date.now();
  source.err = null;
  ctx.srcUp(source);
  save();
}

/** Tells the Sources dialog how far a load is: every second, and when `show` is called. */
function progress({ id }: Source, text: () => string): { show(): void; stop(): void } {
  const start = Date.now();
  const show = () => {
    const txt = `${text()} (${Math.round((Date.now() - start) / 1000)} s)`;
    dispatchEvent(new CustomEvent("vyn:loadstep", { detail: { id, txt } }));
  };
  const timer = setInterval(show, 1000);
  show();
  return { show, stop: () => clearInterval(timer) };
}

// Xtream accounts

/** What is asked of an account, in this order. */
const LISTS: Record<ListName, { action: string; ms: number }> = {
  cats: { action: "get_live_categories", ms: MINUTE },
  st: { action: "get_live_streams", ms: 4 * MINUTE },
  vc: { action: "get_vod_categories", ms: MINUTE },
  vs: { action: "get_vod_streams", ms: 4 * MINUTE },
  sc: { action: "get_series_categories", ms: MINUTE },
  ss: { action: "get_series", ms: 4 * MINUTE },
};
const NAMES = Object.keys(LISTS) as ListName[];
const CONTENT: { list: ListName; categories: ListName; type: ItemType; label: string }[] = [
  { list: "st", categories: "cats", type: "live", label: "Chaînes" },
  { list: "vs", categories: "vc", type: "film", label: "Films" },
  { list: "ss", categories: "sc", type: "serie", label: "Séries" },
];

async function loadXtream(source: Source): Promise<void> {
  const { id, h, u, p } = source;
  const lists = openLists();
  /** Entries of each list that came; -1 for an answer that is no list. */
  const sizes = new Map<ListName, number>();
  const marks = new Map(CONTENT.map(({ list }) => [list, "…"]));
  const clock = progress(source, () =>
    CONTENT.map(({ list, label }) => `${label} ${marks.get(list)}`).join(" · "),
  );
  let reason = "";
  const fail = (e: unknown) => {
    reason ||= message(e);
  };
  const mark = (name: ListName, text: string) => {
    if (!marks.has(name)) return;
    marks.set(name, text);
    clock.show();
  };

  async function fetchList(name: ListName): Promise<void> {
    const { action, ms } = LISTS[name];
    try {
      const url = `${xtBase({ h, u, p })}&action=${action}`;
      const n = await ask(url, ms, async (answer) => {
        const body = await answer.blob();
        return lists.take(name, body).catch(unreadable);
      });
      sizes.set(name, n);
      mark(name, n < 0 ? "✓" : `✓ ${count(n)}`);
    } catch (e) {
      fail(e);
      mark(name, "✗");
    }
  }

  let about: AccountAnswer | undefined;
  let items: CatalogItem[] = [];
  try {
    [about] = (await Promise.all([account(source, 45_000).catch(fail), ...NAMES.map(fetchList)])) as [
      AccountAnswer | undefined,
    ];
    // Servers that choke on many questions at once often answer a single one.
    for (const name of NAMES) {
      if (sizes.has(name)) continue;
      mark(name, "nouvel essai…");
      await fetchList(name);
      // Silent from the first question to this one: the others would take a quarter of an hour more.
      if (!about && !sizes.size) break;
    }
    xtCheck(about);
    if (sizes.get("st") !== -1) items = await lists.items({ id, h, u, p });
  } finally {
    clock.stop();
    lists.close();
  }
  if (!items.length) {
    if (about) throw new Error("compte vide ou sans accès");
    throw new Error(
      reason
        ? `${reason} — vérifiez l'adresse du serveur (avec son port, ex. :8080)`
        : "serveur injoignable ou compte invalide",
    );
  }
  if (about) xtInfo(source, about);
  await keep(source, await withLost(source, items, sizes, reason));
}

/** The new items, with what must stay of the old ones because a list didn't come. */
async function withLost(
  source: Source,
  items: CatalogItem[],
  sizes: ReadonlyMap<ListName, number>,
  reason: string,
): Promise<CatalogItem[]> {
  if (boot.partial) await whenFull();
  source.warn = null;
  const failed = (name: ListName) => (sizes.get(name) ?? -1) < 0;
  if (!NAMES.some(failed)) return items;

  const before = S.ch.filter((c) => (c.s || "a") === source.id);
  // An error answer to a list that had something is no empty list.
  const lost = CONTENT.filter(
    ({ list, type }) => !sizes.has(list) || (failed(list) && before.some((c) => (c.type ?? "live") === type)),
  );
  if (lost.length) source.warn = keepLost(source, lost, reason);
  const unsorted = CONTENT.filter(({ categories }) => failed(categories)).map(({ type }) => type);
  if (unsorted.length) await inTurns(keepGroups(items, before, new Set(unsorted)));
  const types = lost.map(({ type }) => type);
  return [...items, ...before.filter((c) => types.includes(c.type ?? "live"))];
}

/** Says which lists stay as they were. */
function keepLost(source: Source, lost: typeof CONTENT, reason: string): Source["warn"] {
  const label = ctx.srcLabel(source);
  const names = lost.map((l) => l.label.toLowerCase()).join(", ");
  const types = lost.map((l) => l.type).join(", ");
  ctx.log(`Source « ${label} » : ${types} sans réponse (${reason}) : liste précédente gardée`);
  toast(`« ${label} » : ${names} sans réponse du serveur — liste précédente gardée`, "warn", { ms: 7000 });
  return { at: Date.now(), msg: `${names} sans réponse` };
}

// Playlists

async function loadM3U(source: Source): Promise<void> {
  let bytes = 0;
  const clock = progress(source, () => (bytes ? `liste, ${fmtBytes(bytes)}` : "liste"));
  try {
    const body = await ask(source.url ?? "", 90_000, (answer) => {
      const counter = new TransformStream<Uint8Array, Uint8Array>({
        transform(part, out) {
          bytes += part.length;
          out.enqueue(part);
        },
      });
      return new Response(answer.body?.pipeThrough(counter)).blob();
    });
    if (!isPlaylist(await body.slice(0, 16_000).text()))
      throw new Error("ce lien ne renvoie pas une liste M3U");
    await importList(source, await parseInWorker(body));
  } finally {
    clock.stop();
  }
}

async function importList(source: Source, list: CatalogItem[]): Promise<void> {
  if (!list.length) throw new Error("liste vide");
  if (source.id !== "a") for (const c of list) c.id = `${source.id}:${c.id}`;
  await keep(source, list);
}

// Portals

const stkReq: typeof ctx.stkReq = async (url, headers) =>
  (await globalThis.appx?.stkReq?.(url, headers)) ?? {
    ok: false,
    status: 0,
    body: "",
    error: "disponible dans l'application",
  };

async function loadStalker(source: Source): Promise<void> {
  const clock = progress(source, () => "chaînes du portail");
  try {
    const items = await Portal.liveItems(stkReq, source);
    source.info = (await Portal.account(stkReq, source)) ?? source.info;
    await keep(source, items);
  } finally {
    clock.stop();
  }
}

/** The host's own player asks for the address of a portal channel, and waits for an answer whatever happens. */
async function stkAsk(id: string, ref: string): Promise<void> {
  const url = await Portal.resolve(stkReq, ref).catch((e) => {
    ctx.log(`Portail : ${message(e)}`);
    return "";
  });
  await globalThis.appx?.stkDone?.(id, url).catch(() => {});
}

// Accounts

async function checkAccounts(): Promise<void> {
  for (const source of S.srcs) {
    if (source.on === false || source.kind !== "xt") continue;
    // Offline: what was known stays.
    const answer = await account(source).catch(() => null);
    if (answer) xtInfo(source, answer);
  }
  save();
  xtWarnings(true);
}

let warned = false;

function xtWarnings(first = false): void {
  if (first && warned) return;
  warned = true;
  for (const source of S.srcs) {
    const warning = source.kind === "xt" && expiryWarning(ctx.srcLabel(source), source.info?.exp, Date.now());
    if (warning) toast(warning.text, warning.kind, { ms: 8000 });
  }
}

/** Whether a source answers, for the check of the whole installation, and what it says. */
async function srcCheck(source: Source): Promise<[boolean, string]> {
  const start = performance.now();
  const took = () => `répond en ${Math.round(performance.now() - start)} ms`;
  try {
    if (source.kind !== "xt") {
      if (!source.url) return [true, "liste importée d'un fichier"];
      await ask(source.url, 20_000, async () => {});
      return [true, took()];
    }
    const answer = await account(source, 20_000);
    const said = [took()];
    xtInfo(source, answer);
    save();
    if (Number(answer?.user_info?.["auth"] ?? 1) === 0) return [false, "identifiants refusés"];
    const { status, exp, maxc, act } = source.info!;
    if (status) said.push(`compte ${status}`);
    if (exp) said.push(`expire le ${new Date(exp).toLocaleDateString("fr-BE")}`);
    if (maxc) said.push(`${act}/${maxc} connexion(s)`);
    return [!/expired|banned|disabled/i.test(status), said.join(" · ")];
  } catch (e) {
    return [false, message(e) === LATE ? "ne répond pas (20 s)" : message(e) || "injoignable"];
  }
}

provide({
  apiGet,
  parseInWorker,
  xtBase,
  xtInfo,
  loadXtream: noted(loadXtream),
  loadM3U: noted(loadM3U),
  loadStalker: noted(loadStalker),
  importList: noted(importList),
  isLoading: (source) => running.has(source),
  stkReq,
  checkAccounts,
  xtWarnings,
  srcCheck,
});

export function installLoaders(): void {
  globalThis.__stkResolve = (ref) => Portal.resolve(stkReq, ref);
  globalThis.__stkAsk = (id, ref) => void stkAsk(id, ref);
}
