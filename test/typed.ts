/** Names as providers write them, some of them only a letter away from what is looked for. */
export const NAMES = [
  ...Array.from({ length: 50 }, (_, i) => `Portrait ${i}`),
  ...["Cœur TV", "Jurassic", "Canal 2", "CANAL+", "Россия 1", "الجزيرة", "Pokemon 2", "Pokémon", "Tele 5"],
  ...["Téléfoot", "L'Équipe", "France 2", "France 24", "La Une", "Luna et Rose", "TF1", "Rai 1", "RAI Movie"],
  ...["Ciel & Mer 360", "PL - Mer", "TV Petite", "TVP 1"],
];

const ROWS: [typed: string, found: string[], first?: string][] = [
  ["coeur", ["Cœur TV"]],
  ["cœur", ["Cœur TV"]],
  ["canal plus", ["CANAL+"]],
  ["canal+", ["CANAL+"]],
  ["CANAL", ["Canal 2", "CANAL+"]],
  ["россия", ["Россия 1"]],
  ["الجزيرة", ["الجزيرة"]],
  ["pokemon", ["Pokemon 2", "Pokémon"], "Pokémon"],
  ["télé", ["Tele 5", "Téléfoot"]],
  ["equipe", ["L'Équipe"]],
  ["l’equipe", ["L'Équipe"]],
  ["france2", ["France 2", "France 24"], "France 2"],
  ["une la", ["La Une"]],
  ["launa", []],
  ["TF1 HD", ["TF1"]],
  ["rai", [...NAMES.slice(0, 50), "Rai 1", "RAI Movie"], "Rai 1"],
  ["ciel et mer", ["Ciel & Mer 360"]],
  ["mer360 ciel", ["Ciel & Mer 360"]],
  ["mer", ["Ciel & Mer 360", "PL - Mer"], "PL - Mer"],
  ["tvp", ["TV Petite", "TVP 1"], "TVP 1"],
  ["zzz", []],
];

/** What is typed, what it finds in the order of the list, and what comes first where only the best are shown. */
export const TYPED = ROWS.map(([typed, found, first = found[0]]) => ({ typed, found, first }));
