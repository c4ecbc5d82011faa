import { hear, tell } from "../../js/changes";
import type { Backup } from "../../js/lib/backup";
import { codeOf } from "../../js/lib/copies";
import { s } from "../../js/lib/locale";
import { isCode, newPin, PAUSE, pinPassed, pinPause, TRIES, tryPin } from "../../js/lib/pin";
import { MINUTE } from "../../js/lib/units";
import { opt, S, saveNow, setOpt } from "../../js/store";
import type { Profile } from "../../js/types/state";
import { isLast, isShared, noteLast } from "./account";
import { ACTS, type Act } from "./acts";
import { strangeCode } from "./hostcode";
import { permit } from "./permit";

/* The parental code: asked for, chosen, changed, given up, and what it opens for a while. */

const LASTS = 5 * MINUTE;

/** How a face speaks with its user. */
export interface Face {
  /** Said as a television says it. */
  tv: boolean;
  /** Who watches. */
  who(): Pick<Profile, "id" | "kids">;
  /** Has somebody type a code: the present one, a new one, or that once more. Null when he leaves the question. */
  type(what: "code" | "new" | "again", label?: string, hint?: string): Promise<string | null>;
  toast(text: string, kind: "ok" | "warn" | "err"): void;
  /** Says why no code is taken now, and where the way out of a lost one is. `missed`: the last try was wrong. */
  refuse(text: string, missed: boolean): unknown;
  /** Whether the device knows its owner without the code. */
  recognises?(label: string): Promise<boolean>;
}

export function parentalCode(face: Face) {
  const { toast } = face;
  const id = () => face.who().id;
  /** Protected things show. */
  const opened = permit(id);
  const adult = permit(id);
  /** The host's files are open, on a page that doesn't know their code. */
  const files = permit(id);

  /** A child watches. */
  const child = (): boolean => !!face.who().kids || opt("kidsMode");

  // Asking

  /** True when the code was given, or there is none. Wrong ones are counted, and soon nobody can try for a while. */
  async function askPin(label: string, pin = S.pin): Promise<boolean> {
    const own = pin === S.pin;
    // Another device may change this one's meanwhile, or give it up.
    const now = () => (own ? S.pin : pin);
    if (!now()) return true;
    // Whoever owns the device needn't know the code of another.
    if (own && (await face.recognises?.(label))) {
      pinPassed(localStorage);
      return true;
    }
    for (let hint = ""; ; ) {
      const pause = pinPause(localStorage);
      if (pause) {
        await face.refuse(`Trop d'essais : réessayez dans ${pause} s`, false);
        return false;
      }
      const code = await face.type("code", hint ? "Code incorrect. Réessayez." : label, hint);
      if (code === null) return false;
      // Sent by mistake: nobody has tried a code with it.
      if (!isCode(code.trim())) continue;
      const left = !now() || (await tryPin(code, now(), localStorage));
      if (left === true) return true;
      if (!left) {
        await face.refuse(`${TRIES} codes erronés : verrouillé ${PAUSE / 1000} secondes`, true);
        return false;
      }
      hint = `${left} essai${s(left)} restant${s(left)}`;
      toast(`Code incorrect (${hint})`, "err");
    }
  }

  /** Whether the code is wanted for this now. */
  function asks(act: Act): boolean {
    const { child: ofChild, lasts } = ACTS[act];
    return !!S.pin && (!ofChild || child()) && !(lasts && adult.holds());
  }

  function words(act: Act, name = "", age = 0): string {
    const { says } = ACTS[act];
    const said = typeof says === "function" ? says(name, age) : says;
    return typeof said === "string" ? said : said[face.tv ? 1 : 0];
  }

  /** Whether the one who watches may do this, now. Asks for the code where it is wanted. */
  async function mayDo(act: Act, name = "", age = 0): Promise<boolean> {
    if (!asks(act)) return true;
    if (!(await askPin(words(act, name, age)))) return false;
    if (ACTS[act].lasts) adult.give(LASTS);
    return true;
  }

  /** Asks for the code of a copy that a host keeps, after that of this device: they may be the same. */
  async function mayOpen({ settings }: Backup): Promise<boolean> {
    const pin = await codeOf(settings);
    return pin === S.pin || askPin(words("restore"), pin);
  }

  /** Whether the host's files are closed to this page: it knows no code, or another one than they have. */
  const filesShut = async (): Promise<boolean> => !files.holds() && !!(await strangeCode());

  /** Whether they may be played, shown or deleted here, now. */
  async function mayFiles(): Promise<boolean> {
    // It may have been given up since.
    const pin = (await filesShut()) && (await strangeCode(true));
    if (!pin) return true;
    if (!(await askPin(words("files"), pin))) return false;
    files.give(opt("unlockMin") * MINUTE);
    tell("profile");
    return true;
  }

  /** The same for going back to what an account kept: `pinOf` tells its code, which may not have come here yet. */
  async function mayReturn(act: Act, pinOf: () => Promise<string>): Promise<boolean> {
    if (!(await mayDo(act))) return false;
    const pin = await pinOf();
    return pin === S.pin || askPin(words(act), pin);
  }

  // The code itself

  function keep(pin: string): void {
    S.pin = pin;
    pinPassed(localStorage);
    saveNow();
    tell("profile");
  }

  /** Has the user choose a code. The one there is isn't asked for: `changePin` does. */
  async function choosePin(): Promise<boolean> {
    if (face.who().kids && !S.pin) {
      toast("Passez d'abord sur un profil adulte", "warn");
      return false;
    }
    const code = (await face.type("new"))?.trim();
    if (code === undefined) return false;
    if (!isCode(code)) {
      toast("Le code doit contenir 4 à 8 chiffres", "err");
      return false;
    }
    const again = await face.type("again");
    if (again === null) return false;
    if (again.trim() !== code) {
      toast("Les deux codes ne correspondent pas", "err");
      return false;
    }
    keep(await newPin(code));
    toast(`Code PIN enregistré${face.tv && isShared() ? " (aussi sur vos autres appareils)" : ""}`, "ok");
    return true;
  }

  const changePin = async (): Promise<boolean> => (await mayDo("changeCode")) && choosePin();

  /** Does without a code from now on, and so without the categories locked by hand. */
  async function removePin(): Promise<boolean> {
    if (!S.pin || !(await mayDo("removeCode"))) return false;
    S.lock = [];
    keep("");
    tell("catalogue");
    toast("Code PIN supprimé", "ok");
    return true;
  }

  // What the host keeps may have the old one for a while.
  let known = S.pin;
  hear("profile", () => {
    if (known && known !== S.pin) void setOpt("pinWas", known);
    known = S.pin;
  });

  // Protected things

  function relock(): void {
    opened.end();
    files.end();
    tell("profile");
  }
  function relockInTime(): void {
    const over = [opened, files].filter((one) => !one.holds() && one.end());
    if (over.length) tell("profile");
  }

  /** Shows what is protected, until the time is over. */
  async function unlock(): Promise<boolean> {
    if (child()) {
      toast("Profil enfant : contenu protégé", "warn");
      return false;
    }
    if (!(await mayDo("unlock"))) return false;
    const minutes = opt("unlockMin");
    opened.give(minutes * MINUTE);
    setTimeout(relockInTime, minutes * MINUTE + 500);
    tell("profile");
    toast(
      face.tv ? `Déverrouillé pour ${minutes} min` : `Contenu protégé déverrouillé pendant ${minutes} min`,
      "ok",
    );
    return true;
  }

  let joining: Promise<boolean> | undefined;

  /**
   * Whether this device may deal with an account, to be asked before anything is exchanged with it. Another one than the
   * last may hold another code, or none.
   */
  async function mayJoin(email: string): Promise<boolean> {
    // Several hear of a sign-in.
    joining ??= (async () => isLast(email) || mayDo("otherAccount", email))();
    const may = await joining.finally(() => (joining = undefined));
    if (may) noteLast(email);
    return may;
  }

  // Whoever comes back to his profile finds it locked. The timers of a device that slept are late.
  hear(["profile", "minute", "shown"], () => {
    if (!adult.holds()) adult.end();
    relockInTime();
  });

  return {
    ...{
      askPin,
      asks,
      mayDo,
      mayOpen,
      filesShut,
      mayFiles,
      mayReturn,
      mayJoin,
      choosePin,
      changePin,
      removePin,
      relock,
      unlock,
      child,
    },
    unlocked: (): boolean => opened.holds() && !child(),
    /** The adult has left: the next one is asked again. */
    adultLeft: (): unknown => adult.end(),
  };
}
