/*
 * Runs what the buttons of the settings set off, and the checks that come before some values
 * change. Most actions that delete something go in one order: a question, where needed the
 * permission from mayDo, the change itself, and a toast; a refusal on the way returns with nothing
 * changed. The state is the shared S and the options of the store, while tell, shell and sync pass
 * changes on to the rest of the page. Checks on a value give back the value to set, or undefined
 * when it was refused.
 */
import { clearEPG } from "../../common/guide/keep";
import { isShared } from "../../common/people/account";
import { test } from "../../common/titles/tmdb";
import { catalogue } from "../catalogue";
import { tell } from "../changes";
import { cloud, sync } from "../devices";
import { traktConnect, traktOff, traktOn } from "../extras/trakt";
import { timeOfDay } from "../lib/curfew";
import { typedUrls } from "../lib/epg";
import { locale, s } from "../lib/locale";
import { bare } from "../lib/objects";
import { ALL } from "../lib/syncmerge";
import { mayDo, setupPin } from "../profiles";
import { askFolder } from "../recui";
import {
  curProfile,
  DEF_OPT,
  erase,
  type OptionKey,
  opt,
  posChanged,
  resetOptions,
  S,
  save,
  setOpt,
  setOpts,
} from "../store";
import { forgetHist, forgetPos } from "../sync";
import type { GuideCheck } from "../types/guide";
import { ask, toast } from "../ui";
import { $, dtFr } from "../util";
import { shell } from "./shell";

/* What the buttons of the settings do, and what must be settled before some values change. */

/** For what opens elsewhere: the settings make room first. */
export const away = (open: () => unknown) => () => {
  $<HTMLDialogElement>("#dSet")!.close();
  // The result is passed on, so that a caller can still wait for what was opened.
  return open();
};

// Général, Apparence

export async function emptyHistory(): Promise<void> {
  const msg = `Toutes vos positions de lecture et votre historique seront effacés${isShared() ? ", aussi de vos autres appareils" : ""}.`;
  if (!(await ask({ title: "Vider l'historique", msg, ok: "Vider", danger: true }))) return;
  forgetPos(Object.keys(S.pos));
  // The ids are read from S.hist before forgetHist runs, and ALL goes along with them even when
  // the history is empty.
  forgetHist([ALL, ...S.hist.map((h) => h.id)]);
  toast("Historique vidé", "ok");
}

/** Children don't get out of their mode by themselves. */
export async function mayLeaveKids(on: boolean): Promise<boolean | undefined> {
  // Turning the mode on, or having no code at all, needs no permission, so the value passes
  // straight through.
  if (on || !S.pin) return on;
  // In a child's profile the first test already fails: mayDo isn't called and only the warning
  // follows. A refusal by mayDo ends there too, and the function then gives undefined.
  if (!curProfile().kids && (await mayDo("leaveKidsMode"))) return on;
  toast("Code PIN requis pour quitter le Mode Enfants", "warn");
}

export const sayKids = (on: boolean): void =>
  toast(on ? "Mode Enfants activé : seul le contenu jeunesse est affiché" : "Mode Enfants désactivé", "ok");

/**
 * Fields of S itself, which setOpts doesn't cover here. Both resetLook and resetAll copy them over
 * S.
 */
const COLOURS = { acc: "#ff8a3d", bg: "#0e1322", tx: "#e8ebf5", z: 1 };

/**
 * The literal types let defaults check each key against DEF_OPT, so a misspelt one doesn't
 * compile.
 */
const LOOK = [
  ...(["radius", "density", "poster", "anim", "blur", "glow", "logos", "nowOn", "progOn"] as const),
  ...(["font", "motion", "contrast", "tvMode"] as const),
];

/**
 * Picks the named options with their default values: ["anim", "blur"] gives an object with just
 * these two. The cast brings back the key names, which Object.fromEntries loses. Values are passed
 * on as they are, not copied.
 */
const defaults = <K extends keyof typeof DEF_OPT>(keys: readonly K[]): Pick<typeof DEF_OPT, K> =>
  Object.fromEntries(keys.map((k) => [k, DEF_OPT[k]])) as Pick<typeof DEF_OPT, K>;

export function resetLook(): void {
  Object.assign(S, COLOURS);
  // Object.assign can only add or replace, so th must be deleted on its own.
  delete S.th;
  // The lighter effects go too. A slow device soon gets them again.
  void setOpts({ ...defaults(LOOK), autoLite: 0 });
}

// Flux, Chaînes et guide

export function reconnect(): void {
  shell.restartPlayer();
  toast("Reconnexion du flux…");
}

/** Leads to the list, where channels and categories can be ticked. */
export const hideChannels = away(() => {
  shell.setTab("live");
  // Pressed only while the body lacks the class, so that a list already being edited is left as it
  // is.
  if (!document.body.classList.contains("edit")) $("#bEdit")!.click();
  toast("Cochez ce que vous ne voulez plus voir", "info", { ms: 6000 });
});

/** Several addresses may be typed or pasted into the one line. */
export const linkLines = (typed: string): string => typed.trim().split(/\s+/).join("\n");

/**
 * Text without an address has a length of 0, which ends the expression before anything is
 * refreshed.
 */
export const loadNewLink = (links: string): unknown => typedUrls(links).length && shell.refreshEPG("manual");

/**
 * An elast that is missing or 0 counts as never loaded.
 */
export const guideAge = (): string =>
  S.elast
    ? `Dernière mise à jour : ${new Date(S.elast).toLocaleString(locale(), { dateStyle: "short", timeStyle: "short" })}`
    : "Jamais chargé";

const hours = (minutes: number): string => {
  // Rounds to a tenth of an hour: 90 minutes give 15, then 1.5, written "+1.5 h". A negative
  // number brings its own sign, so -60 gives "-1 h", and 2 minutes round down to "0 h".
  const h = Math.round(minutes / 6) / 10;
  return `${h > 0 ? "+" : ""}${h} h`;
};

export async function checkGuide(): Promise<void> {
  toast("Vérification du guide avec votre fournisseur…");
  // A failed check becomes null and so ends in the same message as one without a result.
  const check = (await shell.epgVerify(true).catch(() => null)) as GuideCheck | null;
  if (!check)
    return toast(
      "Vérification impossible pour le moment (guide pas encore chargé ou fournisseur injoignable)",
      "info",
    );
  const { sure, off, bad } = check;
  // Without sure, neither the shift nor the number of channels is told.
  if (!sure) return toast("Guide vérifié : pas assez de programmes communs pour être sûr", "info");
  // An off of 0 means exact times; any other number is taken as minutes, so 60 reads "+1 h".
  const time = off ? `décalage corrigé de ${hours(off)}` : "heures exactes";
  toast(`Guide synchronisé : ${time}${bad ? ` · ${bad} chaîne${s(bad)} recalée${s(bad)}` : ""}`, "ok");
}

export async function emptyGuide(): Promise<void> {
  // If this fails, the error goes to the caller and no success is announced.
  await clearEPG();
  toast("Guide vidé", "ok");
}

// Contenu et profils

export async function testTmdb(): Promise<void> {
  try {
    // Getting past this line is what counts as valid. Whatever test throws is told as a refusal,
    // with its message.
    await test(S.tmdb);
    toast("Clé TMDB valide", "ok");
  } catch (e) {
    toast(`Clé TMDB refusée : ${(e as Error).message}`, "err");
  }
}

export const traktState = (): string => (traktOn() ? "Connecté ✔" : "Non connecté");

export async function trakt(): Promise<void> {
  // One button serves both ways. Connecting isn't waited for, so this function settles at once in
  // that case.
  if (!traktOn()) return void traktConnect();
  const msg = "Déconnecter votre compte Trakt de cet appareil ?";
  if (await ask({ title: "Trakt", msg, ok: "Déconnecter" })) traktOff();
}

/** A lock needs a code to open it. */
export const needsPin = async (on: boolean): Promise<boolean | undefined> =>
  !on || S.pin || (await setupPin()) ? on : undefined;

export function time(typed: string): string | undefined {
  const found = timeOfDay(typed);
  // The warning is all that is added here: the empty result still goes back, so the caller must
  // not take it for a time.
  if (!found) toast("Format attendu : 21:00", "warn");
  return found;
}

export const lockedGroups = (): string =>
  `${S.lock.length} catégorie${s(S.lock.length)} choisie${s(S.lock.length)} manuellement`;

export async function unlockGroups(): Promise<void> {
  // With nothing locked by hand, the button explains how to lock instead of asking for permission.
  if (!S.lock.length) return toast("Mode Éditer › cochez des catégories › Verrouiller", "info", { ms: 6000 });
  if (!(await mayDo("unlockAll"))) return;
  S.lock = [];
  shell.commit();
  toast("Verrous manuels retirés", "ok");
}

// Réseau

export async function emptyImages(): Promise<void> {
  await globalThis.appx!.imgClear!();
  // Stored only after the host has cleared its pictures; nobody waits for the storing itself.
  void setOpt("imgAt", Date.now());
  toast("Cache d'images vidé", "ok");
}

export async function newToken(): Promise<void> {
  await globalThis.appx!.remote!.newToken!();
  // The way here changed with it.
  tell("option", "remote");
  toast("Nouveau code créé", "ok");
}

export const castHelp = (): void =>
  toast("Lancez une chaîne ou un film, puis ⋯ › « Envoyer vers un appareil ».", "info", { ms: 7000 });

// Données

/** Only what this device holds: the account's other devices keep theirs. */
export async function emptyCache(): Promise<void> {
  const msg = `Le guide, qui revient de lui-même, mais aussi toutes vos positions de lecture et votre historique seront effacés de cet appareil${isShared() ? ", jusqu'à la prochaine synchronisation avec votre compte" : ""}.`;
  if (!(await ask({ title: "Vider le cache", msg, ok: "Vider", danger: true }))) return;
  // S is emptied directly, whereas emptyHistory goes through forgetPos and forgetHist. Using those
  // here would no longer keep the removal to this device.
  S.pos = bare();
  S.hist = [];
  // Comes after both replacements, as do save and tell, so that they find the emptied state.
  posChanged();
  save();
  tell("history");
  await clearEPG();
  toast("Cache vidé", "ok");
}

export async function emptyTrash(): Promise<void> {
  if (!catalogue.trash().length) return;
  const msg = "Supprimer définitivement les éléments ?";
  if (!(await ask({ title: "Vider la corbeille", msg, ok: "Vider", danger: true }))) return;
  // Comes after the question, so that a cancelled one never gets as far as the permission.
  if (!(await mayDo("remove"))) return;
  await shell.clearTrash();
  toast("Corbeille vidée", "ok");
}

/** What playback, the guide and a smooth page depend on. */
const RECOMMENDED = [
  ...(["stall", "maxRetry", "infiniteRetry", "adaptBuf", "useAlt", "merge", "stability"] as const),
  ...(["liveAudio", "audioFix", "prefetch", "zapFast", "tshift", "liveSeek", "epgMatch"] as const),
  ...(["epgShort", "srcRefreshH", "anim", "motion", "blur", "glow", "imgCache", "dataSaver"] as const),
  ...(["rememberPos", "rememberTracks", "autoNext", "banner", "bannerSec"] as const),
];

export async function recommend(): Promise<void> {
  const msg =
    "Lecture, direct, guide, animations et effets reviennent aux valeurs conseillées. Le thème, les couleurs, les sources et les favoris ne changent pas.";
  if (!(await ask({ title: "Réglages recommandés", msg, ok: "Appliquer" }))) return;
  // What has its value already must not start the picture anew.
  const other = Object.entries(defaults(RECOMMENDED)).filter(([k, v]) => opt(k as OptionKey) !== v);
  // Only the differences are passed: if blur alone was changed, the object holds blur and nothing
  // else. With no difference it is empty.
  void setOpts(Object.fromEntries(other));
  toast("Réglages recommandés appliqués", "ok");
}

export async function resetAll(): Promise<void> {
  // Changes only the wording of the question. It takes both a signed-in user and the syncSet
  // option.
  const shared = !!cloud.user() && opt("syncSet");
  const msg = `Toutes les options reviennent à leur valeur par défaut. Les sources et les favoris sont conservés.${
    shared
      ? "\nCela vaut pour tous vos appareils, aussi pour la langue et pour les limites des enfants (durée et âge)."
      : ""
  }`;
  if (!(await ask({ title: "Réinitialiser les réglages", msg, ok: "Réinitialiser", danger: true }))) return;
  // The limits of children go with the rest.
  if (!(await mayDo("reset"))) return;
  // Goes further than resetLook, with more fields that lie in S. S.srcs and S.fav are not among
  // them.
  Object.assign(S, COLOURS, { w1: 250, w2: 370, ei: 6, pad: 2, sort: "o" });
  delete S.th;
  await resetOptions();
}

export async function wipe(): Promise<void> {
  const msg = "Sources, favoris, réglages et données seront supprimés définitivement.";
  if (!(await ask({ title: "Tout effacer", msg, ok: "Tout effacer", danger: true }))) return;
  // The reload must wait for this, or the page could start again from data not yet erased.
  await erase();
  location.reload();
}

// Compte

export function syncFolder(): string {
  const dir = opt("syncDir");
  // Two values need no report: an empty one means that syncing is off, and "gdrive" is shown by
  // its name, not as a path.
  if (!dir || dir === "gdrive") return dir ? "Google Drive" : "Aucun (désactivée)";
  const [at, error] = [sync.lastSync(), sync.lastError()];
  // With an error, the time tells since when nothing came through. Before the first sync, at is
  // empty and this part drops out of the joined line, as a missing error does.
  const last = at && (error ? `rien depuis ${dtFr(at)}` : `dernière synchro ${dtFr(at)}`);
  return [dir, error, last].filter(Boolean).join(" · ");
}

export async function chooseSyncFolder(): Promise<void> {
  if (!(await mayDo("shareFolder"))) return;
  const dir = await askFolder(opt("syncDir"));
  // No choice made: the folder stays as it was, and so does the running sync.
  if (!dir) return;
  // Must be stored before the restart, so that the sync doesn't begin with the former folder.
  await setOpt("syncDir", dir);
  await sync.restart();
}

/** Without a folder there is nothing to exchange: it is asked for first. */
export const syncNow = (): unknown => (opt("syncDir") ? sync.restart() : chooseSyncFolder());

export async function leaveSyncFolder(): Promise<void> {
  // The empty string is the off state that syncFolder and syncNow test for.
  await setOpt("syncDir", "");
  toast("Synchronisation désactivée", "ok");
}

// Statistiques

export function emptyStats(): void {
  // Empty objects rather than nothing, so that code reading ch or day still finds something to
  // look into.
  S.stats = { ch: {}, day: {} };
  S.recap = {};
  save();
  tell("home");
}
