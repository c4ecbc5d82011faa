import { lostSince } from "../../common/account/synclost";
import { tell } from "../../js/changes";
import { setOpts } from "../../js/store";
import { sleep } from "../../js/util";
import { C } from "../ctx";
import { opt, S, saveNow, setOpt } from "../data";
import { pickProfile as choosePerson, fetchGPhoto, mayDo, profiles } from "../profiles";
import { resetSent, SY, signedIn, syncNow, syncStatus } from "../sync";
import { busy, choose, confirm, depth, handsOff, toast, whenIdle } from "../ui";

/* Joining the Google account, and leaving it. */

/** How often a question looks for a good moment, ms, and how many times. */
const AGAIN = 3000;
const TIMES = 600;

/** Settles once the viewer has a moment: no key lately, no open window, and `isFree`. False when it doesn't come. */
async function aMoment(isFree: () => boolean): Promise<boolean> {
  for (let left = TIMES; left; left--) {
    // Whoever moves about would answer by accident.
    await whenIdle(1500);
    if (depth() === 1 && handsOff() && isFree()) return true;
    await sleep(AGAIN);
  }
  return false;
}

/** Where the account is chosen: a PC that plays a television has none of its own. */
export const whose = (): string =>
  globalThis.android?.env().sdk
    ? "Avec le compte Google de cette TV (choix à la télécommande)"
    : "Google s'ouvre dans le navigateur";

let joining = false;
/** A sign-in that outlived its page was taken up. */
let caught = false;
let invited = false;

/** Has the user choose his account. True once he did, and what it holds is here. */
export async function googleSignIn(): Promise<boolean> {
  const google = globalThis.gsync;
  if (!google?.start || joining) return false;
  joining = true;
  const wait = busy(
    "Choisissez votre compte Google…",
    google.cancel && (() => void google.cancel?.().catch(() => {})),
  );
  const answer = await google.start().catch((e: Error) => ({ ok: false, error: e.message, email: "" }));
  wait.done();
  joining = false;
  if (answer.ok) return join(answer.email, true);
  const { error = "" } = answer;
  if (!/annul/i.test(error)) toast(`Connexion Google impossible${error && ` : ${error}`}`, "err", 8000);
  return false;
}

/** What follows a sign-in. `patient`: a run of before ends first. False when an adult was needed for this account. */
async function join(email = "", patient = false): Promise<boolean> {
  if ((await syncStatus())?.signedIn === false) {
    tell("account");
    return false;
  }
  toast(`Connecté : ${email || "compte Google"}. Synchronisation…`, "ok", 5000);
  void setOpt("gNever", false);
  saveNow();
  resetSent();
  tell("account");
  openToOthers();
  void greetOwner();
  for (let left = 60; patient && SY.busy && left; left--) await sleep(500);
  await syncNow();
  tell("account");
  await pickProfile(true);
  return true;
}

/** The home greets the account's owner, and knows his photo. */
async function greetOwner(): Promise<void> {
  const name = SY.status?.name || (await globalThis.gsync?.name?.().catch(() => ""));
  if (name && name !== opt("gName")) void setOpt("gName", name);
  await fetchGPhoto();
}

/** Has the user choose whose profile this television follows. `once`: only the first time that there is a choice. */
export async function pickProfile(once = false): Promise<void> {
  const settled = () => profiles().length < 2 || opt("gProfAsked");
  // It may have been asked while this one waited.
  if (once && (settled() || !(await aMoment(() => !C.isPlaying())) || settled())) return;
  void setOpt("gProfAsked", true);
  saveNow();
  await choosePerson();
}

/** Leaves the account, if the user is sure. What came from it stays here. */
export async function signOut(): Promise<boolean> {
  const sure = await confirm(
    "Se déconnecter du compte Google ?",
    "Les reprises et favoris restent sur cette TV ; ils ne suivront plus vos autres appareils.",
    "Se déconnecter",
    "Annuler",
    true,
  );
  if (!sure || !(await mayDo("leaveAccount"))) return false;
  const { status } = SY;
  // A run that this breaks off isn't to tell of a session that ended by itself.
  SY.status = status && { ...status, signedIn: false };
  try {
    await globalThis.gsync?.signOut?.();
  } catch (e) {
    SY.status = status;
    toast(`Déconnexion impossible : ${(e as Error).message}`, "err", 6000);
    return false;
  }
  SY.err = "";
  // What was to come from this account isn't to come from the next one.
  void setOpts({ gName: "", gPhoto: "", syncPull: 0 });
  saveNow();
  await syncStatus();
  tell("account");
  toast("Compte Google déconnecté", "ok");
  return true;
}

// At the start

const INVITATION = {
  title: "Retrouvez tout, partout",
  l: "Se connecter avec Google",
  text: "Connectez votre compte Google : vos films, séries et chaînes reprennent là où vous vous êtes arrêté, sur la TV, le téléphone, la tablette et le PC. Les données restent dans votre Google Drive, dans un dossier caché réservé à Vyn TV.",
};
/** The same to who had an account, and didn't leave it himself. */
const RETURN: typeof INVITATION = {
  title: "Reconnectez-vous à votre compte Google",
  l: "Se reconnecter",
  text: "Session Google expirée : vos appareils ne sont plus synchronisés",
};

/** Offers the account once a start, when the viewer has a moment: `isBusy` tells that he hasn't. */
export async function invite(isBusy: () => boolean): Promise<void> {
  if (invited || !globalThis.gsync || opt("gNever")) return;
  const status = SY.status ?? (await syncStatus());
  if (!status?.configured || status.signedIn) return;
  if (!(await aMoment(() => S.srcs.length > 0 && !isBusy())) || invited || signedIn()) return;
  invited = true;
  const { title, l, text } = lostSince("gdrive") ? RETURN : INVITATION;
  const answer = await choose(
    title,
    [
      {
        l,
        d: whose(),
        icon: "user",
        v: "in",
      },
      {
        l: "Plus tard",
        d: "Vous pourrez vous connecter depuis « Compte » dans le menu",
        icon: "clock",
        v: "later",
      },
      { l: "Ne plus demander", icon: "x", v: "never" },
    ],
    undefined,
    { text, wide: true },
  );
  if (answer === "in") void googleSignIn();
  if (answer !== "never") return;
  void setOpt("gNever", true);
  saveNow();
  toast("Vous pourrez vous connecter depuis « Compte » dans le menu de gauche", "ok", 5000);
}

/** Whoever is signed in can go on with a film from another device, which finds this one by its phone page. */
function openToOthers(): void {
  if (opt("remoteAuto") || !globalThis.appx?.cfgSet) return;
  void setOpts({ remoteAuto: 1, remote: true });
  saveNow();
}

/** After the first picture: what is new in the account comes, or the viewer is invited to one. */
export async function accountStart(): Promise<void> {
  // Who is asked at each start has just answered, unless the profiles only come now.
  const answered = opt("askProfile") && profiles().length > 1;
  globalThis.gsync?.onConnected?.(({ ok, email }) => {
    if (caught || joining || !ok) return;
    caught = true;
    void join(email);
  });
  await syncStatus();
  tell("account");
  if (signedIn()) {
    openToOthers();
    void greetOwner();
    await whenIdle(2500);
    await syncNow();
    tell("account");
    // The page may have begun anew before the one of the sign-in could ask.
    if (!answered) await pickProfile(true);
    return;
  }
  await sleep(4000);
  await whenIdle(2500);
  await invite(() => C.isPlaying());
}
