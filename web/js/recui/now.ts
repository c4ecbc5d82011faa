import { nowOf } from "../../common/guide/programmes";
import { hostPicture } from "../../common/playing/hostplayer";
import {
  type Claim,
  channelOf,
  claimOn,
  followClaims,
  release,
  whyStopped,
} from "../../common/recorder/claims";
import { mayName, NAMELESS } from "../../common/recorder/names";
import {
  begin,
  begunHere,
  forget,
  isBusy,
  isOwn,
  isRecording,
  keyOf,
  lookAgain,
  note,
  running as RECS,
  recConns,
  type Started,
} from "../../common/recorder/running";
import { isSaid, type Mode, streams } from "../../common/recorder/streams";
import { catalogue } from "../catalogue";
import { tell } from "../changes";
import { closeDetached, hasLeft, sharesDetached } from "../detached";
import { isLive } from "../lib/itemrules";
import { callOff } from "../lib/recrules";
import { isFull } from "../lib/refusals";
import { accountOf } from "../lib/streams";
import { HOUR } from "../lib/units";
import * as Multiview from "../multiview";
import { isOver } from "../player";
import { connections, playing } from "../playing";
import { filesShut, mayDo, mayFiles } from "../profiles";
import { opt, S, save, srcOf } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { HostEvents } from "../types/host";
import type { Picture, PlaybackFailure } from "../types/playback";
import type { RecordingStart, RunningRecording } from "../types/recording";
import { ask, pop, toast } from "../ui";
import { $, fmtBytes, sleep } from "../util";
import { baseName, recorder, shell } from "./shell";

/*
 * Recording what is on now. Many accounts allow one connection, so what is watched and what is recorded share it: the
 * host hands a running recording back to the player.
 */

// What runs

/** Between looks at the recorder, ms: while something runs or is looked at, and otherwise. */
const BUSY = 2000;
const CALM = 30_000;
const KEPT = 40;

export { RECS };
export const RECS_N = (): number => RECS.size;
export const isRec = (c: Pick<CatalogItem, "id">): boolean => isRecording(c.id);

export function noteRec(r: RunningRecording): void {
  note(r);
  void pollRec();
}

let next: ReturnType<typeof setTimeout> | undefined;

/** Asks the host what runs, and goes on asking. */
export async function pollRec(): Promise<void> {
  await lookAgain().catch(() => {});
  clearTimeout(next);
  next = setTimeout(pollRec, RECS.size || $<HTMLDialogElement>("#dRc")?.open ? BUSY : CALM);
}

// Starting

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
  const answer = await begin(
    id,
    async () => {
      // Whoever watched until now may have the only connection.
      await Promise.all([isOver(), hasLeft()]);
      // A portal that refuses says so here. The host of a PC asks it again for each connection.
      const link = /^stalker:/i.test(url) ? await globalThis.__stkResolve!(url) : url;
      return { id, url: globalThis.android ? link : url, name, dir: S.rdir, ms, ...plan };
    },
    plan.from !== undefined,
  );
  lastRecErr = answer.ok ? undefined : answer;
  if (answer.ok) void pollRec();
  return answer.ok;
}

export function whyNot({ reason, free = -1, error }: Started): string {
  const left = free < 0 ? "" : ` (${fmtBytes(free)} libres)`;
  if (reason === "disk") return `Disque presque plein${left} : libérez de la place ou changez de dossier`;
  return error
    ? `Impossible de démarrer : ${error}`
    : "Impossible de démarrer (dossier inaccessible ou déjà en cours)";
}

// Beside what is watched

export function watchingLive(): boolean {
  const { cur, player } = playing;
  return !!cur && isLive(cur) && (!!player.item?.live || !!globalThis.__andPlaying);
}

function stopWatching(): void {
  try {
    if (globalThis.__andPlaying) globalThis.android?.stop();
  } catch {}
  shell.stopPlayer();
}

/** Something is watched that holds a connection: a channel or film, the multiview, the detached window. */
export const isWatching = (): boolean => connections.held() > recConns();

/** Has it give a connection back: the player's, else all the others. */
export function makeRoom(): void {
  const held = connections.held();
  stopWatching();
  if (connections.held() === held) shell.stopAll();
}

/** What plays comes from another subscription than this channel. */
export function apart(c?: CatalogItem): boolean {
  const seen = playing.epCtx?.series ?? playing.cur;
  const [from, own] = [seen && srcOf(seen), c && srcOf(c)];
  return !!from && !!own && from !== own;
}

/** The player can show what is being recorded. */
export const relays = (): boolean => !!recorder()?.relay;

/** Null when the user rather doesn't; nothing when the menu was closed, which any click beside it does. */
async function choose(hdr: string, c: CatalogItem): Promise<Mode | null | undefined> {
  const name = catalogue.name(c);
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

/** Without the recording's stream for the player, what is watched can only end. */
async function chooseFor(c: CatalogItem, most: number): Promise<Mode | undefined> {
  const hdr = `Votre abonnement autorise ${most} connexion${most > 1 ? "s" : ""} : un seul flux à la fois`;
  if (relays())
    return (await choose(most ? hdr : "Votre fournisseur n'accepte qu'un flux à la fois", c)) ?? undefined;
  const msg = `Votre fournisseur n'accepte qu'un flux à la fois : la lecture en cours va s'arrêter pour enregistrer « ${catalogue.name(c)} ».`;
  return (await ask({ title: "Un seul flux à la fois", msg, ok: "Enregistrer" })) ? "bg" : undefined;
}

const { complain, end, modeFor, tryBoth, warned } = streams({
  say(text, kind, ms, instead) {
    const fn = () => {
      stopWatching();
      void shell.play(instead!);
    };
    const action = instead && { label: `Regarder « ${catalogue.name(instead)} »`, fn };
    toast(text, kind || "info", { ms, ...(action && { action }) });
  },
  both: "Votre fournisseur accepte 2 flux depuis cet appareil : vous pouvez regarder une chaîne et en enregistrer une autre",
  watched: () => (watchingLive() ? playing.cur : undefined),
  limit: (c) => connections.limitOf(c),
  held: (c) => (isWatching() && !apart(c) ? connections.held(c) : 0),
  picture,
  async mayReplace(hdr, label) {
    let wanted = false;
    const fn = () => {
      wanted = true;
    };
    await pop([{ hdr }, { label, icon: "rec", fn }, { label: "Annuler", icon: "x", fn() {} }]);
    return wanted;
  },
  async stop(id) {
    if (!(await mayStop(id))) return false;
    if (globalThis.__relayId === id) stopWatching();
    return endRec(id);
  },
  filesShut,
  look: pollRec,
  choose: chooseFor,
  refused,
});

export { complain };

async function record(c: CatalogItem, mode: Mode): Promise<void> {
  if (mode === "watch" || mode === "bg") makeRoom();
  const name = catalogue.name(c);
  const file = [name, nowOf(c)?.t].filter(Boolean).join(" ");
  if (!(await startRec(c.id, playing.itemFor(c).url, file, opt("recMax") * HOUR)))
    return toast(whyNot(lastRecErr!), "err", { ms: 6000 });
  // The start may have taken seconds, in which the viewer chose something else.
  const stays =
    mode === "share" ? watchingLive() && playing.cur?.id === c.id : mode === "watch" && !playing.cur;
  if (mode === "bg") toast(`Enregistrement de « ${name} » lancé en arrière-plan`, "ok");
  else if (mode === "try") void tryBoth(c);
  else if (stays) {
    await shell.play(c, { stay: mode === "share" });
    const msg = "Enregistrement lancé · vous regardez le même flux (une seule connexion)";
    toast(msg, "ok", { ms: 4000 });
  } else toast("Enregistrement lancé", "ok");
}

/** Records a channel now, or ends its recording. */
export async function toggleRec(c: CatalogItem): Promise<void> {
  if (!recorder()) return;
  if (isRec(c)) return void (await stopRec(c.id));
  // Pressed twice.
  if (isBusy(c.id)) return;
  const mode = await modeFor(c);
  if (mode) await record(c, mode);
}

/** What other pages record may be protected by a code that this one doesn't know. */
const mayStop = async (id: ItemId): Promise<boolean> =>
  (begunHere.has(id) || (await mayFiles())) && (isOwn(id) || mayDo("remove", id));

/** Neither the next start nor a rule begins it again. False when the host refuses. */
async function endRec(id: ItemId): Promise<boolean> {
  const over = S.sch.filter((p) => p.cid === id && p.on);
  if (over.length) {
    for (const plan of over) S.rules = callOff(S.rules, plan);
    S.sch = S.sch.filter((p) => !over.includes(p));
    save();
  }
  const ended = await end(id);
  await pollRec();
  return ended;
}

/** Ends what the user no longer wants, which leaves its connection to what he watches. False when he may not, or the host refuses. */
export const stopRec = async (id: ItemId): Promise<boolean> =>
  (await mayStop(id)) && instead(() => endRec(id));

// Two streams at once: only a trial tells

/**
 * How what is watched does, in the page or in the host's player. Who has left, or watches the recording itself, has no
 * second stream.
 */
function picture(c: CatalogItem): Picture | undefined {
  if (!(playing.reads() || isWatching()) || globalThis.__relayId || apart(c)) return undefined;
  if (globalThis.__andPlaying) return hostPicture();
  const { state } = playing.player;
  if (state === "playing") return "plays";
  return state === "reconnecting" || state === "error" ? "cut" : "open";
}

/** The provider kept to the stream that is watched. */
async function refused(c: CatalogItem): Promise<boolean> {
  await pollRec();
  // The question is on the page, behind the picture.
  if (globalThis.__andPlaying) stopWatching();
  const mode = await choose("Votre fournisseur n'accepte qu'un flux à la fois", c);
  if (mode) await record(c, mode);
  else if (mode === undefined)
    complain(`Rien n'a été enregistré : ${catalogue.name(c)}`, { cid: c.id, failed: true });
  return true;
}

// What the host tells

/** Tells whoever watched why he no longer does. */
export function sayStopped(id: ItemId, name: string, byHand?: boolean): void {
  const c = channelOf({ id });
  const action = c && relays() && { label: "Regarder", fn: () => void shell.play(c) };
  toast(whyStopped({ id, name, byHand }), "warn", { ms: 9000, ...(action && { action }) });
}

/** Ends what is watched from the subscription of a recording that has no connection. */
function yieldTo({ id, name, byHand }: Claim): void {
  const c = catalogue.get(id);
  const seen = playing.reads() && !apart(c);
  if (seen && relays() && watchingLive() && playing.cur?.id === id && isRec({ id }))
    return void shell.play(playing.cur, { stay: true });
  const beside = Multiview.reads(c && srcOf(c));
  if (beside) Multiview.close();
  if (seen) stopWatching();
  if (seen || beside) sayStopped(id, name, byHand);
}

/** Whoever watched the recording goes back to the channel itself, unless another one has its connection. */
function backToLive(id: ItemId): void {
  const { cur, player } = playing;
  const relayed = globalThis.__relayId === id && (player.item?.relay || globalThis.__andPlaying);
  if (!relayed || cur?.id !== id) return;
  globalThis.__relayId = null;
  const claim = claimOn(keyOf(id));
  if (claim) {
    stopWatching();
    return sayStopped(claim.id, claim.name, claim.byHand);
  }
  const isOpen = () => playing.cur?.id === id && (player.item ?? globalThis.__andPlaying);
  setTimeout(() => isOpen() && shell.play(playing.cur!, { stay: true }), 600);
}

/** What a recording that ended may be called here. */
async function nameHere(end: HostEvents["rec:end"]): Promise<string> {
  const isOthers = !begunHere.has(end.id) && (await filesShut());
  return mayName(end) && !isOthers ? baseName(end.file) : NAMELESS;
}

async function sayEnd(end: HostEvents["rec:end"]): Promise<void> {
  const { bytes, vod, done, rests } = end;
  if (isSaid(end)) return;
  const name = await nameHere(end);
  if (vod && done) toast(`Téléchargement terminé : ${name} (Enregistrements › Bibliothèque)`, "ok");
  else if (rests)
    complain(`« ${name} » n'est pas téléchargé en entier : « Télécharger » le reprend où il en était.`);
  else if (vod) toast(`Téléchargement interrompu : ${name}`, "warn");
  else if (bytes) toast(`Enregistrement terminé : ${name}`, "ok");
  else toast(`Rien n'a été enregistré : ${name}`, "err", { ms: 8000 });
}

async function toMp4(end: HostEvents["rec:end"]): Promise<void> {
  const answer = await recorder()!.convert!(baseName(end.file)).catch(() => undefined);
  if (!answer?.ok) return;
  const name = await nameHere(end);
  if (name !== NAMELESS) toast(`Converti en MP4 : ${name.replace(/ts$/i, "mp4")}`, "ok");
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
  void sayEnd(end);
  void pollRec();
  if (bytes && opt("recMp4") && /\.ts$/i.test(file) && recorder()?.convert) void toMp4(end);
}

/** What the player was refused is asked for at once, not at its next try, when `end` has let go of the connection. */
async function instead<T>(end: () => Promise<T>): Promise<T> {
  const { player } = playing;
  const { item } = player;
  const waits = () => player.state === "reconnecting" || player.state === "error";
  const waited = waits();
  const answer = await end();
  if (waited && player.item === item && waits()) player.reconnect();
  await pollRec();
  return answer;
}

/** A download goes on when the viewer has left the connection again. */
const rest = (id: ItemId): Promise<void> =>
  instead(async () =>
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
  if (reason !== "saturé" && !isFull(code)) return;
  const say = (text: string, label: string, fn: () => unknown) =>
    toast(`La connexion de votre abonnement sert ${text}`, "warn", { ms: 12_000, action: { label, fn } });
  if (sharesDetached(accountOf(playing.player.item?.url ?? "")))
    return say("à la fenêtre détachée", "Fermer la fenêtre détachée", endDetached);
  const jobs = [...RECS.values()].filter(({ id, waits }) => !waits && !apart(catalogue.get(id)));
  // His own he may end without an adult.
  const job = jobs.find(({ dl }) => dl) ?? jobs.find(({ id }) => isOwn(id)) ?? jobs[0];
  if (!job) return;
  const c = catalogue.get(job.id);
  const own = c ? catalogue.name(c) : baseName(job.file);
  const name = mayName(job) ? own : NAMELESS;
  if (job.dl)
    say(`au téléchargement de « ${name} »`, "Mettre le téléchargement en attente", () => rest(job.id));
  else say(`à l'enregistrement de « ${name} »`, "Arrêter l'enregistrement", () => stopRec(job.id));
}

/** Follows the recorder from now on. Settles when it has told once what runs. */
export function follow(): Promise<void> {
  recorder()!.onWarn?.(warned);
  recorder()!.onEnd?.(onEnd);
  followClaims(recorder()!, yieldTo);
  playing.player.on("fail", taken);
  return pollRec();
}
