import { shownName } from "../lib/profile";
import { curProfile } from "../store";
import type { MenuItem } from "../types/ctx";
import { $, loadOnce } from "../util";
import { displayName, email, lastError, login, logout, run, user } from "./account";
import { shell } from "./shell";

/* The account at the button of the one who watches: a ring around it, and what its menu offers. */

/** What the account shows beyond this menu. */
export const screens = loadOnce(() => import("./screens"));

/** Shows on the profile's button how the account is: a green ring, or an orange one. */
export function refreshUI(): void {
  const button = $("#bProf");
  if (!button) return;
  const name = shownName(curProfile());
  const signedIn = !!user();
  const account = signedIn
    ? `Compte Google : ${email()} · ${lastError() || "synchronisé"}`
    : "compte Google non connecté";
  button.title = button.ariaLabel = `${name ? `Profil : ${name}` : "Profil"} · ${account}`;
  button.classList.toggle("on", signedIn && !lastError());
  button.classList.toggle("warn", signedIn && !!lastError());
}

export function menuItems(): MenuItem[] {
  if (!user())
    return [
      { hdr: "Compte Google" },
      { label: "Se connecter avec Google", icon: "users", fn: () => void login() },
      { label: "Pourquoi se connecter ?", fn: () => void screens().then((all) => all.invite()) },
    ];
  return [
    { hdr: email() || displayName() || "Compte Google" },
    ...(lastError()
      ? [{ label: "Se reconnecter avec Google", icon: "refresh", fn: () => void login() }]
      : []),
    { label: "Synchroniser maintenant", icon: "refresh", fn: () => void run(true) },
    { label: "Réglages du compte", icon: "gear", fn: () => shell.openSettings("account") },
    { label: "Se déconnecter", fn: () => void logout() },
  ];
}
