/* Providers lead their categories with the country that these are for. */

const named = (table: string): Record<string, string> =>
  Object.fromEntries(
    table
      .trim()
      .split(/\s*,\s*/)
      .map((entry) => {
        const [code = "", ...name] = entry.split(" ");
        return [code, name.join(" ")];
      }),
  );

/** What the codes stand for. Any other two or three capitals are no country. */
export const NAMES: Readonly<Record<string, string>> = named(`
  FR France, BE Belgique, NL Pays-Bas, UK Royaume-Uni, GB Royaume-Uni, US États-Unis, USA États-Unis, DE Allemagne,
  ES Espagne, IT Italie, PT Portugal, TR Turquie, CA Canada, CH Suisse, LU Luxembourg, MA Maroc, DZ Algérie,
  TN Tunisie, AR Arabe, ARB Arabe, AE Émirats, SA Arabie saoudite, PL Pologne, RO Roumanie, AL Albanie, IN Inde,
  BR Brésil, LAT Amérique latine, SE Suède, NO Norvège, DK Danemark, FI Finlande, GR Grèce, RU Russie,
  EX Ex-Yougoslavie, YU Ex-Yougoslavie, AF Afrique, IR Iran, PK Pakistan, AU Australie, IE Irlande, AT Autriche,
  CZ Tchéquie, HU Hongrie, BG Bulgarie, HR Croatie, RS Serbie, SK Slovaquie, IL Israël, MX Mexique`);

const ALIASES: Readonly<Record<string, string>> = { GB: "UK", USA: "US", ARB: "AR" };

const PLACES = [
  // "FR | Sport"
  /^\W*([A-Z]{2,3}) *[|:┃»\-–—•·/←-⇿▶►➔-➾]/,
  // "Sport [FR]"
  /[[(]([A-Z]{2,3})[\])]/,
  // "FR Sport"
  /^\W*([A-Z]{2,3}) +\p{Lu}/u,
];

/** The country code of a category name, or an empty text. */
export function tagOfGroup(name: string): string {
  for (const place of PLACES) {
    const code = place.exec(name)?.[1];
    if (code && Object.hasOwn(NAMES, code)) return ALIASES[code] ?? code;
  }
  return "";
}

export interface Country<G> {
  tag: string;
  /** Items in all its categories. */
  n: number;
  groups: G[];
}

/** The countries that categories are for, those with the most items first. */
export function countriesOf<G extends { name: string; n: number }>(groups: Iterable<G>): Country<G>[] {
  const found = new Map<string, Country<G>>();
  for (const group of groups) {
    const tag = tagOfGroup(group.name);
    if (!tag) continue;
    let country = found.get(tag);
    if (!country) found.set(tag, (country = { tag, n: 0, groups: [] }));
    country.n += group.n;
    country.groups.push(group);
  }
  return [...found.values()].sort((a, b) => b.n - a.n);
}
