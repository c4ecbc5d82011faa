/*
 * Lists the commands of the palette and gives out those that can act at the moment of asking. A
 * command clicks a button of the page, changes the tab, or calls `shell` or the app's own
 * functions. `shell` is read only inside `when` and `run`, because it has no value yet while this
 * list is built.
 */
import { tabs } from "../tabs";
import { $ } from "../util";
import { shell } from "./shell";

export interface Command {
  label: string;
  icon: string;
  /** False while it has nothing to act on here. */
  when?(): unknown;
  run(): unknown;
}

/** Presses a button of the page. */
const press = (id: string, label: string, icon: string): Command => ({
  label,
  icon,
  // Looked up anew each time, so the command is offered only while its button is in the page.
  when: () => $(`#${id}`),
  run: () => $(`#${id}`)?.click(),
});

const tab = (id: string, label: string, icon: string): Command => ({
  label,
  icon,
  when: () => tabs.has(id),
  run: () => shell.setTab(id),
});

/**
 * The palette shows them in this order. `actions` calls `when` apart from its object, so it can't
 * use `this`. Two entries may press the same button under different labels, as with "bProf".
 */
const COMMANDS: readonly Command[] = [
  press("bSet", "Réglages", "gear"),
  {
    label: "Mon année sur Vyn TV (récapitulatif)",
    icon: "chart",
    run: () => shell.recapOpen(),
  },
  press("bProf", "Compte Google : se connecter / synchroniser", "users"),
  { label: "Ajouter ou gérer les sources", icon: "plus", run: () => shell.openSrc() },
  press("bEpg", "Guide des programmes", "cal"),
  press("bRec", "Enregistrements", "rec"),
  { label: "Actualiser les sources", icon: "refresh", run: () => shell.refreshSource(true) },
  { label: "Actualiser le guide", icon: "refresh", run: () => shell.refreshEPG("manual") },
  tab("home", "Accueil", "home"),
  tab("live", "Chaînes", "tv"),
  tab("film", "Films", "film"),
  tab("serie", "Séries", "layers"),
  tab("fav", "Favoris", "star"),
  { label: "Mini-lecteur", icon: "mini", when: () => globalThis.appx?.mini, run: () => shell.setMini(true) },
  { label: "Capture d'écran", icon: "camera", run: () => shell.screenshot() },
  { label: "Minuteur de veille", icon: "moon", run: () => shell.sleepMenu() },
  { label: "Plein écran", icon: "full", run: () => shell.toggleFs() },
  press("bProf", "Changer de profil", "users"),
  press("bLock", "Verrouiller / déverrouiller le contenu protégé", "lock"),
  {
    label: "Vérifier les mises à jour",
    icon: "sparkles",
    // Gives the function itself, without calling it; `run` relies on this check for its `!`.
    when: () => shell.checkUpdate,
    run: () => shell.checkUpdate!(),
  },
  {
    label: "Signaler un problème (rapport en un clic)",
    icon: "warn",
    run: () => shell.report(),
  },
  {
    label: "Ouvrir le journal de diagnostic",
    icon: "info",
    when: () => globalThis.appx?.logOpen,
    run: () => globalThis.appx!.logOpen!(),
  },
];

/** What can be done from anywhere, as far as it can be done here and now. */
export const actions = (): Command[] => COMMANDS.filter(({ when }) => !when || when());
