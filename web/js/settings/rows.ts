import type { Act } from "../../common/people/acts";
import { type Shell, shell } from "./shell";
import type { Key, Values } from "./values";

/* What the tables of the settings are made of. What a row holds says what it is. */

interface About {
  label: string;
  /** One or two sentences; they are searched too. */
  desc?: string | (() => string);
  /** Shown with the others only when the user asks for technical settings. */
  adv?: true;
  /** Absent while this is false: what the row is for belongs to other devices, or comes later. */
  when?(): unknown;
}

interface Changing<T> {
  /** Asks for the parental code before anything changes. */
  parental?: true;
  /** What is to be stored for a value that the user chose; nothing when it can't be, as he has been told by then. */
  check?(v: T): T | undefined | Promise<T | undefined>;
  /** What a change sets off, besides what the option's own row tells. */
  after?(v: T): unknown;
}

type Choice<T> = {
  of: readonly (readonly [value: T, label: string])[];
  /** The labels are names, the same in every language. */
  own?: true;
  /** The choice that stands for a stored value. */
  shown?(v: string): string;
};

export interface Slider {
  range: readonly [min: number, max: number, step: number];
  /** How a value is written; the number alone without it. */
  show?(n: number): string;
  presets?: readonly (readonly [value: number, label: string])[];
  /** The value counts once the slider is let go. */
  late?: true;
}

export interface Field {
  /** What stands in the empty field. */
  ph: string;
  secret?: true;
  /** What a child needs an adult for, to see the text and to change it. */
  act?: Act;
  /** The stored text as the field shows it. */
  shown?(v: string): string;
}

/** A choice, a slider, a colour, a text, and a switch for what is only on or off. */
type Control<T> =
  | Choice<T>
  | (T extends boolean
      ? { of?: never }
      : T extends number
        ? Slider
        : string extends T
          ? Field | { color: true }
          : never);

type ValueRow = {
  [K in Key]: About & { k: K } & Changing<Values[K]> &
    Control<Values[K] extends boolean ? boolean : Values[K]>;
}[Key];

export interface ActionRow extends About {
  btn: string;
  run(): unknown;
  danger?: true;
  /** How things stand. */
  info?(): string;
}

/** A part that draws itself, and again with every change while the dialog is open. */
export interface PanelRow {
  /** Drawn but once, each time that it comes to be seen. */
  once?: true;
  panel(at: HTMLElement): unknown;
  /** What it is searched by, besides its heading. */
  words?: string;
  when?(): unknown;
}

export type Row = ValueRow | ActionRow | PanelRow;

/** A value row as its drawing sees it, whatever it is for. */
export type AnyValueRow = About & { k: Key; color?: true } & Changing<never> &
  Partial<Choice<boolean | number | string> & Slider & Field>;

export interface Group {
  /** Its heading, which is searched too. */
  h: string;
  rows: readonly Row[];
}

export interface Section {
  id: string;
  icon: IconName;
  title: string;
  sub: string;
  groups: readonly Group[];
}

export const isPanel = (row: Row): row is PanelRow => "panel" in row;
export const isAction = (row: Row | AnyValueRow): row is ActionRow => "run" in row;

/** The place of what a feature draws, as soon as there is that feature. It follows changes itself, unless `again`. */
export const drawnBy = (name: keyof NonNullable<Shell["panels"]>, again = false): PanelRow => ({
  ...(!again && { once: true }),
  panel(at) {
    at.classList.add("set-pane");
    shell.panels[name]!(at);
  },
  when: () => shell.panels[name],
});

// How numbers are written

export const pct = (n: number): string => `${Math.round(n * 100)} %`;
export const unit =
  (name: string) =>
  (n: number): string =>
    `${n} ${name}`;
