/*
 * Builds the table for playback: previews, live channels, sound, subtitles and what follows an
 * episode. It also holds RECO, the advised values, which the settings screen uses in three ways:
 * to mark a row whose value differs, to keep such a row in view even when it is an advanced one,
 * and to write them all back at once. A key added there therefore takes part in all three. The
 * table itself only describes rows; the small helpers before it turn numbers into the labels of
 * the choices, and the options, the subscription and the device decide which rows and texts
 * appear.
 */
import type { Options } from "../../js/store";
import { connLimit, opt } from "../data";
import { recOk } from "../rec";
import { numbers, type Table } from "../settingrows";
import { lowMem } from "../theme";
import { followTeams, systemSaver } from "./actions";

/* "Lecture": channels, films and series as they play. */

/** What most people do best with. */
export const RECO = {
  stability: "stable",
  xtFmt: "ts",
  zapFast: "off",
  tshift: true,
  normalize: "off",
  skip: 10,
  introSkip: 90,
  autoNext: true,
  tvAfr: "auto",
  tvPreview4k: false,
  tvAnim: "auto",
} as const satisfies Partial<Options>;

/**
 * The choices of the preferred audio language, given as they are to the "audioLang" row. The value
 * is what gets stored and the label is what is read, so a label can be reworded freely, while a
 * changed value would no longer match what a user has already chosen. "orig" is not a language
 * code like the others: it stands for the original language, whichever that is, and code that
 * reads the option has to treat it apart. The const assertion keeps the values as literal types
 * instead of plain strings.
 */
const LANGS = [
  { v: "fr", l: "Français" },
  { v: "en", l: "Anglais" },
  { v: "nl", l: "Néerlandais" },
  { v: "de", l: "Allemand" },
  { v: "es", l: "Espagnol" },
  { v: "it", l: "Italien" },
  { v: "ar", l: "Arabe" },
  { v: "pt", l: "Portugais" },
  { v: "orig", l: "Langue d'origine" },
] as const;

/** Sound behind the picture by so many ms, or before it. */
const DELAYS = [0, 50, 100, 150, 200, 300, 400, 500, -50, -100, -150, -200, -300];
/**
 * The sign picks the word and Math.abs then takes it out of the number, so that no minus is shown
 * beside a word that already says it. 150 gives "Le son est en retard de 150 ms", and -50 gives
 * "Le son est en avance de 50 ms". Zero is falsy and gets its own text, "Aucun décalage". The row
 * below stores each delay as text, "-50" for instance, while this function and the description
 * beside it work on the number, for which zero has to stay falsy.
 */
const delay = (ms: number): string =>
  ms ? `Le son est en ${ms > 0 ? "retard" : "avance"} de ${Math.abs(ms)} ms` : "Aucun décalage";

/**
 * Under a minute the seconds are told as they are; from 60 on they are split, and the remainder is
 * left out when it is zero. So 45 gives "Jusqu'à 45 s", 60 gives "Jusqu'à 1 min", 90 gives
 * "Jusqu'à 1 min 30" and 120 gives "Jusqu'à 2 min". A remainder below ten would get no leading
 * zero, which the offered lengths do not need. Zero does not come here: the row calls it
 * "Désactivé" and, as spreading 0 adds nothing, gives it no "now" text either.
 */
const intro = (s: number): string =>
  s < 60 ? `Jusqu'à ${s} s` : `Jusqu'à ${Math.floor(s / 60)} min${s % 60 ? ` ${s % 60}` : ""}`;

/**
 * Reads the options and the device at each call, so a table describes the moment it was built and
 * has to be built again after a change. The countdown row, for one, is there only while "autoNext"
 * is on, and turning that on brings it back at the next build. Some texts depend on the moment
 * too: the home preview has another description when the subscription allows a single connection,
 * and the 4K preview advises against itself only when it is on and the device is short of memory.
 */
export function playing(): Table {
  // Any of these may be absent, in a plain browser for example, which is why they are read with
  // optional chaining or tested before use. Without yt the three trailer rows disappear: the one
  // of the home page, the one of the title pages and the one for their sound. The rows for the
  // menu button, the search key and the system screensaver each depend on their own member of
  // appx. A host that offers voice but not menuVoice thus gets the second of the two microphone
  // rows and not the first.
  const { appx, yt, android } = globalThis;
  /** Only a real box has a screen and decoders of its own to choose. */
  const box = android?.env().sdk;
  // The order here is the order on the screen. A row under a failed condition leaves a falsy entry
  // in its place, so code that walks the raw table must expect entries that are no rows. Those
  // marked "adv" wait behind "Plus de réglages", unless their option is in RECO and has another
  // value: with "introSkip" at 120 instead of 90, its row is shown among the first. Under
  // "stability", "balanced" is offered only to those who already have it, so their present value
  // can be named without being proposed to others.
  return [
    {
      k: "tvPreview",
      l: "Aperçu vidéo dans Direct",
      d: "La chaîne sélectionnée se lance en petit dans le panneau de droite",
      icon: "tv",
    },
    {
      l: "Mes équipes (alertes sport)",
      d: opt("sportTeams").join(", ") || "Aucune",
      icon: "bell",
      adv: true,
      ok: followTeams,
    },
    {
      k: "cleanPoster",
      l: "Affiche officielle sur les fiches",
      d: "Remplace l'affiche du fournisseur (bandeaux « MULTI VFF »…) par l'affiche officielle quand elle existe",
      icon: "film",
      adv: true,
    },
    {
      k: "tvLiveGrid",
      l: "Direct en tuiles",
      d: "Chaînes en grandes tuiles (logo, programme, avancement) au lieu de la liste",
      icon: "grid",
      adv: true,
    },
    {
      k: "tvFeatured",
      l: "À la une sur l'accueil",
      d: "Sur la rangée du haut de l'accueil, le grand bandeau fait défiler les films et séries du moment",
      icon: "sparkles",
      adv: true,
    },
    {
      k: "tvCinema",
      l: "Soirée cinéma",
      d: "Pendant un film ou un épisode : aucun message ni alerte ne vient le couvrir",
      icon: "moon",
      adv: true,
    },
    appx?.menuVoice && {
      k: "tvMenuVoice",
      l: "Bouton Assistant / Menu : recherche vocale",
      d: "Activé : un appui lance la recherche vocale (le menu reste sur OK maintenu). Désactivé : le bouton ouvre le menu",
      icon: "mic",
      adv: true,
    },
    appx?.voice && {
      k: "tvVoiceKey",
      l: "Touche Rechercher : à la voix",
      d: "Activé : un appui, et Vyn TV vous écoute. Désactivé : un appui ouvre le clavier",
      icon: "mic",
      adv: true,
    },
    {
      k: "backPrev",
      l: "Touche Retour : chaîne précédente",
      d: "Pendant une chaîne : Retour revient à la chaîne d'avant ; Retour maintenu quitte le lecteur",
      icon: "back",
      adv: true,
    },
    {
      k: "tvNewGenres",
      l: "Nouveautés par genre dans Films et Séries",
      d: "« Nouveautés · Action », « Nouveautés · Comédie »… dans la liste des catégories (masquées par défaut)",
      icon: "layers",
      adv: true,
    },
    yt && {
      k: "tvHomeTrailer",
      l: "Bande-annonce en fond de l'accueil",
      d: "Après 4 s sur un film, sa bande-annonce passe sans le son derrière (déconseillé sur les petites box)",
      icon: "film",
      adv: true,
    },
    {
      k: "tvProgImg",
      l: "Image du programme sur les cartes de chaînes",
      d: "Quand le guide en fournit une ; sinon le logo",
      icon: "camera",
      adv: true,
    },
    {
      k: "tvHomePv",
      l: "Aperçu dans « Vos chaînes » (accueil)",
      d:
        connLimit() === 1
          ? "Votre abonnement n'a qu'une connexion : elle reste libre pour vos autres appareils"
          : "Arrêté une seconde sur une chaîne : elle se lance en petit, sans le son",
      icon: "play",
      adv: true,
    },
    { k: "tvPreviewSound", l: "Son de l'aperçu", icon: "vol", adv: true },
    {
      k: "tvPreview4k",
      l: "Aperçu des chaînes 4K / UHD",
      icon: "zap",
      d:
        opt("tvPreview4k") && lowMem()
          ? "Conseillé : désactivé sur ce boîtier (peu de mémoire) : aperçus plus rapides, moins de blocages"
          : "Désactivé par défaut : ces flux très lourds peuvent bloquer les petits boîtiers",
      adv: true,
    },
    box && {
      k: "tvAfr",
      l: "Fréquence de l'écran",
      icon: "monitor",
      of: [
        {
          v: "auto",
          l: "Automatique (recommandé)",
          d: "L'écran suit la vidéo : 50 Hz pour les chaînes européennes, 60 Hz pour le reste. Plus de saccades",
          now: "Automatique – suit la vidéo (50 / 60 Hz)",
        },
        {
          v: "50",
          l: "50 Hz",
          d: "Pendant la lecture (chaînes européennes)",
          now: "50 Hz pendant la lecture",
        },
        {
          v: "60",
          l: "60 Hz",
          d: "Pendant la lecture",
          now: "60 Hz pendant la lecture · conseillé : Automatique (les chaînes européennes en 25/50 i/s saccadent en 60 Hz)",
        },
        {
          v: "off",
          l: "Désactivée",
          d: "L'écran garde la fréquence du boîtier",
          now: "Désactivée (celle du boîtier)",
        },
      ],
    },
    appx?.saverSettings && {
      l: "Économiseur d'écran",
      d: "Vos affiches de films et séries quand la TV est inactive",
      icon: "film",
      ok: systemSaver,
    },
    {
      k: "tvStart",
      l: "Au démarrage",
      icon: "home",
      of: [
        { v: "home", l: "Ouvrir l'accueil" },
        { v: "live", l: "Ouvrir Direct" },
        { v: "last", l: "Reprendre la dernière chaîne", d: "Comme un décodeur TV" },
      ],
    },
    {
      k: "audioDesc",
      l: "Audiodescription",
      d: "Piste décrite pour les personnes malvoyantes, quand elle existe",
      icon: "phones",
      adv: true,
    },
    { k: "audioLang", l: "Langue audio préférée", icon: "vol", of: LANGS },
    box && {
      k: "tvDecoder",
      l: "Décodage vidéo",
      icon: "cpu",
      adv: true,
      of: [
        {
          v: "auto",
          l: "Automatique",
          d: "Décodeur du boîtier ; logiciel pour les chaînes qui le font échouer",
          now: "Automatique – le décodage logiciel prend le relais si une chaîne pose problème",
        },
        {
          v: "sw",
          l: "Logiciel",
          d: "Si des chaînes figent ou font planter le boîtier",
          now: "Logiciel (le plus compatible, plus lent)",
        },
      ],
    },
    {
      k: "stability",
      l: "Mémoire tampon",
      icon: "gauge",
      adv: true,
      of: [
        {
          v: "stable",
          l: "Confortable",
          d: "Plus de mémoire tampon : moins de coupures",
          now: "Confortable (moins de coupures)",
        },
        {
          v: "low",
          l: "Réduite",
          d: "Démarrage et zapping plus rapides",
          now: "Réduite (zapping plus rapide)",
        },
        {
          v: "latency",
          l: "Faible latence",
          d: "Au plus près du direct (sport) ; un peu plus sensible aux coupures",
          now: "Faible latence (sport, au plus près du direct)",
        },
        // A PC of the account may have set it.
        ...(opt("stability") === "balanced" ? [{ v: "balanced", l: "Équilibrée" } as const] : []),
      ],
    },
    {
      k: "zapFast",
      l: "Zapping instantané",
      icon: "zap",
      adv: true,
      of: [
        { v: "off", l: "Désactivé (recommandé)", d: "Une seule connexion : le plus stable" },
        {
          v: "auto",
          l: "Automatique",
          d: "Si votre abonnement autorise 3 connexions ou plus",
          now: "Automatique (abonnement à 3 connexions ou plus)",
        },
        { v: "on", l: "Toujours", d: "La chaîne suivante est préparée en silence (2e connexion)" },
      ],
    },
    {
      k: "tshift",
      l: "Pause du direct",
      d: "En pause, la chaîne reste gardée en mémoire jusqu'à 60 min : Lecture reprend là où vous étiez",
      icon: "pause",
    },
    recOk() && {
      k: "recPad",
      l: "Marge des enregistrements",
      icon: "rec",
      of: numbers("recPad", [0, 2, 5, 10, 15, 30], (n) =>
        n ? { l: `${n} minutes`, now: `${n} min avant et après chaque programme` } : { l: "Aucune" },
      ),
    },
    {
      k: "prefQuality",
      l: "Qualité proposée en premier",
      icon: "sliders",
      adv: true,
      of: [
        {
          v: "best",
          l: "La meilleure",
          d: "FHD au plus sur les boîtiers peu puissants",
          now: "La meilleure (sauf 4K sur les petits boîtiers)",
        },
        { v: "fhd", l: "Full HD maximum", d: "Moins de micro-coupures si la connexion est juste" },
        { v: "hd", l: "HD maximum", d: "Très économe", now: "HD maximum (connexion lente)" },
      ],
    },
    {
      k: "sdHide",
      l: "Masquer les versions SD",
      d: "Quand la même chaîne existe en HD ou mieux, au même programme",
      icon: "eyeoff",
      adv: true,
    },
    {
      k: "merge",
      l: "Chaînes en double (HD / FHD / 4K…)",
      icon: "layers",
      adv: true,
      of: [
        {
          v: "show",
          l: "Tout afficher",
          d: "HD, FHD et 4K visibles ; si le flux coupe, une autre version au même programme prend le relais",
          now: "Tout afficher, avec secours automatique",
        },
        {
          v: "hide",
          l: "Une seule ligne par chaîne (recommandé)",
          d: "Les versions au même programme sont regroupées (OK maintenu › Choisir la version)",
        },
        { v: "off", l: "Tout afficher, sans secours" },
      ],
    },
    {
      k: "xtFmt",
      l: "Format des chaînes (Xtream)",
      icon: "zap",
      adv: true,
      of: [
        {
          v: "ts",
          l: "MPEG-TS (.ts)",
          d: "Recommandé : le plus compatible",
          now: "MPEG-TS (.ts) – recommandé",
        },
        { v: "m3u8", l: "HLS (.m3u8)", d: "Si les chaînes coupent en .ts" },
      ],
    },
    {
      k: "skip",
      l: "Saut avant / arrière",
      icon: "fwd",
      adv: true,
      of: numbers("skip", [5, 10, 15, 30, 60], (n) => ({ l: `${n} secondes` })),
    },
    { k: "autoNext", l: "Épisode suivant automatique", icon: "fwd" },
    opt("autoNext") && {
      k: "nextCountdown",
      l: "Compte à rebours avant l'épisode suivant",
      d: "Pendant le générique de fin : OK le lance tout de suite, Retour l'annule",
      icon: "clock",
      adv: true,
    },
    yt && {
      k: "autoTrailer",
      l: "Bande-annonce en fond sur les fiches",
      d: "Avec le son, 5 secondes après l'ouverture d'une fiche de film ou de série",
      icon: "film",
    },
    yt && {
      k: "trailerMute",
      l: "Bande-annonce de fond sans le son",
      d: "Elle démarre muette ; le bouton « Son » de la fiche remet le son",
      icon: "mute",
    },
    {
      k: "introSkip",
      l: "Bouton « Passer l'intro » (séries)",
      icon: "fwd",
      adv: true,
      of: numbers("introSkip", [0, 45, 60, 90, 120], (n) => ({
        l: n ? intro(n) : "Désactivé",
        ...(n && { now: `Jusqu'à ${n} s` }),
      })),
    },
    {
      k: "avOffset",
      l: "Synchronisation du son",
      icon: "vol",
      of: DELAYS.map((ms) => ({
        v: String(ms),
        l: delay(ms),
        d: ms
          ? "Corrige une barre de son ou un casque Bluetooth décalé"
          : "Image et son se calent tout seuls",
      })),
    },
    {
      k: "normalize",
      l: "Son",
      icon: "vol",
      adv: true,
      of: [
        { v: "off", l: "Normal" },
        {
          v: "on",
          l: "Volume égalisé",
          d: "Écarts de volume entre chaînes et publicités réduits",
          now: "Volume égalisé (écarts de volume réduits)",
        },
        {
          v: "night",
          l: "Mode nuit",
          d: "Sons forts atténués, voix renforcées",
          now: "Mode nuit (sons forts atténués, voix renforcées)",
        },
        {
          v: "voice",
          l: "Dialogues renforcés",
          d: "Voix plus claires, musique et effets en retrait",
        },
      ],
    },
    {
      k: "vostFr",
      l: "Sous-titres FR auto (VOSTFR)",
      d: "Une version originale sous-titrée affiche d'office les sous-titres français",
      icon: "subs",
      adv: true,
    },
    {
      k: "subSize",
      l: "Taille des sous-titres",
      icon: "subs",
      of: numbers("subSize", [75, 100, 125, 150, 200], (n) => ({ l: `${n} %` })),
    },
  ];
}
