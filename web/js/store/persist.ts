import { tell } from "../changes";
import { LOOKS_KEY } from "../lib/logotone";
import type { Bag } from "../lib/objects";
import { packList, packMap, packState } from "../lib/packkeys";
import { PERF_KEY } from "../lib/perf";
import { SNAP_KEY } from "../lib/snapshot";
import { finish } from "../lib/steps";
import { inTurns, nextTurn } from "../pacing";
import type { Source } from "../types/catalog";
import type { HostConfig } from "../types/host";
import { tellLost, writing } from "./copy";
import { tellSecrets } from "./hush";
import {
  DEF_OPT,
  HOST_KEYS,
  MAIN_KEYS,
  type OptionKey,
  type Options,
  ROWS,
  type Row,
  SECRET_OPTS,
  SHARED_OPTS,
} from "./options";
import { isLeaving, mine, onLeave } from "./page";
import { decPw, isWrapped, restingPw, sharedSecrets, wrap } from "./secrets";
import { BROKEN, DONE_ONCE, opt, S } from "./state";

/** What can be fetched again: emptied when the storage is full. */
const CACHES = [
  "syn",
  "cph",
  "rcm",
  "trc",
  "pph",
  "tid",
  "otit",
  "tart",
  "tlogo",
  "tst",
  "tcoll",
  "pop",
  "gpop",
] as const;

/** Entries beside the state that the device makes anew by itself. */
const ASIDE = [LOOKS_KEY, SNAP_KEY, PERF_KEY];

/** The form in which a password or key rests: wrapped, when the host can and the user wants it. */
export const encPw = (p: string): string => (opt("encrypt") ? wrap(p) : p);

interface Packed {
  keys: string[];
  values: unknown[];
  form: unknown;
}
const packed = new WeakMap<object, Packed>();

/** Packing tens of thousands of keys takes long, and a playing film saves every few seconds. */
const remember = (pack: (v: unknown) => unknown) => (v: unknown) => {
  if (typeof v !== "object" || !v) return v;
  const held = packed.get(v);
  if (held && isSame(v as Bag, held)) return held.form;
  const form = pack(v);
  const keys = Array.isArray(v) ? [] : Object.keys(v);
  if (form !== v) packed.set(v, { keys, values: Object.values(v), form });
  return form;
};

function isSame(v: Bag | unknown[], { keys, values }: Packed): boolean {
  if (Array.isArray(v)) return v.length === values.length && v.every((x, i) => x === values[i]);
  let n = 0;
  for (const k in v) {
    if (k !== keys[n] || v[k] !== values[n]) return false;
    n++;
  }
  return n === keys.length;
}

const PACKERS = { list: remember(packList), map: remember(packMap) };

/** A source that the form is trying, and what it was before: nothing when it is new. */
let trial: { source: Source; before?: Source } | undefined;

/** Notes what is being tried. Call it again, without anything, once the items are in place or didn't come. */
export function trySource(what?: typeof trial): void {
  trial = what;
}

/** The source without what is only being tried. Nothing for one that is tried as a whole. */
export function provenSource(source: Source): Source | undefined {
  if (source !== trial?.source) return source;
  if (!trial.before) return undefined;
  const { kind, name, h, u, p, url, tz, info } = trial.before;
  return { ...source, kind, name, h, u, p, url, tz, info };
}

/** The state as it rests, without the catalogue. `secret` gives passwords and keys their form. */
export function resting(secret: (clear: string) => string): Bag {
  const { ch, ...out } = packState(S, PACKERS) as unknown as Bag;
  out.pd = Object.fromEntries(Object.entries(S.pd).map(([id, d]) => [id, packState(d, PACKERS)]));
  out.srcs = S.srcs.flatMap((s) => provenSource(s) ?? []).map((s) => ({ ...s, p: restingPw(s, secret) }));
  const o: Bag = { ...(out.o as Bag) };
  for (const k of SECRET_OPTS) if (typeof o[k] === "string") o[k] = secret(o[k]);
  if (S.o.shared) o["shared"] = sharedSecrets(S.o.shared, secret);
  out.o = o;
  out.tmdb = secret(S.tmdb);
  return out;
}

/** The state as text, by field, with the number of this look at it. */
interface Look {
  n: number;
  fields: Map<string, string>;
}
let looks = 0;
let written = 0;

const WIDE = /[^\0-\xff]/g;
/** So many letters beyond Latin-1 in a field are written by their codes. */
const FEW = 100;

/** The same JSON. A single letter beyond Latin-1 doubles the room and the time that the whole state takes. */
function narrow(text: string): string {
  let n = 0;
  WIDE.lastIndex = 0;
  while (n <= FEW && WIDE.test(text)) n++;
  if (!n || n > FEW) return text;
  return text.replace(WIDE, (c) => `\\u${c.charCodeAt(0).toString(16).padStart(4, "0")}`);
}

function look(): Look {
  tellSecrets();
  const fields = new Map<string, string>();
  for (const [k, v] of Object.entries(resting(encPw))) {
    const text = JSON.stringify(v);
    if (text !== undefined) fields.set(k, narrow(text));
  }
  return { n: ++looks, fields };
}

function* write({ n, fields }: Look): Generator<void, void> {
  const task = writing(fields);
  // Between two steps a later look may have been written, or another window have taken over.
  while (n >= written && mine()) {
    if (task.next().done) {
      written = n;
      return;
    }
    yield;
  }
}

let turns: Promise<unknown> = Promise.resolve();

/**
 * Writes the state in turns: what is done until it settles may be for the next time. One writing begins after another
 * has ended: else the earlier state could reach the database last.
 */
export function saveInTurns(): Promise<void> {
  const done = turns.then(writeInTurns);
  turns = done;
  return done;
}

async function writeInTurns(): Promise<void> {
  try {
    for (const records of [S, ...Object.values(S.pd)]) {
      // What this makes is remembered, and most of the work.
      packState<object>(records, PACKERS);
      await nextTurn();
    }
    const now = look();
    await nextTurn();
    await inTurns(write(now));
  } catch {
    saveNow();
  }
}

/**
 * Writes the state at once. False when local storage has no room for it, even without the caches: the database may have
 * taken it all the same.
 */
export function saveNow(): boolean {
  if (!mine()) return false;
  const aside = new Map<string, string | null>();
  const steps = [
    () => {},
    () => {
      const state = S as unknown as Bag;
      for (const k of CACHES)
        if (state[k] && typeof state[k] === "object") state[k] = Array.isArray(state[k]) ? [] : {};
    },
    () => {
      for (const k of ASIDE) aside.set(k, localStorage.getItem(k));
      for (const k of [BROKEN, ...ASIDE]) localStorage.removeItem(k);
    },
  ];
  for (const makeRoom of steps) {
    try {
      makeRoom();
      finish(write(look()));
      return true;
    } catch {}
  }
  // It was in vain. A state that only the database has room for would take them away with every change.
  try {
    for (const [k, text] of aside) if (text !== null) localStorage.setItem(k, text);
  } catch {}
  void tellLost();
  return false;
}

let timer: ReturnType<typeof setTimeout> | undefined;
let waiting = false;

/** Asks for the state to be written soon. Call it after every change of `S`. */
export function save(): void {
  clearTimeout(timer);
  if (isLeaving()) {
    saveNow();
    return;
  }
  timer = setTimeout(() => {
    if (waiting) return;
    waiting = true;
    const now = () => {
      waiting = false;
      void saveInTurns();
    };
    if ("requestIdleCallback" in globalThis) requestIdleCallback(now, { timeout: 3000 });
    else setTimeout(now);
  }, 400);
}

/**
 * Changes options: they are stored, and whoever they concern is told, of each kind of change once. Settles with an
 * empty text, or with the reason when the host keeps one of them too and refused it; they stay changed here. Those that
 * were changed `away`, on another device, leave a running stream alone: the next one takes them.
 */
export function setOpts(values: Partial<Options>, away = false): Promise<string> {
  Object.assign(S.o, values);
  return tellOpts(Object.keys(values) as OptionKey[], away);
}

async function tellOpts(keys: readonly OptionKey[], away = false): Promise<string> {
  save();
  const rows: Row<unknown>[] = keys.map((k) => ROWS[k]);
  for (const k of keys) tell("option", k);
  for (const change of new Set(rows.flatMap((row) => row.tells ?? [])))
    if (!away || change !== "stream") tell(change as "look");
  const kept = keys.filter((k) => HOST_KEYS.includes(k));
  return kept.length ? tellHost(Object.fromEntries(kept.map((k) => [k, held(k)]))) : "";
}

/** An option as the host keeps it. */
const held = (k: OptionKey): unknown => ((ROWS[k] as Row<unknown>).secret ? encPw(String(opt(k))) : opt(k));

export const setOpt = <K extends OptionKey>(k: K, v: Options[K]): Promise<string> =>
  setOpts({ [k]: v } as Partial<Options>);

/** What was done once and must not be done again, what the user couldn't set himself, and what he gathered. */
const LASTING = new Set([
  ...DONE_ONCE,
  "m551",
  "m531",
  "m644",
  "hidAll",
  "seenVer",
  "shared",
  "syncAt",
  "gLast",
  "devId",
  "updRepo",
  "likes",
  "sportTeams",
  "progFav",
  "famIds",
  "osKey",
  // Without its client or its keys an account that is signed in stops working.
  "gClient",
  "gSecret",
  "traktId",
  "traktSecret",
  // What was to stay on this device.
  "syncSrcs",
  "syncSet",
  "syncNo",
  // Where its devices meet.
  "syncDir",
  // What a check found out about the guide: recordings go by it.
  "epgAuto",
  "epgZone",
  "epgSync",
  "epgKept",
  "epgShortIds",
  // What plays now is heard as before.
  "vol",
  "muted",
]);

/** Puts every option back to its default, as on a device whose first steps are behind. */
export function resetOptions(): Promise<string> {
  const before = Object.entries(S.o);
  for (const [k] of before) Reflect.deleteProperty(S.o, k);
  const lasting = Object.fromEntries(before.filter(([k]) => LASTING.has(k)));
  // To the account's other devices an option that is missing says nothing, and its default does.
  const shared = SHARED_OPTS.filter((k) => before.some(([had]) => had === k)).map((k) => [k, ROWS[k].def]);
  Object.assign(S.o, Object.fromEntries(shared), DEF_OPT, { keymap: {}, wizardDone: true }, lasting);
  const keys = new Set([...before.map(([k]) => k), ...Object.keys(DEF_OPT)]);
  return tellOpts(
    [...keys].filter((k): k is OptionKey => Object.hasOwn(ROWS, k) && !Object.hasOwn(lasting, k)),
  );
}

/** The host forgets what it keeps of the options, and where recordings go. */
export const resetHost = (): Promise<string> =>
  tellHost({ ...Object.fromEntries(HOST_KEYS.map((k) => [k, ROWS[k].def])), recDir: "" });

/**
 * Gives a host that has lost its settings those of this device: until then it lets nobody out, for it doesn't know the
 * user's proxy. True when it had.
 */
export async function restoreHost(
  answer: Promise<HostConfig | undefined> | undefined = globalThis.appx?.cfgGet?.(),
): Promise<boolean> {
  const config = await answer?.catch(() => undefined);
  if (!config?.["lost"]) return false;
  return !(await tellHost({ ...Object.fromEntries(HOST_KEYS.map((k) => [k, held(k)])), recDir: S.rdir }));
}

async function tellHost(config: Record<string, unknown>): Promise<string> {
  const { appx } = globalThis;
  if (!appx?.cfgSet) return "disponible dans l'application";
  try {
    await appx.cfgSet(config);
    return "";
  } catch (e) {
    return e instanceof Error ? e.message : String(e);
  }
}

/** Takes over what the host says of the options that it owns. A secret that still rests clear there is wrapped. */
export function takeHostOptions(config: Readonly<Record<string, unknown>>): void {
  for (const k of MAIN_KEYS) {
    const v = config[k];
    if (v === undefined) continue;
    // One that can't be unwrapped stays as it is: without it the host would go out in the open.
    Object.assign(S.o, { [k]: isWrapped(v) ? decPw(v) || v : v });
    const rest = held(k);
    if (isWrapped(rest) && !isWrapped(v)) void tellHost({ [k]: rest });
  }
}

onLeave(saveNow);
