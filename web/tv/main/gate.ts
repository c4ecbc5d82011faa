import { trueDate, trueNow } from "../../common/account/truetime";
import { isPaused, tellPlayer } from "../../common/playing/hostplayer";
import { getJson } from "../../common/titles/webservices";
import { hear } from "../../js/changes";
import { isLive } from "../../js/lib/itemrules";
import { addMinute, minutesLeft, moreMinutes, titleAge } from "../../js/lib/kids";
import { letters } from "../../js/lib/names";
import { resumeFrom } from "../../js/lib/resume";
import { recordingAt } from "../../js/lib/streams";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { C } from "../ctx";
import { D, getPos, mayShow, nameOf, opt, S, setOpt, titleOf } from "../data";
import {
  curfewBlocked,
  curfewMsg,
  curId,
  kids,
  lockActive,
  mayDo,
  pickProfile,
  pinSet,
  unlock,
} from "../profiles";
import { type BusyHandle, busy, choose, toast, top } from "../ui";
import { type Playing, playing, setPlaying } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /** Nothing may play by itself now: it is bedtime, or a child's time is over. */
    barred?(): boolean;
    /** Plays a file of the recorder, under the name of what was recorded. */
    playFile?(file: string, name: string): void;
  }
}

const day = () => ({ kidsMin: opt("kidsMin"), st: opt("st"), stBonus: opt("stBonus") });
const minutes = (): number => minutesLeft(day(), curId(), trueDate());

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
  if (await mayDo("moreMinutes")) void setOpt("stBonus", moreMinutes(day(), curId(), trueDate()));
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
  else if (kind === "live" && !was.from && !D.byId.has(c.id)) C.playOther?.(c, 0, 0);
  else if (kind === "live") C.playLive(c, [], was.from);
  else if (kind === "replay") C.playReplay(c, was.p, getPos(was.url)?.t);
  else if (kind === "ep") C.resumeSeries?.(c, was.info);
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

/** Counts a minute that a child has watched. */
export function screenTime(): unknown {
  if (!kids() || !opt("kidsMin") || !playing() || isPaused()) return;
  void setOpt("st", addMinute(opt("st"), curId(), trueDate()));
  const left = minutes();
  if (left === 5) tellPlayer({ note: true, msg: "Plus que 5 minutes de télévision aujourd'hui", long: true });
  return left ? undefined : cutShort();
}

/** The minimum age of a title; null when nobody knows it, or can be asked now. */
async function ageOf(c: CatalogItem): Promise<number | null> {
  const ages = opt("ageC");
  const known = { ages, get: (id: ItemId) => D.byId.get(id), name: nameOf };
  const age = await titleAge(c, known, getJson, S.tmdb).catch(() => undefined);
  // What another device sent is no title of the catalogue: it comes with another id each time.
  if (age !== undefined && !Object.hasOwn(ages, c.id) && D.byId.has(c.id))
    void setOpt("ageC", { ...opt("ageC"), [c.id]: age });
  return age ?? null;
}

const hasAge = (c: CatalogItem): boolean => !!opt("kidsAge") && !!S.tmdb && !isLive(c);

/** Without network every title may begin, but none for older ones goes on when there is one again. */
async function askAgain(): Promise<void> {
  const was = playing();
  if (!was || !kids() || !hasAge(was.c)) return;
  if (!D.byId.has(was.c.id) || Object.hasOwn(opt("ageC"), was.c.id)) return;
  const age = await ageOf(was.c);
  if ((age ?? 0) <= opt("kidsAge") || playing() !== was) return;
  await makeRoom();
  goOn(was);
}

/** Only what takes longer than this, ms, says that it is loading. */
const SILENT = 300;

/** Says that an age is on its way. */
let wait: BusyHandle | undefined;

/** The same as long as the viewer waits for it. Back, another screen, or what he starts meanwhile, is what he wants. */
async function awaitedAge(c: CatalogItem, isOver: () => boolean): Promise<number | null | undefined> {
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
  const age = await ageOf(c);
  clearTimeout(slow);
  mine?.done();
  return stopped || hasLeft() ? undefined : age;
}

/** `isOver`: something else was asked for meanwhile. */
async function forChild(c: CatalogItem | null | undefined, isOver: () => boolean): Promise<boolean> {
  if (!minutes()) {
    await timeUp();
    // An adult may have taken over.
    if (!kids()) return true;
    if (!minutes()) return false;
  }
  if (!c || !hasAge(c)) return true;
  const age = await awaitedAge(c, isOver);
  if (age === undefined) return false;
  if (age === null || age <= opt("kidsAge")) return true;
  if (pinSet()) await makeRoom();
  return mayDo("older", titleOf(c), age);
}

// What is locked

const shown = (c: CatalogItem): string => letters(isLive(c) ? nameOf(c) : titleOf(c));

/** What files of an item may be called after. The name that a viewer gave it opens nothing. */
function namesOf(c: CatalogItem): string[] {
  if (!Object.hasOwn(S.ren, c.id)) return [shown(c)];
  const own = shown({ ...c, id: "" });
  return mayShow(c) ? [own] : [own, shown(c)];
}

/**
 * The item that a name begins with, as those of recordings do; of several the longest. Others may leave out the year of
 * a title.
 */
function namesake(c: CatalogItem): CatalogItem | undefined {
  const called = letters(nameOf(c));
  let found: CatalogItem | undefined;
  let most = 0;
  for (const c of S.ch)
    for (const own of namesOf(c))
      if (own.length > most && called.startsWith(own)) [found, most] = [c, own.length];
  return found;
}

/**
 * Whatever led to it: a list that was drawn before the lock closed, a sheet that is still open. All that is known of a
 * recording, or of what another device sent, is its name.
 */
function locked(c: CatalogItem): boolean {
  if (D.byId.has(c.id)) return !mayShow(c);
  const s = S.srcs.find((source) => source.on !== false)?.id;
  return lockActive() && !mayShow({ ...(namesake(c) ?? c), s });
}

let turn = 0;

/** Before anything plays. For an adult by day it plays at once. What was asked for last holds. */
async function gate(play: () => void, c?: CatalogItem | null): Promise<void> {
  const mine = ++turn;
  const isOver = () => mine !== turn;
  if (C.entering) await C.entering;
  if (isOver()) return;
  // A recording of it begins or ends: only the way to the picture changes.
  if (c && C.playingLive?.()?.id === c.id) return play();
  if (c && locked(c)) {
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
  void gate(play, c);
}

export function installGate(): void {
  Object.assign(C, { gate, barred, playFile });
  // The small picture of a channel has no end of its own.
  hear("minute", () => barred() && C.previewStop());
  hear("minute", () => void askAgain());
}
