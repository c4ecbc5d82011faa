import { tell } from "../../js/changes";
import { isAdultName } from "../../js/lib/names";
import type { OptionKey, Options } from "../../js/store";
import { byText } from "../../js/util";
import { C } from "../ctx";
import { groupLabel, opt, S, saveNow, setOpt } from "../data";
import { pickMany } from "../pick";
import { choose, input, toast } from "../ui";
import { manageProfiles } from "./choose";
import { askPin, forgotten, kids, pinSet, relock, removePin, setupPin, unlock, unlocked } from "./lock";

/* What parents decide, as rows of a list. */

export interface Row {
  l: string;
  d?: string;
  icon: string;
  /** Set for a switch. */
  on?: boolean;
  ok(): unknown;
}

type Flag = "askProfile" | "curfew" | "curfewAll";
type Count = "unlockMin" | "kidsMin" | "kidsAge";

const several = (n: number, what: string): string => `${n} ${what}${n > 1 ? "s" : ""}`;
const soon = (): void => C.syncSoon?.(1500);

/** Changes an option that the account's other devices share. */
function put<K extends OptionKey>(k: K, v: Options[K]): void {
  void setOpt(k, v);
  soon();
}

const flag = (k: Flag, icon: string, l: string, d?: string): Row => ({
  ...{ l, d, icon, on: opt(k) },
  ok: () => put(k, !opt(k)),
});

const hours = (min: number): string =>
  min < 60 ? `${min} minutes` : `${String(min / 60).replace(".", ",")} h`;

/** What can be chosen for a number, and how each is called. */
const CHOICES: Record<Count, { of: readonly number[]; name(n: number): string; more?(n: number): string }> = {
  unlockMin: { of: [10, 30, 60, 120, 240], name: (n) => `${n} minutes` },
  kidsMin: {
    of: [0, 30, 60, 90, 120, 180],
    name: (n) => (n ? hours(n) : "Illimité"),
    more: (n) =>
      n ? "Au-delà, la lecture s'arrête jusqu'au lendemain (30 min de plus avec le code PIN)" : "",
  },
  kidsAge: {
    of: [0, 6, 10, 12, 16],
    name: (n) => (n === 6 ? "Tous publics / 6 ans" : n ? `${n} ans` : "Pas de limite"),
    more: (n) => (n === 16 ? "D'après la classification TMDB (clé TMDB nécessaire)" : ""),
  },
};

function number(k: Count, icon: string, l: string): Row {
  const { of, name, more } = CHOICES[k];
  const now = opt(k);
  // Another face may offer other values.
  const all = [...new Set([...of, now])].sort((a, b) => a - b);
  return {
    ...{ l, d: name(now), icon },
    async ok() {
      const n = await choose<number>(
        l,
        all.map((v) => ({ l: name(v), d: more?.(v), v })),
        now,
      );
      if (n !== undefined) put(k, n);
    },
  };
}

const time = (k: "curfewFrom" | "curfewTo", icon: string, l: string): Row => ({
  ...{ l, d: opt(k), icon },
  async ok() {
    const text = (await input({ label: "Heure (HH:MM)", value: opt(k) }))?.trim();
    if (!text) return;
    if (/^\d{1,2}:\d\d$/.test(text)) put(k, text.padStart(5, "0"));
    else toast("Format attendu : 21:00", "warn");
  },
});

/** What is locked has changed. */
function locked(): void {
  saveNow();
  tell("profile");
  soon();
}

async function lockAuto(): Promise<void> {
  if (!(await askPin())) return;
  S.lockAuto = S.lockAuto === false;
  locked();
}

async function lockCategories(): Promise<void> {
  if (!(await askPin())) return;
  const names = [...new Set(S.ch.map((c) => c.group || "Sans catégorie"))]
    .filter((name) => !isAdultName(name))
    .sort(byText);
  const chosen = await pickMany({
    title: "Catégories verrouillées",
    text: "Cochées : cachées tant que le code PIN n'est pas saisi (les catégories adultes le sont déjà automatiquement).",
    icon: "lock",
    items: names,
    label: groupLabel,
    selected: names.flatMap((name, i) => (S.lock.includes(name) ? [i] : [])),
    on: "Verrouillée",
  });
  if (!chosen) return;
  S.lock = names.filter((_, i) => chosen.has(i));
  locked();
  toast(`${S.lock.length} catégorie(s) verrouillée(s)`, "ok");
}

async function kidsMode(): Promise<void> {
  const on = opt("kidsMode");
  if (on && !(await askPin("Code PIN pour quitter le Mode Enfants"))) return;
  void setOpt("kidsMode", !on);
  toast(on ? "Mode Enfants désactivé" : "Mode Enfants activé : seul le contenu jeunesse est affiché", "ok");
}

/** Has the code changed, and tells the account. */
const code = (change: () => Promise<boolean>) => async () => void ((await change()) && soon());

const PROTECTED = (): Row[] => [
  {
    l: "Changer le code PIN",
    d: "Commun au PC, au téléphone et à la TV",
    icon: "lock",
    ok: code(setupPin),
  },
  { l: "Supprimer le code PIN", icon: "unlock", ok: code(removePin) },
  unlocked()
    ? { l: "Reverrouiller maintenant", d: "Le contenu protégé est affiché", icon: "lock", ok: relock }
    : {
        l: "Déverrouiller (code PIN)",
        d: `Afficher le contenu protégé pendant ${opt("unlockMin")} min`,
        icon: "lock",
        ok: unlock,
      },
  {
    l: "Verrouiller automatiquement les catégories adultes",
    icon: "shield",
    on: S.lockAuto !== false,
    ok: lockAuto,
  },
  {
    l: "Catégories verrouillées",
    d: `${several(S.lock.length, "catégorie")} · OK pour choisir`,
    icon: "layers",
    ok: lockCategories,
  },
  number("unlockMin", "timer", "Durée du déverrouillage"),
  { l: "Code PIN oublié ?", icon: "info", ok: forgotten },
];

const UNPROTECTED: Row = {
  l: "Définir un code PIN",
  d: "Protège les catégories verrouillées, le contenu adulte et la sortie du profil enfant",
  icon: "lock",
  ok: code(setupPin),
};

const CURFEW = (): Row[] => [
  flag(
    "curfewAll",
    "users",
    "Couvre-feu pour tous les profils",
    "Aussi les profils adultes (le code PIN permet de continuer)",
  ),
  time("curfewFrom", "moon", "Couvre-feu : début"),
  time("curfewTo", "clock", "Couvre-feu : fin"),
];

/** The rows that apply now. A child only finds the way out of its own mode. */
export function parentRows(): Row[] {
  const mode: Row = {
    l: "Mode Enfants",
    d: "Seuls les dessins animés, films, séries et chaînes jeunesse sont affichés",
    icon: "star",
    on: opt("kidsMode"),
    ok: kidsMode,
  };
  if (kids()) return opt("kidsMode") ? [mode] : [];
  return [
    {
      l: "Gérer les profils",
      d: "Renommer, avatar, profil enfant, verrouiller, supprimer",
      icon: "users",
      ok: () => manageProfiles(),
    },
    flag("askProfile", "user", "Demander le profil au démarrage", "« Qui regarde ? » à chaque ouverture"),
    ...(pinSet() ? PROTECTED() : [UNPROTECTED]),
    mode,
    flag(
      "curfew",
      "moon",
      "Couvre-feu pour les profils Enfant",
      "Pas de télévision pendant la plage horaire choisie",
    ),
    ...(opt("curfew") ? CURFEW() : []),
    number("kidsMin", "timer", "Temps d'écran par jour (profils enfant)"),
    number("kidsAge", "shield", "Âge maximal des films et séries (profils Enfant)"),
  ];
}
