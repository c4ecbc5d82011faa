/*
 * Holds the fixed French texts of the settings: words for the search, questions with their
 * answers, and a list of keys. The search in view.ts hands SYNONYMS to findRows together with what
 * was typed and the searchable text of the rows. COMMON is spread first there, so an entry written
 * here replaces a common one of the same key. The keys of these entries are lower case and without
 * accents, and a value may hold several words between spaces. KEYS is plain text as well: a key
 * that the user reassigns through shortcuts.ts doesn't change what it says.
 */
import { canUpdate } from "../../common/care/updates";
import { COMMON } from "../lib/findrows";

/* What the settings have to say, apart from their rows. */

/** What people call things, and what the rows say instead. */
export const SYNONYMS: Readonly<Record<string, string>> = {
  ...COMMON,
  coupure: "stabilite tampon bascule",
  saccade: "stabilite tampon animations",
  langue: "audio sous-titres",
  mot: "pin code",
  parental: "enfant pin verrou",
  mise: "jour version",
  lent: "stabilite cache",
  enlever: "masquer retire supprim efface",
  retirer: "masquer supprim",
  supprimer: "efface vider masquer",
  effacer: "vider supprim",
  coupe: "coupure stabilite tampon",
  fige: "tampon blocage stabilite",
  bloque: "tampon blocage verrou",
  rame: "stabilite tampon animations cache",
  freeze: "tampon blocage",
  decale: "synchronisation decalage retard",
  levre: "synchronisation",
  entend: "dialogue volume son",
  muet: "son audio",
  muette: "son audio",
  image: "video ecran",
  agrandir: "taille",
  zoom: "taille format",
  ecriture: "texte police taille",
  lettre: "texte police taille",
  sombre: "theme fond nuit",
  noir: "theme fond bandes",
  blanc: "theme fond clair",
  clair: "theme fond",
  lumiere: "theme nuit",
  vo: "langue originale",
  vf: "langue francais",
  passe: "pin code mots",
  mdp: "passe code",
  adulte: "adult verrou",
  coucher: "couvre-feu",
  horaire: "couvre-feu decalage",
  heure: "couvre-feu decalage temps",
  demarrage: "ouverture lancer",
  ouvrir: "demarr",
  allumer: "demarr",
  sauver: "sauvegarde export",
  telephone: "telecommande mobile",
  touche: "raccourcis clavier",
  bug: "probleme diagnostic",
  panne: "probleme diagnostic",
  marche: "probleme aide",
  aide: "comment",
  abonnement: "source",
  compte: "source abonnement",
  alerte: "notification rappel prevenir",
  alarme: "rappel",
  synopsis: "resume",
  acteur: "photos",
  pub: "bande-annonce",
};

/**
 * One question of the help. An entry without a condition holds everywhere; one with a condition
 * carries a function, not a result, so whoever lists the answers has to call it and look only at
 * whether the result is truthy. It may return an object as well as a boolean.
 */
interface Answer {
  /**
   * Worded as a user would ask it, in a full sentence with its punctuation.
   */
  q: string;
  /**
   * Plain text, not markup: the arrows between menu names and the quotation marks are ordinary
   * characters, and no part of it is a link.
   */
  a: string;
  /** What it tells of isn't there yet while this is false. */
  when?(): unknown;
}

/**
 * The answers spell out the way through the menus, with the names of sections, rows and buttons
 * written by hand. Nothing ties them to the table of the settings, so renaming a section or a row
 * there means searching for its old name here too. The first answer, for example, names a section
 * and then the row to open in it.
 */
export const HELP: readonly Answer[] = [
  {
    q: "Comment ajouter mon abonnement ?",
    a: "Ouvrez Réglages › Sources et données › Gérer les sources. Choisissez Xtream, M3U ou Portail MAG, puis recopiez ce que votre fournisseur vous a envoyé.",
  },
  {
    q: "Une chaîne ne se lance pas. Que faire ?",
    a: "Clic droit (ou appui long) sur la chaîne › Choisir la version, et essayez une autre. Si aucune chaîne ne passe, Réglages › Réseau › Mon abonnement dit si votre compte est actif et combien d'appareils l'utilisent.",
  },
  {
    q: "Il n'y a pas de programme sous mes chaînes.",
    a: "Réglages › Chaînes et guide › Mettre à jour le guide. S'il ne manque que sur une chaîne : clic droit (ou appui long) dessus › Associer au guide.",
  },
  {
    q: "Comment garder mes chaînes préférées ?",
    a: "Cliquez sur l'étoile à côté de leur nom : elles sont dans l'onglet Favoris. Pour les ranger par thème, choisissez-y « Nouvelle liste » : l'étoile demande ensuite laquelle.",
  },
  {
    q: "Comment retrouver mes favoris et mes reprises sur un autre appareil ?",
    a: "Réglages › Compte : connectez le même compte Google sur chaque appareil.",
  },
  {
    q: "Comment enregistrer un programme ?",
    a: "Ouvrez le guide de la chaîne et cliquez sur le rond à côté du programme. Pour enregistrer tout de suite : clic droit (ou appui long) sur la chaîne › Enregistrer. Vyn TV doit rester ouvert.",
    // Wrapped in a function so that the global is read at each call and not once when the module
    // loads; a recorder that is set later still counts. It yields the object itself or undefined,
    // which is enough for a condition. The entry on updates passes canUpdate uncalled for the same
    // reason.
    when: () => globalThis.rec,
  },
  {
    q: "Comment reprendre un film ou un épisode ?",
    a: "Ouvrez sa fiche : le bouton « Reprendre » repart là où vous vous étiez arrêté.",
  },
  {
    q: "Comment protéger les enfants ?",
    a: "Réglages › Contenu et profils › Contrôle parental : créez un code PIN, puis un profil enfant dans Gérer les profils. Vous pouvez aussi y fixer un couvre-feu et un temps d'écran.",
  },
  {
    q: "Tout est trop petit, ou les couleurs ne me plaisent pas.",
    a: "Réglages › Apparence : la taille de l'interface, vingt-deux thèmes et vos propres couleurs.",
  },
  {
    q: "Comment mettre Vyn TV à jour ?",
    a: "Réglages › Mises à jour : l'application cherche les nouvelles versions et les installe quand vous le voulez.",
    when: canUpdate,
  },
  {
    q: "Comment signaler un problème ?",
    a: "Réglages › Diagnostic › Signaler un problème prépare un rapport. Aucun mot de passe n'y figure.",
  },
];

/** Keys, and what they do. Between " / " stand keys that do the same, or the opposite. */
export const KEYS: readonly (readonly [keys: string, does: string, when?: () => unknown])[] = [
  ["Espace / K", "Lecture / pause"],
  ["F ou double-clic", "Plein écran"],
  ["M", "Muet"],
  ["↑ / ↓", "Direct : chaîne précédente / suivante (films : volume)"],
  ["PgUp / PgDn", "Chaîne précédente / suivante"],
  ["0 … 9", "Saisir un numéro de chaîne"],
  ["L / Retour arrière", "Revenir à la chaîne précédente"],
  ["← / →", "Direct : volume ; films : reculer / avancer (Maj = ×3)"],
  ["+ / −", "Volume"],
  ["< / >", "Vitesse de lecture"],
  ["C", "Sous-titres"],
  ["Z", "Changer le format de l'image"],
  ["S", "Capture d'écran"],
  ["R", "Reconnecter le flux"],
  ["P", "Image dans l'image"],
  ["I", "Statistiques techniques / bandeau"],
  ["N", "Épisode suivant"],
  ["B / *", "Ajouter / retirer des favoris"],
  ["G", "Guide de la chaîne"],
  ["Ctrl + K", "Recherche globale et commandes"],
  ["/ ou Ctrl + F", "Filtrer la liste"],
  ["Ctrl + 1…6", "Accueil / Chaînes / Radio / Films / Séries / Favoris"],
  ["Ctrl + ,", "Ouvrir les réglages"],
  ["Échap", "Retour / fermer"],
  ["F11", "Plein écran de la fenêtre"],
  ["Molette sur la vidéo", "Volume"],
];
