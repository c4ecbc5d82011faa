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
  recordedWith,
  running,
} from "../../common/recorder/running";
import { dualOk, isSaid, type Mode, streams } from "../../common/recorder/streams";
import { hear, tell } from "../../js/changes";
import { isLive } from "../../js/lib/itemrules";
import { same } from "../../js/lib/objects";
import { MEDIA } from "../../js/lib/recrules";
import { redact } from "../../js/lib/redact";
import { sourceId } from "../../js/lib/sources";
import { HOUR, MINUTE } from "../../js/lib/units";
import { save } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { HostEvents, Rec } from "../../js/types/host";
import type { LibraryFile, RecordingSchedule } from "../../js/types/recording";
import { hm } from "../cards";
import { C } from "../ctx";
import { connLimit, D, liveUrls, nameOf, nowOf, opt, S, srcOf } from "../data";
import { asks, filesShut, mayDo, mayFiles } from "../profiles";
import { say } from "../say";
import { choose, toast } from "../ui";

declare global {
  /** The channels that are being recorded. */
  var __recIds: (() => ItemId[]) | undefined;
}

/** When the guide can't tell how long. */
const LONGEST = 4 * HOUR;
/** Between asking the recorder again while something is recorded. */
const PACE = 15_000;

/** The host's recorder as it was last asked. */
export const REC = {
  on: running,
  /** The soonest first. */
  sched: [] as RecordingSchedule[],
  lib: [] as LibraryFile[],
  /** The folder of the files can't be read: its disk isn't plugged in, or doesn't answer. */
  away: false,
  /** This page doesn't know the code of the host's files: they aren't named. */
  shut: false,
  /** Free bytes of the disk; -1 until they are known. */
  free: -1,
};

/** The host records, now and at a time. */
export const recOk = (): boolean => !!(globalThis.rec?.start && globalThis.rec.schedAdd);
const recorder = (): Rec => globalThis.rec!;

/** A planned recording has the last connection of its subscription: nothing else begins there by itself. */
export const isClaimed = (c: CatalogItem): boolean => !!claimOn(sourceId(c));

/** The player shows the recording of this channel, and needs no connection of its own. */
export const isShared = (id: ItemId): boolean => !!globalThis.rec?.relay && isRecording(id);
/** Connections that are held here to the subscription of what is being watched. */
export const heldWith = (c: CatalogItem): number => recordedWith(c).length + Number(!isShared(c.id));

/** Something can surely be watched beside what is recorded from its subscription. */
export function hasRoom(c: CatalogItem): boolean {
  const n = recordedWith(c).length;
  const two = n === 1 && !!dualOk(c);
  return !n || isShared(c.id) || two || connLimit([srcOf(c)]) > n;
}

/** What is planned and hasn't begun: the host keeps a schedule until its end. */
export const coming = (): RecordingSchedule[] => REC.sched.filter((plan) => !plan.on);

/** Margin before and after a programme, ms. */
export const pad = (): number => opt("recPad") * MINUTE;

/** What a file is called: without its folder, its ending, and the time that the recorder added. */
export const baseName = (file: string): string =>
  file
    .replace(/^.*[\\/]/, "")
    .replace(MEDIA, "")
    .replace(/ \d{4}-\d\d-\d\d \d\dh\d\d(?: \(\d+\))?$/, "");

/** Asks the recorder how things stand; `withLib`: also for its files and the room that is left. */
export async function recRefresh(withLib = false): Promise<void> {
  if (!recOk()) return;
  const { sched, library, space } = recorder();
  let begun: ItemId[] = [];
  try {
    const [ids, plans] = await Promise.all([lookAgain(), sched?.()]);
    begun = ids;
    REC.sched = [...(plans ?? [])].sort((a, b) => a.s - b.s);
    // The host has them. A backup brings them along too.
    if (!same(S.sch, REC.sched)) {
      S.sch = REC.sched;
      save();
    }
    if (withLib) {
      const [files, room] = await Promise.all([
        library?.().catch(() => "away" as const),
        space?.().catch(() => ({ free: -1 })),
      ]);
      REC.away = files === "away";
      REC.lib = files === "away" ? [] : (files ?? []);
      REC.free = room?.free ?? REC.free;
    }
    if (REC.on.size || REC.lib.length) REC.shut = await filesShut();
  } catch (e) {
    globalThis.appx?.log?.([`[tv] enregistreur : ${redact((e as Error).message)}`]);
  }
  tell("recorder");
  // What was planned has begun under the picture.
  const c = C.playingLive();
  if (c && isShared(c.id) && begun.includes(c.id)) share(c);
}

// Recording now

/** The viewer sees the recording from now on: one connection is enough for both. */
function share(c: CatalogItem): void {
  C.playLive(c, [c]);
  say(`Enregistrement lancé : ${nameOf(c)} · même flux, vous continuez à regarder`, "ok", 5000);
}

/** Ends what plays at once: the player keeps a channel for a moment, in case that a preview wants to go on with it. */
function stopPlaying(): void {
  globalThis.android?.stop();
  globalThis.VynAndroid?.previewStop?.();
}

/** Something else of the channel's subscription is watched. */
function isBeside(c: CatalogItem): boolean {
  const watched = C.playingLive();
  return watched ? watched.id !== c.id && sourceId(watched) === sourceId(c) : C.isPlaying();
}

const { complain, end, modeFor, tryBoth, warned } = streams({
  say,
  both: "Votre fournisseur accepte 2 flux sur ce boîtier : vous pouvez regarder une chaîne et en enregistrer une autre",
  watched: () => C.playingLive(),
  limit: (c) => connLimit([srcOf(c)]),
  held(c) {
    const watched = C.playingLive();
    return watched && isBeside(c) && !isShared(watched.id) ? heldWith(watched) : 0;
  },
  // By now the recording may have the connection to itself.
  picture: (c) => (isBeside(c) ? hostPicture() : undefined),
  mayReplace: async (question, yes) =>
    !!(await choose(question, [
      { l: yes, icon: "rec", danger: true, v: true },
      { l: "Annuler", icon: "x", v: false },
    ])),
  async stop(id) {
    if (!(await mayStop(id))) return false;
    if (C.playingLive()?.id === id) stopPlaying();
    return stopRec(id);
  },
  filesShut,
  look: recRefresh,
  choose: (c) =>
    choose<Mode>("Votre fournisseur n'accepte qu'un flux à la fois", [
      { l: `Enregistrer et regarder ${nameOf(c)}`, icon: "play", v: "watch" },
      { l: "Enregistrer en arrière-plan", d: "la chaîne en cours s'arrête", icon: "rec", v: "bg" },
    ]),
  async refused() {
    complain(
      "Votre fournisseur n'accepte qu'un flux à la fois : l'enregistrement n'a pas pu démarrer en même temps. Relancez-le : vous aurez le choix.",
      { failed: true },
    );
    await recRefresh(true);
    return false;
  },
});

/** How long to record, ms: as the user says, else until the programme's end. */
async function lengthFor(c: CatalogItem, ask: boolean): Promise<number | undefined> {
  const p = nowOf(c);
  const rest = p ? p.e + pad() - Date.now() : LONGEST;
  if (!ask) return rest;
  const hours = (l: string, n: number) => ({ l, icon: "clock", v: n * HOUR });
  return choose(`Enregistrer ${nameOf(c)}`, [
    ...(p
      ? [{ l: `Jusqu'à la fin de « ${p.t} »`, d: `fin à ${hm(p.e + pad())}`, icon: "rec", v: rest }]
      : []),
    hours("30 minutes", 0.5),
    hours("1 heure", 1),
    hours("2 heures", 2),
    hours("3 heures", 3),
  ]);
}

/** What another state of this device had recorded may be protected by a code that this one doesn't know. */
export const mayStop = async (id: ItemId): Promise<boolean> =>
  (begunHere.has(id) || (await mayFiles())) && (isOwn(id) || mayDo("remove", id));

/** Ends a recording that the user doesn't want any longer. False when he may not, or the host refuses, which is said. */
export async function stopRec(id: ItemId): Promise<boolean> {
  if (!(await mayStop(id))) return false;
  const ended = await end(id);
  setTimeout(recRefresh, 600, true);
  return ended;
}

/** Records a channel now, or ends its recording. `askLen`: the user chooses for how long. */
export async function recToggle(c: CatalogItem, askLen = false): Promise<void> {
  if (!isLive(c)) return;
  if (!recOk()) return toast("Enregistrement indisponible", "warn");
  const name = nameOf(c);
  if (isRecording(c.id)) {
    if (await stopRec(c.id)) say(`Enregistrement arrêté : ${name}`, "ok");
    return;
  }
  // Pressed twice.
  if (isBusy(c.id)) return;
  const length = await lengthFor(c, askLen);
  const mode = length && (await modeFor(c));
  if (!mode) return;
  const before = C.curId();
  if ((mode === "watch" || mode === "bg") && C.isPlaying()) {
    stopPlaying();
    await new Promise((done) => setTimeout(done, 400));
  }

  // Others would ask for the same connection: a preview, and the channel that the player keeps ready.
  C.previewStop(true);
  tell("recording");
  const ms = Math.max(MINUTE, length);
  const title = nowOf(c)?.t;
  const order = { id: c.id, url: liveUrls(c)[0], name: title ? `${name} - ${title}` : name, ms };
  const answer = await begin(c.id, async () => order);
  if (!answer.ok) {
    const why = answer.error ? ` : ${answer.error}` : "";
    const said =
      answer.reason === "disk"
        ? "Mémoire presque pleine : supprimez des enregistrements"
        : `Impossible de lancer l'enregistrement${why}`;
    say(said, "err", 5000);
    return recRefresh(true);
  }
  // The start may have taken seconds, in which the viewer chose something else.
  // A player that was told to end may take a moment.
  const free = !C.isPlaying() || C.curId() === before;
  const stays = mode === "share" ? C.playingLive()?.id === c.id : mode === "watch" && free;
  if (stays) share(c);
  else if (mode === "try") void tryBoth(c);
  else say(`Enregistrement lancé : ${name} (jusqu'à ${hm(Date.now() + ms)})`, "ok", 5000);
  await recRefresh(true);
}

// What the recorder tells

function ended(end: HostEvents["rec:end"]): void {
  const { id, file, bytes } = end;
  release(id);
  forget(id);
  const report = () => {
    if (isSaid(end)) return;
    const isOthers = REC.shut && !begunHere.has(id);
    const name = mayName(end) && !isOthers ? baseName(file) : NAMELESS;
    if (bytes) say(`Enregistrement terminé : ${name}`, "ok", 5000);
    else say(`Rien n'a été enregistré : ${name}`, "err", 8000);
  };
  // Whoever watched the recording goes back to the channel itself, whose start would hide what was said before.
  if (recorder().relay && C.playingLive()?.id === id)
    setTimeout(() => {
      const c = C.playingLive();
      const claim = c?.id === id && claimOn(keyOf(id));
      if (claim) void stopFor(claim);
      else if (c?.id === id) C.playLive(c, [c]);
      report();
    }, 600);
  else report();
  void recRefresh(true);
}

/** Ends what plays for a planned recording, and tells the viewer why. He can watch that instead. */
async function stopFor(claim: Claim): Promise<void> {
  stopPlaying();
  const [c, text] = [channelOf(claim), whyStopped(claim)];
  // The player may take a moment to go.
  await new Promise((done) => setTimeout(done, 400));
  if (!c || !recorder().relay) return toast(text, "warn", 9000);
  const offered = [
    { l: "Regarder", icon: "play", v: true },
    { l: "Fermer", icon: "x", v: false },
  ];
  if (!(await choose("Enregistrement", offered, undefined, { text }))) return;
  await recRefresh();
  C.playLive(c, [c]);
}

/** Ends what is seen of the subscription of a planned recording that has no connection. */
async function yieldTo(claim: Claim): Promise<void> {
  // The preview asks whether it may go on.
  tell("recording");
  // The recorder's list may be from before: whoever watches the channel itself goes on with its recording.
  await recRefresh();
  // The short list of a start has few channels.
  const known = D.byId.get(claim.id);
  if (C.reads().some((c) => !known || sourceId(c) === sourceId(known))) await stopFor(claim);
}

// What the host's player asks

function pressed(id: ItemId): string {
  const c = D.byId.get(id);
  if (!c) return "Enregistrement indisponible";
  const recorded = isRecording(id);
  const p = nowOf(c);
  // The code would be asked for behind the picture.
  const isOthers = REC.shut && !begunHere.has(id);
  if (recorded && (isOthers || (asks("remove") && !isOwn(id))))
    return "Un adulte peut arrêter l'enregistrement, dans « Enregistrements »";
  void recToggle(c);
  // The host may refuse: what came of it is said afterwards.
  if (recorded) return "Arrêt de l'enregistrement…";
  return p ? `Enregistrement lancé jusqu'à ${hm(p.e + pad())}` : "Enregistrement lancé (4 h au plus)";
}

/** Follows the recorder from now on, and answers the player's record button. */
export function followRecorder(): void {
  const { onWarn, onEnd, onSched } = recorder();
  onWarn?.(warned);
  onEnd?.(ended);
  followClaims(recorder(), (claim) => void yieldTo(claim));
  onSched?.(() => {
    // One may be about to begin, and wants its connection at once.
    tell("recording");
    void recRefresh(true);
    // What the host begins by itself runs a little after it has said so.
    setTimeout(recRefresh, PACE);
  });
  setInterval(() => REC.on.size && recRefresh(), PACE);
  // Whoever watches now may not read the names of the files any more.
  hear("profile", () => void recRefresh());
  globalThis.__andRecToggle = pressed;
  globalThis.__andRecOn = isRecording;
  globalThis.__recIds = () => [...REC.on.keys()];
  void recRefresh(true);
}
