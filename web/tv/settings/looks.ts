/*
 * Builds the table of rows that set how the television looks, and runs the dialogs behind two of
 * them. A call to looks() reads the stored options and returns headings, option rows with their
 * choices, and rows that start an action. The accent row leads to a typed colour code and the
 * weather row to a choice of place; both end in put(), which stores the option. Theme, accent and
 * focus colour also hand their value to applyTheme, apart from storing it. Backing out of a dialog
 * leaves the option as it was.
 */
import { cityName, forgetPlace } from "../../common/looks/weather";
import { CODES, LANGUAGES } from "../../js/lib/locale";
import { setOpts } from "../../js/store";
import { html } from "../../js/util";
import { opt, saveNow } from "../data";
import { customize } from "../home/choices";
import { put, type Table } from "../settingrows";
import { ACCENTS, applyTheme, looksOf, markOf, SIZES, THEMES, validHex } from "../theme";
import { choose, input, toast } from "../ui";

/* "Apparence": how the television looks, and what its screens show. */

const themes = Object.entries(THEMES).map(([v, theme]) => ({
  ...{ v, l: theme.n, d: theme.d, color: markOf(theme) },
  now: html`<span>${theme.n}</span> – <span>${theme.d}</span>`,
}));

/**
 * Stands for the entry that asks for a code. It shares a list with real colour values, so it has
 * to be something no colour code can be.
 */
const CUSTOM = "@custom";

async function customAccent(): Promise<void> {
  // Starts from the present accent, so a small correction needs little typing. A cancelled dialog
  // and a blank text both end on the next line, and the old accent stays.
  const typed = (await input({ label: "Couleur d'accent (code #rrggbb)", value: opt("tvAccent") }))?.trim();
  if (!typed) return;
  // The first # is taken out and one is put in front, so there is a single stored form: 00b894
  // becomes #00b894, and #00b894 stays as it is.
  if (validHex(typed)) put("tvAccent", `#${typed.replace("#", "")}`);
  else toast("Code couleur invalide (exemple : #00b894)", "warn");
}

/**
 * The default is read anew at each call. Case does not count: "OFF" turns the weather off just as
 * "off" does.
 */
const withoutWeather = (city = opt("wxCity")): boolean => city.toLowerCase() === "off";

/** Whose weather is told. */
async function weather(): Promise<void> {
  const city = opt("wxCity");
  const none = withoutWeather(city);
  const hint = "Ex. : Châtelet, Bruxelles, Paris";
  // The last argument is the way in force now: "off" when the weather is off, "city" when a town
  // is stored, and "auto" when there is none.
  const way = await choose(
    "Météo",
    [
      {
        l: "Automatique",
        d: "Position de la box (service de localisation), sinon celle de la connexion",
        icon: "globe",
        v: "auto",
      },
      {
        l: "Choisir ma ville…",
        d: city && !none ? `Actuellement : ${city}` : hint,
        icon: "search",
        v: "city",
      },
      { l: "Pas de météo", icon: "x", v: "off" },
    ],
    none ? "off" : city ? "city" : "auto",
  );
  if (!way) return;
  // For "auto" this stays without a town, which the next visit reads as automatic. For "city" it
  // is replaced by what the user types.
  let chosen = way === "off" ? "off" : "";
  if (way === "city") {
    chosen = (await input({ label: "Ville pour la météo", value: none ? "" : city, hint }))?.trim() ?? "";
    // Leaves before anything is forgotten or stored, so giving up on the town keeps the former
    // setting.
    if (!chosen) return;
  }
  forgetPlace();
  put("wxCity", chosen);
  saveNow();
  // Not waited for: the message below appears at once, and a refusal is swallowed. On a host
  // without this call the whole chain is skipped, the catch included.
  if (way === "auto") {
    // The device may have to ask whether it can tell where it is.
    void globalThis.appx?.loc?.(true, true).catch(() => {});
    return toast("Météo automatique", "ok");
  }
  if (way === "off") return toast("Météo : désactivée", "ok");
  // The town is stored by now, whatever the answer. A failed lookup becomes null and is told as
  // unreachable weather; another answer without a name means that the town was not found.
  const name = await cityName(chosen).catch(() => null);
  if (name) toast(`Météo : ${name}`, "ok");
  else if (name === null) toast("Ville enregistrée, mais la météo est injoignable pour le moment", "warn");
  else toast("Ville introuvable : vérifiez l'orthographe", "warn");
}

export function looks(): Table {
  const accent = opt("tvAccent");
  // An accent that is not in the list leaves this undefined, and the row then shows
  // "Personnalisée" with the code itself.
  const [, colour] = ACCENTS.find(([code]) => code === accent) ?? [];
  const city = opt("wxCity");
  return [
    { h: "Interface" },
    {
      k: "lang",
      l: "Langue de l'interface",
      icon: "globe",
      of: CODES.map((v) => ({ v, l: LANGUAGES[v].name, own: true })),
    },
    {
      k: "tvSize",
      l: "Taille de l'interface",
      icon: "monitor",
      of: SIZES.map(([v, l, factor]) => ({
        ...{ v, l },
        d:
          factor === 1
            ? "Recommandée"
            : factor < 1
              ? "Plus de contenu à l'écran"
              : "Textes et images plus grands",
      })),
    },
    {
      k: "tvTheme",
      l: "Thème",
      icon: "palette",
      of: themes,
      seen: (v) => applyTheme(looksOf(v)),
      // A theme is stored as the set of options that looksOf gives for it, not as one value under
      // the key of the row.
      put: (v) => setOpts(looksOf(v)),
    },
    {
      k: "tvAccent",
      l: "Couleur d'accent",
      d: colour ?? `Personnalisée ${accent}`,
      icon: "sparkles",
      color: accent,
      of: [
        ...ACCENTS.map(([v, l]) => ({ v, l, color: v })),
        { v: CUSTOM, l: "Personnalisée…", d: "Code couleur, ex. #00b894", icon: "edit" },
      ],
      // The custom entry has no colour yet, so nothing is overridden for it; its marker must not
      // reach the theme as a colour.
      seen: (v) => applyTheme(v === CUSTOM ? {} : { tvAccent: v }),
      // customAccent stores the colour itself once the code is valid, so the marker is not what
      // ends up in the option.
      put: (v) => (v === CUSTOM ? customAccent() : put("tvAccent", v)),
    },
    {
      k: "tvFocus",
      l: "Couleur de la sélection",
      icon: "eye",
      adv: true,
      of: [
        { v: "white", l: "Blanc", d: "Le plus visible de loin", now: "Blanc (le plus visible)" },
        { v: "accent", l: "Couleur d'accent" },
      ],
      seen: (tvFocus) => applyTheme({ tvFocus }),
    },
    {
      k: "tvAnim",
      l: "Animations",
      icon: "zap",
      of: [
        { v: "auto", l: "Tous les effets", d: "Recommandé : fluides même sur une Mi Box" },
        { v: "lite", l: "Allégées", d: "Sans transitions ni flous" },
      ],
    },
    {
      k: "tvContrast",
      l: "Contraste élevé",
      d: "Textes secondaires et bordures plus marqués",
      icon: "eye",
      adv: true,
    },
    {
      k: "tvSeason",
      l: "Thèmes de saison",
      d: "Petite décoration discrète à Noël, au Nouvel An et à Halloween",
      icon: "star",
      adv: true,
    },
    {
      k: "tvSaver",
      l: "Économiseur d'écran",
      icon: "moon",
      of: [
        {
          v: "auto",
          l: "Après 5 minutes sans rien faire",
          d: "Écran noir avec l'heure : protège les téléviseurs OLED",
        },
        { v: "off", l: "Non" },
      ],
    },
    { k: "tvClock", l: "Afficher l'heure", icon: "clock" },
    { h: "Accueil" },
    {
      l: "Personnaliser l'accueil",
      d: "Choisir les rangées affichées sur l'accueil",
      icon: "sliders",
      ok: customize,
    },
    { k: "tvCorner", l: "Coin d'accueil (photo, bonjour, date, heure, météo)", icon: "home" },
    {
      l: "Météo : ville",
      d: withoutWeather() ? "Désactivée" : city || "Automatique (position de la box)",
      icon: "globe",
      ok: weather,
    },
    globalThis.appx?.favRow && {
      k: "tvFavRow",
      l: "Rangée « Mes chaînes » sur l'accueil de la TV",
      d: "Vos chaînes favorites sur l'écran d'accueil Google TV / Android TV",
      icon: "tv",
      adv: true,
    },
    { h: "Films et séries" },
    {
      k: "tvFicheFull",
      l: "Fiche des films en plein écran",
      d: "Grande image de fond nette, infos en bas",
      icon: "film",
    },
    {
      k: "tvAmbiance",
      l: "Couleur d'ambiance",
      d: "Le fond prend légèrement la couleur de l'affiche sélectionnée",
      icon: "palette",
      adv: true,
    },
    {
      k: "tvTitlesFocus",
      l: "Titres sous les affiches : à la sélection",
      d: "Au repos, les affiches seules ; le titre et la note apparaissent sur l'affiche sélectionnée",
      icon: "list",
      adv: true,
    },
    {
      k: "titleLogo",
      l: "Logo des films et séries à la place du titre",
      d: "Quand ce titre en a un",
      icon: "wand",
      adv: true,
    },
    { h: "Chaînes et catégories" },
    {
      k: "showNum",
      l: "Numéros des chaînes",
      d: "Masqués par défaut ; taper un numéro sur la télécommande fonctionne toujours",
      icon: "list",
      adv: true,
    },
    {
      k: "catPrefix",
      l: "Préfixe commun des catégories",
      d: "Masqué par défaut (« FR | » répété partout)",
      icon: "layers",
      adv: true,
    },
    {
      k: "catCount",
      l: "Nombre d'éléments à côté des catégories",
      d: "Désactivé par défaut pour une liste plus lisible",
      icon: "chart",
      adv: true,
    },
  ];
}
