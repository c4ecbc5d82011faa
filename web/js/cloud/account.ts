import { noteExchange } from "../../common/account/synclost";
import { noteLast } from "../../common/people/account";
import { tell } from "../changes";
import { sync } from "../devices";
import { asksSignIn } from "../lib/google";
import { HOUR, MINUTE } from "../lib/units";
import { pictures } from "../pictures";
import { mayDo } from "../profiles";
import { boot, mine, S, setOpt, whenFull } from "../store";
import { toast } from "../ui";
import { askStatus, onDevice } from "./device";
import { place, way } from "./drive";
import { type Owner, shell } from "./shell";

/* The Google account: who is signed in, what Google calls him, and one exchange with his document. */

/** The last exchange that worked, and what kept the last one from it. */
let synced = 0;
let error = "";
/** How often somebody signed in: what an exchange meets that began before says nothing of who is there now. */
let signIns = 0;

export const configured = (): boolean => way().configured();
export const user = () => way().person();
export const email = (): string => user()?.email ?? "";
export const displayName = (): string => user()?.name ?? "";
/** The owner's photo as the page loads it; empty without one. */
export const photo = (): string => pictures.src(user()?.photo);
export const lastSync = (): number => synced;
export const lastError = (): string => error;
/** He must sign in again: nothing is synchronised until then. */
export const halted = (): boolean => way().halted();
/** The same, or only his name and photo lack another sign-in. */
export const expired = (): boolean => way().expired();

/** Who is signed in, after asking the device where it is the one that knows. */
export async function status(): Promise<unknown> {
  if (onDevice()) await askStatus();
  return user();
}

// What Google tells of him

function learn(owner: Owner): void {
  const before = [displayName(), photo()];
  way().learn(owner);
  if (before[0] === displayName() && before[1] === photo()) return;
  tell("home");
  tell("account");
}

/** When each was asked for last. */
const asked = { name: 0, photo: 0 };

/** An answer that comes after another sign-in may be about somebody else. */
async function askFor(what: keyof Owner): Promise<void> {
  const since = signIns;
  const owner = await way().ask(what);
  if (signIns === since) learn(owner);
}

async function fetchName(): Promise<void> {
  if (displayName() || Date.now() - asked.name < HOUR) return;
  asked.name = Date.now();
  await askFor("name");
}

/** Asks for the photo anew, four times a day at most. Answers with the one that counts. */
export async function fetchPhoto(): Promise<string> {
  if (!user() || Date.now() - asked.photo < 6 * HOUR) return photo();
  asked.photo = Date.now();
  try {
    await askFor("photo");
  } catch {
    asked.photo = Date.now() - 6 * HOUR + 2 * MINUTE;
  }
  return photo();
}

// Synchronising

/** Nothing here can be compared with the account: what it has for this device comes first. */
const isEmpty = (): boolean => !S.srcs.length || (!boot.partial && !S.ch.length);

/** What there is to say to who asked, after an exchange that left this device without items. */
const stillEmpty = (): string =>
  S.srcs.length
    ? "Sources et réglages vérifiés. Favoris et reprises suivront dès qu'une source répondra."
    : "Aucune source n'est venue de votre compte : ajoutez-en une pour commencer.";

/** One exchange with the account. True when this device and the account agree. */
export async function run(manual = false): Promise<boolean> {
  const [who, since] = [email(), signIns];
  if (!user()) {
    if (manual) toast("Connectez-vous d'abord avec Google", "warn");
    return false;
  }
  // The start may still be reading the list.
  if (manual && boot.partial) await whenFull();
  if (!mine()) {
    if (manual) toast("Vyn TV est ouvert dans une autre fenêtre : c'est elle qui synchronise", "warn");
    return false;
  }
  noteLast(who);
  const said = error;
  try {
    // A new device first gets its sources, and one whose sources are dead what others know of them.
    const first = isEmpty();
    const { ok, changed } = await (first ? sync.firstRun(place()) : sync.syncWith(place(), manual));
    if (first && S.ch.length) return run(manual);
    if (manual && first) toast(stillEmpty(), "warn");
    else if (manual && !ok) toast("Synchronisation remise : réessayez dans un instant", "warn");
    if (!ok) return false;
    // What came from the account is news to a shared folder.
    if (changed) void sync.run();
    synced = Date.now();
    error = "";
    noteExchange("gdrive", false);
    void fetchName().catch(() => {});
    if (manual && !first)
      toast(
        changed
          ? "Synchronisé : reprises, chaînes et favoris mis à jour depuis vos autres appareils"
          : "Compte synchronisé",
        "ok",
      );
    return true;
  } catch (e) {
    const { message } = e as Error;
    if (email() !== who || signIns !== since) return false;
    error = message;
    noteExchange("gdrive", true);
    if (onDevice() && asksSignIn(message)) await askStatus();
    if (!user()) sync.keepLocalMarks();
    if (manual) toast(`Synchronisation impossible : ${message}`, "err");
    return false;
  } finally {
    if (error !== said) tell("home");
    tell("account");
  }
}

// Signing in and out

/** After a sign-in, wherever it ended. */
export function welcome(): void {
  signIns++;
  error = "";
  noteExchange("gdrive", false);
  asked.name = asked.photo = 0;
  void setOpt("gNever", false);
  tell("account");
  tell("home");
  toast(`Connecté : ${email() || "compte Google"}. Synchronisation…`, "ok");
  // One that is under way goes by the sign-in before, and would answer for this one.
  void sync.whenFree("gdrive").then(() => run());
}

/** Leads to where the user's own client is entered. */
export function enterClient(): void {
  void setOpt("setAdv", true);
  shell.openSettings("account");
}

/** True when somebody signed in. What kept him from it is told here. */
export async function login(): Promise<boolean> {
  if (!configured()) {
    const action = { label: "Le saisir", fn: enterClient };
    toast("Identifiant client Google manquant (Réglages › Compte, avancé).", "warn", { action });
    return false;
  }
  try {
    if (!(await way().connect())) return false;
  } catch (e) {
    toast((e as Error).message, "err", { ms: 9000 });
    return false;
  }
  welcome();
  return true;
}

export async function logout(): Promise<void> {
  if (!(await mayDo("leaveAccount"))) return;
  await way().disconnect();
  sync.keepLocalMarks();
  synced = 0;
  error = "";
  noteExchange("gdrive", false);
  tell("account");
  tell("home");
  toast("Compte Google déconnecté. Vos données restent sur cet appareil.", "ok");
}
