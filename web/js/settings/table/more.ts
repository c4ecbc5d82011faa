/*
 * Declares seven settings sections as plain data: account, updates, statistics, shortcuts, help,
 * diagnosis and about. A row either names a stored setting by its `k`, gives a button something to
 * run, embeds a panel, or comes from `drawnBy`. The tables are built once, when the module loads,
 * so whatever depends on the device, the signed-in user or another setting is wrapped in a
 * function and worked out when that function is called. The sections leave the module only through
 * the ordered array exported at the end.
 */
import { cloud } from "../../devices";
import { opt } from "../../store";
import * as Actions from "../actions";
import { about, help, keys, log, usage } from "../panels";
import { drawnBy, type Section } from "../rows";
import { pc, phone, shell } from "../shell";

/**
 * The folder rows share the plain `pc` condition, so choosing, syncing and leaving the folder come
 * and go together. `Actions.syncFolder` is passed uncalled as `info`, which lets the folder be
 * read later instead of being fixed at load.
 */
const account: Section = {
  id: "account",
  icon: "users",
  title: "Compte",
  sub: "Reprises, chaînes récentes, dernière chaîne, favoris et listes sur tous vos appareils (PC, téléphone, tablette, TV).",
  groups: [
    {
      h: "Compte Google",
      rows: [
        drawnBy("cloud"),
        {
          k: "devName",
          label: "Nom de cet appareil",
          ph: "ex. PC du salon",
          desc: "Pour le reconnaître sur vos autres appareils.",
          // Asks for the user at each call, so the answer follows signing in and out. A value
          // taken here directly would keep the state the account had when the module loaded.
          when: () => cloud.user(),
        },
      ],
    },
    {
      h: "Ce que cet appareil reçoit",
      rows: [
        {
          k: "sy.fav",
          label: "Favoris et listes",
          desc: "Décoché : cet appareil garde ses propres favoris (les autres appareils ne perdent rien).",
        },
        {
          k: "sy.pos",
          label: "Reprises de lecture",
          desc: "Un film commencé ailleurs reprend ici au même endroit.",
        },
        {
          k: "sy.hist",
          label: "Chaînes récentes et dernière chaîne",
          desc: "Ce que vous avez regardé sur vos autres appareils.",
        },
        {
          k: "sy.ren",
          label: "Noms et catégories renommés",
          desc: "Les noms que vous avez donnés sur vos autres appareils.",
        },
      ],
    },
    {
      h: "Synchronisation par dossier",
      rows: [
        {
          label: "Dossier de synchronisation",
          btn: "Choisir…",
          run: Actions.chooseSyncFolder,
          info: Actions.syncFolder,
          desc: "Un dossier partagé entre vos PC, par exemple sur un disque en ligne : favoris, listes et reprises s'y rejoignent. Ne le partagez avec personne d'autre : les adresses des films commencés contiennent vos identifiants.",
          when: pc,
        },
        {
          label: "Synchroniser maintenant",
          btn: "Synchroniser",
          run: Actions.syncNow,
          desc: "Sans attendre la prochaine fois.",
          when: pc,
        },
        {
          label: "Désactiver la synchronisation",
          btn: "Désactiver",
          run: Actions.leaveSyncFolder,
          desc: "Ce qui est déjà sur cet appareil y reste.",
          when: pc,
        },
      ],
    },
    {
      h: "Avancé",
      rows: [
        {
          k: "gClient",
          label: "Identifiant client Google",
          ph: "000000000000-xxxx.apps.googleusercontent.com",
          desc: "Seulement pour utiliser votre propre projet Google Cloud.",
          adv: true,
          // Calls `pc` without arguments at the moment of asking. The secret below carries the
          // same condition because the two values go together: change both, or one half of the
          // pair could appear alone.
          when: () => pc(),
        },
        {
          k: "gSecret",
          label: "Secret client Google",
          ph: "GOCSPX-…",
          secret: true,
          desc: "Il va avec l'identifiant ci-dessus.",
          adv: true,
          // Must match the condition of the client identifier above. This row also sets `secret`,
          // which the identifier does not need.
          when: () => pc(),
        },
      ],
    },
  ],
};

/**
 * The beta switch is a stored setting, while the rest of the group comes from `drawnBy("upd")`.
 */
const update: Section = {
  id: "update",
  icon: "download",
  title: "Mises à jour",
  sub: "Nouvelles versions de Vyn TV publiées sur GitHub : automatique, me prévenir ou manuelle.",
  groups: [
    {
      h: "Mises à jour",
      rows: [
        drawnBy("upd"),
        {
          k: "updBeta",
          label: "Canal bêta",
          desc: "Recevoir aussi les versions d'essai, avant tout le monde (peuvent contenir des défauts). Désactivez pour revenir aux versions stables à la prochaine version.",
          adv: true,
          // Reads `updCheck` without calling it, so its mere presence is the condition. The
          // optional chaining gives undefined, hence false, where `appx` does not exist, instead
          // of throwing.
          when: () => globalThis.appx?.updCheck,
        },
      ],
    },
  ],
};

/**
 * The section id is "usage", not the variable's name, so a lookup by id has to use that.
 * `Actions.away` runs while this table is being built and its result becomes `run`; the inner
 * arrow keeps `shell.recapOpen` from being called at that point.
 */
const statistics: Section = {
  id: "usage",
  icon: "chart",
  title: "Statistiques",
  sub: "Ce que vous regardez – calculé et conservé uniquement sur cet appareil.",
  groups: [
    {
      h: "Utilisation",
      rows: [
        {
          k: "statsOn",
          label: "Enregistrer les statistiques d'utilisation",
          desc: "Le temps passé devant chaque chaîne, film et série.",
        },
        {
          label: "Mon année sur Vyn TV",
          btn: "Voir",
          run: Actions.away(() => shell.recapOpen()),
          desc: "Heures regardées, chaînes, films et séries préférés, jour favori… pour le profil actif.",
        },
        { panel: usage },
        {
          label: "Effacer les statistiques",
          btn: "Effacer",
          run: Actions.emptyStats,
          desc: "Le temps regardé repart de zéro.",
        },
        {
          k: "weekStat",
          label: "Temps regardé de la semaine sur l'Accueil",
          desc: "Discret, à côté de la date.",
        },
      ],
    },
  ],
};

/**
 * The phone condition sits on the row, not on the section, so the section stays in the exported
 * list on a phone even though its single row does not apply there.
 */
const shortcuts: Section = {
  id: "keys",
  icon: "kbd",
  title: "Raccourcis clavier",
  sub: "Pilotez tout au clavier.",
  groups: [{ h: "Lecteur", rows: [{ panel: keys, when: () => !phone() }] }],
};

/**
 * The panel row has neither label nor description, and the group heading is empty, so `words` is
 * the only text the row itself offers.
 */
const questions: Section = {
  id: "help",
  icon: "info",
  title: "Aide",
  sub: "Comment faire ? Réponses courtes aux questions les plus fréquentes.",
  groups: [{ h: "", rows: [{ panel: help, words: "aide questions comment faire" }] }],
};

/**
 * Mixes drawn rows, settings, buttons and a log panel. The panel address and key are separate
 * settings under `panelUrl` and `panelKey`, and the telemetry description depends on the first of
 * them.
 */
const diagnosis: Section = {
  id: "diag",
  icon: "shield",
  title: "Diagnostic",
  sub: "État du lecteur et journal des évènements.",
  groups: [
    {
      h: "D'où vient le problème ?",
      rows: [drawnBy("verdict")],
    },
    {
      h: "Rapports",
      rows: [
        drawnBy("reports"),
        {
          k: "telemetry",
          label: "Envoyer des diagnostics à Vyn TV PANEL",
          // Chooses the text from the address stored at the time of the call: with `panelUrl`
          // empty, it says that nothing is sent. A fixed string could not follow the address being
          // filled in further down the same group.
          desc: () =>
            opt("panelUrl")
              ? "Appareil, connexion, lecture, coupures et plantages, pour résoudre les problèmes à distance. Jamais vos identifiants."
              : "Rien n'est envoyé tant qu'aucune adresse n'est réglée.",
        },
        {
          k: "panelUrl",
          label: "Adresse de Vyn TV PANEL",
          ph: "https://…",
          desc: "Donnée par la personne qui vous aide à distance. Sans elle, rien n'est envoyé.",
          adv: true,
        },
        {
          k: "panelKey",
          label: "Clé de Vyn TV PANEL",
          ph: "Collez votre clé…",
          secret: true,
          desc: "Elle va avec l'adresse ci-dessus.",
          adv: true,
        },
      ],
    },
    {
      h: "Vérifications",
      rows: [
        {
          label: "Vérifier mon installation",
          btn: "Vérifier",
          // The arrow looks up `shell.selfTest` on `shell` when pressed and hands back its result.
          // None of the caller's arguments are passed on.
          run: () => shell.selfTest(),
          // Tests the global `android`, since no helper of that name is imported here. The Android
          // text adds Chromecast, voice and notifications; the remaining checks are named in both,
          // so edit the two strings together.
          desc: () =>
            globalThis.android
              ? "Contrôle tout en une fois : appareil, décodeurs vidéo, Chromecast, voix, notifications, réseau, vos sources (abonnement, connexions), guide, compte Google. Rapport à copier en un clic."
              : "Contrôle tout en une fois : appareil, décodeurs vidéo, réseau, vos sources (abonnement, connexions), guide, compte Google. Rapport à copier en un clic.",
        },
        {
          label: "Repérer les chaînes mortes",
          btn: "Vérifier",
          // Called directly, without the `Actions.away` wrapper used for the recap and the
          // shortcut help.
          run: () => shell.checkFavs(),
          desc: "Teste vos favoris, la catégorie affichée ou toutes les chaînes, et propose de masquer d'un coup celles qui ne répondent plus.",
        },
        {
          label: "Raccourcis clavier",
          btn: "Afficher / modifier",
          run: Actions.away(() => shell.openHelp()),
          desc: "Aussi avec F1 ou ?.",
          // Same condition as the keyboard panel in the shortcuts section; keep the two in step so
          // that a phone is offered neither.
          when: () => !phone(),
        },
      ],
    },
    {
      h: "Pourquoi ça coupe ?",
      rows: [
        drawnBy("health"),
        {
          label: "Signaler un problème",
          btn: "Envoyer",
          run: () => shell.report(),
          desc: "Prépare un rapport (version, réglages modifiés, coupures, derniers évènements) à m'envoyer pour corriger un problème. Aucun mot de passe n'y figure.",
        },
      ],
    },
    {
      h: "Informations",
      rows: [drawnBy("diag", true)],
    },
    { h: "Journal du lecteur", rows: [{ panel: log }] },
  ],
};

/**
 * Like the help section, it uses the "info" icon and a panel with its own `words`, so the id
 * "about" is what tells the two apart in code.
 */
const application: Section = {
  id: "about",
  icon: "info",
  title: "À propos",
  sub: "",
  groups: [{ h: "", rows: [{ panel: about, words: "à propos version" }] }],
};

/**
 * The array order is the order readers of this module receive. A new section must be added here
 * too, because the constants themselves are not exported.
 */
export default [account, update, statistics, shortcuts, questions, diagnosis, application];
