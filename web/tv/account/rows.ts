/*
 * Gives the settings their account rows, drawn from `SY.status`. While that is unknown,
 * `accountRows` returns a loading row and starts `ask`, whose `tell("account")` lets the rows be
 * drawn again with the answer. Afterwards the table is the one for a signed-in or a signed-out
 * television. The actions behind the rows either change options here or hand over to `./join` and
 * `../sync`.
 */
import { tell } from "../../js/changes";
import { shownName } from "../../js/lib/profile";
import { dtFr, html } from "../../js/util";
import { opt, saveNow, setOpt } from "../data";
import { cur, mayDo, profiles } from "../profiles";
import { put, type Table } from "../settingrows";
import { forgetLocalMarks, SY, syncNow, syncStatus } from "../sync";
import { confirm, input } from "../ui";
import { googleSignIn, pickProfile, signOut, whose } from "./join";

/* The account among the settings. */

let asking = false;
/** Asks how the account stands, and has the rows drawn with the answer. */
async function ask(): Promise<void> {
  // Rows may be drawn several times before the answer comes; one question at a time is enough.
  if (asking) return;
  asking = true;
  // Without an answer nothing is told: rows drawn again with the status still unknown would lead
  // straight back here.
  if (await syncStatus()) tell("account");
  asking = false;
}

function lastRun(): string {
  // An error takes the place of the time. Without one, the time in `SY.last` comes first, then the
  // one that the status reports.
  if (SY.err) return `Dernière erreur : ${SY.err}`;
  const last = SY.last || SY.status?.last;
  return last
    ? `Dernière synchronisation : ${dtFr(last)}`
    : "Automatique : au démarrage, au retour, après chaque lecture et toutes les 2 min";
}

async function takeAll(): Promise<void> {
  const sure = await confirm(
    "Tout récupérer depuis mon compte ?",
    "Sources, réglages, listes, favoris, éléments masqués et rappels : la version du compte remplace celle de cette TV quand elles diffèrent.",
    "Récupérer",
    "Annuler",
    true,
  );
  // The permission is asked only after a yes, so whoever cancels isn't bothered with it.
  if (!sure || !(await mayDo("takeAll"))) return;
  // Has to come before the run, which is to start with the local marks already gone.
  forgetLocalMarks();
  await syncNow(true);
}

async function rename(): Promise<void> {
  const name = await input({ label: "Nom de cette TV", value: opt("devName") });
  // Null leaves the name alone, while an emptied field is stored and brings back the explanatory
  // text in the row. Spaces go before the cut: 3 spaces and 40 letters keep all 40 letters.
  if (name !== null) put("devName", name.trim().slice(0, 40));
}

/**
 * The option is a refusal, so the row reads the other way round: `gNever` true shows "Non", and
 * `invite` then returns at once.
 */
function invitations(): void {
  void setOpt("gNever", !opt("gNever"));
  saveNow();
}

/**
 * `configured` left undefined counts as unavailable: the row then has no `ok` and only explains
 * why.
 */
const signedOut = (configured?: boolean): Table => [
  {
    l: "Un compte Google pour tous vos appareils",
    d: "Reprenez un film, une série ou une chaîne là où vous en étiez, sur la TV, le téléphone, la tablette ou le PC. Le suivi est rangé dans votre Google Drive (dossier caché réservé à Vyn TV). Vos sources et réglages arrivent aussi : rien à ressaisir.",
    icon: "info",
  },
  configured
    ? {
        l: "Se connecter avec Google",
        d: whose(),
        icon: "user",
        ok: googleSignIn,
      }
    : {
        l: "Connexion Google indisponible",
        d: "Google Play services est absent de ce boîtier (appareil non certifié Android TV)",
        icon: "warn",
      },
  {
    l: "Proposer la connexion au démarrage",
    d: opt("gNever") ? "Non (« Ne plus demander » choisi)" : "Oui",
    icon: "bell",
    ok: invitations,
  },
];

/**
 * With a single profile, the row of the followed profile is false instead of a row.
 */
const signedIn = (email = "Compte Google"): Table => [
  {
    l: "Connecté",
    d: `${email} · reprises, favoris, listes, éléments masqués, sources, réglages et rappels suivent sur le PC, le téléphone et la tablette`,
    icon: "user",
  },
  { l: "Synchroniser maintenant", d: lastRun(), icon: "refresh", ok: () => syncNow(true) },
  profiles().length > 1 && {
    l: `Profil suivi : ${shownName(cur())}`,
    d: "Profil de la version PC dont la TV reprend les données",
    icon: "users",
    // Wrapped so that no argument given to `ok` lands in `once`, which would skip the question for
    // whoever has already answered it.
    ok: () => pickProfile(),
  },
  {
    l: "Nom de cette TV",
    d: opt("devName")
      ? html`<span translate="no">${opt("devName")}</span>`
      : "Pour la reconnaître sur vos autres appareils",
    icon: "tv",
    ok: rename,
  },
  {
    k: "syncSrcs",
    l: "Synchroniser mes sources",
    d: "Comptes et listes ajoutés sur un appareil arrivent sur les autres (mots de passe chiffrés)",
    icon: "db",
  },
  {
    k: "syncMsgs",
    l: "Messages du compte Google",
    d: "Désactivés par défaut : « regardée sur un autre appareil », « source ajoutée / retirée »",
    icon: "bell",
    adv: true,
  },
  {
    k: "syncSet",
    l: "Synchroniser mes réglages",
    d: "Langue audio, sauts, épisode suivant, guide…",
    icon: "sliders",
  },
  {
    k: "syncLook",
    l: "Même apparence sur toutes mes TV",
    d: "Thème, couleur, taille du texte et style de sélection",
    icon: "palette",
  },
  {
    l: "Tout récupérer depuis mon compte",
    d: "La version de votre compte remplace celle de cette TV quand elles diffèrent",
    icon: "download",
    ok: takeAll,
  },
  { l: "Se déconnecter", d: "Les données restent sur cet appareil", icon: "x", ok: signOut },
];

export function accountRows(): Table {
  const { status } = SY;
  if (status) return status.signedIn ? signedIn(status.email) : signedOut(status.configured);
  // Not awaited, since the caller needs rows now; the loading row stands in until the answer is
  // told.
  void ask();
  return [{ l: "Chargement…", icon: "clock" }];
}
