/** Genre codes of programmes, with their labels in the order of the legends. */
export const GENRES = {
  sport: "Sport",
  film: "Film",
  serie: "Série",
  info: "Info",
  kids: "Jeunesse",
  doc: "Découverte",
  ent: "Divertissement",
} as const;

export type Genre = keyof typeof GENRES;

type Rule = readonly [Genre, RegExp];

/** What guides write as a category. The first rule that fits gives the genre. */
const BY_CATEGORY: readonly Rule[] = [
  [
    "sport",
    /sport|football|soccer|rugby|tennis|basket|cyclisme|cycling|golf|motor|f1\b|formule ?1|athl[ée]tisme|handball|boxe|ufc|mma|natation|ski\b|hockey|volley/i,
  ],
  ["kids", /jeunesse|enfant|children|kids|dessins? anim|cartoon|youth/i],
  [
    "info",
    /infos?\b|informations?\b|journal|news|actualit|m[ée]t[ée]o|weather|politi|magazine d'info|d[ée]bat/i,
  ],
  ["film", /\bfilm|movie|cin[ée]ma|t[ée]l[ée]film|long m[ée]trage/i],
  ["serie", /s[ée]rie|feuilleton|sitcom|soap|drama\b/i],
  ["doc", /documentaire|documentary|d[ée]couverte|nature|histoire|history|science|reportage|animalier/i],
  [
    "ent",
    /divertissement|entertainment|jeux?\b|game show|vari[ée]t|t[ée]l[ée]-?r[ée]alit|reality|talk|musique|music|humour|comedy/i,
  ],
];

/** What titles begin their words with. For `\b`, no word begins with "é". */
const BY_TITLE: readonly Rule[] = [
  [
    "sport",
    /\b(?:ligue ?1|ligue des champions|champions league|premier league|liga\b|serie a\b|bundesliga|coupe du monde|euro 20\d\d|roland[- ]garros|tour de france|grand prix|gp de|moto ?gp|nba\b|nfl\b|jupiler|pro league|top 14|six nations|6 nations|match\b|football|rugby|tennis|cyclisme|basket|handball|biathlon|ski alpin|t[ée]l[ée]foot|stade 2|tout le sport|l'équipe du soir|the late football)/i,
  ],
  [
    "info",
    /(?<!\p{L})[ée]dition (?:sp[ée]ciale|de la mi-journ[ée]e)|\b(?:journal|jt\b|le (?:13|20)h|(?:13|20) ?heures|19\/20|12\/13|soir 3|infos?\b|news\b|m[ée]t[ée]o|t[ée]l[ée]matin|bfm|actualit|flash|c dans l'air)/iu,
  ],
  [
    "kids",
    /\b(?:peppa|pat'? ?patrouille|paw patrol|bluey|miraculous|pok[ée]mon|bob l'[ée]ponge|spongebob|dora\b|t'?choupi|oui-oui|les minions|power rangers|ninjago|lego|toopy|ladybug|okoo|gulli|ludo\b|zouzous)/i,
  ],
  ["film", /\b(?:film|t[ée]l[ée]film|cin[ée]ma)\b/i],
];

/** Guides repeat their titles and have few categories: each text is judged once. */
function judge(rules: readonly Rule[], max: number): (text: string) => Genre | "" {
  const known = new Map<string, Genre | "">();
  return (text) => {
    let genre = known.get(text);
    if (genre === undefined) {
      genre = rules.find(([, words]) => words.test(text))?.[0] ?? "";
      if (known.size >= max) known.clear();
      known.set(text, genre);
    }
    return genre;
  };
}

const ofCategory = judge(BY_CATEGORY, 5_000);
const ofTitle = judge(BY_TITLE, 50_000);

/** The genre that the category names, else the one that the title gives away, else nothing. */
export const genreOf = (title?: string, category?: string): Genre | "" =>
  (category && ofCategory(category)) || (title ? ofTitle(title) : "");
