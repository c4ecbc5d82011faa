import { hear, tell } from "../../js/changes";
import { between } from "../../js/lib/curfew";
import { isCode, newPin, pinPassed, pinPause, tryPin } from "../../js/lib/pin";
import { erase } from "../../js/store";
import { lockHook, opt, S, saveNow } from "../data";
import { choose, confirm, input, toast } from "../ui";
import { cur } from "./who";

/* The parental code, what it protects, and the hours without television. */

const MINUTE = 60_000;
/** For how long an adult puts the curfew aside. */
const LATE = 6 * 60 * MINUTE;

/** A child watches: protected things stay hidden whatever anybody types, and the limits count. */
export const kids = (): boolean => !!cur().kids || opt("kidsMode");
export const pinSet = (): boolean => !!S.pin;

// Asking

/** True when the code was given, or there is none. */
export async function askPin(label = "Code PIN"): Promise<boolean> {
  let hint = "";
  while (S.pin) {
    const pause = pinPause(localStorage);
    if (pause) {
      toast(`Trop d'essais : réessayez dans ${pause} s`, "err");
      return false;
    }
    const code = await input({ type: "pin", label: hint ? "Code incorrect. Réessayez." : label, hint });
    if (code === null) return false;
    const left = await tryPin(code, S.pin, localStorage);
    if (left === true) return true;
    if (!left) {
      toast("5 codes erronés : verrouillé 60 secondes", "err");
      await forgotten();
      return false;
    }
    hint = `${left} essai${left > 1 ? "s" : ""} restant${left > 1 ? "s" : ""}`;
    toast(`Code incorrect (${hint})`, "err");
  }
  return true;
}

/** Nobody can read a code back: whoever has lost it begins anew, without what it protected. */
export async function forgotten(): Promise<void> {
  const text =
    "Votre code n'est écrit nulle part : personne ne peut le retrouver. Pour repartir sans code, effacez tout ce que Vyn TV garde sur cette TV (sources, profils, favoris, réglages), puis ajoutez à nouveau votre abonnement.";
  const sure = await choose(
    "Code PIN oublié ?",
    [
      { l: "Je réessaierai plus tard", icon: "clock", v: false },
      { l: "Tout effacer", icon: "trash", danger: true, v: true },
    ],
    undefined,
    { text },
  );
  if (!sure || !(await confirm("Tout effacer sur cette TV ?", "", "Tout effacer", "Annuler", true))) return;
  await erase();
  location.reload();
}

async function newCode(): Promise<string | undefined> {
  const code = (await input({ type: "pin", label: "Nouveau code PIN (4 à 8 chiffres)" }))?.trim();
  if (code === undefined) return undefined;
  if (!isCode(code)) {
    toast("Le code doit contenir 4 à 8 chiffres", "err");
    return undefined;
  }
  const again = await input({ type: "pin", label: "Confirmez le code PIN" });
  if (again?.trim() === code) return code;
  toast("Les deux codes ne correspondent pas", "err");
  return undefined;
}

/** Puts a code in place, or none. Whatever was unlocked is locked again. */
function setPin(pin: string): void {
  S.pin = pin;
  pinPassed(localStorage);
  saveNow();
  relock();
}

/** Has the user choose a code, in place of the one there is. */
export async function setupPin(): Promise<boolean> {
  const code = (await askPin("Code PIN actuel")) && (await newCode());
  if (!code) return false;
  setPin(await newPin(code));
  toast("Code PIN enregistré (aussi sur vos autres appareils)", "ok");
  return true;
}

/** Does without a code from now on, and so without locked categories. */
export async function removePin(): Promise<boolean> {
  if (!pinSet() || !(await askPin("Code PIN actuel"))) return false;
  S.lock = [];
  setPin("");
  toast("Code PIN supprimé", "ok");
  return true;
}

// Unlocking for a while

let until = 0;
/** The code that was given. Another device may change it. */
let by = "";

export const unlocked = (): boolean => !kids() && Date.now() < until && S.pin === by;
/** Protected things are hidden now. */
export const lockActive = (): boolean => kids() || (pinSet() && !unlocked());

export function relock(): void {
  until = 0;
  tell("profile");
}
const relockInTime = (): void => void (until && Date.now() >= until && relock());

/** Shows what is protected, until the time is over. */
export async function unlock(): Promise<boolean> {
  if (kids()) toast("Profil enfant : contenu protégé", "warn");
  else if (!pinSet()) toast("Aucun code PIN défini", "info");
  else if (await askPin("Code PIN pour déverrouiller")) {
    const time = opt("unlockMin") * MINUTE;
    [until, by] = [Date.now() + time, S.pin];
    tell("profile");
    toast(`Déverrouillé pour ${opt("unlockMin")} min`, "ok");
    setTimeout(relockInTime, time + 500);
    return true;
  }
  return false;
}

// The catalogue asks before it shows anything.
Object.assign(lockHook, { active: lockActive, pin: () => pinSet() || kids() });
// The timers of a television that slept are late.
hear(["minute", "shown"], relockInTime);

// Curfew

const hours = (): [from: string, to: string] => [opt("curfewFrom") || "21:00", opt("curfewTo") || "07:00"];

/** Minutes since midnight. What is no number counts as 0. */
function minutes(time: string): number {
  const [h, m] = time.split(":").map(Number);
  return (h || 0) * 60 + (m || 0);
}

/** Nothing may start now, because of the hour. */
export function curfewBlocked(now = new Date()): boolean {
  const child = kids();
  if (!opt("curfew") || !(child || opt("curfewAll"))) return false;
  const since = now.getTime() - opt("cfSkip");
  if (!child && since >= 0 && since < LATE) return false;
  const [from, to] = hours().map(minutes) as [number, number];
  return between(now, from, to);
}

export function curfewMsg(): void {
  const [from, to] = hours();
  toast(`Couvre-feu : pas de télévision entre ${from} et ${to}`, "warn", 6000);
}
