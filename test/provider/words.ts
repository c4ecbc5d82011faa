/*
 * The words that a provider's lists are made of. No channel, film or person here exists. French comes first, as in
 * the lists of French providers; the others show what other scripts do to a list.
 */

export interface Land {
  code: string;
  /** Ending of its guide ids. */
  tld: string;
  /** Beginnings of channel names by theme; `all` for the themes that are not there. */
  heads: Record<string, string[]> & { all: string[] };
  tails: string[];
}

const STARS = (
  "Azur Mistral Boréal Opale Zénith Horizon Lumen Corail Saphir Éclipse Orion Atlas Aurore Véga Altaïr Delta Prisme " +
  "Solstice Comète Rivage Cime Estuaire Falaise Lagon Ambre Cobalt Indigo Vermeil Garance Cyclone Zéphyr Alizé " +
  "Équinoxe Phare Boussole Sextant Ancre Récif Glacier Canopée"
).split(" ");

const land = (
  code: string,
  tld: string,
  all: string,
  tails = STARS,
  heads: Record<string, string> = {},
): Land => ({
  code,
  tld,
  heads: {
    ...Object.fromEntries(Object.entries(heads).map(([k, v]) => [k, v.split(",")])),
    all: all.split(","),
  },
  tails,
});

export const LANDS: Record<string, Land> = {
  FR: land("FR", "fr", "Canal,Télé,Chaîne", STARS, {
    cinéma: "Ciné,Écran,Grand Film",
    sport: "Sport,Arène,Stade",
    info: "Info,Actu,Direct",
    découverte: "Terres,Savoir,Explora",
    jeunesse: "Marmots,Ludo,Toupie",
    musique: "Tempo,Mélodia,Clip",
    radio: "Radio,Onde,Fréquence",
    adulte: "Velours XXX,Nuit Rose,Interdit",
  }),
  BE: land("BE", "be", "Télé Meuse,Canal Ardenne,Escaut TV"),
  CH: land("CH", "ch", "Léman TV,Canal Alpes"),
  CA: land("CA", "ca", "Télé Boréale,Réseau Érable"),
  UK: land("UK", "uk", "Channel,Harbour TV,Northgate", STARS, { sport: "Pitch Sports,Grandstand" }),
  DE: land(
    "DE",
    "de",
    "Kanal,Sender,Studio",
    "Adler Nord Blau Süd Welle Turm Fichte Brücke Möwe Gipfel".split(" "),
  ),
  ES: land(
    "ES",
    "es",
    "Canal,Tele,Antena del",
    "Sol Mar Sur Olivo Faro Sierra Coral Viento Norte Cielo".split(" "),
  ),
  IT: land(
    "IT",
    "it",
    "Canale,Tele,Rete",
    "Sole Mare Vento Faro Stella Ponte Luna Corallo Bosco Torre".split(" "),
  ),
  NL: land("NL", "nl", "Kanaal,Zender", "Duin Molen Haven Tulp Dijk Noord Zilver Wad Storm Brug".split(" ")),
  AR: land(
    "AR",
    "ae",
    "قناة,تلفزيون",
    "النور الأفق البحر النجم الواحة الصقر الشروق القمر المرجان الريح".split(" "),
  ),
  RU: land("RU", "ru", "Канал,Студия", "Север Маяк Берег Звезда Ветер Волна Кедр Тайга Мост Заря".split(" ")),
  GR: land(
    "GR",
    "gr",
    "Κανάλι,Τηλε",
    "Αιγαίο Φάρος Ήλιος Κύμα Άνεμος Όρος Αστέρι Λιμάνι Ελιά Γέφυρα".split(" "),
  ),
};

/**
 * Names as people meet them: of one word or three letters, with signs, in other letters, too long for any line, alike
 * but for their last word, and words that the program has itself. The first stations of a category have them, in this
 * order.
 */
export const STATIONS: Record<string, string[]> = {
  "FR | GÉNÉRALISTES": [
    "Ostrelle",
    "ZUV",
    "Famille",
    "قناة إلونة",
    "Ostrelle+",
    "Cœur & Sillage",
    "Канал Элонна",
    "Les Grandes Traversées de la Côte d'Élonne et des Îles du Nord",
  ],
  "FR | CINÉMA": ["Action", "Ciné Ostrelle", "Ciné Ostrelle+", "Œil d'Élonne & Cie", "Кино Элонна"],
  "FR | SPORT": [
    "Stadéon+ Sport 1",
    "Stadéon+ Sport 2",
    "Ballonik",
    "En direct",
    "Voiles & Régates d'Élonne",
  ],
  Info: ["Aujourd'hui", "Ostrelle Info 24/7", "VZO", "Météo d'Élonne"],
  "Terres & Océans": [
    "Les Grands Voyages du Capitaine Ostreval Autour du Monde Est",
    "Les Grands Voyages du Capitaine Ostreval Autour du Monde Ouest",
    "Landes & Lagons",
  ],
  Famille: ["Zibouille", "Les P'tits Œufs d'Élonne", "Pouik", "Zibouille +1", "Retour"],
  "AR | القنوات العامة": ["إلونة", "إلونة+"],
  "RU | РОССИЯ": ["Элонна", "Элонна+", "Острель Ёж"],
};

/** A category: its name, land and theme. */
export type Shelf = [name: string, land: string, theme: string];

const shelves = (text: string): Shelf[] =>
  text
    .trim()
    .split("\n")
    .map((l) => l.trim().split(";") as unknown as Shelf);

export const LIVE = shelves(`
  FR | GÉNÉRALISTES;FR;tout
  FR | CINÉMA;FR;cinéma
  FR | SPORT;FR;sport
  Info;FR;info
  Terres & Océans;FR;découverte
  Famille;FR;jeunesse
  FR | MUSIQUE;FR;musique
  FR | RADIOS;FR;radio
  BE | BELGIQUE;BE;tout
  CH | SUISSE ROMANDE;CH;tout
  CA | QUÉBEC;CA;tout
  UK | SPORTS;UK;sport
  DE | DEUTSCHLAND;DE;tout
  AR | القنوات العامة;AR;tout
  XXX | ADULTES 18+;FR;adulte
  UK | ENTERTAINMENT;UK;tout
  ES | ESPAÑA;ES;tout
  IT | ITALIA;IT;tout
  NL | NEDERLAND;NL;tout
  RU | РОССИЯ;RU;tout
  GR | ΕΛΛΑΔΑ;GR;tout
`);

export const FILMS = shelves(`
  FR | NOUVEAUTÉS;FR;drame
  Action;FR;action
  FR | COMÉDIE;FR;comédie
  FR | DRAME;FR;drame
  Frissons & Suspense+;FR;thriller
  FR | ANIMATION;FR;animation
  FR | SCIENCE-FICTION;FR;science-fiction
  FR | 4K UHD HDR;FR;action
  VOSTFR | FILMS;VOSTFR;drame
  FR | DOCUMENTAIRES;FR;documentaire
  EN | MOVIES;EN;action
  XXX | FILMS ADULTES;FR;adulte
`);

export const SERIES = shelves(`
  FR | SÉRIES;FR;drame
  FR | SÉRIES POLICIÈRES;FR;policier
  FR | MINI-SÉRIES;FR;thriller
  Famille;FR;animation
  VOSTFR | SÉRIES;VOSTFR;drame
  EN | SERIES;EN;drame
`);

/** Further categories, when a provider has more than the lists above. */
export const REGIONS =
  "NORD SUD EST OUEST VIP PREMIUM SECOURS ÉVÈNEMENTS CLASSIQUES FAMILLE WEEK-END NUIT MATIN INTERNATIONAL LÉGENDES".split(
    " ",
  );

const cut = (s: string) => s.split(",");
const NOUNS = cut(
  "Le Phare,La Nuit,Les Oubliés,L'Horloger,La Traversée,Le Silence,Les Gardiens,La Dernière Lettre,Le Jardin,L'Ombre," +
    "Les Héritiers,La Maison,Le Voyageur,Les Enfants,La Mémoire,Le Secret,L'Orage,La Route,Les Amants,Le Serment," +
    "La Clé,Le Bal,Les Brumes,L'Évasion,La Promesse,Le Royaume,Les Sentinelles,La Vallée,Le Fantôme,L'Été,La Colère," +
    "Le Sourire,Les Saisons,La Légende,Le Pacte,L'Écho,La Disparue,Le Cercle,Les Rivages,La Montagne",
);
const OF = cut(
  "des cigales,de Valmont,du nord,des glaces,de minuit,du capitaine,des sœurs Aubrac,d'Ostreval,des loups,du lac noir," +
    "de cendre,des marées,du dernier hiver,d'une inconnue,des mille soleils,de verre,du violoniste,des hauts plateaux," +
    "de Mirande,du vieux port,des étoiles,d'ivoire,de l'archiviste,des vents contraires,du tsar,de sel,des brumes," +
    "du jardinier,d'Élonne,des trois rivières,de la veuve Morel,du pont aux ânes,des absents,de velours,du colonel," +
    "des amandiers,d'octobre,du trapéziste,des promesses,de pierre",
);
const AT = cut(
  "à Valmont,à Ostreval,au crépuscule,malgré tout,et moi,sans retour,à rebours,à Mirande,en hiver,au bout du monde," +
    "pour toujours,en eaux troubles,à cœur ouvert,sous la neige,avant l'aube,entre deux guerres,à l'anglaise,au soleil," +
    "un dimanche,de père en fils,à contretemps,au grand large,en plein vol,à la dérive,à Élonne,en sourdine",
);

/** Two films are called so. Accounts tell their years in the sheets only, and not in the names. */
export const UNDATED = "La Mémoire du jardinier";

/**
 * Titles of other forms, by their number: the films and series that lists begin with. They belong to no saga and were
 * called the same abroad. The last two films share their names with 21 and 26.
 */
const TITLES: Record<number, string> = {
  2: "Ostreval",
  3: "Zéa",
  5: "Favoris",
  6: "Cœurs & Cendres d'Élonne",
  11: "Туман над Элонной",
  15: "Les 12 Marées",
  17: "La Très Longue Traversée du capitaine Ostreval et de ses trois perroquets, aller",
  18: "La Très Longue Traversée du capitaine Ostreval et de ses trois perroquets, retour",
  23: "ضباب إلونة",
  27: "Le Serment du trapéziste",
  33: UNDATED,
  1598: "Profils",
  1596: "Zéa+",
  1593: "Nœuds & Cordages",
  1592: "Mirandelle",
  1589: "Les Extraordinaires Enquêtes de la veuve Morel et de son jardinier à Valmont",
  1586: "Дом в Мирандии",
};

/** So many titles have two parts only. */
export const SHORT = NOUNS.length * OF.length;

/** The places of a title's first two parts in the lists above. */
export function parts(i: number): [noun: number, of: number] {
  const n = (i * 7919) % SHORT;
  return [n % NOUNS.length, Math.floor(n / NOUNS.length)];
}

/** A film's or series' title. The first ones are short; tens of thousands pass before one comes again. */
export function title(i: number): string {
  const own = TITLES[i];
  if (own) return own;
  const [noun, of] = parts(i);
  const end = i < SHORT ? "" : ` ${AT[Math.floor(i / SHORT - 1) % AT.length]}`;
  return `${NOUNS[noun]} ${OF[of]}${end}`;
}

const NOUNS_EN = cut(
  "The Last Harbour,The Glass Orchard,A Winter Tide,The Silent Mile,Northbound,The Lantern Keeper,Paper Rivers," +
    "The Salt Road,A Quiet Storm,The Ninth Bell,Copper Sky,The Long Thaw",
);
const OF_EN = cut(
  "Returns,of Ashford,: Part Two,at Dawn,of Kings,Rising,in Blue,for Two,Revisited,of Thieves,by Night",
);

export function titleEn(i: number): string {
  const end = i < NOUNS_EN.length ? "" : ` ${OF_EN[Math.floor(i / NOUNS_EN.length - 1) % OF_EN.length]}`;
  return `${NOUNS_EN[i % NOUNS_EN.length]}${end}`.replace(" :", ":");
}

export const PEOPLE = cut(
  "Élise Vauquelin,Marc Tiberghien,Nora Benzine,Jules Carpentras,Ana Ferrolho,Paul Ostrowiec,Inès Malaterre," +
    "Hugo Lanvallay,Clara Dostrel,Samir Oulhadj,Rose Kervadec,Léo Brisefer",
);

export const PLOTS = [
  "Dans un port battu par les vents, une jeune archiviste découvre une lettre qui n'aurait jamais dû être écrite, et remonte le fil d'une promesse vieille de trente ans.",
  "Deux frères que tout oppose héritent d'un cinéma de quartier. Ils ont un été pour le sauver, et pour se parler enfin.",
  "Quand la neige coupe le village du reste du monde, treize inconnus doivent partager le même refuge. L'un d'eux ment depuis le premier soir.",
  "Ancienne navigatrice, Nora reprend la mer pour retrouver l'équipage qu'elle a laissé derrière elle. Le voyage ne se passe pas comme prévu.",
  "Un horloger reçoit une montre qui retarde de sept minutes exactement. Sept minutes, c'est tout ce qui manque à son histoire.",
  "Sur les hauts plateaux, une bergère et un géologue cherchent la source d'un bruit que personne d'autre n'entend.",
];
