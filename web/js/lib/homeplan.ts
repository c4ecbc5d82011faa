interface Row {
  id: string;
  t: string;
  /** Hidden until the user adds it. */
  off?: true;
}

/** The rows of both homes, in the order of the day. */
export const ROWS = [
  { id: "cont", t: "Continuer à regarder" },
  { id: "newep", t: "Nouveaux épisodes de vos séries" },
  { id: "later", t: "À voir plus tard" },
  { id: "live", t: "Vos chaînes" },
  { id: "sport", t: "Sport en direct" },
  { id: "tonight", t: "Ce soir à la TV" },
  { id: "because", t: "Parce que vous avez regardé…" },
  { id: "top10", t: "Top 10 des nouveautés" },
  { id: "foryou", t: "Recommandé pour vous" },
  { id: "newf", t: "Nouveaux films" },
  { id: "news", t: "Nouvelles séries" },
  { id: "because2", t: "Parce que vous avez regardé… (deuxième)" },
  { id: "mylist", t: "Ma liste" },
  { id: "queue", t: "Ma soirée" },
  { id: "upc", t: "Prochains épisodes", off: true },
] as const satisfies readonly Row[];

export type RowId = (typeof ROWS)[number]["id"];

/** In the evening these come first. */
const EVENING: readonly RowId[] = ["cont", "tonight", "queue"];

/** Rows that were several once: one is still hidden when all that it replaced are. */
const OLD: Partial<Record<RowId, readonly string[]>> = {
  live: ["now", "favl", "recl"],
  mylist: ["favv"],
};

/** What the user chose, as the options `homeHide` and `homeShow` hold it. */
export interface RowChoice {
  homeHide: readonly string[];
  homeShow: readonly string[];
}

export function hiddenSet({ homeHide, homeShow }: RowChoice): Set<RowId> {
  const hidden = (row: Row & { id: RowId }): boolean =>
    row.off
      ? !homeShow.includes(row.id)
      : homeHide.includes(row.id) || !!OLD[row.id]?.every((id) => homeHide.includes(id));
  return new Set(ROWS.filter(hidden).map((row) => row.id));
}

/** The choice with one row shown that was hidden, or the other way round. Sorted, so that every device writes the same. */
export function toggleRow(choice: RowChoice, id: RowId): RowChoice {
  const row: Row | undefined = ROWS.find((r) => r.id === id);
  if (!row) return choice;
  const key = row.off ? "homeShow" : "homeHide";
  const listed = hiddenSet(choice).has(id) !== !!row.off;
  const others = choice[key].filter((other) => other !== id && !OLD[id]?.includes(other));
  return { ...choice, [key]: (listed ? others : [...others, id]).sort() };
}

export const resetRows = (): RowChoice => ({ homeHide: [], homeShow: [] });

/** From 19:00 to 02:00. */
export function isEvening(d = new Date()): boolean {
  const hour = d.getHours();
  return hour >= 19 || hour < 2;
}

const isEmpty = (content: unknown): boolean => {
  const list = (content as { items?: unknown } | null | undefined)?.items ?? content;
  return Array.isArray(list) ? !list.length : !content;
};

/** The rows to draw, in their order, with what the home has for each. Those that are hidden or empty are left out. */
export function plan<V>(
  content: Partial<Record<RowId, V>>,
  choice: RowChoice,
  evening = false,
): { id: RowId; t: string; v: NonNullable<V> }[] {
  const hidden = hiddenSet(choice);
  const place = (id: RowId) => (evening && EVENING.includes(id) ? EVENING.indexOf(id) : EVENING.length);
  return [...ROWS]
    .sort((a, b) => place(a.id) - place(b.id))
    .flatMap(({ id, t }) => {
      const v = content[id];
      return hidden.has(id) || isEmpty(v) ? [] : [{ id, t, v: v as NonNullable<V> }];
    });
}
