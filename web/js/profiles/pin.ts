import { tell } from "../changes";
import { isCode, newPin, pinPassed, pinPause, tryPin } from "../lib/pin";
import { curProfile, erase, opt, S, saveNow } from "../store";
import type { ToastOptions } from "../types/ctx";
import { ask, toast } from "../ui";

/* The parental code: asked for, chosen, changed, given up. */

const askCode = (title: string, msg: string, ok: string): Promise<string | null> =>
  ask({ title, ...(msg !== title && { msg }), ok, value: "", secret: true, ph: "••••" });

/** Android recognises its owner by finger or face. Whatever fails leaves the code. */
async function recognised(msg: string): Promise<boolean> {
  const { bioAsk } = globalThis.appx ?? {};
  if (!globalThis.android || !bioAsk || !opt("bioPin")) return false;
  return (await bioAsk(msg).catch(() => false)) === true;
}

/** True when the code was given, or there is none. Wrong ones are counted, and soon nobody can try for a while. */
export async function askPin(msg = "Entrez votre code PIN"): Promise<boolean> {
  if (!S.pin) return true;
  if (await recognised(msg)) {
    pinPassed(localStorage);
    return true;
  }
  // The question would stand behind the host's own player.
  if (globalThis.__andPlaying) globalThis.android?.stop();
  for (let said = msg; ; said = "Code incorrect. Réessayez.") {
    const pause = pinPause(localStorage);
    if (pause) {
      toast(`Trop d'essais : réessayez dans ${pause} s`, "err", LOST);
      return false;
    }
    const code = await askCode("Code PIN", said, "Valider");
    if (code === null) return false;
    // Another device has given it up meanwhile.
    if (!S.pin) return true;
    const left = await tryPin(code, S.pin, localStorage);
    if (left === true) return true;
    if (!left) {
      toast("5 codes erronés : verrouillé 60 secondes", "err", LOST);
      return false;
    }
    const s = left > 1 ? "s" : "";
    toast(`Code incorrect (${left} essai${s} restant${s})`, "err");
  }
}

/** Has the user choose a code. The one there is isn't asked for: `changePin` does. */
export async function setupPin(): Promise<boolean> {
  if (curProfile().kids && !S.pin) {
    toast("Passez d'abord sur un profil adulte", "warn");
    return false;
  }
  const code = await askCode(
    "Nouveau code PIN",
    "Choisissez un code de 4 à 8 chiffres. Il protège les catégories verrouillées, le changement de profil enfant et les réglages parentaux.",
    "Suivant",
  );
  if (code === null) return false;
  if (!isCode(code.trim())) {
    toast("Le code doit contenir 4 à 8 chiffres", "err");
    return false;
  }
  const again = await askCode("Confirmer le code PIN", "", "Enregistrer");
  if (again === null) return false;
  if (again.trim() !== code.trim()) {
    toast("Les deux codes ne correspondent pas", "err");
    return false;
  }
  S.pin = await newPin(code.trim());
  pinPassed(localStorage);
  saveNow();
  tell("profile");
  toast("Code PIN enregistré", "ok");
  return true;
}

export const changePin = async (): Promise<boolean> => (await askPin("Code actuel")) && setupPin();

/** Does without a code from now on, and so without the categories locked by hand. */
export async function removePin(): Promise<boolean> {
  if (!S.pin || !(await askPin("Code actuel"))) return false;
  S.pin = "";
  S.lock = [];
  saveNow();
  tell("catalogue");
  tell("profile");
  toast("Code PIN supprimé", "ok");
  return true;
}

// A lost code

/** Nobody can read a code back: who has lost it begins anew, without what it protected. */
export async function forgotten(): Promise<void> {
  const msg = `Votre code n'est écrit nulle part : personne ne peut le retrouver.

Pour repartir sans code, effacez tout ce que Vyn TV garde sur cet appareil : sources, profils, favoris et réglages. Vous ajouterez ensuite votre abonnement à nouveau.`;
  if (!(await ask({ title: "Code PIN oublié", msg, ok: "Tout effacer", danger: true }))) return;
  await erase();
  location.reload();
}

const LOST: ToastOptions = { action: { label: "Code oublié ?", fn: () => void forgotten() } };
