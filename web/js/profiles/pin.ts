import { parentalCode } from "../../common/people/code";
import { curProfile, erase, opt, S } from "../store";
import type { ToastOptions } from "../types/ctx";
import { ask, toast } from "../ui";

/* How a PC or phone asks for the parental code. */

const QUESTIONS = {
  code: { title: "Code PIN", ok: "Valider" },
  new: {
    title: "Nouveau code PIN",
    msg: "Choisissez un code de 4 à 8 chiffres. Il protège les catégories verrouillées, le changement de profil enfant et les réglages parentaux.",
    ok: "Suivant",
  },
  again: { title: "Confirmer le code PIN", ok: "Enregistrer" },
};

/** Android recognises its owner by finger or face. Whatever fails leaves the code. */
async function recognises(msg: string): Promise<boolean> {
  const { bioAsk } = globalThis.appx ?? {};
  if (!globalThis.android || !bioAsk || !opt("bioPin")) return false;
  return (await bioAsk(msg).catch(() => false)) === true;
}

const code = parentalCode({
  tv: false,
  who: curProfile,
  type(what, msg) {
    // The question would stand behind the host's own player.
    if (globalThis.__andPlaying) globalThis.android?.stop();
    const question = QUESTIONS[what];
    return ask({
      ...question,
      ...(msg && msg !== question.title && { msg }),
      value: "",
      secret: true,
      ph: "••••",
    });
  },
  toast,
  refuse: (text) => toast(text, "err", LOST),
  recognises,
});

export const {
  adultLeft,
  asks,
  changePin,
  filesShut,
  mayDo,
  mayFiles,
  mayJoin,
  mayOpen,
  mayReturn,
  relock,
  removePin,
  unlock,
  unlocked,
} = code;
export const setupPin = code.choosePin;
export const askPin = (msg = "Entrez votre code PIN", pin = S.pin): Promise<boolean> => code.askPin(msg, pin);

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
