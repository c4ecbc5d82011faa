import "./cloud.css";
import { sharedWhen } from "../common/people/account";
import { hear } from "./changes";
import { configured, expired, lastSync, login, run, status, user, welcome } from "./cloud/account";
import { screens } from "./cloud/corner";
import { onDevice, onSignedIn } from "./cloud/device";
import { type Shell, use } from "./cloud/shell";
import { sync } from "./devices";
import { WEEK } from "./lib/units";
import { playing } from "./playing";
import { opt, S, setOpt } from "./store";
import { ask, toast } from "./ui";
import { $ } from "./util";

/*
 * The Google account of a PC, phone or tablet: through a hidden folder of its Drive, what a person does on one device
 * is there on the others.
 */

export {
  configured,
  displayName,
  email,
  expired,
  fetchPhoto,
  halted,
  lastError,
  lastSync,
  login,
  logout,
  photo,
  run,
  status,
  user,
} from "./cloud/account";
export { gButton } from "./cloud/button";
export { menuItems, refreshUI } from "./cloud/corner";

/** Draws the account into the settings. */
export const settings = async (at: HTMLElement): Promise<void> => (await screens()).settings(at);

const covered = (): boolean => !!$("dialog[open]") || !!playing.player.item;

/** Tells once of the account to who has none, when nothing else is on the screen. */
async function inviteSoon(): Promise<void> {
  for (let tries = 0; tries <= 60; tries++) {
    if (user() || !configured() || opt("gNever")) return;
    if (S.srcs.length && !covered()) return (await screens()).invite();
    await new Promise((done) => setTimeout(done, 5000));
  }
}

/** Asks for another sign-in where one lacks something. */
async function reconnect(): Promise<void> {
  if (onDevice() || !expired() || Date.now() < opt("gReAt") || $("dialog[open]")) return;
  const yes = await ask({
    title: "Reconnecter votre compte Google",
    msg: S.cloud?.noDrive
      ? "La synchronisation ne fonctionne pas : Google Drive n'a pas été autorisé. Reconnectez-vous et laissez toutes les cases cochées chez Google."
      : "Reconnectez-vous une fois pour afficher votre prénom et la photo de votre compte (avatar, « Bonsoir … »). Chez Google, laissez toutes les cases cochées.",
    ok: "Se reconnecter",
    cancel: "Plus tard",
  });
  if (!yes) void setOpt("gReAt", Date.now() + WEEK);
  else if (await login()) toast("Compte reconnecté", "ok");
}

/** Exchanges with the account by the clock, when somebody comes or goes, and after what he did. */
function synchronize(): void {
  const auto = () => void run();
  const older = (ms: number) => Date.now() - lastSync() > ms;
  const timer = setInterval(() => (!document.hidden || playing.player.item) && auto(), 60_000);
  const stop = new AbortController();
  const { signal } = stop;
  addEventListener("focus", () => older(20_000) && auto(), { signal });
  document.addEventListener("visibilitychange", () => (document.hidden || older(15_000)) && auto(), {
    signal,
  });
  sync.onLocalChange(auto);
  hear("retired", () => {
    clearInterval(timer);
    stop.abort();
  });
}

export function init(ctx: Shell): void {
  use(ctx);
  sharedWhen(() => !!user());
}

export function start(): void {
  setTimeout(reconnect, 12_000);
  // So that the settings open with it at once.
  setTimeout(screens, 8000);
  // Older versions for phones noted the account as a folder.
  if (opt("syncDir") === "gdrive") void setOpt("syncDir", "");
  void status().then(() => {
    setTimeout(run, 2500);
    setTimeout(inviteSoon, 3500);
  });
  synchronize();
  if (onDevice()) onSignedIn(welcome);
}
