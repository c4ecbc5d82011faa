export interface Theme {
  /** Name and description shown to the user. */
  n: string;
  d: string;
  /** Background; panels from the darkest to the lightest; text; secondary text. */
  bg: string;
  p1: string;
  p2: string;
  p3: string;
  tx: string;
  mu: string;
  /** The accent that the television puts on with it. Without one, and on PC and phone, the user's own stays. */
  acc?: string;
}

const theme = (n: string, d: string, colors: string): Theme => {
  const [bg, p1, p2, p3, tx, mu, acc] = colors.split(" ").map((c) => `#${c}`) as string[];
  return { n, d, bg: bg!, p1: p1!, p2: p2!, p3: p3!, tx: tx!, mu: mu!, ...(acc && { acc }) };
};

/** The colour themes of every face, in the order in which they are offered. */
export const THEMES: Readonly<Record<string, Theme>> & { nuit: Theme } = {
  nuit: theme("Nuit", "Bleu nuit (par défaut)", "0e1322 141b2c 1c2438 263049 e8ebf2 8f98ad"),
  ocean: theme("Océan", "Bleu profond", "06121f 0c1e33 12294a 1b3860 eaf3ff 8aa3c2"),
  oled: theme("Noir intégral", "Idéal pour les écrans OLED", "000000 0e0e10 18181b 26262b f2f2f2 8c8c94"),
  ardoise: theme("Ardoise", "Gris neutre", "15171c 1e2128 272b34 343946 eceef2 979ca9"),
  aubergine: theme("Aubergine", "Violet sombre", "130b1a 1d1228 281a36 362548 f3edf8 a392b4"),
  foret: theme("Forêt", "Vert sombre", "07140f 0e2019 152b22 1f3a2e ecf5f0 8eab9d"),
  bordeaux: theme("Bordeaux", "Rouge sombre", "16090c 221015 2e171e 3d2029 f8eef0 b0949b"),
  cinema: theme(
    "Cinéma",
    "Noir et or, comme une salle de cinéma",
    "07070a 121216 1b1b21 29282f f5f1e6 a39d8c e5b84b",
  ),
  neon: theme("Néon", "Violet nuit et cyan", "0b0618 150c2b 1f1340 2c1d58 f1ecff a596c9 22d3ee"),
  graphite: theme(
    "Graphite",
    "Gris chaud, très doux pour les yeux",
    "121212 1b1b1d 242427 303034 ededeb 9b9a96 ff9f43",
  ),
  minuit: theme(
    "Minuit",
    "Bleu-vert profond, reposant le soir",
    "061417 0c1f24 122a31 1a3941 e6f4f3 86a7a8 2dd4bf",
  ),
  ambre: theme(
    "Ambre",
    "Brun chaud et doré, ambiance salon",
    "140f0a 1f1810 2a2116 382c1d f6efe4 ab9c86 f59e0b",
  ),
  arctique: theme(
    "Arctique",
    "Bleu glacier, lumineux et net",
    "0a1620 11222f 182e3e 223d51 eef7fc 93aebf 7dd3fc",
  ),
  sakura: theme(
    "Sakura",
    "Prune sombre et rose cerisier",
    "170c14 23121e 2f1928 3e2236 fbeff6 b897aa f472b6",
  ),
  emeraude: theme("Émeraude", "Vert profond et lumineux", "04130f 0a1f19 102b23 183a30 e9f8f1 87ae9e 34d399"),
  volcan: theme("Volcan", "Noir fumé et rouge lave", "120a08 1d120e 291a14 38241c faefe9 b19a8e f97316"),
  lavande: theme(
    "Lavande",
    "Bleu-violet doux, très reposant",
    "0f0e1c 18172b 212039 2d2b4b f0eefc a09cc2 a78bfa",
  ),
  cafe: theme("Café", "Brun moka, chaleureux", "120d0a 1c1511 271e18 342920 f5ede6 a89a8e d6a26b"),
  nordique: theme(
    "Nordique",
    "Gris bleuté, sobre et élégant",
    "111418 191d23 22272f 2d343e eceff4 98a2b0 88c0d0",
  ),
  retro: theme(
    "Rétro",
    "Nuit violette et néons des années 80",
    "0d0717 170d27 211337 2e1b4b fbeeff a993c2 ff4fd8",
  ),
};

/** The light themes of PC and phone. Each lends an accent that can be read on it. */
export const LIGHT = [
  { n: "Clair", acc: "#e8590c", bg: "#f4f1ec", tx: "#1d2433", th: "" },
  { n: "Ciel", acc: "#2b7de9", bg: "#eef3fa", tx: "#14213a", th: "" },
] as const;

/** The accent is the theme's, not the user's. */
export const isLent = ({ acc, bg }: { acc: string; bg: string }): boolean =>
  LIGHT.some((theme) => theme.acc === acc && theme.bg === bg);

/** The theme of that name, or nothing. Names come from stored options. */
export const themeOf = (id: unknown): Theme | undefined =>
  typeof id === "string" && Object.hasOwn(THEMES, id) ? THEMES[id] : undefined;

/** Accent colours with their names, in the order in which they are offered. */
export const ACCENTS: readonly (readonly [color: string, name: string])[] = [
  ["#ff8a3d", "Orange"],
  ["#ff4d5e", "Rouge"],
  ["#ff5fa2", "Rose"],
  ["#a77bff", "Violet"],
  ["#4d9bff", "Bleu"],
  ["#22d3ee", "Cyan"],
  ["#3ecf8e", "Vert"],
  ["#ffc83d", "Jaune"],
  ["#e8ebf2", "Blanc"],
  ["#2dd4bf", "Turquoise"],
  ["#a3e635", "Citron vert"],
  ["#fb7185", "Corail"],
  ["#e5b84b", "Or"],
];
