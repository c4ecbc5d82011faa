/*
 * Describes, as plain data, five sections of the settings: content and parental control,
 * recordings, network, the application itself, and the user's data. Nothing is drawn or stored
 * while the table is built. A row names an option by `k`, an action by `run` or a part that draws
 * itself by `panel`, and its functions wait for whoever reads the table. The arrays are made once,
 * when the module loads, so what depends on the shell, the profile or the host stands inside
 * functions and is looked up when they are called. `when` decides whether a row is there at all,
 * and `run` may then rely on what `when` has tested.
 */
import * as Backups from "../../backups";
import { catalogue } from "../../catalogue";
import { traktImport } from "../../extras/trakt";
import * as Profiles from "../../profiles";
import { chooseFolder } from "../../recui";
import { s } from "../../util";
import * as Actions from "../actions";
import { images, recFolder } from "../facts";
import { counts, pin } from "../panels";
import { drawnBy, type Section } from "../rows";
import { android, ownWindow, phone, shell } from "../shell";

/** Children take no passwords away, and bring no other limits. */
const isAdult = (): boolean => !Profiles.kids();
/** For what has recordings removed. */
const removing = {
  // Both conditions must hold: a grown-up profile, and a host that can record. The object is
  // spread into the rows `recKeepDays` and `recMaxGB`, so a change here reaches both of them. A
  // row that spreads it must not set a `when` of its own after it, as that would replace this one.
  when: () => isAdult() && globalThis.rec,
  // Hiding the row is one step and this is the second: the chosen number is stored only if
  // `mayFiles` resolves to something truthy. With 30 chosen, the result is 30 after a yes and
  // undefined after a no, and undefined leaves the stored value as it was. The wait is needed
  // because the answer comes as a promise; without `await` the promise itself would count as a
  // yes.
  check: async (v: number) => ((await Profiles.mayFiles()) ? v : undefined),
};

/**
 * A row with `k` and neither choices, a range, a placeholder nor a colour is a switch, and the
 * type of the option in `Values` allows that only for booleans. In the pairs of `of`, the first
 * part is stored and the second is read by the user: "1 h 30" of `kidsMin` stores 90, the minutes,
 * and 0 stands for no limit. `parental` asks for the code before the change, while `check` may
 * still refuse or replace the value, as with the two hours of the curfew. A new option that
 * loosens a limit for children needs `parental` as well.
 */
const content: Section = {
  id: "content",
  icon: "shield",
  title: "Contenu et profils",
  sub: "Fiches détaillées, code PIN et profils.",
  groups: [
    {
      h: "Fiches films et séries (TMDB)",
      rows: [
        {
          k: "cleanPoster",
          label: "Affiche officielle sur les fiches",
          desc: "À la place de celle de votre fournisseur, souvent floue ou couverte de texte.",
        },
        {
          k: "castPhotos",
          label: "Photos des acteurs sur les fiches",
          desc: "Avec le nom de leur personnage.",
        },
        {
          k: "autoTrailer",
          label: "Bande-annonce en fond sur les fiches",
          desc: "Elle démarre avec le son 5 secondes après l'ouverture de la fiche d'un film ou d'une série, jamais pendant une lecture.",
        },
        {
          k: "trailerMute",
          label: "Bande-annonce de fond sans le son",
          desc: "Les images seulement.",
        },
        {
          k: "autoSyn",
          label: "Chercher les résumés manquants",
          desc: "Sur TMDB si vous avez une clé, et sans clé sur iTunes, Allociné, Wikipédia et d'autres sites.",
        },
        {
          k: "bgSyn",
          label: "Préparer les résumés en arrière-plan",
          desc: "Pour vos favoris, vos reprises et les nouveautés : une demande toutes les quelques secondes, 150 au plus par ouverture de Vyn TV.",
          adv: true,
        },
        {
          k: "tmdb",
          label: "Clé API TMDB",
          ph: "Collez votre clé…",
          secret: true,
          desc: "Ajoute résumés, notes, genres et affiches. Clé gratuite sur themoviedb.org : paramètres du compte, API, clé « v3 ».",
          // The ages of titles are known by it.
          parental: true,
        },
        {
          k: "tmdbMode",
          label: "Utilisation de TMDB",
          of: [
            ["off", "Désactivé"],
            ["missing", "Compléter ce qui manque chez le fournisseur"],
            ["always", "Toujours préférer TMDB"],
          ],
          desc: "D'où viennent les textes des fiches.",
          adv: true,
        },
        {
          k: "traktId",
          label: "Trakt : identifiant de l'application (Client ID)",
          ph: "Client ID…",
          desc: "Créez une application dans les réglages « API Apps » de Trakt, avec l'adresse de redirection « urn:ietf:wg:oauth:2.0:oob ». Ce que vous regardez va dans votre historique Trakt, et votre liste Trakt arrive dans « À voir plus tard ».",
          adv: true,
        },
        {
          k: "traktSecret",
          label: "Trakt : secret de l'application (Client Secret)",
          ph: "Client Secret…",
          secret: true,
          desc: "Il se trouve à côté de l'identifiant.",
          adv: true,
        },
        {
          label: "Compte Trakt",
          btn: "Connecter / déconnecter",
          run: Actions.trakt,
          info: Actions.traktState,
          desc: "Vous entrez un code sur la page d'activation de Trakt.",
        },
        {
          label: "Importer ma liste « à voir » de Trakt",
          btn: "Importer",
          // `run` is called without arguments, so the `true` has to be bound here. Handing over
          // `traktImport` itself would start it without that flag.
          run: () => traktImport(true),
          desc: "Ajoute à « À voir plus tard » les films et séries de cette liste que votre fournisseur propose. Se fait aussi seul toutes les 6 heures.",
        },
        {
          label: "Tester la clé",
          btn: "Tester",
          run: Actions.testTmdb,
          desc: "Dit si TMDB accepte la clé ci-dessus.",
          adv: true,
        },
      ],
    },
    {
      h: "Versions et suggestions",
      rows: [
        {
          k: "mergeVod",
          label: "Regrouper les versions d'un même film ou d'une même série",
          desc: "Une seule affiche pour les copies en double (VF, VOSTFR, 4K…). La fiche permet d'en changer.",
        },
        {
          k: "dataSaver",
          label: "Économie de données mobiles",
          desc: "En 4G / 5G : version Full HD ou HD au lieu de la 4K (même programme), et guide mis à jour une fois par jour au plus.",
          when: phone,
        },
        {
          k: "prefQuality",
          label: "Qualité proposée en premier",
          of: [
            ["best", "La meilleure qualité"],
            ["fhd", "Full HD maximum (connexion plus lente)"],
            ["hd", "HD maximum (très économe)"],
          ],
          desc: "Quand une chaîne ou un film existe en plusieurs versions.",
        },
        {
          k: "epAlerts",
          label: "Prévenir des nouveaux épisodes de mes séries favorites",
          desc: "Vérification toutes les 6 heures (comptes Xtream).",
        },
        {
          k: "discreet",
          label: "Mode discret",
          desc: "Masque « Continuer à regarder », « Récemment regardé » et les suggestions sur l'accueil.",
        },
      ],
    },
    {
      h: "Contrôle parental",
      rows: [
        { panel: pin, words: "Code PIN mot de passe oublié" },
        {
          k: "lockStart",
          label: "Verrouiller l'application au démarrage",
          desc: "Demande le code PIN à chaque ouverture (un code PIN doit être défini).",
          parental: true,
          check: Actions.needsPin,
        },
        {
          k: "curfew",
          label: "Couvre-feu pour les profils Enfant",
          desc: "La lecture s'arrête pendant la plage horaire ; un adulte peut continuer avec le code PIN.",
          parental: true,
        },
        {
          k: "curfewFrom",
          label: "Couvre-feu : début",
          ph: "21:00",
          desc: "L'heure du coucher.",
          parental: true,
          check: Actions.time,
        },
        {
          k: "curfewTo",
          label: "Couvre-feu : fin",
          ph: "07:00",
          desc: "L'heure à laquelle la télévision revient.",
          parental: true,
          check: Actions.time,
        },
        {
          k: "kidsMin",
          label: "Temps d'écran par jour (profils Enfant)",
          of: [
            [0, "Illimité"],
            [30, "30 minutes"],
            [60, "1 heure"],
            [90, "1 h 30"],
            [120, "2 heures"],
            [180, "3 heures"],
          ],
          desc: "Ensuite la lecture s'arrête jusqu'au lendemain. Un adulte peut accorder 30 minutes de plus avec le code PIN.",
          parental: true,
        },
        {
          k: "kidsAge",
          label: "Âge maximal des films et séries (profils Enfant)",
          of: [
            [0, "Pas de limite"],
            [6, "Tous publics / 6 ans"],
            [10, "10 ans"],
            [12, "12 ans"],
            [16, "16 ans"],
          ],
          desc: "D'après la classification de TMDB (clé gratuite nécessaire). Un titre pour plus grands demande le code PIN.",
          parental: true,
        },
        {
          k: "bioPin",
          label: "Empreinte digitale à la place du code PIN",
          desc: "Ou le visage, selon l'appareil. Le code reste possible.",
          parental: true,
          // `android()` is true on phones and on Android televisions alike, so it is the presence
          // of `bioAsk` that settles whether the device can ask for a fingerprint. Elsewhere the
          // first test already ends the matter.
          when: () => android() && globalThis.appx?.bioAsk,
        },
        {
          k: "lockAuto",
          label: "Verrouiller automatiquement les catégories adultes",
          desc: "Détectées d'après leur nom (XXX, adult, 18+…). Un code PIN est nécessaire pour les ouvrir.",
          parental: true,
        },
        {
          k: "unlockMin",
          label: "Durée du déverrouillage",
          of: [
            [5, "5 minutes"],
            [15, "15 minutes"],
            [30, "30 minutes"],
            [60, "1 heure"],
            [240, "4 heures"],
          ],
          desc: "Après le code PIN, le contenu protégé reste ouvert pendant ce temps.",
          parental: true,
        },
        {
          label: "Catégories verrouillées manuellement",
          btn: "Tout déverrouiller",
          run: Actions.unlockGroups,
          info: Actions.lockedGroups,
        },
      ],
    },
    {
      h: "Profils",
      rows: [
        {
          label: "Gérer les profils",
          btn: "Ouvrir…",
          run: Actions.away(Profiles.open),
          desc: "Chacun a ses favoris, ses reprises et son historique.",
        },
      ],
    },
  ],
};

/**
 * Each row of this section needs `globalThis.rec`, directly or through `removing`, so without it
 * no row is left. Those that choose the folder or have files removed want a grown-up profile
 * besides. The units differ from row to row and stand only in the labels: `pad` counts minutes,
 * `recMax` hours, `recKeepDays` days and `recMaxGB` gigabytes, so 24 in `recMax` is a whole day.
 * In `pad`, `recKeepDays` and `recMaxGB` a 0 switches the matter off, whereas `recMax` offers no
 * such choice and starts at 1.
 */
const rec: Section = {
  id: "rec",
  icon: "rec",
  title: "Enregistrements",
  sub: "Dossier, durée et séries.",
  groups: [
    {
      h: "Enregistrement",
      rows: [
        {
          label: "Dossier des enregistrements",
          btn: "Choisir…",
          run: chooseFolder,
          info: recFolder,
          desc: "Là où vont les enregistrements et les téléchargements.",
          // The same two conditions as in `removing`, written out because this row is an action:
          // it stores no value of an option, so a `check` would have no place in it.
          when: () => isAdult() && globalThis.rec,
        },
        {
          k: "pad",
          label: "Marge par défaut",
          of: [
            [0, "Aucune"],
            [2, "2 minutes"],
            [5, "5 minutes"],
            [10, "10 minutes"],
          ],
          desc: "Démarre plus tôt et termine plus tard que le programme.",
          adv: true,
          // `rec` is read anew with each call. Were it copied into a constant at the top of the
          // module, a host that sets it later would never get the row.
          when: () => globalThis.rec,
        },
        {
          k: "recMax",
          label: "Durée maximale",
          of: [
            [1, "1 heure"],
            [2, "2 heures"],
            [4, "4 heures"],
            [6, "6 heures"],
            [12, "12 heures"],
            [24, "24 heures"],
          ],
          desc: "Arrêt automatique des enregistrements manuels.",
          // The profile plays no part here, unlike in the two rows that follow: this limit ends a
          // recording and removes no file.
          when: () => globalThis.rec,
        },
        {
          k: "recKeepDays",
          label: "Supprimer les anciens enregistrements",
          of: [
            [0, "Jamais"],
            [7, "Après 7 jours"],
            [14, "Après 14 jours"],
            [30, "Après 30 jours"],
            [90, "Après 90 jours"],
          ],
          desc: "Les fichiers plus vieux sont mis à la corbeille (jamais ceux en cours).",
          ...removing,
        },
        {
          k: "recMaxGB",
          label: "Taille maximale de la bibliothèque",
          of: [
            [0, "Illimitée"],
            [20, "20 Go"],
            [50, "50 Go"],
            [100, "100 Go"],
            [250, "250 Go"],
            [500, "500 Go"],
          ],
          desc: "Au-delà, les plus anciens enregistrements sont mis à la corbeille.",
          ...removing,
        },
        {
          k: "recMp4",
          label: "Convertir en MP4 à la fin",
          desc: "Sans perte de qualité ; le fichier .ts d'origine est conservé.",
          adv: true,
          // Being able to record is not enough, as converting is a separate function of the host.
          // The `?.` keeps the question from throwing where there is no `rec` at all; the row is
          // then simply absent.
          when: () => globalThis.rec?.convert,
        },
        {
          label: "Programmation, séries et bibliothèque",
          btn: "Ouvrir…",
          run: Actions.away(() => shell.openPlan()),
          desc: "Ce qui est enregistré, ce qui le sera, et vos fichiers.",
          // The planner belongs to recording and goes with it. `openPlan` itself sits in an inner
          // arrow function because `Actions.away` runs while the table is being built, when
          // `shell` may not have been set by `use` yet.
          when: () => globalThis.rec,
        },
      ],
    },
  ],
};

/**
 * Rows that belong together are not tied to each other by code: `uaCustom` and `proxyHost` have no
 * `when`, so they stay listed with the technical settings even if "custom" is not the choice above
 * them. Only their descriptions tell the user when they count. The address of the proxy carries
 * `act`, so a child needs an adult both to see it and to change it. In `imgMaxMB` the stored
 * number is in megabytes whatever the label says: "1,5 Go" stores 1500. The rows for images,
 * remote control and casting each ask for the host function that they depend on.
 */
const net: Section = {
  id: "net",
  icon: "globe",
  title: "Réseau",
  sub: "Identification, proxy, images, télécommande et diffusion.",
  groups: [
    {
      h: "Identification auprès du fournisseur",
      rows: [
        {
          k: "ua",
          label: "User-Agent",
          of: [
            ["chrome", "Chrome (par défaut)"],
            ["vlc", "VLC"],
            ["kodi", "Kodi"],
            ["smarters", "IPTV Smarters"],
            ["okhttp", "OkHttp (applications Android)"],
            ["custom", "Personnalisé…"],
          ],
          desc: "Sous quel nom Vyn TV se présente. Certains fournisseurs n'acceptent que certaines applications.",
          adv: true,
        },
        {
          k: "uaCustom",
          label: "User-Agent personnalisé",
          ph: "Mozilla/5.0 …",
          desc: "Utilisé quand le choix ci-dessus est « Personnalisé ».",
          adv: true,
        },
      ],
    },
    {
      h: "Proxy",
      rows: [
        {
          k: "proxyMode",
          label: "Connexion",
          of: [
            ["system", "Proxy du système"],
            ["direct", "Connexion directe"],
            ["custom", "Proxy personnalisé"],
          ],
          desc: "Par où passent les chaînes, les films et les images.",
          adv: true,
        },
        {
          k: "proxyHost",
          label: "Adresse du proxy",
          ph: "http://hote:port  ou  socks5://hote:port",
          act: "proxy",
          desc: "Utilisée quand le choix ci-dessus est « Proxy personnalisé ».",
          adv: true,
        },
      ],
    },
    {
      h: "Sources",
      rows: [
        {
          label: "Mon abonnement",
          btn: "Voir",
          // `shell` is filled by `use` only after the modules have loaded. The arrow function
          // reads it at the click; writing `shell.account` alone would read it now, while it is
          // still undefined, and loading the table would throw.
          run: () => shell.account(),
          desc: "Date de fin, connexions utilisées et état du serveur.",
        },
        {
          k: "srcRefreshH",
          label: "Actualisation automatique des sources",
          of: [
            [0, "Jamais"],
            [6, "Toutes les 6 h"],
            [12, "Toutes les 12 h"],
            [24, "Tous les jours"],
            [72, "Tous les 3 jours"],
          ],
          desc: "Les nouveautés de votre fournisseur arrivent toutes seules.",
          adv: true,
        },
        {
          k: "encrypt",
          label: "Chiffrer les mots de passe",
          desc: "Ceux de vos sources sont protégés par cet appareil au lieu d'être gardés en clair.",
          // Where `appx` or its `secEnc` is missing, the chain gives undefined, which hides the
          // row just as false would. `when` may return anything, so the function itself serves as
          // the yes.
          when: () => globalThis.appx?.secEnc,
        },
      ],
    },
    {
      h: "Images",
      rows: [
        {
          k: "imgCache",
          label: "Cache des logos et affiches",
          desc: "Les images déjà vues s'affichent tout de suite.",
          adv: true,
          // The row hangs on `imgStats`, which stands here for a host that keeps images at all.
          // The row for the size asks the same, so that switch and limit come and go together.
          when: () => globalThis.appx?.imgStats,
        },
        {
          k: "imgMaxMB",
          label: "Taille maximale du cache",
          of: [
            [100, "100 Mo"],
            [300, "300 Mo"],
            [600, "600 Mo"],
            [1500, "1,5 Go"],
          ],
          desc: "Au-delà, les images les moins vues sont effacées.",
          adv: true,
          // Keep this the same as the condition of `imgCache`: a limit without the switch, or the
          // reverse, would make no sense to the user.
          when: () => globalThis.appx?.imgStats,
        },
        {
          label: "Vider le cache d'images",
          btn: "Vider",
          run: Actions.emptyImages,
          info: images,
          desc: "Si des logos ou des affiches sont faux ou anciens.",
          // Emptying asks for `imgClear` and not for `imgStats`, since the button needs that
          // function. A host with only one of the two shows only the rows that it can serve.
          when: () => globalThis.appx?.imgClear,
        },
      ],
    },
    {
      h: "Télécommande sur téléphone",
      rows: [
        {
          k: "remote",
          label: "Activer la télécommande",
          desc: "Pilotez la lecture depuis votre téléphone (même Wi-Fi) et envoyez-lui des sous-titres (.srt, .vtt) pour le film en cours. Protégée par un code ; ne l'activez que sur un réseau de confiance.",
          // Two steps may be missing, `appx` and its `remote`, and each has its own `?.`. With a
          // single one, a host that has `appx` but no `remote` would make the question throw
          // instead of hiding the row.
          when: () => globalThis.appx?.remote?.info,
        },
        {
          k: "remotePort",
          label: "Port",
          of: [
            [47832, "47832 (par défaut)"],
            [47833, "47833"],
            [8090, "8090"],
          ],
          desc: "À changer si une autre application l'utilise déjà.",
          adv: true,
          // The port follows the same test as the switch. The QR code after it does not: `drawnBy`
          // lists it once `shell.panels` has a `qr`, whatever the host offers, and has it drawn
          // just once each time that it comes to be seen.
          when: () => globalThis.appx?.remote?.info,
        },
        drawnBy("qr"),
        {
          label: "Changer le code d'accès",
          btn: "Nouveau code",
          run: Actions.newToken,
          desc: "Les téléphones déjà connectés devront rescanner le QR code.",
          adv: true,
          // A new code needs a function of its own, so a host may offer the remote control and yet
          // lack this row. Asking for `info` here would show a button with nothing behind it.
          when: () => globalThis.appx?.remote?.newToken,
        },
      ],
    },
    {
      h: "Diffusion (Chromecast) – expérimental",
      rows: [
        {
          label: "Envoyer vers un téléviseur",
          btn: "Aide",
          run: Actions.castHelp,
          desc: "Une chaîne ou un film continue sur un Chromecast du même réseau.",
          // `scan` is the test although the button only opens help: advice on casting is of use
          // only where receivers can be looked for.
          when: () => globalThis.appx?.cast?.scan,
        },
      ],
    },
  ],
};

/**
 * The six rows of the first group share `ownWindow`, handed over as a function and not called
 * here, so that the answer is found when the row is asked for. It is false on Android, and also in
 * a plain browser, where `appx?.zoom` is undefined. Backups and maintenance hang on single host
 * functions instead, so they can appear on a device without a window of its own. Several labels
 * speak of a restart; the table does not trigger one, and the row at the end offers it where the
 * host can do it.
 */
const system: Section = {
  id: "system",
  icon: "cpu",
  title: "Application",
  sub: "Démarrage, mises à jour et maintenance.",
  groups: [
    {
      h: "Windows",
      rows: [
        {
          k: "autostart",
          label: "Lancer avec Windows",
          desc: "Vyn TV s'ouvre avec l'ordinateur.",
          when: ownWindow,
        },
        {
          k: "startHidden",
          label: "Démarrer réduit dans la zone de notification",
          desc: "Sans fenêtre, à côté de l'heure.",
          when: ownWindow,
        },
        {
          k: "ctitle",
          label: "Barre de titre intégrée",
          desc: "Fond de la barre de titre assorti au thème (Windows). Redémarrage nécessaire.",
          adv: true,
          when: ownWindow,
        },
        {
          k: "tray",
          label: "Icône dans la zone de notification",
          desc: "Un clic ouvre Vyn TV, un clic droit ses commandes.",
          when: ownWindow,
        },
        {
          k: "closeToTray",
          label: "La croix réduit au lieu de quitter",
          desc: "Utile pour laisser tourner les enregistrements programmés. Nécessite l'icône de notification.",
          when: ownWindow,
        },
        {
          k: "hw",
          label: "Accélération matérielle (GPU)",
          desc: "À couper si l'image saccade ou devient noire. Vyn TV la coupe seul après deux plantages de la carte graphique. Redémarrage nécessaire.",
          adv: true,
          when: ownWindow,
        },
      ],
    },
    {
      h: "Sauvegardes",
      rows: [
        {
          k: "backupAuto",
          label: "Sauvegarde automatique quotidienne",
          desc: "Conserve les 7 dernières dans le dossier de données.",
          // The daily copy has to be written by the host, hence the test for `backupWrite`.
          // Opening the folder is a separate ability with its own question, `canOpenFolder`, so
          // either row can appear without the other.
          when: () => globalThis.appx?.backupWrite,
        },
        {
          label: "Ouvrir le dossier des sauvegardes",
          btn: "Ouvrir",
          run: Backups.openFolder,
          desc: "Pour les copier ailleurs.",
          when: Backups.canOpenFolder,
        },
      ],
    },
    {
      h: "Maintenance",
      rows: [
        {
          label: "Journal de diagnostic",
          btn: "Ouvrir le dossier",
          // The two `!` only quiet the type checker and vanish at run time. What makes the call
          // possible is the `when` of this row, which has found `logOpen` before the button can be
          // there; loosen that test and a click can throw.
          run: () => globalThis.appx!.logOpen!(),
          desc: "Ce que Vyn TV a noté, pour comprendre une panne.",
          adv: true,
          // The copies lie beside it.
          when: () => isAdult() && globalThis.appx?.logOpen,
        },
        {
          label: "Redémarrer l'application",
          btn: "Redémarrer",
          // The lookup waits for the click, because `appx` may be absent when the table is built
          // and reading `relaunch` from it would then stop the whole module from loading. Calling
          // it on `appx` also keeps that object as its `this`.
          run: () => globalThis.appx!.relaunch!(),
          desc: "Après un réglage qui le demande, ou si quelque chose reste bloqué.",
          adv: true,
          // This carries the `!` marks in `run`: no `relaunch`, no row, and so no click that could
          // miss it. The two have to name the same function.
          when: () => globalThis.appx?.relaunch,
        },
      ],
    },
  ],
};

/**
 * What moves settings or accounts in or out is kept from children: each row of the backup group
 * requires `isAdult`, so none of that group is left in a child's profile. The sources and the
 * cleaning rows have no such condition here. The panel `counts` is given without `once`, which
 * means that it is drawn again with every change while the dialog is open, so its figures can keep
 * up. `danger` marks the one row that wipes everything. Its `run` still starts from an ordinary
 * click.
 */
const data: Section = {
  id: "data",
  icon: "db",
  title: "Sources et données",
  sub: "Comptes, sauvegarde, restauration et nettoyage.",
  groups: [
    {
      h: "Sources",
      rows: [
        { panel: counts },
        {
          label: "Gérer les sources",
          btn: "Ouvrir…",
          run: Actions.away(() => shell.openSrc()),
          desc: "Ajouter, modifier ou retirer un abonnement, une playlist M3U ou un portail.",
        },
        {
          label: "Actualiser maintenant",
          btn: "Actualiser",
          // As with the other calls to the shell, the name is looked up at the click. The arrow
          // function also supplies the argument, because `run` itself receives none.
          run: () => shell.refreshSource(true),
          desc: "Recharge les chaînes, les films et les séries de vos fournisseurs.",
        },
      ],
    },
    {
      h: "Sauvegarde",
      rows: [
        {
          label: "Exporter en M3U",
          btn: "Exporter",
          run: Backups.exportFavs,
          desc: "Vos favoris, une liste ou toutes les chaînes, pour un autre lecteur.",
          when: isAdult,
        },
        {
          label: "Importer des favoris (M3U)",
          btn: "Importer…",
          run: Backups.importFavs,
          desc: "Les chaînes et les films d'une playlist que vous avez aussi deviennent des favoris.",
          when: isAdult,
        },
        {
          label: "Exporter mes réglages",
          btn: "Exporter",
          run: Backups.exportAll,
          desc: "Fichier .json : favoris, profils, noms, thèmes, options, accès aux sources.",
          when: isAdult,
        },
        {
          label: "Exporter mes réglages (chiffré)",
          btn: "Exporter",
          run: Backups.exportSealed,
          desc: "Même contenu, protégé par un mot de passe (AES-256). Indispensable si vous le stockez ou l'envoyez : il contient vos accès.",
          adv: true,
          when: isAdult,
        },
        {
          label: "Importer une sauvegarde",
          btn: "Choisir…",
          run: Backups.importChosen,
          desc: "Restaure un fichier exporté précédemment (v2 ou v3).",
          when: isAdult,
        },
        {
          label: "Restaurer une sauvegarde automatique",
          btn: "Choisir…",
          run: Backups.restoreAuto,
          desc: "Vos réglages, sources et favoris reviennent à l'un des derniers jours.",
          // `isAdult()` comes first, so in a child's profile the host is not even looked at. In a
          // grown-up one the row still needs `backupList`, without which there would be no copies
          // to choose from.
          when: () => isAdult() && globalThis.appx?.backupList,
        },
      ],
    },
    {
      h: "Nettoyage",
      rows: [
        {
          label: "Vider le cache",
          btn: "Vider",
          run: Actions.emptyCache,
          desc: "Guide, positions de lecture, historique.",
          adv: true,
        },
        {
          label: "Vider la corbeille",
          btn: "Vider",
          run: Actions.emptyTrash,
          // Being a function, it counts the trash each time that it is asked, so the text is right
          // again after emptying or deleting. With 3 entries it begins with "3 élément", and `s`,
          // given the same number, supplies the ending; both parts must get the same count.
          info: () => `${catalogue.trash().length} élément${s(catalogue.trash().length)}`,
          desc: "Les chaînes, les films et les séries que vous avez supprimés.",
        },
        {
          label: "Réglages recommandés",
          btn: "Appliquer",
          run: Actions.recommend,
          desc: "Si la lecture coupe ou que tout est devenu lent : les valeurs conseillées en un clic.",
        },
        {
          label: "Réinitialiser les réglages",
          btn: "Réinitialiser",
          run: Actions.resetAll,
          desc: "Remet toutes les options à leur valeur par défaut (sources et favoris conservés).",
          adv: true,
        },
        {
          label: "Tout effacer",
          btn: "Effacer",
          run: Actions.wipe,
          danger: true,
          desc: "Supprime sources, favoris, réglages et données. Irréversible.",
        },
      ],
    },
  ],
};

/**
 * The order counts: `SECTIONS` spreads this array as it is, after the sections for look and
 * playing and before the remaining ones, and shows them in that order. A new section has to be
 * added here, or it appears nowhere.
 */
export default [content, rec, net, system, data];
