/*
 * Builds the settings tables with which parents manage the code, locked categories, curfew, screen
 * time and age limit. Tables are made anew at each call, so their texts and rows follow the
 * present options, the code and the profile. Rows that pass through `forAdults` have their action
 * put behind the code; the rest rely on checks in the functions they call. Changes to the category
 * lock are written to `S` and then go through `locked`, which saves them, tells listeners and asks
 * for an early sync.
 */
import { tell } from "../../js/changes";
import { timeOfDay } from "../../js/lib/curfew";
import { decimal, s } from "../../js/lib/locale";
import { isAdultName } from "../../js/lib/names";
import { type Trace, traceOf } from "../../js/lib/trace";
import { byText } from "../../js/util";
import { C } from "../ctx";
import { D, groupLabel, groupOf, opt, S, saveNow, setOpt } from "../data";
import { pickMany } from "../pick";
import { TWICE } from "../press";
import { numbers, put, type Row, rowsOf, type Setting, type Table } from "../settingrows";
import { input, toast } from "../ui";
import { manageProfiles, mayManage } from "./choose";
import { asks, forgotten, kids, mayDo, pinSet, relock, removePin, setupPin, unlock, unlocked } from "./lock";

/* What parents decide, as tables of settings. */

const soon = (): void => C.syncSoon?.(1500);

/** When a code last opened a setting. */
let opened = Number.NEGATIVE_INFINITY;

/** Settings that hold for children: whoever changes one is asked for the code. */
export const forAdults = (table: Table, act: "parental" | "sources" = "parental"): Table =>
  rowsOf(table).map((row) => {
    // A row without an action has nothing to guard and passes through unchanged. Otherwise the
    // action is held here, because the copy below replaces it.
    const ok = "ok" in row && row.ok;
    if (!ok) return row;
    return {
      ...row,
      // Has to follow the spread, or the row's own `ok` would win and run without the code.
      async ok() {
        // Whoever sends the code twice hasn't changed his mind.
        if (performance.now() - opened < TWICE) return;
        // Where no code is wanted, `opened` stays as it was, so quick presses on such rows aren't
        // swallowed.
        if (asks(act)) {
          if (!(await mayDo(act))) return;
          // Taken after the code was accepted, not when it was asked for: typing takes longer than
          // a double press. All guarded rows share this moment, whichever table they came from.
          opened = performance.now();
        }
        // Keys that follow quickly are for what it opens.
        return ok();
      },
    };
  });

/**
 * 30 stays in minutes; 90 becomes 1.5 with one decimal, and 120 becomes 2 with none.
 */
const hours = (min: number): string =>
  min < 60 ? `${min} minutes` : `${decimal(min / 60, min % 60 ? 1 : 0)} h`;

/** How long a child may watch, and up to which age a title needs no code. */
const dayLimits = () =>
  numbers("kidsMin", [0, 30, 60, 90, 120, 180], (n) =>
    n
      ? {
          l: hours(n),
          d: "Au-delà, la lecture s'arrête jusqu'au lendemain (30 min de plus avec le code PIN)",
          now: `${n} minutes`,
        }
      : { l: "Illimité" },
  );
/**
 * Zero stands for no limit, so it gets words instead of a number. The remark on the classification
 * appears under 16 alone, the last choice.
 */
const ages = () =>
  numbers("kidsAge", [0, 6, 10, 12, 16], (n) => ({
    l: n === 6 ? "Tous publics / 6 ans" : n ? `${n} ans` : "Pas de limite",
    d: n === 16 ? "D'après la classification TMDB (clé TMDB nécessaire)" : "",
    now: n ? `${n} ans` : "Pas de limite",
  }));

/**
 * A row that edits one end of the curfew by typing. Its description is read when the row is built,
 * so a new hour shows once the table is built again.
 */
const time = (k: "curfewFrom" | "curfewTo", icon: string, l: string): Row => ({
  ...{ l, d: opt(k), icon, k },
  async ok() {
    // The loop has no condition and ends only by returning. A wrong entry comes back into the
    // field with the format as a hint; an empty or abandoned one leaves the option as it was. What
    // gets stored is the result of `timeOfDay`, not the typed text.
    for (let value: string = opt(k), hint = ""; ; hint = "Format attendu : 21:00") {
      value = (await input({ label: "Heure (HH:MM)", value, hint }))?.trim() ?? "";
      if (!value) return;
      const hour = timeOfDay(value);
      if (hour) return put(k, hour);
    }
  },
});

/** The hours without television, and for whom, once there are any. */
const bedtime = (all: string, from: string, to: string): Table =>
  opt("curfew")
    ? [
        {
          k: "curfewAll",
          l: all,
          d: "Aussi les profils adultes (le code PIN permet de continuer)",
          icon: "users",
        },
        time("curfewFrom", "moon", from),
        time("curfewTo", "clock", to),
      ]
    : [];

/** What is locked has changed. */
function locked(): void {
  // Callers have changed `S` directly by now, so nothing is kept until this call. It comes before
  // `tell`, so listeners run after the save was asked for.
  saveNow();
  tell("profile");
  soon();
}

function lockAuto(): void {
  // An absent value counts as on, as in the other places that read it. From undefined the first
  // press gives false, the next one true.
  S.lockAuto = S.lockAuto === false;
  locked();
}

let there: { isOf: Trace; names: ReadonlySet<string> } | undefined;

/** The categories of the catalogue, whatever the lock says. */
function everyGroup(): ReadonlySet<string> {
  // The set is built again only when the trace no longer matches `S.ch`. `lockedNow` comes here
  // once for each locked name, and would otherwise go through all the channels every time.
  if (!there?.isOf(S.ch)) there = { isOf: traceOf(S.ch), names: new Set(S.ch.map(groupOf)) };
  return there.names;
}

/** Tells how many of them are locked by hand. Names of others are kept: they may come back. */
function lockedNow(): string {
  // With three locked names of which two are in the catalogue, the row says 2.
  const n = S.lock.filter((name) => everyGroup().has(name)).length;
  return `${n} catégorie${s(n)} · OK pour choisir`;
}

async function lockCategories(): Promise<void> {
  // Must be awaited before the names are gathered: `everyGroup` reads `S.ch`, and a category that
  // isn't in there yet couldn't be offered.
  if (D.quick) await D.loadFull?.();
  const auto = S.lockAuto !== false;
  // Adult categories are left out while they are locked automatically. Being absent from `names`,
  // those also locked by hand keep that lock below. The order is final from here on, since the
  // picker works with positions in this list.
  const names = [...everyGroup()].filter((name) => !auto || !isAdultName(name)).sort(byText);
  const chosen = await pickMany({
    title: "Catégories verrouillées",
    text: auto
      ? "Cochées : cachées tant que le code PIN n'est pas saisi (les catégories adultes le sont déjà automatiquement)."
      : "Cochées : cachées tant que le code PIN n'est pas saisi.",
    icon: "lock",
    items: names,
    label: groupLabel,
    own: true,
    selected: names.flatMap((name, i) => (S.lock.includes(name) ? [i] : [])),
    on: "Verrouillée",
  });
  // No answer changes nothing, whereas an empty set goes on and unlocks every category offered.
  // With A and X locked, A and B offered and only B ticked, X and B are locked afterwards.
  if (!chosen) return;
  // Those of sources that only another device has stay locked there.
  S.lock = [...S.lock.filter((name) => !names.includes(name)), ...names.filter((_, i) => chosen.has(i))];
  locked();
  toast(`${chosen.size} catégorie${s(chosen.size)} verrouillée${s(chosen.size)}`, "ok");
}

/**
 * Only the way out wants the code, which is why the switch needs no `forAdults` around it. `on` is
 * the state before the change, so the message speaks of the opposite one.
 */
async function kidsMode(): Promise<void> {
  const on = opt("kidsMode");
  if (on && !(await mayDo("leaveKidsMode"))) return;
  void setOpt("kidsMode", !on);
  toast(on ? "Mode Enfants désactivé" : "Mode Enfants activé : seul le contenu jeunesse est affiché", "ok");
}

/** Some call it so. */
const PASSWORD = "mot de passe";

/** Has the code changed, and tells the account. */
const code = (change: () => Promise<boolean>) => async () => void ((await change()) && soon());

/**
 * The rows for when there is a code. The last one must stay outside `forAdults`: whoever has
 * forgotten the code could never get past the question.
 */
const PROTECTED = (): Table => [
  {
    l: "Changer le code PIN",
    words: PASSWORD,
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
  ...forAdults([
    {
      l: "Verrouiller automatiquement les catégories adultes",
      icon: "shield",
      on: S.lockAuto !== false,
      ok: lockAuto,
    },
    {
      l: "Catégories verrouillées",
      d: lockedNow(),
      icon: "layers",
      ok: lockCategories,
    },
    {
      k: "unlockMin",
      l: "Durée du déverrouillage",
      icon: "timer",
      of: numbers("unlockMin", [10, 30, 60, 120, 240], (n) => ({ l: `${n} minutes`, now: `${n} min` })),
    },
  ]),
  { l: "Code PIN oublié ?", icon: "info", words: PASSWORD, ok: forgotten },
];

/**
 * Can be a constant, as nothing in it depends on the state. `code` must be defined above it,
 * because it is called while the module loads.
 */
const UNPROTECTED: Row = {
  l: "Définir un code PIN",
  words: PASSWORD,
  d: "Protège les catégories verrouillées, le contenu adulte et la sortie du profil enfant",
  icon: "lock",
  ok: code(setupPin),
};

/** The switch of the children's mode. A child finds its way out there. */
export const kidsSwitch = (): Setting => ({
  k: "kidsMode",
  l: "Mode Enfants",
  icon: "star",
  d: opt("kidsMode")
    ? "Activé : seuls les dessins animés, films, séries et chaînes jeunesse sont affichés"
    : `Accueil et listes réservés au contenu jeunesse${pinSet() ? " ; pour en sortir, votre code PIN est demandé" : ""}`,
  on: opt("kidsMode"),
  ok: kidsMode,
});

/** What holds for children, as a parent who looks for their mode finds it. */
export const kidsRows = (): Table => [
  kidsSwitch(),
  !pinSet() && {
    l: "Créer un code PIN",
    words: PASSWORD,
    d: "Recommandé : empêche les enfants de quitter le Mode Enfants",
    icon: "lock",
    ok: code(setupPin),
  },
  ...(opt("kidsMode")
    ? [
        {
          l: "Limites (temps d'écran, coucher, âge)",
          d: "Quittez le Mode Enfants pour les modifier",
          icon: "clock",
        },
      ]
    : forAdults(LIMITS())),
];

/**
 * A function, because its texts and choices depend on options. `bedtime` adds its three rows only
 * while the curfew is on.
 */
const LIMITS = (): Table => [
  {
    k: "kidsMin",
    l: "Temps d'écran par jour",
    d: opt("kidsMin") ? `${opt("kidsMin")} minutes (30 min de plus avec le code PIN)` : "Illimité",
    icon: "clock",
    of: dayLimits(),
  },
  {
    k: "curfew",
    l: "Heure du coucher",
    icon: "moon",
    d: opt("curfew")
      ? `Pas de télévision de ${opt("curfewFrom")} à ${opt("curfewTo")}`
      : "Pas de télévision pendant la nuit",
  },
  ...bedtime("Heure du coucher pour tous les profils", "Coucher : à partir de", "Coucher : jusqu'à"),
  { k: "kidsAge", l: "Âge maximal des films et séries", icon: "shield", of: ages() },
];

/**
 * Stands outside `forAdults` because `manageProfiles` asks for the code itself; a second guard
 * could ask twice.
 */
const MANAGE: Row = {
  l: "Gérer les profils",
  d: "Renommer, avatar, profil enfant, verrouiller, supprimer",
  icon: "users",
  // Called without arguments on purpose: the first parameter is the profile to manage, and nothing
  // that a row may pass to `ok` should be taken for one.
  ok: () => manageProfiles(),
};

/** What parents decide. A child finds nothing there, but for the way back where there are only children. */
export const parentRows = (): Table =>
  kids()
    ? [mayManage() && MANAGE]
    : [
        MANAGE,
        ...forAdults([
          {
            k: "askProfile",
            l: "Demander le profil au démarrage",
            d: "« Qui regarde ? » à chaque ouverture",
            icon: "user",
          },
        ]),
        ...(pinSet() ? PROTECTED() : [UNPROTECTED]),
        ...forAdults([
          {
            k: "curfew",
            l: "Couvre-feu pour les profils Enfant",
            d: "Pas de télévision pendant la plage horaire choisie",
            icon: "moon",
          },
          ...bedtime("Couvre-feu pour tous les profils", "Couvre-feu : début", "Couvre-feu : fin"),
          {
            k: "kidsMin",
            l: "Temps d'écran par jour (profils enfant)",
            icon: "clock",
            of: dayLimits(),
          },
          {
            k: "kidsAge",
            l: "Âge maximal des films et séries (profils Enfant)",
            icon: "shield",
            of: ages(),
          },
        ]),
      ];
