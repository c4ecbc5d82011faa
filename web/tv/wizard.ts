import { countriesOf, NAMES } from "../js/lib/countries";
import { TYPES } from "../js/lib/itemrules";
import { setOpts } from "../js/store";
import { count, s } from "../js/util";
import { D, opt, saveNow, setHidden, setOpt } from "./data";
import { tickList } from "./pick";
import { applyTheme, looksOf, markOf, THEMES } from "./theme";
import { choose, toast } from "./ui";

/* The first steps with a new subscription: few questions, each of which OK answers. */

/** Fewer countries need no choice, and nobody reads through more. */
const FEW = 3;
const MOST = 20;
/** What is proposed, where the provider has it. */
const PROPOSED = ["FR", "BE"];

/** Asks which countries to keep, and hides the categories of the others. It tells how many these are. */
async function countries(): Promise<number> {
  const all = countriesOf(
    TYPES.flatMap((type) => D.groupsAll[type].map(({ name, items }) => ({ type, name, n: items.length }))),
  ).slice(0, MOST);
  if (all.length < FEW) return 0;
  const kept = new Set(all.filter(({ tag }) => PROPOSED.includes(tag)));
  const proposed = new Set(kept);
  const some = () => kept.size > 0 && kept.size < all.length;
  const done = await tickList<(typeof all)[number], boolean>(
    kept,
    {
      title: "Quels pays garder ?",
      text: "Choisissez les pays qui vous intéressent : les catégories des autres pays seront masquées (Réglages › Contenu pour les réafficher).",
      icon: "globe",
      items: [...new Set([...kept, ...all])],
      label: ({ tag }) => NAMES[tag] ?? tag,
      sub: ({ n }) => `${count(n)} élément${s(n)}`,
      on: "Gardé",
      status: () => (some() ? "Les autres catégories seront masquées (réversible)" : "Rien ne sera masqué"),
      proposed: true,
    },
    (_, end) => [
      { l: () => (some() ? "Terminé" : "Tout garder"), icon: "check", pri: true, ok: () => end(true) },
    ],
  );
  // Whoever leaves has made his choice, if he has changed anything.
  const chosen = done || kept.size !== proposed.size || [...kept].some((country) => !proposed.has(country));
  if (!chosen || !some()) return 0;
  const others = all.filter((country) => !kept.has(country)).flatMap(({ groups }) => groups);
  for (const type of TYPES) {
    const names = others.filter((group) => group.type === type).map(({ name }) => name);
    if (names.length) void setHidden(type, names, true);
  }
  return others.length;
}

const STYLES = [
  { v: "nuit", l: "Nuit", d: "Bleu nuit, par défaut" },
  { v: "oled", l: "Noir intégral", d: "Idéal pour les télévisions OLED" },
  { v: "cinema", l: "Cinéma", d: "Noir et or" },
  { v: "graphite", l: "Graphite", d: "Gris chaud, doux pour les yeux" },
  { v: "minuit", l: "Minuit", d: "Bleu-vert profond" },
].map((style) => ({ ...style, color: markOf(THEMES[style.v]!) }));

async function style(): Promise<void> {
  const chosen = await choose("Votre style", STYLES, opt("tvTheme"), {
    text: "Choisissez l'ambiance de Vyn TV (Réglages › Apparence pour la changer).",
    move: (i) => applyTheme(looksOf(STYLES[i]!.v)),
  });
  if (chosen) void setOpts(looksOf(chosen));
  applyTheme();
}

async function start(): Promise<void> {
  const chosen = await choose(
    "Au démarrage",
    [
      { v: "home", l: "Ouvrir l'accueil", d: "Recommandé", icon: "home" },
      { v: "live", l: "Ouvrir Direct", icon: "tv" },
      { v: "last", l: "Reprendre la dernière chaîne", icon: "rewind" },
    ] as const,
    opt("tvStart"),
    { text: "Ce que Vyn TV affiche quand vous l'ouvrez." },
  );
  if (chosen) void setOpt("tvStart", chosen);
}

/** Asks once on a device, after its first subscription. */
export async function firstRun(): Promise<void> {
  if (opt("wizardDone")) return;
  // Whoever leaves in the middle isn't asked again.
  void setOpt("wizardDone", true);
  saveNow();
  const hidden = await countries();
  await style();
  await start();
  saveNow();
  const more = hidden
    ? ` · ${hidden} catégorie${s(hidden)} masquée${s(hidden)} (à réafficher dans Réglages › Contenu)`
    : "";
  toast(`C'est prêt ! Bon visionnage${more}`, "ok", 6000);
}
