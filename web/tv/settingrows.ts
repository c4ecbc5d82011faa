import type { OptionKey, Options } from "../js/store";
import { $, $$, html, ic, type Markup, update } from "../js/util";
import { C } from "./ctx";
import { opt, setOpt } from "./data";
import { type ChoiceItem, choose } from "./ui";

/*
 * Settings as rows of a list. A table says what each is for; here it is shown, changed and kept.
 */

/** A row as a list shows it. Without `ok` it only tells something. */
export interface Row {
  l: string;
  /** The label is a name, the same in every language. */
  own?: true;
  d?: string | Markup;
  icon?: string;
  /** Set for a switch. */
  on?: boolean;
  /** A dot in this colour stands before the second line. */
  color?: string;
  ok?(): unknown;
  /** The option that it changes. */
  k?: OptionKey;
  /** Most people do without it. */
  adv?: true;
  /** What else it is found by. */
  words?: string;
}

/** One value of a setting. */
export interface Choice<V> extends ChoiceItem<V> {
  /** What the row says while it holds, where its label would say too little. */
  now?: string | Markup;
}

type Keys<T> = { [K in OptionKey]: Options[K] extends T ? K : never }[OptionKey];

/** Only on or off. */
type Switch = Pick<Row, "l" | "d" | "icon" | "adv"> & { k: Keys<boolean> };

type OneOf = {
  [K in Keys<string | number>]: Pick<Row, "l" | "d" | "icon" | "color" | "adv"> & {
    k: K;
    /** The values to choose from; for numbers, see `numbers`. */
    of: readonly Choice<Options[K]>[];
    /** Told each value that the selection passes, and the one that holds at the end. */
    seen?(v: Options[K]): void;
    /** Does it in place of keeping the value. */
    put?(v: Options[K]): unknown;
  };
}[Keys<string | number>];

/** A title above the rows that follow. */
export interface Heading {
  h: string;
}

export type Setting = Heading | Row | Switch | OneOf;
/** Settings as they follow each other. What doesn't apply here is left out in place. */
export type Table = readonly (Setting | false | null | undefined | "" | 0)[];

/** The choices of a number. One that another device has set stands among them. */
export function numbers<K extends Keys<number>>(
  k: K,
  of: readonly number[],
  choice: (n: number) => Omit<Choice<number>, "v">,
): Choice<Options[K]>[] {
  const now = opt(k) as number;
  const all = of.includes(now) ? of : [...of, now].sort((a, b) => a - b);
  return all.map((v) => ({ ...choice(v), v })) as Choice<Options[K]>[];
}

/** Changes an option, and has the account's other devices know soon. */
export function put<K extends OptionKey>(k: K, v: Options[K]): void {
  void setOpt(k, v);
  C.syncSoon?.(1500);
}

/** The same for every option: its own type is known to the table only. */
type Any = Row & { k: OptionKey; of: Choice<unknown>[]; seen?(v: unknown): void; put?(v: unknown): unknown };

async function change({ l, k, of, seen, put: act }: Any): Promise<void> {
  const v = await choose(l, of, opt(k), { move: seen && ((i) => seen(of[i]!.v)) });
  if (v !== undefined) await (act ? act(v) : put(k, v as never));
  seen?.(opt(k));
}

function rowOf(s: Row | Switch | OneOf): Row {
  if ("of" in s) {
    const { l, icon, color, adv, k } = s;
    const now = s.of.find((c) => c.v === opt(k)) ?? s.of[0];
    const words = s.of.map((c) => `${c.l} ${c.d ?? ""}`).join(" ");
    return { l, icon, color, adv, k, words, d: s.d ?? now?.now ?? now?.l, ok: () => change(s as Any) };
  }
  if (!("k" in s) || "ok" in s) return s;
  const { k } = s as Switch;
  return { ...s, on: opt(k), ok: () => put(k, !opt(k)) };
}

/** The rows of a table, with the headings among them. */
export const rowsOf = (table: Table): (Row | Heading)[] =>
  table.flatMap((s) => (!s ? [] : "h" in s ? s : rowOf(s)));

/** A row of a `list`. Whether its switch is on is no part of it: see `drawRows`. */
const rowHtml = (
  { icon, l, own, d, on, color, ok, k }: Row,
  cls = "",
): Markup => html`<div class="it ${cls} ${!ok && "ro"}" data-k="${k}">
  ${icon && ic(icon, 34)}<span><b ${own && html`translate="no"`}>${l}</b>${
    d && html`<small>${color && html`<i class="dot" style="--c:${color}"></i>`}${d}</small>`
  }</span>${on !== undefined && html`<i class="sw"></i>`}
</div>`;

/** Draws rows into a list. When nothing but a switch has changed, that is seen to slide. */
export function drawRows(
  list: Element,
  rows: readonly (Row | Heading)[],
  cls?: (row: Row) => string | false,
): void {
  update(
    list,
    html`${rows.map((row) => ("h" in row ? html`<h3>${row.h}</h3>` : rowHtml(row, cls?.(row) || "")))}`,
  );
  const items = $$(".it", list);
  const shown = rows.filter((row): row is Row => !("h" in row));
  for (const [i, { on }] of shown.entries()) {
    const sw = $(".sw", items[i]);
    if (!sw) continue;
    sw.classList.toggle("on", !!on);
    sw.textContent = on ? "Activé" : "Désactivé";
  }
}
