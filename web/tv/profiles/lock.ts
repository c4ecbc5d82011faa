import { trueDate } from "../../common/account/truetime";
import { parentalCode } from "../../common/people/code";
import { between } from "../../js/lib/curfew";
import { MINUTE } from "../../js/lib/units";
import { erase } from "../../js/store";
import { lockHook, opt, S } from "../data";
import { choose, confirm, input, toast } from "../ui";
import { cur } from "./who";

/* The parental code, what it protects, and the hours without television. */

/** For how long an adult puts the curfew aside. */
const LATE = 6 * 60 * MINUTE;

const code = parentalCode({
  tv: true,
  who: cur,
  async type(what, label, hint) {
    if (what === "code") return input({ type: "pin", label, hint });
    if (what === "new") return input({ type: "pin", label: "Nouveau code PIN (4 à 8 chiffres)" });
    // Whoever leaves here is told that he has no new code.
    return (await input({ type: "pin", label: "Confirmez le code PIN" })) ?? "";
  },
  toast: (text, kind) => toast(text, kind),
  async refuse(text, missed) {
    toast(text, "err");
    if (missed) await forgotten();
  },
});

export const { asks, filesShut, mayDo, mayFiles, mayJoin, mayOpen, mayReturn, relock, removePin, unlocked } =
  code;
/** A child watches: protected things stay hidden whatever anybody types, and the limits count. */
export const kids = code.child;
/** Has the user choose a code, in place of the one there is. */
export const setupPin = code.changePin;
export const askPin = (label = "Code PIN", pin = S.pin): Promise<boolean> => code.askPin(label, pin);
export const pinSet = (): boolean => !!S.pin;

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

/** Protected things are hidden now. */
export const lockActive = (): boolean => kids() || (pinSet() && !unlocked());

/** Shows what is protected, until the time is over. */
export async function unlock(): Promise<boolean> {
  if (kids() || pinSet()) return code.unlock();
  toast("Aucun code PIN défini", "info");
  return false;
}

// The catalogue asks before it shows anything.
Object.assign(lockHook, { active: lockActive, pin: () => pinSet() || kids(), child: kids });

// Curfew

const hours = (): [from: string, to: string] => [opt("curfewFrom") || "21:00", opt("curfewTo") || "07:00"];

/** Minutes since midnight. What is no number counts as 0. */
function minutes(time: string): number {
  const [h, m] = time.split(":").map(Number);
  return (h || 0) * 60 + (m || 0);
}

/** Nothing may start now, because of the hour. */
export function curfewBlocked(now = trueDate()): boolean {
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
