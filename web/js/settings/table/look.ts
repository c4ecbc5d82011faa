/*
 * Describes the two sections that come first in the settings: general behaviour, and how
 * everything looks. Like the other tables it holds only data, built once at load, and whoever
 * draws the dialog reads the option's key, its control and its texts from the rows. Most rows
 * merely name an option; the few functions among them answer later, when a text is wanted, a value
 * is to be checked or a change has been made. The formatters `pct` and `unit` only shape what the
 * user reads beside a slider, and the stored value stays a bare number.
 */
import { CODES, LANGUAGES } from "../../lib/locale";
import { emptyHistory, mayLeaveKids, resetLook, sayKids } from "../actions";
import { themes } from "../panels";
import { pct, type Section, unit } from "../rows";
import { pc } from "../shell";

/**
 * The languages are not written out but made from `CODES`, so one added there, with its entry in
 * `LANGUAGES`, turns up here by itself and in the same order. `own` says that their names are not
 * to be translated. For `kidsMode`, `check` and `after` share the work: `mayLeaveKids` decides
 * what is stored, if anything, and `sayKids` follows the change. `histMax` has a range but no
 * `show`, so its number stands alone; from 10 to 100 in steps of 10 it offers ten sizes.
 * `askProfile` asks for the parental code, since it bears on who gets into which profile.
 */
const general: Section = {
  id: "general",
  icon: "sliders",
  title: "Général",
  sub: "Démarrage et comportement de l'application.",
  groups: [
    {
      h: "Accueil",
      rows: [
        {
          k: "homeGreet",
          label: "Coin d'accueil",
          desc: "Bonjour, date et météo en haut de l'accueil.",
        },
        {
          k: "wxCity",
          label: "Météo : ville",
          ph: "Automatique",
          // A function instead of a string, because the text depends on the device:
          // `globalThis.android` is looked at when the description is wanted and not when the
          // table is built. On Android the sentence begins "Vide : la position de l'appareil",
          // elsewhere "Vide : le lieu de votre connexion Internet". Descriptions are searched too,
          // so code that reads `desc` must be ready to call it. The word "off" that it mentions is
          // ordinary text for this row: there is no `check` here that would turn it into something
          // else, so whatever reads `wxCity` has to know it.
          desc: () =>
            `Vide : ${globalThis.android ? "la position de l'appareil" : "le lieu de votre connexion Internet"}. Écrivez « off » pour ne pas afficher la météo.`,
        },
      ],
    },
    {
      h: "Mode Enfants",
      rows: [
        {
          k: "kidsMode",
          label: "Mode Enfants",
          desc: "Seuls les chaînes, films et séries pour la jeunesse sont affichés. Avec un code PIN, un enfant ne peut pas en sortir.",
          check: mayLeaveKids,
          after: sayKids,
        },
      ],
    },
    {
      h: "Langue et démarrage",
      rows: [
        {
          k: "lang",
          label: "Langue de l'interface",
          of: CODES.map((code) => [code, LANGUAGES[code].name] as const),
          own: true,
          desc: "Langue des menus et des messages.",
        },
        {
          k: "startTab",
          label: "Onglet au démarrage",
          of: [
            ["last", "Dernier utilisé"],
            ["home", "Accueil"],
            ["live", "Chaînes"],
            ["radio", "Radio"],
            ["film", "Films"],
            ["serie", "Séries"],
            ["fav", "Favoris"],
          ],
          desc: "La page que Vyn TV ouvre en premier.",
        },
        {
          k: "resumeLast",
          label: "Reprendre la dernière chaîne",
          desc: "La chaîne regardée en dernier se lance toute seule à l'ouverture.",
        },
        {
          k: "refreshOnStart",
          label: "Actualiser les sources au démarrage",
          desc: "Recharge les listes de votre fournisseur à chaque ouverture. Sinon, elles se mettent à jour en arrière-plan.",
        },
        {
          k: "fullscreenStart",
          label: "Démarrer en plein écran",
          desc: "Vyn TV occupe tout l'écran dès l'ouverture.",
        },
        {
          k: "askProfile",
          label: "Demander le profil au démarrage",
          desc: "« Qui regarde ? » à chaque ouverture, quand il y a plusieurs profils.",
          parental: true,
        },
      ],
    },
    {
      h: "Confort",
      rows: [
        {
          k: "confirmDel",
          label: "Confirmer les suppressions",
          desc: "Une question avant de supprimer une chaîne, un film ou une liste.",
        },
        {
          k: "histOn",
          label: "Historique « Récemment regardé »",
          desc: "Garde les chaînes et les titres regardés en dernier, pour les retrouver vite.",
        },
        {
          k: "histMax",
          label: "Taille de l'historique",
          range: [10, 100, 10],
          desc: "Nombre de chaînes et de titres gardés.",
          adv: true,
        },
        {
          label: "Vider l'historique",
          btn: "Vider",
          run: emptyHistory,
          desc: "Efface aussi les positions de lecture des films.",
        },
      ],
    },
  ],
};

/**
 * Sliders give `[min, max, step]`. The size `z` is a factor, written by `pct`, which rounds after
 * multiplying: 1.15 times 100 comes out as 114.99999999999999 and is still shown as "115 %". Its
 * presets are values of their own and need not be steps: 0.92 lies between 0.90 and 0.95. `late`
 * makes it count only once the slider is let go, or the interface would change size under the
 * pointer. `unit("px")` is called right here and returns the formatter, so 16 reads "16 px". The
 * label that mentions Windows is chosen once at load, as the user agent does not change.
 */
const appearance: Section = {
  id: "appearance",
  icon: "palette",
  title: "Apparence",
  sub: "Couleurs, tailles et effets visuels.",
  groups: [
    { h: "Thème", rows: [{ panel: themes, words: "mode sombre clair noir blanc couleurs" }] },
    {
      h: "Couleurs personnalisées",
      rows: [
        { k: "acc", label: "Couleur d'accent", color: true, desc: "Boutons, sélection et barres." },
        {
          k: "bg",
          label: "Fond",
          color: true,
          desc: "Un fond clair active automatiquement le mode clair.",
        },
        { k: "tx", label: "Texte", color: true, desc: "Couleur des noms et des titres." },
      ],
    },
    {
      h: "Interface",
      rows: [
        {
          k: "z",
          label: "Taille de l'interface",
          range: [0.8, 1.5, 0.05],
          show: pct,
          late: true,
          presets: [
            [0.85, "Très petit"],
            [0.92, "Petit"],
            [1, "Normal"],
            [1.12, "Grand"],
            [1.25, "Très grand"],
          ],
          desc: "Agrandit ou réduit les textes, les boutons et les images.",
        },
        {
          k: "themeAuto",
          label: "Thème automatique",
          of: [
            ["off", "Non (toujours votre thème)"],
            [
              "system",
              /Windows|Android/.test(navigator.userAgent)
                ? "Comme Windows / le téléphone"
                : "Comme le système",
            ],
            ["hours", "Selon l'heure (clair de 7 h à 19 h)"],
          ],
          desc: "Passe tout seul du mode sombre au mode clair.",
        },
        {
          k: "saver",
          label: "Économiseur d'écran",
          of: [
            ["auto", "Oui, après 5 minutes"],
            ["off", "Non"],
          ],
          desc: "Après 5 minutes sans activité, un écran sombre avec l'heure. Jamais pendant la lecture.",
          when: pc,
        },
        {
          k: "nightMode",
          label: "Mode Nuit",
          of: [
            ["off", "Non"],
            ["auto", "Oui, de 22 h à 7 h"],
          ],
          desc: "Couleurs plus douces pour les yeux le soir. L'image des chaînes ne change pas.",
          // Has the night colours looked at straight after the choice, instead of at some later
          // tick. The function is global and may not be there; the `?.()` then does nothing, and
          // the choice is stored all the same. It is looked up at the moment of the change, so it
          // may be defined after this module has loaded. The chosen value is not handed on:
          // whoever defines `__nightTick` has to read the option itself, which is why this belongs
          // in `after` and not in `check`, where the new value would not be settled yet.
          after: () => globalThis.__nightTick?.(),
        },
        {
          k: "radius",
          label: "Arrondi des angles",
          range: [0, 26, 1],
          show: unit("px"),
          desc: "Coins des cartes, des boutons et des fenêtres.",
          adv: true,
        },
        {
          k: "font",
          label: "Police",
          of: [
            ["manrope", "Manrope (par défaut)"],
            ["sora", "Sora"],
            ["system", "Système (Segoe UI)"],
          ],
          desc: "L'écriture de toute l'interface.",
          adv: true,
        },
        {
          k: "density",
          label: "Densité des listes",
          of: [
            ["comfort", "Confortable"],
            ["compact", "Compacte"],
          ],
          desc: "Compacte : plus de chaînes à l'écran, sans le programme en cours.",
        },
        {
          k: "poster",
          label: "Taille des affiches",
          range: [110, 240, 10],
          show: unit("px"),
          desc: "Largeur des affiches de films et de séries.",
        },
        {
          k: "showVer",
          label: "Afficher le nombre de versions des chaînes",
          desc: "Un « ×6 » à côté d'une chaîne qui existe en plusieurs versions.",
        },
        {
          k: "posterMeta",
          label: "Note et durée sous les affiches",
          desc: "Sous le titre des films et des séries, quand elles sont connues.",
        },
        {
          k: "homeTab",
          label: "Onglet Accueil",
          desc: "Affiche l'accueil dans la barre du haut.",
        },
        { k: "radioTab", label: "Onglet Radio", desc: "Range les radios à part des chaînes." },
      ],
    },
    {
      h: "Affichage des chaînes",
      rows: [
        { k: "showNum", label: "Numéros des chaînes", desc: "Devant leur nom, dans les listes." },
        {
          k: "catPrefix",
          label: "Préfixe commun des catégories",
          desc: "Par défaut, un début de nom répété sur toutes les catégories est masqué.",
        },
        {
          k: "catCount",
          label: "Nombre d'éléments à côté des catégories",
          desc: "Combien de chaînes, de films ou de séries contient chacune.",
        },
        { k: "logos", label: "Afficher les logos", desc: "Le dessin de chaque chaîne dans les listes." },
        {
          k: "hoverPrev",
          label: "Aperçu au survol",
          desc: "Les programmes d'une chaîne quand la souris reste dessus.",
          when: pc,
        },
        {
          k: "nowOn",
          label: "Afficher le programme en cours",
          desc: "Sous le nom de la chaîne, d'après le guide.",
        },
        {
          k: "qBadges",
          label: "Badges de qualité",
          desc: "4K, FHD ou HD à côté du nom.",
        },
        {
          k: "progOn",
          label: "Afficher les barres de progression",
          desc: "Où en est le programme ou le film.",
        },
        {
          k: "newBadge",
          label: "Badge « Nouveau »",
          desc: "Signale les films et les séries ajoutés récemment.",
        },
        {
          k: "newDays",
          label: "Durée du badge « Nouveau »",
          range: [1, 30, 1],
          show: unit("j"),
          desc: "Jours pendant lesquels un titre reste nouveau.",
        },
      ],
    },
    {
      h: "Effets et accessibilité",
      rows: [
        {
          k: "motion",
          label: "Animations",
          of: [
            ["auto", "Automatique"],
            ["full", "Toujours animer"],
            ["reduce", "Réduites"],
          ],
          desc: "Automatique suit le réglage de votre système et la puissance de l'appareil.",
        },
        {
          k: "anim",
          label: "Animations de l'interface",
          desc: "Glissements et fondus des pages. Sans eux, un appareil lent est plus fluide.",
          adv: true,
        },
        {
          k: "blur",
          label: "Transparence et flou",
          desc: "À couper si l'affichage saccade.",
          adv: true,
        },
        {
          k: "glow",
          label: "Halo coloré en arrière-plan",
          desc: "Lueurs de couleur derrière les cartes et sur l'économiseur d'écran.",
          adv: true,
        },
        {
          k: "contrast",
          label: "Contraste élevé",
          desc: "Textes et contours plus marqués, pour mieux lire.",
        },
        {
          k: "tvMode",
          label: "Mode salon (télévision)",
          desc: "Tout est plus grand, pour regarder depuis le canapé.",
        },
        {
          k: "gamepad",
          label: "Manette",
          of: [
            ["auto", "Automatique"],
            ["on", "Toujours activée"],
            ["off", "Désactivée"],
          ],
          desc: "Automatique : la manette ne commande Vyn TV qu'en mode salon (un volant ou un pédalier branché sur le PC ne fait rien). Une touche bloquée est ignorée.",
        },
        {
          label: "Réinitialiser l'apparence",
          btn: "Réinitialiser",
          run: resetLook,
          desc: "Couleurs, tailles et effets d'origine. Rien d'autre ne change.",
        },
      ],
    },
  ],
};

/**
 * These two open the settings, as `SECTIONS` spreads this array before the others, and `general`
 * comes before `appearance` because it stands first here. Both are declared as `Section`, so a
 * misspelt key, or a control that does not fit the type of its option, is already refused where
 * the row is written. The array itself is exported by default, without a name, and the table that
 * joins the parts calls it `look`. A further section about the look has only to be added to this
 * list to be shown.
 */
export default [general, appearance];
