import { begin, devId, takeAll, type Way } from "../../common/account/exchange";
import { trueNow } from "../../common/account/truetime";
import { eo } from "../../common/guide/programmes";
import { greetBy } from "../../common/people/greeted";
import { catalogue } from "../catalogue";
import { tell } from "../changes";
import { cloud } from "../devices";
import { alike } from "../lib/objects";
import { forgetGone } from "../lib/profile";
import { RECENT } from "../lib/resume";
import { finish } from "../lib/steps";
import { keysBy, sharedBack } from "../lib/syncback";
import { repsFor } from "../lib/syncreps";
import { playing } from "../playing";
import { beginWith, moveProfile } from "../profiles";
import { gestureAt, type Options, opt, posChanged, S, type State, save, setOpt, setOpts } from "../store";
import type { Offered } from "../types/ctx";
import type { HistoryEntry } from "../types/playback";
import type { DeviceKind, Profiles, RelayedReport, SyncEngine, SyncTransport } from "../types/sync";
import { toast } from "../ui";
import { sleep } from "../util";
import { wear } from "../wear";
import * as Records from "./records";
import { binned, ownOf, shelf, shownAs, view } from "./shelf";

/* What an exchange finds on a PC or phone: the records of all its profiles, in the state itself. */

export type Shell = Pick<
  Offered,
  "applyGren" | "play" | "refreshEPG" | "renderSrcs" | "restoreIds" | "sharedHooks"
>;

let shell: Shell;

const last = (): Records.LastChannel => ({ lastId: opt("lastId"), lastAt: opt("lastAt") });

function setLast(next: Records.LastChannel): void {
  if (!alike(next, last())) void setOpts(next);
}

// Taking in

/** Another device watched this channel last. */
function offerResume({ id, at, n }: HistoryEntry): void {
  if (!opt("syncMsgs") || Date.now() - at > RECENT) return;
  const c = catalogue.get(id);
  if (!c || catalogue.hiddenByLock(c) || c.id === playing.cur?.id) return;
  const action = { label: "Reprendre", fn: () => void shell.play(c) };
  toast(`Regardée sur un autre appareil : ${catalogue.name(c) || n}`, "ok", { ms: 15_000, action });
}

function* taking(file: Profiles, from?: SyncTransport["id"]): Generator<void, () => void> {
  const how = {
    from,
    anybody: from === "folder" && !!S.pin,
    refused: opt("syncNo"),
    histMax: opt("histMax"),
    applyGren: () => void shell.applyGren(),
  };
  const take = yield* Records.taking(S, last(), file, view(), how, trueNow());
  return () => {
    const [main] = S.profiles.map(({ id, name }) => ({ id, name }));
    const taken = take();
    greetBy(S.profiles[0], main);
    posChanged();
    setLast(taken.last);
    const back = taken.restore.length ? binned(taken.restore) : [];
    if (back.length) {
      const { hidK } = S;
      shell.restoreIds(back.map((c) => c.id));
      // What was hidden by itself stays so.
      S.hidK = hidK;
    }
    save();
    if (taken.elsewhere) offerResume(taken.elsewhere);
  };
}

/** Brings this device to what the document, in the ids used here, and its own records say together. */
export const applyMerged = (file: Profiles): void => finish(taking(file))();

export const localizeDoc: SyncEngine["localizeDoc"] = (doc) => Records.localizeDoc(doc, view().idx);

export const snapshot = (): Profiles => Records.local(S, last(), view());

// This device among others

const onWindows = navigator.userAgent.includes("Windows");

function device(): { kind: DeviceKind; name: string; model: string } {
  const env = globalThis.android?.env();
  const name = env ? env.model || "Téléphone" : onWindows ? "PC Windows" : "PC";
  return { kind: env ? (env.tv ? "tv" : "phone") : "pc", name, model: name };
}

const FRESH = 600_000;

/** The reports of other devices are shown here. */
function received(all: RelayedReport[]): void {
  const inbox = repsFor(all, devId(), opt("repHide"));
  const ids = (list?: readonly RelayedReport[]) => (list ?? []).map((r) => r.id).join();
  if (ids(inbox) === ids(S.repIn)) return;
  S.repIn = inbox;
  save();
  tell("reports");
  const [newest] = inbox;
  if (newest && trueNow() - newest.at < FRESH)
    toast(`Nouveau rapport reçu de ${newest.devName || "la TV"} : Réglages › Diagnostic`, "ok");
}

const COLOURS = ["acc", "bg", "tx"] as const;

/** The appearance that PCs and phones have in common. */
const look = {
  key: "lookApp" as const,
  on: () => opt("syncLook"),
  get: () => ({ acc: S.acc, bg: S.bg, tx: S.tx, font: opt("font"), radius: opt("radius") }),
  set(value: unknown) {
    const v = Object(value) as Record<string, unknown>;
    const colours = COLOURS.flatMap((k) => (v[k] && typeof v[k] === "string" ? [[k, v[k]]] : []));
    if (v["font"]) void setOpt("font", v["font"] as Options["font"]);
    if (typeof v["radius"] === "number") void setOpt("radius", v["radius"]);
    wear(Object.fromEntries(colours));
  },
};

// Its user

const REST = 1500;
let touched = -REST;

/** Notes that somebody uses the page. */
export const touch = (): void => void (touched = performance.now());

async function rests(): Promise<void> {
  for (;;) {
    const left = touched + REST - performance.now();
    if (left <= 0) return;
    await sleep(left);
  }
}

const PATIENCE = 30_000;

/** A run that the clock asks for begins once the keys have rested: it may have to go through the whole catalogue. */
const mayBegin = async (): Promise<unknown> => document.hidden || Promise.race([rests(), sleep(PATIENCE)]);

/** The first questions were answered on another device: what is chosen now would change it there. */
const answered = (): unknown => opt("wizardDone") || setOpt("wizardDone", true);

const way = (): Way => ({
  mayRun: () => !!S.ch.length,
  // Who has shared anything may do so again.
  isDating: () => !!opt("syncDir").trim() || !!cloud.user() || !!S.hidAt,
  email: () => cloud.email(),
  toast: (text) => toast(text, "ok", { ms: 7000 }),
  ...{ rests, mayBegin },

  trash: catalogue.trash,
  shelf: { ...shelf, now: view },
  standing: () => Records.standing(S, last()),
  dating: function* () {
    setLast(yield* Records.stamping(S, last, view, gestureAt));
  },
  parts: (file) => Object.keys(file.data).map((id) => Records.part(file, id)),
  *taking(part, from) {
    const file = localizeDoc(part);
    yield;
    return yield* taking(file, from);
  },
  held: () => Records.held(S),
  known: (id, _, place) => ({
    ...Records.local(S, last(), view(), [id]),
    ...{ edited: Records.edited(S, place), idx: view().idx },
  }),
  wrote: ({ profiles }, place) => Records.wrote(S, profiles, place),

  ...{ device, received, look },
  ...shell.sharedHooks,
  addSrc(fields, secret) {
    answered();
    return shell.sharedHooks.addSrc(fields, secret);
  },
  shift: eo,
  names: {
    own: (shown) => [...new Set(shown.flatMap(ownOf))],
    shown: (own) => [...new Set(own.map(shownAs))],
  },
  people: () => S.profiles,
  moveProfile,
  beginWith,
  onAccount() {
    forgetGone(S);
    delete S.profK;
    save();
  },
  onPar() {
    // What is locked by now counts at once, also while new sources still load.
    tell("catalogue");
    tell("profile");
  },
  shared({ reload, changed }) {
    if (changed && S.srcs.length) answered();
    if (reload) {
      tell("sources");
      shell.renderSrcs();
      void shell.refreshEPG("auto");
    }
    if (changed) tell("catalogue");
  },
});

export function init(ctx: Shell): void {
  shell = ctx;
  begin(way());
}

// What the user wants of his records

export function forgetLocalMarks(): void {
  const none = { hidAt: undefined, shwAt: undefined, lm: undefined, li: undefined };
  for (const r of [S, ...Object.values(S.pd)]) Object.assign(r, none);
  delete S.renAt;
  delete S.profK;
  forgetGone(S);
  takeAll();
}

export const keepLocalMarks = (): void => {
  if (opt("syncPull")) void setOpt("syncPull", 0);
};

/** To be called when a backup has taken the place of the state `before`: the account is to keep what it brought back. */
export function revive(before: State): void {
  const now = gestureAt();
  Records.revive(S, before, now, keysBy(before.srcs, catalogue.get));
  posChanged();
  if (before.o.shared) void setOpt("shared", sharedBack(opt("shared") ?? {}, before.o.shared, now));
  save();
}
