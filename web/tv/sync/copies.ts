import { codeAt, goBack, instead, isRunning, keepWeekly, whenFree } from "../../common/account/exchange";
import { backupText, claimIds } from "../../common/sources";
import { type Backup, readBackup } from "../../js/lib/backup";
import { televisionState } from "../../js/lib/faces";
import { longDay } from "../../js/lib/locale";
import { childFirst, familyOf } from "../../js/lib/profile";
import { openPw, sealPw } from "../../js/lib/seal";
import { listSnaps, snapText } from "../../js/lib/snaps";
import { accountTag } from "../../js/lib/syncshared";
import { DAY, WEEK } from "../../js/lib/units";
import { idbGet, importData, setOpts } from "../../js/store";
import { debounce } from "../../js/util";
import { freeMoment } from "../calm";
import { opt, S, saveNow, setOpt } from "../data";
import { beginWith, cur, profiles } from "../profiles";
import { confirm, toast, whenIdle } from "../ui";
import { revive } from "./back";
import { forgetLocalMarks, google, onAnswer, syncNow } from "./run";
import { email } from "./status";

/*
 * Ways back: older versions of the account's document, and whole televisions, from which a new one takes over
 * everything.
 */

/** Sends a backup of this television once a week. One that fails is tried again a day later. */
async function sendBox(): Promise<void> {
  if (Math.abs(Date.now() - opt("gboxAt")) <= WEEK) return;
  void setOpt("gboxAt", Date.now());
  // A large state takes a moment to write.
  await whenIdle(2000);
  try {
    const sealed = await sealPw(await backupText(true), email());
    if (sealed && (await globalThis.gsync!.boxPut!(sealed)) !== false) return;
  } catch {}
  void setOpt("gboxAt", Date.now() - WEEK + DAY);
}

/** No source and no channel were here less than three days ago. */
const isNewBox = (): boolean => !!opt("inst") && Math.abs(Date.now() - opt("inst")) < 3 * DAY;

/** While the viewer hasn't answered yet whether this television is to become another one. */
let offering: AbortController | undefined;
/** A backup has come meanwhile, which the other one would replace. */
export const endOffer = (): void => offering?.abort();

google.weekly = (text) => {
  const { bkPut: keep } = globalThis.gsync ?? {};
  if (keep) void keepWeekly(text, { keep, list: async () => (await driveCopies()) ?? [] });
};

onAnswer(() => {
  const { gsync } = globalThis;
  const offer = !!gsync?.boxList && !opt("boxAsked");
  // A new television would be offered its own backup, before that of the old one.
  if (gsync?.boxPut && S.srcs.length && email() && !offering && !(offer && isNewBox())) void sendBox();
  if (offer) offerSoon();
});

/** Google may answer several times in a run. */
const offerSoon = debounce(() => void newBoxOffer().catch(() => {}), 4000);

/**
 * The code that the account's document holds, empty for none; null when it can't be read. A run waits until the remote
 * rests: whoever keeps it busy after he has erased the television would be asked for none.
 */
export const accountCode = (): Promise<string | null> => codeAt(google).catch(() => null);

// Versions of the account

/** Those of the last days, which this television keeps. */
export const snapshots = (): ReturnType<typeof listSnaps> => listSnaps(idbGet, accountTag(email()));

/** Null where Google didn't answer: there may be some. */
async function listed<T>(list?: () => Promise<T[]>): Promise<T[] | null> {
  if (!list) return [];
  const found = await list().catch(() => null);
  return Array.isArray(found) ? found : null;
}

const copyText = async (id: string): Promise<string> =>
  (await globalThis.gsync?.bkGet?.(id).catch(() => "")) || "";

/** Those of the last weeks, which lie in the account's Drive. */
export const driveCopies = () => listed(globalThis.gsync?.bkList);

/**
 * Makes a version the account's present one, on all devices: a daily one by its date, one of Drive by "d:" and its id.
 * True once this television has followed.
 */
export async function restoreSnapshot(choice: number | string): Promise<boolean> {
  const drive = String(choice).startsWith("d:");
  const text = await (drive ? copyText(String(choice).slice(2)) : snapText(idbGet, Number(choice)));
  const done = goBack(google, text, forgetLocalMarks).then(
    () => true,
    () => false,
  );
  return (await done) && syncNow(true);
}

// Whole televisions

/** The backups of the account's televisions, the newest first. */
export const boxCopies = () => listed(globalThis.gsync?.boxList);

/** Recordings to come stay with the television that planned them: it may still be there. */
async function become(copy: Backup, fresh: boolean): Promise<void> {
  const before = { ...S };
  const knew = familyOf(S.pin, profiles());
  const was = cur();
  await importData(copy.settings, undefined, televisionState);
  if (!fresh) revive(before);
  // The copy may be older than the code that has just come from the account.
  else S.pin ||= knew.pin;
  const child = fresh && was.kids ? was : childFirst(knew, S.pin, profiles());
  if (child) void beginWith(child);
  await claimIds(before.srcs, copy.deleted, copy.cited);
  void setOpts({ boxAsked: 1, gboxAt: Date.now() });
  saveNow();
  setTimeout(() => location.reload(), 1200);
}

/**
 * Makes this television what a backup says, and has the account keep that; a `fresh` one follows the account. The page
 * then starts anew.
 */
export async function boxRestore(id: string, fresh = false): Promise<boolean> {
  const text = await copyText(id);
  const copy = readBackup(text.startsWith("g1:") ? await openPw(text, email()) : text);
  if (!copy) return false;
  const work = () => become(copy, fresh);
  await whenFree("gdrive");
  try {
    // A run may load sources for minutes. The page that starts anew needs none of them.
    await (isRunning("gdrive") ? work() : instead("gdrive", work));
    return true;
  } catch {
    return false;
  }
}

/** Offers a new television, once, to become what another one was. */
export async function newBoxOffer(): Promise<void> {
  if (offering || opt("boxAsked")) return;
  offering = new AbortController();
  await offerBox(offering.signal).finally(() => {
    offering = undefined;
  });
}

async function offerBox(signal: AbortSignal): Promise<void> {
  const copies = isNewBox() ? await boxCopies() : [];
  // It is offered once Google has told what there is.
  if (!copies) return;
  void setOpt("boxAsked", 1);
  saveNow();
  const [newest] = copies;
  if (!newest) return;
  await freeMoment();
  if (signal.aborted) return;
  const text = `Une sauvegarde complète de votre box du ${longDay(new Date(String(newest.createdTime)))} est sur votre Google Drive : thèmes, réglages TV, profils, listes et sources. Cette TV peut la reprendre telle quelle.`;
  const title = "Reprendre les réglages d'une autre box ?";
  if (!(await confirm(title, text, "Reprendre", "Non merci", false, signal))) return;
  const done = await boxRestore(String(newest.id), true);
  toast(done ? "Réglages repris : redémarrage…" : "Impossible de lire cette sauvegarde", done ? "ok" : "err");
}
