/*
 * Declares the playback, stream and guide sections of the settings as data, with small functions
 * where a stored value needs formatting or has to act at once. A setting row names its key in `k`
 * and offers a switch, a list of value and label pairs, a range or a text field; button rows hold
 * a function in `run` instead. Functions given as `after` carry a change to the player or to
 * another setting, while `when`, `shown` and `show` decide on visibility and wording. The default
 * export fixes the order of the three sections.
 */
import { playing } from "../../playing";
import { asks } from "../../profiles";
import { S, setOpt } from "../../store";
import {
  checkGuide,
  emptyGuide,
  guideAge,
  hideChannels,
  linkLines,
  loadNewLink,
  reconnect,
} from "../actions";
import { pct, type Section, unit } from "../rows";
import { android, phone, shell } from "../shell";

/**
 * Shared by the sound offset and the sound mode. It takes no value, so `applyVolFx` has to find
 * the new setting by itself, which is why it belongs in `after`, once the choice has been made.
 * The player is looked up at each call, so a player replaced since load is still the one
 * addressed, but `playing.player` must exist by then.
 */
const soundFx = (): void => playing.player.applyVolFx();

/** A channel keeps its own pace. */
const speed = (rate: number): void => {
  // Both tests are needed: without an item there is nothing to speed up, and a live item must not
  // be touched. With a film playing, choosing 1.5 calls `shell.setSpeed(1.5)` immediately; with a
  // channel, or nothing playing, this function does nothing and the choice matters only as the
  // stored default.
  if (playing.player.item && !playing.player.live) shell.setSpeed(rate);
};

/**
 * Builds one choice, value first and label second. 100 gives "100" with "Le son est en retard de
 * 100 ms", -50 gives "-50" with "Le son est en avance de 50 ms", and 0 gives "0" with "Aucun
 * décalage". The sign picks the word and `Math.abs` keeps it out of the number. The value is a
 * string, unlike the numeric choices for skip length or speed, so code comparing or adding it must
 * allow for that.
 */
const delay = (ms: number): [string, string] => [
  String(ms),
  ms ? `Le son est en ${ms > 0 ? "retard" : "avance"} de ${Math.abs(ms)} ms` : "Aucun décalage",
];

/**
 * The three numbers of a range are lowest, highest and step. Units differ between rows: the volume
 * is a fraction from 0 to 1, shown through `pct`, whereas the subtitle size is stored as whole
 * percents from 60 to 200 and only gets a sign from `unit("%")`. In `introSkip`, 0 is a real
 * choice meaning disabled, so it must not be treated as a missing value. Figures written in
 * descriptions, such as 60 minutes of pause or 8 seconds of countdown, are plain text and do not
 * follow a change made where they are applied.
 */
const playback: Section = {
  id: "playback",
  icon: "monitor",
  // An unseen sign tells it from the button, which is another word in English.
  title: "Lecture\u2060",
  sub: "Audio, vidéo, sous-titres et commandes du lecteur.",
  groups: [
    {
      h: "Android",
      rows: [
        {
          k: "bgAudio",
          label: "Son en arrière-plan",
          of: [
            ["", "Non"],
            ["radio", "Radios seulement"],
            ["live", "Radios et chaînes en direct"],
            ["all", "Tout (aussi films et séries)"],
          ],
          desc: "Le son continue quand vous passez à une autre application ou éteignez l'écran.",
          when: android,
        },
        {
          k: "zapFast",
          label: "Zapping instantané",
          of: [
            ["off", "Désactivé (recommandé : le plus stable)"],
            ["auto", "Automatique (abonnement à 3 connexions ou plus)"],
            ["on", "Toujours"],
          ],
          desc: "La chaîne suivante est préparée en silence. Cela prend une deuxième connexion chez votre fournisseur.",
          when: android,
        },
        {
          k: "tshift",
          label: "Pause du direct",
          desc: "Pendant la pause, la chaîne continue d'être enregistrée en mémoire, jusqu'à 60 minutes.",
          when: android,
        },
        {
          k: "andEngine",
          label: "Lecteur vidéo",
          of: [
            ["native", "Lecteur Android – ExoPlayer (recommandé)"],
            ["web", "Lecteur de l'interface"],
          ],
          desc: "Le lecteur de l'appareil lit plus de formats et use moins la batterie.",
          adv: true,
          when: android,
        },
      ],
    },
    {
      h: "Audio",
      rows: [
        {
          k: "plOrient",
          label: "Orientation du lecteur",
          of: [
            ["auto", "Automatique (suit le téléphone)"],
            ["land", "Toujours en paysage"],
            ["user", "Selon le verrouillage de rotation d'Android"],
          ],
          desc: "Sens de l'écran pendant la lecture.",
          when: phone,
        },
        {
          k: "audioDesc",
          label: "Audiodescription",
          desc: "Choisit la piste qui décrit l'image, quand il y en a une.",
        },
        {
          k: "audioLang",
          label: "Langue audio préférée",
          of: [
            ["fr", "Français"],
            ["en", "Anglais"],
            ["es", "Espagnol"],
            ["de", "Allemand"],
            ["it", "Italien"],
            ["pt", "Portugais"],
            ["nl", "Néerlandais"],
            ["ar", "Arabe"],
            ["orig", "Version originale (1re piste)"],
          ],
          desc: "La langue choisie d'office quand une chaîne ou un film en propose plusieurs (VF, VO).",
        },
        {
          k: "nativeMkv",
          label: "Lire les fichiers MKV directement",
          desc: "Départ plus rapide. À couper si certains films restent noirs.",
          adv: true,
        },
        {
          k: "vodEngine",
          label: "Conversion audio des films",
          of: [
            ["always", "Instantanée (recommandé)"],
            ["auto", "Seulement si le son est muet"],
            ["never", "Désactivée"],
          ],
          desc: "Beaucoup de films ont un son (AC3, DTS) que les navigateurs ne savent pas lire.",
          adv: true,
          // Reads `tx` through `globalThis`, so a platform without it yields undefined rather than
          // a reference error. The value itself is returned, and its truthiness is what counts.
          // The neighbouring `nativeMkv` and `audioFix` rows have no such condition and so do not
          // depend on `tx`.
          when: () => globalThis.tx,
        },
        {
          k: "liveAudio",
          label: "Son des chaînes en direct (AC3 / DTS)",
          of: [
            ["auto", "Automatique (recommandé)"],
            ["always", "Toujours convertir"],
          ],
          desc: "Toujours convertir aide quand des chaînes restent sans son.",
          adv: true,
          // Live channels keep their conversion choice apart from films: this key accepts "auto"
          // and "always" but has no "never", which `vodEngine` does have. Code that handles both
          // keys cannot assume the same set of values.
          when: () => globalThis.tx,
        },
        {
          k: "audioFix",
          label: "Réparation automatique du son",
          desc: "Quand une image passe sans le son, Vyn TV le convertit tout seul.",
          adv: true,
        },
        {
          k: "surround",
          label: "Son 5.1",
          of: [
            ["stereo", "Stéréo (mixage)"],
            ["5.1", "Conserver le 5.1"],
          ],
          desc: "Gardez la stéréo pour un casque ou deux enceintes : les voix s'entendent mieux. Le 5.1 ne passe qu'avec « Son » sur « Normal ».",
          // The description ties this row to the "Son" row further down, where "Normal" is stored
          // as `normalize` = "off". Nothing in the table enforces that link: "5.1" can be chosen
          // together with "night", and both values are then stored. If the labels of that row
          // change, this text has to change with them.
          when: () => globalThis.tx,
        },
        {
          k: "avOffset",
          label: "Synchronisation du son",
          of: [0, 50, 100, 150, 200, 300, 400, 500, -50, -100, -150, -200, -300].map(delay),
          // The wording depends on the platform because the reach of the setting does: the Android
          // text promises channels and films alike, the other one limits late sound to films. The
          // test uses the global `android`, not the imported helper of the same name, which this
          // table uses for `when`. The offered offsets are uneven, from 300 ms early to 500 ms
          // late, and they come from the list above, so adding a number there is enough to get its
          // label.
          desc: () =>
            globalThis.android
              ? "Si le son ne colle pas aux lèvres (barre de son, casque Bluetooth) : s'applique tout de suite, chaînes et films."
              : "Si le son ne colle pas aux lèvres. Son en avance : corrigé partout. Son en retard : corrigé pour les films (en direct, l'ordinateur compense déjà le Bluetooth).",
          after: soundFx,
        },
        {
          k: "normalize",
          label: "Son",
          of: [
            ["off", "Normal"],
            ["on", "Égalisé"],
            ["night", "Mode nuit"],
            ["voice", "Dialogues renforcés"],
          ],
          desc: "Égalisé : le même volume d'une chaîne à l'autre. Mode nuit : les bruits forts sont adoucis. Dialogues renforcés : les voix ressortent.",
          after: soundFx,
        },
        {
          k: "vol",
          label: "Volume principal",
          range: [0, 1, 0.01],
          show: pct,
          desc: "Le même que celui du lecteur.",
          // Moving the slider also lifts the mute, otherwise a new volume could be set and still
          // not be heard. It happens whatever the value, so dragging down to 0 leaves `muted`
          // false with a volume of 0. The new volume is ignored here because storing it is not
          // this function's task.
          after: () => setOpt("muted", false),
        },
      ],
    },
    {
      h: "Sous-titres",
      rows: [
        {
          k: "subAuto",
          label: "Sous-titres automatiques",
          of: [
            ["off", "Désactivés"],
            ["fr", "Français"],
            ["en", "Anglais"],
            ["nl", "Néerlandais"],
            ["forced", "Forcés uniquement"],
          ],
          desc: "Affichés d'office quand ils existent. Forcés : seulement les passages en langue étrangère.",
        },
        {
          k: "subSize",
          label: "Taille des sous-titres",
          range: [60, 200, 10],
          show: unit("%"),
          desc: "Grandeur du texte sur l'image.",
        },
        { k: "subColor", label: "Couleur du texte", color: true, desc: "Blanc ou jaune se lisent le mieux." },
        {
          k: "subBg",
          label: "Fond",
          of: [
            ["dark", "Semi-transparent"],
            ["solid", "Noir plein"],
            ["none", "Aucun"],
          ],
          desc: "Derrière le texte des sous-titres.",
        },
        {
          k: "subPos",
          label: "Position",
          of: [
            ["bottom", "En bas"],
            ["top", "En haut"],
          ],
          desc: "Place des sous-titres sur l'image.",
        },
        {
          k: "osKey",
          label: "Clé API OpenSubtitles",
          ph: "Collez votre clé…",
          secret: true,
          desc: "Pour chercher des sous-titres en ligne depuis le menu des sous-titres, sur PC, téléphone et TV. Clé gratuite sur opensubtitles.com : votre profil, puis « API consumers ».",
          adv: true,
        },
      ],
    },
    {
      h: "Image et lecteur",
      rows: [
        {
          k: "stageVh",
          label: "Taille de la fenêtre vidéo",
          range: [45, 90, 1],
          show: unit("%"),
          desc: "Part de la hauteur de l'écran, à côté de la liste des chaînes.",
          adv: true,
        },
        {
          k: "aspect",
          label: "Format de l'image",
          of: [
            ["fit", "Ajuster"],
            ["fill", "Remplir (recadrer)"],
            ["stretch", "Étirer"],
            ["zoom", "Zoom 115 %"],
          ],
          desc: "Que faire des bandes noires autour de l'image.",
        },
        {
          k: "hdr",
          label: "Films HDR",
          of: [
            ["off", "Laisser tel quel"],
            ["convert", "Convertir en SDR"],
          ],
          desc: "À convertir si les couleurs sont ternes ou grises sur votre écran.",
          // Offered only where `tx` exists, like the sound conversion rows. The condition hides
          // the row but does not reset the setting, so a stored "convert" can remain on a device
          // where the row does not appear.
          when: () => globalThis.tx,
        },
        {
          k: "quality",
          label: "Qualité des chaînes (HLS)",
          of: [
            ["auto", "Automatique"],
            ["1080", "Limiter à 1080p"],
            ["720", "Limiter à 720p"],
            ["480", "Limiter à 480p"],
            ["max", "Toujours la plus haute"],
            ["min", "Toujours la plus basse"],
          ],
          desc: "Une qualité plus basse coupe moins avec une connexion lente.",
          adv: true,
        },
        {
          k: "banner",
          label: "Bandeau d'information au changement de chaîne",
          desc: "Nom de la chaîne et programme en cours, en bas de l'image.",
        },
        {
          k: "bannerSec",
          label: "Durée du bandeau",
          range: [2, 12, 1],
          show: unit("s"),
          desc: "Temps pendant lequel il reste affiché.",
        },
        {
          k: "liveSeek",
          label: "Pause et retour en arrière sur le direct",
          desc: "Une barre de lecture pour revoir les dernières minutes d'une chaîne.",
        },
        {
          k: "thumbs",
          label: "Miniatures sur la barre de lecture (films)",
          desc: "Une petite image du moment visé. Ouvre une connexion de plus chez votre fournisseur.",
          // Conditional on `tx`, and costly in another way: according to the description,
          // thumbnails open one more connection. That links this row to `maxConn` in the stream
          // section, whose text names thumbnails among the features that respect the limit. Keep
          // the two descriptions consistent.
          when: () => globalThis.tx,
        },
        {
          k: "osdSec",
          label: "Durée d'affichage des commandes",
          range: [2, 10, 1],
          show: unit("s"),
          desc: "Temps avant que les boutons du lecteur ne disparaissent.",
          adv: true,
        },
        {
          k: "keepAwake",
          label: "Empêcher la mise en veille pendant la lecture",
          desc: "L'écran ne s'éteint pas tant que quelque chose passe.",
        },
        {
          k: "hud",
          label: "Afficher les statistiques techniques",
          desc: "Débit, tampon et images perdues, en surimpression sur l'image.",
          adv: true,
        },
      ],
    },
    {
      h: "Films et séries",
      rows: [
        {
          k: "rememberPos",
          label: "Reprendre là où vous vous étiez arrêté",
          desc: "Un film ou un épisode commencé repart au même endroit.",
        },
        {
          k: "rememberTracks",
          label: "Mémoriser la piste audio et les sous-titres",
          desc: "Votre choix est gardé pour chaque chaîne, film et série.",
        },
        {
          k: "autoNext",
          label: "Épisode suivant automatique",
          desc: "Les épisodes s'enchaînent tout seuls.",
        },
        {
          k: "nextCountdown",
          label: "Compte à rebours avant l'épisode suivant",
          desc: "8 secondes pour annuler ou lancer tout de suite. Sert aussi pour la suite de la soirée.",
        },
        {
          k: "introSkip",
          label: "Bouton « Passer l'intro » (séries)",
          of: [
            [0, "Désactivé"],
            [45, "Jusqu'à 45 s"],
            [60, "Jusqu'à 1 min"],
            [90, "Jusqu'à 1 min 30"],
            [120, "Jusqu'à 2 min"],
          ],
          desc: "Saute le générique au début d'un épisode.",
        },
        {
          k: "skip",
          label: "Saut avant / arrière",
          of: [
            [5, "5 secondes"],
            [10, "10 secondes"],
            [15, "15 secondes"],
            [30, "30 secondes"],
            [60, "1 minute"],
          ],
          desc: "Ce que font les flèches et les boutons du lecteur.",
        },
        {
          k: "speed",
          label: "Vitesse de lecture par défaut",
          of: [
            [0.5, "0,5×"],
            [0.75, "0,75×"],
            [1, "Normale"],
            [1.25, "1,25×"],
            [1.5, "1,5×"],
            [2, "2×"],
          ],
          desc: "Films et séries, tout de suite et pour les suivants.",
          after: speed,
        },
        {
          k: "sleepAction",
          label: "Fin du minuteur de veille",
          of: [
            ["stop", "Arrêter la lecture"],
            ["quit", "Quitter l'application"],
          ],
          desc: "Ce qui se passe quand le minuteur du lecteur arrive à zéro.",
        },
      ],
    },
  ],
};

/**
 * The buffer profile list has no "latency" entry, so `shown` turns that stored value into "low"
 * for display; without it, such a value would match none of the three choices. The other values
 * pass through unchanged, and the stored one is not rewritten by this function. `backBuf` holds
 * seconds, so 1800 stands for 30 minutes. In `maxConn`, 0 means automatic rather than no
 * connection, and a limit test must treat it apart. `reconnect` is passed by reference, so it runs
 * on the button press and not while the table is built.
 */
const stream: Section = {
  id: "stream",
  icon: "pulse",
  title: "Flux et stabilité",
  sub: "Réglez la robustesse des chaînes en direct.",
  groups: [
    {
      h: "Profil",
      rows: [
        {
          k: "stability",
          label: "Mémoire tampon",
          of: [
            ["balanced", "Équilibré"],
            ["stable", "Stable (recommandé si ça coupe)"],
            ["low", "Faible latence (sport, au plus près du direct)"],
          ],
          // Televisions have two steps of it.
          shown: (v) => (v === "latency" ? "low" : v),
          desc: "Plus elle est grande, moins l'image se fige, et plus le direct a de retard.",
          adv: true,
        },
        {
          k: "backBuf",
          label: "Mémoire tampon conservée",
          of: [
            [60, "1 minute"],
            [120, "2 minutes"],
            [300, "5 minutes"],
            [600, "10 minutes"],
            [1800, "30 minutes"],
          ],
          desc: "Jusqu'où revenir en arrière sur le direct.",
          adv: true,
        },
      ],
    },
    {
      h: "Reconnexion automatique",
      rows: [
        {
          k: "stall",
          label: "Seuil de blocage",
          range: [4, 30, 1],
          show: unit("s"),
          desc: "Délai sans image avant de relancer le flux.",
          adv: true,
        },
        {
          k: "maxRetry",
          label: "Tentatives avant bascule",
          range: [3, 12, 1],
          desc: "Après la moitié des essais, le flux alternatif prend le relais s'il est activé.",
          adv: true,
        },
        {
          k: "infiniteRetry",
          label: "Réessayer sans limite",
          desc: "Continue d'essayer toutes les 15 s si le fournisseur est hors ligne.",
          adv: true,
        },
        {
          k: "adaptBuf",
          label: "Tampon renforcé sur les chaînes instables",
          desc: "Une chaîne qui coupe 3 fois dans la journée reçoit d'elle-même la plus grande mémoire tampon.",
          adv: true,
        },
        {
          k: "useAlt",
          label: "Utiliser le flux alternatif",
          desc: "Bascule automatique entre .m3u8 et .ts (comptes Xtream).",
          adv: true,
        },
        {
          label: "Reconnecter le flux en cours",
          btn: "Reconnecter",
          run: reconnect,
          desc: "Relance la chaîne ou le film qui passe.",
          adv: true,
        },
      ],
    },
    {
      h: "Versions d'une chaîne",
      rows: [
        {
          k: "sdHide",
          label: "Masquer les versions SD",
          desc: "Quand une chaîne existe aussi en meilleure qualité.",
        },
        {
          k: "merge",
          label: "Chaînes en double (HD / FHD / 4K…)",
          of: [
            ["show", "Tout afficher, avec bascule auto"],
            ["hide", "Une seule ligne par chaîne (recommandé)"],
            ["off", "Tout afficher, sans bascule"],
          ],
          desc: "Avec bascule, une autre version prend le relais quand la chaîne coupe.",
        },
        {
          k: "xtFmt",
          label: "Format préféré (Xtream)",
          of: [
            ["m3u8", "HLS (.m3u8)"],
            ["ts", "MPEG-TS (.ts)"],
          ],
          desc: "Essayez l'autre si vos chaînes coupent souvent.",
          adv: true,
        },
      ],
    },
    {
      h: "Connexions simultanées",
      rows: [
        {
          k: "maxConn",
          label: "Limite de votre abonnement",
          of: [
            [0, "Automatique"],
            [1, "1 connexion"],
            [2, "2 connexions"],
            [3, "3 connexions"],
            [4, "4 connexions"],
            [5, "5 connexions"],
          ],
          desc: "Automatique : lue dans votre compte Xtream. Les enregistrements, les miniatures et la multi-vue la respectent.",
          adv: true,
        },
        {
          k: "prefetch",
          label: "Préparer le film / l'épisode suivant",
          desc: "Il se lance plus vite.",
          adv: true,
          // Evaluated at each call rather than at load, so `tx` may be set after this module has
          // been read. Preparing the next film is independent of `zapFast`, which concerns the
          // next channel and has its own Android condition.
          when: () => globalThis.tx,
        },
      ],
    },
  ],
};

/**
 * The guide link row works in stages: `shown` prepares the stored text for the field, `check` gets
 * `linkLines` and `after` gets `loadNewLink`. Its condition lets the row through while no link is
 * stored, so a first one can be entered even when `asks("sources")` is true. Once a link exists,
 * the row applies only if `asks("sources")` is false. In `ei`, the numbers are hours between
 * updates, with 0 for disabled and 24 for daily. `late` is set on the hour offset alone among the
 * ranges in these sections.
 */
const guide: Section = {
  id: "guide",
  icon: "tv",
  title: "Chaînes et guide",
  sub: "Noms, tri, guide des programmes et rappels.",
  groups: [
    {
      h: "Chaînes",
      rows: [
        {
          label: "Masquer des chaînes ou des catégories",
          btn: "Choisir…",
          run: hideChannels,
          desc: "Cochez dans la liste ce que vous ne voulez plus voir. « Restaurer » le fait revenir.",
        },
        {
          k: "cleanNames",
          label: "Nettoyer les noms",
          desc: "Retire les codes que les fournisseurs ajoutent, comme « FR | » ou « HEVC ».",
        },
        {
          k: "sort",
          label: "Tri par défaut",
          of: [
            ["a", "A → Z"],
            ["z", "Z → A"],
            ["o", "Ordre du fournisseur"],
            ["n", "Nouveautés d'abord"],
          ],
          desc: "L'ordre des chaînes, des films et des séries.",
        },
      ],
    },
    {
      h: "Guide des programmes (EPG)",
      rows: [
        {
          k: "eu",
          label: "Lien du guide (XMLTV)",
          ph: "http://…/xmltv.php?…",
          desc: "Les guides des comptes Xtream sont chargés automatiquement ; ce lien est un guide supplémentaire.",
          // Several links can be stored with line breaks between them, and the field shows them on
          // one line. Each run of whitespace becomes a single space, so "one", two line breaks and
          // "two" appear as "one two". Only the displayed text changes; the stored value keeps its
          // breaks. A string is required here, even if empty, since `replace` is called on it
          // directly.
          shown: (links) => links.replace(/\s+/g, " "),
          check: linkLines,
          after: loadNewLink,
          // Many links hold the password of a subscription.
          when: () => !S.eu || !asks("sources"),
        },
        {
          k: "ei",
          label: "Mise à jour automatique",
          of: [
            [0, "Désactivée"],
            [1, "Toutes les heures"],
            [2, "Toutes les 2 h"],
            [4, "Toutes les 4 h"],
            [6, "Toutes les 6 h"],
            [12, "Toutes les 12 h"],
            [24, "Tous les jours"],
          ],
          desc: "Le guide se recharge en arrière-plan.",
        },
        {
          label: "Synchroniser le guide avec mon fournisseur",
          btn: "Vérifier",
          run: checkGuide,
          desc: "Compare le guide avec ce que votre fournisseur annonce, et corrige les heures et les chaînes mal associées. Se fait aussi seul après chaque mise à jour.",
        },
        {
          k: "epgOffset",
          label: "Décalage horaire du guide",
          range: [-12, 12, 1],
          // Adds a plus sign for positive offsets only, as a negative number already carries its
          // minus: 2 gives "+2 h", -3 gives "-3 h" and 0 gives "0 h". The sign matters because the
          // range runs both ways from 0, which the description reserves for the automatic offset.
          show: (h) => `${h > 0 ? "+" : ""}${h} h`,
          late: true,
          desc: "0 = automatique (vérifié avec votre fournisseur). Sinon, décalage choisi à la main.",
        },
        {
          k: "epgMatch",
          label: "Associer les chaînes sans identifiant par leur nom",
          desc: "Plus de chaînes ont un programme.",
          adv: true,
        },
        {
          k: "epgShort",
          label: "Guide à la demande (Xtream)",
          desc: "Demande au fournisseur le programme des chaînes que le guide ne connaît pas.",
          adv: true,
        },
        {
          label: "Mettre à jour le guide",
          btn: "Mettre à jour",
          // The arrow is needed to pass "manual", which tells `refreshEPG` how it was started, and
          // it keeps out anything the caller might hand to `run`. Writing the call without the
          // arrow would refresh the guide as soon as the module loads. `guideAge`, by contrast, is
          // passed uncalled, so the age can be read again after a refresh.
          run: () => shell.refreshEPG("manual"),
          info: guideAge,
          desc: "Recharge tous les guides maintenant.",
        },
        {
          label: "Vider le guide",
          btn: "Vider",
          run: emptyGuide,
          desc: "Les programmes reviennent à la prochaine mise à jour.",
        },
      ],
    },
    {
      h: "Rappels de programmes",
      rows: [
        {
          k: "remindOn",
          label: "Notifications de rappel",
          desc: "Vous prévient quand un programme marqué d'une cloche va commencer.",
        },
        {
          k: "remindLead",
          label: "Prévenir avant le début",
          of: [
            [1, "1 minute"],
            [2, "2 minutes"],
            [5, "5 minutes"],
            [10, "10 minutes"],
            [15, "15 minutes"],
          ],
          desc: "Combien de temps avant le programme.",
        },
      ],
    },
  ],
};

/**
 * The order here is the order in which the sections are handed out, whatever their order of
 * declaration. Code outside can tell them apart by `id`, since the constant names stay private to
 * the module.
 */
export default [playback, stream, guide];
