import { trueNow } from "../../common/account/truetime";
import { agesFor } from "../../common/people/ages";
import { addMinutes, countMinutes, minutesOf } from "../../common/people/minutes";
import { isNameHidden } from "../../common/people/named";
import { isPaused, tellPlayer } from "../../common/playing/hostplayer";
import { hear } from "../../js/changes";
import { resumeFrom } from "../../js/lib/resume";
import { recordingAt, recordingIn } from "../../js/lib/streams";
import type { CatalogItem } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { C } from "../ctx";
import { D, getPos, mayShow, setOpt, titleOf } from "../data";
import {
  curfewBlocked,
  curfewMsg,
  curId,
  kids,
  lockActive,
  mayDo,
  mayFiles,
  pickProfile,
  pinSet,
  unlock,
} from "../profiles";
import { infoOf } from "../trailers";
import { type BusyHandle, busy, choose, toast, top } from "../ui";
import { type Playing, playing, setPlaying } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /** Nothing may play by itself now: it is bedtime, or a child's time is over. */
    barred(): boolean;
    /** Nor may this title while a child watches and it is made for older ones. That may take seconds to learn. */
    suits(c: CatalogItem): Promise<boolean>;
    /** Plays a file of the recorder, under the name of what was recorded. */
    playFile(file: string, name: string): void;
  }
}

const minutes = (): number => minutesOf(curId());

const barred = (): boolean => curfewBlocked() || (kids() && !minutes());

/** Closes the player: nobody would see over it what is asked or refused. */
export async function makeRoom(): Promise<void> {
  if (!playing()) return;
  const closed = new Promise<void>((done) => {
    const stop = hear("playing", () => {
      if (playing()) return;
      stop();
      done();
    });
  });
  globalThis.android?.stop();
  await Promise.race([closed, sleep(1500)]);
}

// A child's day

async function grant(): Promise<void> {
  if (await mayDo("moreMinutes")) addMinutes(curId());
}

/** A child's time is over: an adult may add to it, or somebody else watches. */
async function timeUp(): Promise<void> {
  await makeRoom();
  const more = { l: "Un adulte accorde 30 minutes", d: "Code PIN", icon: "clock", v: grant };
  const act = await choose<() => unknown>(
    "C'est fini pour aujourd'hui",
    [
      ...(pinSet() ? [more] : []),
      { l: "Changer de profil", icon: "users", v: () => pickProfile() },
      { l: "OK", icon: "check", v: () => {} },
    ],
    undefined,
    { text: "Le temps de télévision de ce profil est écoulé. À demain !" },
  );
  await act?.();
}

/** Plays on what was cut, once all is asked again that is asked before a picture. */
function goOn(was: Playing): void {
  const { kind, c } = was;
  if (kind === "live" && was.all) C.playMany?.(was.all, true);
  else if (kind === "live" && !was.from && !D.byId.has(c.id)) C.playOther(c, 0, 0);
  else if (kind === "live") C.playLive(c, [], was.from);
  else if (kind === "replay") C.playReplay(c, was.p, getPos(was.url)?.t);
  else if (kind === "ep") C.resumeSeries(c, was.info);
  else if (c.url) C.playVod(c, getPos(c.url)?.t);
  else playFile(c.id, c.name);
}

/** A child's time ends under the picture: an adult who adds to it gives the picture back. */
async function cutShort(): Promise<void> {
  const was = playing();
  const who = curId();
  await timeUp();
  if (was && !playing() && curId() === who && minutes()) goOn(was);
}

/** Counts what a child watches. */
export const screenTime = countMinutes({
  child: () => (kids() ? curId() : undefined),
  plays: () => !!playing() && !isPaused(),
  few: () => tellPlayer({ note: true, msg: "Plus que 5 minutes de télévision aujourd'hui", long: true }),
  over: cutShort,
});

/** Only what takes longer than this, ms, says that it is loading. */
const SILENT = 300;

/** Says that an age is on its way. */
let wait: BusyHandle | undefined;

/** False when the viewer no longer waits: Back, another screen, or what he starts meanwhile, is what he wants. */
async function waits(age: Promise<unknown>, isOver: () => boolean): Promise<boolean> {
  // Whoever asks may close a dialog right after.
  await Promise.resolve();
  wait?.done();
  const [under, was] = [top(), playing()];
  const hasLeft = () => isOver() || top() !== under || playing() !== was;
  let mine: BusyHandle | undefined;
  let stopped = false;
  const slow = setTimeout(() => {
    if (!was && !hasLeft()) wait = mine = busy("Chargement…", () => (stopped = true));
  }, SILENT);
  await age;
  clearTimeout(slow);
  mine?.done();
  return !stopped && !hasLeft();
}

const ages = agesFor({
  info: infoOf,
  child: kids,
  plays() {
    const was = playing();
    const stop = async () => {
      if (playing() !== was) return;
      await makeRoom();
      goOn(was!);
    };
    return was ? { c: was.c, stop } : undefined;
  },
  waits,
  async asks(c, age) {
    if (pinSet()) await makeRoom();
    return mayDo("older", titleOf(c), age);
  },
});

/** `isOver`: something else was asked for meanwhile. */
async function forChild(c: CatalogItem | null | undefined, isOver: () => boolean): Promise<boolean> {
  if (!minutes()) {
    await timeUp();
    // An adult may have taken over.
    if (!kids()) return true;
    if (!minutes()) return false;
  }
  return !c || ages.mayWatch(c, isOver);
}

// What is locked

/**
 * Whatever led to it: a list that was drawn before the lock closed, a sheet that is still open. All that is known of a
 * recording (`isFile`), or of what another device sent, is its name.
 */
const locked = (c: CatalogItem, isFile: boolean): boolean => {
  if (isFile) return isNameHidden(c.id);
  const file = recordingIn(location.origin, c.url);
  return (D.byId.has(c.id) ? !mayShow(c) : isNameHidden(c.name)) || (!!file && isNameHidden(file));
};

let turn = 0;

/** Before anything plays. For an adult by day it plays at once. What was asked for last holds. `file`: of the recorder. */
async function gate(play: () => void, c?: CatalogItem | null, file = false): Promise<void> {
  const mine = ++turn;
  const isOver = () => mine !== turn;
  if (C.entering) await C.entering;
  if (isOver()) return;
  const isFile = file || recordingIn(location.origin, c?.url) !== undefined;
  if (isFile && (!(await mayFiles()) || isOver())) return;
  // A recording of it begins or ends: only the way to the picture changes.
  if (c && C.playingLive()?.id === c.id) return play();
  // Whose a name is, only the whole list tells.
  if (D.quick && c && lockActive() && (isFile || !D.byId.has(c.id))) {
    await D.loadFull?.();
    if (isOver()) return;
  }
  if (c && locked(c, file)) {
    await makeRoom();
    if (!(await unlock())) return;
  }
  if (curfewBlocked()) {
    await makeRoom();
    if (kids() || !pinSet()) return curfewMsg();
    if (!(await mayDo("stayUp"))) return;
    void setOpt("cfSkip", trueNow());
  } else if (kids() && !(await forChild(c, isOver))) return;
  if (!isOver()) play();
}

/** Plays a file of the recorder, from where it was left. */
function playFile(file: string, name: string): void {
  const c: CatalogItem = { id: file, type: "film", name, group: "", logo: "", tvg: "" };
  const play = () => {
    setPlaying({ kind: "film", c });
    const from = resumeFrom(getPos(recordingAt(location.origin, file)));
    globalThis.rec?.open?.(file, from).catch(() => {
      setPlaying(null);
      toast("Lecture impossible", "err");
    });
  };
  void gate(play, c, true);
}

export function installGate(): void {
  Object.assign(C, { gate, barred, suits: ages.suits, playFile });
  // The small picture of a channel has no end of its own.
  hear("minute", () => barred() && C.previewStop());
}
