import { tell } from "../changes";
import { expiryWarning } from "../lib/account";
import { helpFor, type Refusal } from "../lib/refusals";
import { xtBase, xtInfo } from "../lib/xtream";
import { parseInWorker } from "../m3u.client";
import { account, ask, entries, json, load, offerPortals, stkReq, type Way } from "../sources";
import { S, save, whenFull } from "../store";
import type { CatalogItem, ItemType, Source } from "../types/catalog";
import { toast } from "../ui";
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

function apiGet(url: string, kind: "j", ms?: number): Promise<unknown>;
function apiGet(url: string, kind?: "t", ms?: number): Promise<string>;
function apiGet(url: string, kind?: "j" | "t", ms?: number): Promise<unknown> {
  return ask(url, kind === "j" ? json : (answer) => answer.text(), { ms });
}

// Loads

const running = new Map<Source, number>();

/** Notes that a source is being loaded: many accounts allow one connection. */
const noted =
  <A extends unknown[]>(work: (source: Source, ...rest: A) => Promise<void>) =>
  async (source: Source, ...rest: A): Promise<void> => {
    running.set(source, (running.get(source) ?? 0) + 1);
    try {
      await work(source, ...rest);
    } finally {
      const left = running.get(source)! - 1;
      if (left) running.set(source, left);
      else running.delete(source);
    }
  };

/** Tells the Sources dialog how far a load is: every second, and with each step. */
function progress({ id }: Source): { step: Way["step"]; stop(): void } {
  const start = Date.now();
  let detail = () => "";
  const show = () => {
    const txt = `${detail()} (${Math.round((Date.now() - start) / 1000)} s)`;
    tell("loadstep", { id, txt });
  };
  const timer = setInterval(show, 1000);
  return {
    step(_, now) {
      detail = now;
      show();
    },
    stop: () => clearInterval(timer),
  };
}

const LISTS: Record<ItemType, string> = { live: "chaînes", film: "films", serie: "séries" };

/** Says which lists stay as they were. */
function keepLost(source: Source, types: ItemType[], why: string): void {
  source.warn = null;
  if (!types.length) return;
  const label = ctx.srcLabel(source);
  const names = types.map((type) => LISTS[type]).join(", ");
  ctx.log(`Source « ${label} » : ${types.join(", ")} sans réponse (${why}) : liste précédente gardée`);
  toast(`« ${label} » : ${names} sans réponse du serveur — liste précédente gardée`, "warn", { ms: 7000 });
  source.warn = { at: Date.now(), msg: `${names} sans réponse` };
}

async function loadSource(source: Source): Promise<void> {
  const { step, stop } = progress(source);
  try {
    const items = await load(source, {
      ext: "m3u8",
      account: { ms: 45_000, first: false },
      playlist: 90_000,
      trial: true,
      step,
      whole: whenFull,
      lost: (types, why) => keepLost(source, types, why),
    });
    await keep(source, items);
  } finally {
    stop();
  }
}

/** The last step of every load. Nothing is left of a source that was removed meanwhile. */
async function keep(source: Source, list: CatalogItem[]): Promise<void> {
  if (!(await ctx.mergeSource(source, list))) return;
  source.at = Date.now();
  source.err = null;
  ctx.srcUp(source);
  save();
}

// Accounts

async function checkAccounts(): Promise<void> {
  for (const source of S.srcs) {
    if (source.on === false || source.kind !== "xt") continue;
    try {
      xtInfo(source, await account(source));
    } catch (e) {
      // Offline, what was known stays. Only the user can give a password back.
      if (helpFor(e) === "password") ctx.srcDown(source, e);
    }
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
  const how = { ms: 20_000 };
  try {
    if (source.kind !== "xt") {
      if (!source.url) return [true, "liste importée d'un fichier"];
      await ask(source.url, async () => {}, how);
      return [true, took()];
    }
    const answer = await account(source, how);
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
    const { why, message } = e as Refusal;
    return [false, why === "late" ? "ne répond pas (20 s)" : message];
  }
}

const loadNoted = noted(loadSource);

provide({
  apiGet,
  parseInWorker,
  xtBase,
  xtInfo,
  loadXtream: loadNoted,
  loadM3U: loadNoted,
  loadStalker: loadNoted,
  importList: noted((source, list: CatalogItem[]) => keep(source, entries(source, list))),
  isLoading: (source) => running.has(source),
  stkReq,
  checkAccounts,
  xtWarnings,
  srcCheck,
});

export const installLoaders = (): void => offerPortals((line) => ctx.log(line));
