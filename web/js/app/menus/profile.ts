/*
 * Builds the profile menu as tables of rows that `openMenu` shows at the clicked element.
 * Conditions, changing labels and the rows of other profiles are functions over the store and the
 * lock, so that they can follow the state without the tables being rebuilt. Two rows open a
 * further menu at the same anchor, for the PIN and for backups; the rest hand over to the profile,
 * lock and cloud code.
 */
import * as Backups from "../../backups";
import { shownName } from "../../lib/profile";
import * as Profiles from "../../profiles";
import { curProfile, opt, S } from "../../store";
import type { MenuItem } from "../../types/ctx";
import { later } from "../ctx";
import { kids, leaveKidsMode } from "../lock";
import { type MenuRow, openMenu } from "../menu";

/* The menu of the one who watches, with what hangs on it: the parental code and the backups. */

const PIN: readonly MenuRow[] = [
  { hdr: "Code PIN parental" },
  { label: "Changer le code PIN…", icon: "edit", run: Profiles.changePin },
  { label: "Supprimer le code PIN…", icon: "trash", run: Profiles.removePin },
  { label: "Code oublié ?", icon: "info", run: Profiles.forgotten },
];

const BACKUPS: readonly MenuRow[] = [
  { hdr: "Sauvegarde" },
  { label: "Exporter mes réglages", icon: "download", run: Backups.exportAll },
  { label: "Exporter mes réglages (chiffré)…", icon: "lock", run: Backups.exportSealed },
  { label: "Importer une sauvegarde…", icon: "upload", run: Backups.importChosen },
  {
    // Yields the host's function itself, not a boolean: without that bridge it is undefined, and
    // the row has nothing to restore from.
    when: () => globalThis.appx?.backupList,
    label: "Restaurer une sauvegarde automatique…",
    icon: "refresh",
    run: Backups.restoreAuto,
  },
  { sep: true },
  { label: "Exporter en M3U…", icon: "list", run: Backups.exportFavs },
  { label: "Importer des favoris (M3U)…", icon: "star", run: Backups.importFavs },
];

const several = (): boolean => S.profiles.length > 1;

/**
 * Leaves out the current profile by identity, so `curProfile()` has to return the very object held
 * in `S.profiles`. Of three profiles, two become rows.
 */
const others = (): MenuItem[] =>
  S.profiles
    .filter((p) => p !== curProfile())
    .map((p) => ({
      label: `${shownName(p)}${p.lock ? "  🔒" : ""}${p.kids ? " (enfant)" : ""}`,
      icon: "user",
      fn: () => void Profiles.switchTo(p.id),
    }));

/**
 * Asked twice for one menu, by the separator's condition and by the rows themselves, so it must
 * stay cheap and free of side effects.
 */
const account = (): MenuItem[] => later.Cloud.menuItems();

const ROWS: readonly MenuRow<Element>[] = [
  { hdr: () => shownName(curProfile()) + (curProfile().kids ? " · enfant" : "") },
  {
    label: "Changer ma photo / mon avatar…",
    icon: "camera",
    run: (anchor) => Profiles.avatarMenu(undefined, { anchor }),
  },
  { label: "Changer mon pseudo…", icon: "edit", run: () => Profiles.renameMe() },
  { sep: true },
  { when: several, hdr: "Changer de profil" },
  { when: several, each: others },
  { label: "Ajouter un profil…", icon: "plus", run: Profiles.addProfile },
  { label: "Gérer les profils…", icon: "vcard", run: Profiles.open },
  { when: () => !kids() || opt("kidsMode"), sep: true },
  {
    // The separator above has the joint condition of this row and the two after it: a child's
    // profile outside `kidsMode` gets none of the three, and no stray line either.
    when: () => opt("kidsMode"),
    label: "Quitter le Mode Enfants…",
    icon: "unlock",
    run: leaveKidsMode,
  },
  {
    when: () => !kids(),
    label: () => (S.pin ? "Code PIN…" : "Créer un code PIN…"),
    icon: "shield",
    // Looks at `S.pin` again on the click, by the same test as the label: with a PIN its submenu
    // opens, without one the setup starts.
    run: (anchor) => (S.pin ? openMenu(PIN, undefined, { anchor }) : Profiles.setupPin()),
  },
  {
    when: () => !kids(),
    label: "Sauvegarde…",
    icon: "db",
    run: (anchor) => openMenu(BACKUPS, undefined, { anchor }),
  },
  { when: () => account().length, sep: true },
  { each: account },
];

export const profileMenu = (anchor: Element): void => openMenu(ROWS, anchor, { anchor });
