import { hostPicture } from "../../common/playing/hostplayer";
import { type Claim, claimOn, followClaims, release } from "../../common/recorder/claims";
import { hasStream, tryDual } from "../../common/recorder/dual";
import { tell } from "../changes";
import { closeDetached, sharesDetached } from "../detached";
import { isFull } from "../lib/conns";
import { callOff } from "../lib/recrules";
import { causeOf } from "../lib/refusals";
import { accountOf } from "../lib/streams";
import { HOUR } from "../lib/units";
import { opt, S, save, setOpt, srcOf } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { HostEvents, HostOps } from "../types/host";
import type { Picture, PlaybackFailure } from "../types/playback";
import type { RecordingStart, RunningRecording } from "../types/recording";
import { ask, pop, toast } from "../ui";
import { $, fmtBytes, sleep } from "../util";
import { baseName, recorder, shell } from "./shell";

declare global {
  /** How long a second stream is tried, ms, for who can't wait. */
  var __dualMs: number | undefined;
}

/*
 * Recording what is on now. Many accounts allow one connection, so what is watched and what is recorded share it: the
 * host hands a running recording back to the player.
 */

// What runs

/** Between looks at the recorder, ms: while something runs or is looked at, and otherwise. */
const BUSY = 2000;
const CALM = 30_000;
const KEPT = 40;
const WARNINGS = 10;

/** Recordings and downloads under way, by channel or download, as the host listed them last. */
export const RECS = new Map<ItemId, RunningRecording>();
export const RECS_N = (): number => RECS.size;
/** The connections that they have. Those that wait for one have none. */
export const recConns = (): number => RECS.size - [...RECS.values()].filter((r) => r.waits).length;
export const isRec = (c: Pick<CatalogItem, "id">): boolean => RECS.has(c.id);

let marked = "";

function told(): void {
  const ids = [...RECS.keys()].sort().join("\n");
  if (ids !== marked) tell("recording");
  marked = ids;
  tell("recorder");
}

export function noteRec(r: RunningRecording): void {
  RECS.set(r.id, r);
  told();
  void pollRec();
}

function forget(id: ItemId): void {
  RECS.delete(id);
  told();
}

let turn = 0;
let next: ReturnType<typeof setTimeout> | undefined;

/** Asks the host what runs, and goes on asking. An answer that another question has overtaken is old. */
export async function pollRec(): Promise<void> {
  const mine = ++turn;
  clearTimeout(next);
  // Without an answer all that ran still does.
  const list = await recorder()
    ?.list?.()
    .catch(() => null);
  if (mine !== turn) return;
  if (list) {
    const downloads = new Set([...RECS.values()].filter((r) => r.dl).map((r) => r.id));
    RECS.clear();
    for (const r of list) RECS.set(r.id, downloads.has(r.id) ? { ...r, dl: true } : r);
  }
  told();
  next = setTimeout(pollRec, RECS.size || $<HTMLDialogElement>("#dRc")?.open ? BUSY : CALM);
}

// Starting

type Started = ReturnType<HostOps["rec:start"]>;

/** Channels whose recording the host is about to begin. */
const starting = new Set<ItemId>();
/** It is recorded, or about to be: the host refuses a second recording. */
export const isBusy = (id: ItemId): boolean => RECS.has(id) || starting.has(id);

/** Why the host refused the last start. */
export let lastRecErr: Started | undefined;

/** Has the host record for `ms`, in which a `plan` counts its margin. False when it refuses. */
export async function startRec(
  id: ItemId,
  url: string,
  name: string,
  ms: number,
  plan: Pick<RecordingStart, "from" | "after"> = {},
): Promise<boolean> {
  let answer: Started;
  starting.add(id);
  try {
    // A portal that refuses says so here. The host of a PC asks it again for each connection.
    const link = /^stalker:/i.test(url) ? await globalThis.__stkResolve!(url) : url;
    const address = globalThis.android ? link : url;
    answer = await recorder()!.start!({ id, url: address, name, dir: S.rdir, ms, ...plan });
  } catch (e) {
    answer = { ok: false, error: (e as Error).message };
  } finally {
    starting.delete(id);
  }
  lastRecErr = answer.ok ? undefined : answer;
  if (answer.ok) noteRec({ id, file: answer.file ?? "", start: Date.now(), bytes: 0 });
  return answer.ok;
}

export function whyNot({ reason, free = -1, error }: Started): string {
  const left = free < 0 ? "" : ` (${fmtBytes(free)} libres)`;
  if (reason === "disk") return `Disque presque plein${left} : libérez de la place ou changez de dossier`;
  return error
    ? `Impossible de démarrer : ${error}`
    : "Impossible de démarrer (dossier inaccessible ou déjà en cours)";
}

/** Says that something went wrong. It may be at night: the dialog keeps it until it was read. */
export function complain(msg: string): void {
  void setOpt("recWarn", [{ at: Date.now(), msg }, ...opt("recWarn")].slice(0, WARNINGS));
  toast(msg, "err", { ms: 8000 });
  tell("recorder");
}

// Beside what is watched

export function watchingLive(): boolean {
  const { cur, player } = shell;
  return !!cur && shell.isLive(cur) && (!!player.item?.live || !!globalThis.__andPlaying);
}

function stopWatching(): void {
  try {
    if (globalThis.__andPlaying) globalThis.android?.stop();
  } catch {}
  shell.stopPlayer();
}

/** Something is watched that holds a connection: a channel or film, the multiview, the detached window. */
export const isWatching = (): boolean => shell.activeConns() > recConns();

/** Has it give a connection back: the player's, else all the others. */
export function makeRoom(): void {
  const held = shell.activeConns();
  stopWatching();
  if (shell.activeConns() === held) shell.stopAll();
}

/** What plays comes from another subscription than this channel. */
export function apart(c?: CatalogItem): boolean {
  const seen = shell.epCtx?.series ?? shell.cur;
  const [from, own] = [seen && srcOf(seen), c && srcOf(c)];
  return !!from && !!own && from !== own;
}

/** The player can show what is being recorded. */
export const relays = (): boolean => !!recorder()?.relay;

const sourceKey = (c?: CatalogItem): string => (c && srcOf(c)?.id) || "a";
const keyOf = (id: ItemId): string => sourceKey(shell.byId.get(id));
/** Channels of the same subscription. */
export const isTogether = (a: ItemId, b: ItemId): boolean => keyOf(a) === keyOf(b);

/** Whether the provider lets this device have two streams. Nothing while nobody knows. */
export const dualOk = (c?: CatalogItem): boolean | undefined => opt("dualOk")[sourceKey(c)];

/**
 * How a recording goes with what is watched: beside it ("free"), beside it as a trial, with the viewer on the recorded
 * channel and its one stream ("share" when he is there already, else "watch"), or alone ("bg").
 */
type Mode = "free" | "try" | "share" | "watch" | "bg";

/** Null when the user rather doesn't; nothing when the menu was closed, which any click beside it does. */
async function choose(hdr: string, c: CatalogItem): Promise<Mode | null | undefined> {
  const name = shell.name(c);
  let chosen: Mode | null | undefined;
  const as = (mode: Mode | null) => () => {
    chosen = mode;
  };
  await pop([
    { hdr },
    { label: `Enregistrer et regarder « ${name} »`, icon: "play", fn: as("watch") },
    { label: "Enregistrer en arrière-plan (la lecture s'arrête)", icon: "rec", fn: as("bg") },
    { label: "Annuler", icon: "x", fn: as(null) },
  ]);
  return chosen;
}

/** Asks which of two recordings has the only connection. False when the one that runs keeps it. */
async function replaces(c: CatalogItem, running: RunningRecording): Promise<boolean> {
  const { id, file } = running;
  const before = shell.byId.get(id);
  const name = before ? shell.name(before) : baseName(file);
  let wanted = false;
  const change = () => {
    wanted = true;
  };
  await pop([
    { hdr: `« ${name} » est en cours d'enregistrement : un seul flux à la fois` },
    { label: `Arrêter « ${name} » et enregistrer « ${shell.name(c)} »`, icon: "rec", fn: change },
    { label: "Annuler", icon: "x", fn() {} },
  ]);
  if (!wanted) return false;
  // Whoever watches the recording would go on with its channel, and so take the connection.
  if (globalThis.__relayId === id) stopWatching();
  await stopRec(id);
  return true;
}

async function modeFor(c: CatalogItem): Promise<Mode | null | undefined> {
  const watching = watchingLive();
  if (watching && shell.cur?.id === c.id && relays()) return "share";
  const most = shell.limitOf(c);
  const known = dualOk(c);
  const others = [...RECS.values()].filter((r) => !r.dl && keyOf(r.id) === sourceKey(c));
  if (isFull(others.length, most, known) && !(await replaces(c, others[0]!))) return null;
  if (!isWatching() || apart(c)) return "free";
  if (most ? shell.connFree() : !watching && known !== false) return "free";
  if (known) return "free";
  // A film has its next minutes already, and would pass any trial.
  if (known === undefined && watching) return "try";
  const hdr = `Votre abonnement autorise ${most} connexion${most > 1 ? "s" : ""} : un seul flux à la fois`;
  if (relays()) return choose(most ? hdr : "Votre fournisseur n'accepte qu'un flux à la fois", c);
  const msg = `Votre fournisseur n'accepte qu'un flux à la fois : la lecture en cours va s'arrêter pour enregistrer « ${shell.name(c)} ».`;
  return (await ask({ title: "Un seul flux à la fois", msg, ok: "Enregistrer" })) ? "bg" : undefined;
}

async function begin(c: CatalogItem, mode: Mode): Promise<void> {
  if (mode === "watch" || mode === "bg") makeRoom();
  const name = shell.name(c);
  const file = [name, shell.nowOf(c)?.t].filter(Boolean).join(" ");
  if (!(await startRec(c.id, shell.itemFor(c).url, file, opt("recMax") * HOUR)))
    return toast(whyNot(lastRecErr!), "err", { ms: 6000 });
  // The start may have taken seconds, in which the viewer chose something else.
  const stays = mode === "share" ? watchingLive() && shell.cur?.id === c.id : mode === "watch" && !shell.cur;
  if (mode === "bg") toast(`Enregistrement de « ${name} » lancé en arrière-plan`, "ok");
  else if (mode === "try") {
    const msg = "Enregistrement lancé · on vérifie si votre fournisseur accepte 2 flux depuis cet appareil…";
    toast(msg, "info", { ms: 6000 });
    void tryBoth(c);
  } else if (stays) {
    await shell.play(c, { stay: mode === "share" });
    const msg = "Enregistrement lancé · vous regardez le même flux (une seule connexion)";
    toast(msg, "ok", { ms: 4000 });
  } else toast("Enregistrement lancé", "ok");
}

/** Records a channel now, or ends its recording. */
export async function toggleRec(c: CatalogItem): Promise<void> {
  if (!recorder()) return;
  if (isRec(c)) return stopRec(c.id);
  // Pressed twice.
  if (isBusy(c.id)) return;
  const mode = await modeFor(c);
  if (mode) await begin(c, mode);
}

/** Ends what the user no longer wants. Neither the next start nor a rule begins it again. */
export async function stopRec(id: ItemId): Promise<void> {
  trials.delete(id);
  const over = S.sch.filter((p) => p.cid === id && p.on);
  if (over.length) {
    for (const plan of over) S.rules = callOff(S.rules, plan);
    S.sch = S.sch.filter((p) => !over.includes(p));
    save();
  }
  await recorder()
    ?.stop?.(id)
    .catch(() => {});
  await pollRec();
}

// Two streams at once: only a trial tells

const TRIAL = 18_000;
/** Channels whose second stream is being tried. What the user stops himself proves nothing. */
const trials = new Set<ItemId>();
/** Recordings that a trial ends: it says itself what came of them. */
const quiet = new Set<ItemId>();

/** How what is watched does, in the page or in the host's player. */
function picture(): Picture {
  if (globalThis.__andPlaying) return hostPicture();
  const { state } = shell.player;
  if (state === "playing") return "plays";
  return state === "reconnecting" || state === "error" ? "cut" : "open";
}

async function tryBoth(c: CatalogItem): Promise<void> {
  trials.add(c.id);
  const learn = tryDual(sourceKey(c));
  await sleep(globalThis.__dualMs ?? TRIAL);
  await pollRec();
  if (!trials.delete(c.id)) return;
  // Who has left, or watches the recording itself, has no second stream: that proves nothing.
  if (!isWatching() || globalThis.__relayId || apart(c)) return;
  const records = hasStream(RECS.get(c.id));
  const both = learn(records, picture());
  if (!records) return refused(c);
  if (both === undefined) return;
  if (both) {
    const msg =
      "Votre fournisseur accepte 2 flux depuis cet appareil : vous pouvez regarder une chaîne et en enregistrer une autre";
    return toast(msg, "ok", { ms: 7000 });
  }
  const msg =
    "Votre fournisseur n'accepte qu'un flux à la fois : l'enregistrement continue, la lecture a été coupée";
  const watch = () => {
    stopWatching();
    void shell.play(c);
  };
  toast(msg, "warn", { ms: 10_000, action: { label: `Regarder « ${shell.name(c)} »`, fn: watch } });
}

/** The provider kept to the stream that is watched. */
async function refused(c: CatalogItem): Promise<void> {
  quiet.add(c.id);
  await recorder()
    ?.stop?.(c.id)
    .catch(() => {});
  forget(c.id);
  await pollRec();
  // The question is on the page, behind the picture.
  if (globalThis.__andPlaying) stopWatching();
  const mode = await choose("Votre fournisseur n'accepte qu'un flux à la fois", c);
  if (mode) return begin(c, mode);
  if (mode === undefined) complain(`Rien n'a été enregistré : ${shell.name(c)}`);
}

// What the host tells

/** Tells whoever watched why he no longer does. */
export function sayStopped(id: ItemId, name: string): void {
  const c = shell.byId.get(id);
  const msg = `Enregistrement programmé de « ${c ? shell.name(c) : name} » lancé : la lecture a été arrêtée (une seule connexion)`;
  const action = c && relays() && { label: "Regarder", fn: () => void shell.play(c) };
  toast(msg, "warn", { ms: 9000, ...(action && { action }) });
}

/** Ends what is watched from the subscription of a planned recording that has no connection. */
function yieldTo({ id, name }: Claim): void {
  const c = shell.byId.get(id);
  const seen = shell.reads() && !apart(c);
  if (seen && relays() && watchingLive() && shell.cur?.id === id && isRec({ id }))
    return void shell.play(shell.cur, { stay: true });
  const beside = !!shell.cellReads(c && srcOf(c));
  if (beside) shell.closeMulti();
  if (seen) stopWatching();
  if (seen || beside) sayStopped(id, name);
}

/** Whoever watched the recording goes back to the channel itself, unless another one has its connection. */
function backToLive(id: ItemId): void {
  const { cur, player } = shell;
  const relayed = globalThis.__relayId === id && (player.item?.relay || globalThis.__andPlaying);
  if (!relayed || cur?.id !== id) return;
  globalThis.__relayId = null;
  const claim = claimOn(keyOf(id));
  if (claim) {
    stopWatching();
    return sayStopped(claim.id, claim.name);
  }
  const isOpen = () => shell.cur?.id === id && (player.item ?? globalThis.__andPlaying);
  setTimeout(() => isOpen() && shell.play(shell.cur!, { stay: true }), 600);
}

function sayEnd({ id, file, bytes, vod, done, rests }: HostEvents["rec:end"]): void {
  const name = baseName(file);
  if (quiet.delete(id)) return;
  if (vod && done) toast(`Téléchargement terminé : ${name} (Enregistrements › Bibliothèque)`, "ok");
  else if (rests)
    complain(`« ${name} » n'est pas téléchargé en entier : « Télécharger » le reprend où il en était.`);
  else if (vod) toast(`Téléchargement interrompu : ${name}`, "warn");
  else if (bytes) toast(`Enregistrement terminé : ${name}`, "ok");
  else toast(`Rien n'a été enregistré : ${name}`, "err", { ms: 8000 });
}

async function toMp4(name: string): Promise<void> {
  const answer = await recorder()!.convert!(name).catch(() => undefined);
  if (!answer?.ok) return;
  toast(`Converti en MP4 : ${name.replace(/ts$/i, "mp4")}`, "ok");
  tell("recorder");
}

function onEnd(end: HostEvents["rec:end"]): void {
  const { id, file, bytes } = end;
  release(id);
  backToLive(id);
  if (bytes) {
    S.done = [{ file, bytes, at: Date.now() }, ...S.done].slice(0, KEPT);
    save();
  }
  forget(id);
  sayEnd(end);
  void pollRec();
  if (bytes && opt("recMp4") && /\.ts$/i.test(file) && recorder()?.convert) void toMp4(baseName(file));
}

/** What the player was refused is asked for again, once `end` has let go of the connection. */
async function instead(end: () => unknown): Promise<void> {
  const { player } = shell;
  const { item } = player;
  await end();
  if (player.item === item && player.state === "error") player.reconnect();
  await pollRec();
}

/** A download goes on when the viewer has left the connection again. */
const rest = (id: ItemId): Promise<void> =>
  instead(() =>
    recorder()
      ?.rest?.(id)
      .catch(() => {}),
  );

/** The other window takes a moment to let go. */
const endDetached = (): Promise<void> =>
  instead(() => {
    closeDetached();
    return sleep(600);
  });

/** The account has no connection left: the user can have one back, if possible from what loses nothing by it. */
function taken({ reason, code }: PlaybackFailure): void {
  if (reason !== "saturé" && causeOf(code) !== "crowded") return;
  const say = (text: string, label: string, fn: () => unknown) =>
    toast(`La connexion de votre abonnement sert ${text}`, "warn", { ms: 12_000, action: { label, fn } });
  if (sharesDetached(accountOf(shell.player.item?.url ?? "")))
    return say("à la fenêtre détachée", "Fermer la fenêtre détachée", endDetached);
  const jobs = [...RECS.values()].filter(({ id, waits }) => !waits && !apart(shell.byId.get(id)));
  const job = jobs.find(({ dl }) => dl) ?? jobs[0];
  if (!job) return;
  const c = shell.byId.get(job.id);
  const name = c ? shell.name(c) : baseName(job.file);
  if (job.dl)
    say(`au téléchargement de « ${name} »`, "Mettre le téléchargement en attente", () => rest(job.id));
  else say(`à l'enregistrement de « ${name} »`, "Arrêter l'enregistrement", () => stopRec(job.id));
}

/** Follows the recorder from now on. Settles when it has told once what runs. */
export function follow(): Promise<void> {
  recorder()!.onWarn?.(({ msg }) => complain(msg));
  recorder()!.onEnd?.(onEnd);
  followClaims(recorder()!, keyOf, yieldTo);
  shell.player.on("fail", taken);
  return pollRec();
}
