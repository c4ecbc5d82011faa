/*
 * Turns the description of a row into markup. content lays out the label, the description and
 * either a button or a control; control picks the kind from the fields the row has, and the
 * helpers bring the stored value into the form that kind needs. Nothing is kept between calls:
 * stored, desc and info are read anew at each drawing.
 */
import { asks } from "../profiles";
import { decPw } from "../store";
import { html, type Markup } from "../util";
import { type ActionRow, type AnyValueRow, isAction } from "./rows";
import { stored } from "./values";

/* How each kind of row looks. */

export const descOf = ({ desc }: ActionRow | AnyValueRow): string | undefined =>
  typeof desc === "function" ? desc() : desc;

/** A stored value as its control has it. */
export function shownIn(row: AnyValueRow): string {
  const v = stored(row.k);
  // What this start could not unwrap is no text to edit.
  if (row.secret) return decPw(String(v));
  // A row's own shown gets the value as text, even when a number or a boolean is stored.
  return row.shown ? row.shown(String(v)) : String(v);
}

/** Between the ends of a slider, 0 to 1. */
export const share = ([min, max]: readonly number[], v: number): string =>
  ((Math.min(max!, Math.max(min!, v)) - min!) / (max! - min!)).toFixed(4);

/**
 * A show that gives nothing back falls through to the plain number.
 */
export const written = (row: AnyValueRow, v: number): string => row.show?.(v) ?? String(v);

/** A preset counts as chosen when the slider stands about there. */
export const isAt = (preset: number, v: number): boolean => Math.abs(preset - v) < 0.011;

function select(row: AnyValueRow, name: Markup): Markup {
  // Everything is compared as text, so a stored 3 matches an option given as "3".
  const now = shownIn(row);
  // Without a matching option the browser would select the first one and show a value that isn't
  // set.
  const known = row.of!.some(([v]) => String(v) === now);
  return html`<select class="field" ${name}>${
    // Another device, or an older version, may have set what isn't offered here.
    !known && html`<option value="${now}" selected hidden>Autre (${now})</option>`
  }${row.of!.map(
    ([v, label]) =>
      html`<option value="${String(v)}" ${String(v) === now && html`selected`} ${row.own && html`translate="no"`}>${label}</option>`,
  )}</select>`;
}

function slider(row: AnyValueRow, name: Markup): Markup {
  const [min, max, step] = row.range!;
  // The position goes to the styles as --p: on a range from 0 to 10, a value of 2.5 gives 0.2500.
  // Values beyond the ends are held at 0 or 1.
  const v = Number(stored(row.k));
  return html`<div class="set-slide"><input type="range" ${name} min="${min}" max="${max}" step="${step}" value="${v}" style="--p:${share(row.range!, v)}"><output>${written(row, v)}</output></div>${
    row.presets &&
    html`<div class="set-chips" role="group" aria-label="${row.label}">${row.presets.map(
      ([preset, label]) =>
        html`<button type="button" data-v="${preset}" ${isAt(preset, v) && html`aria-current="true"`}>${label}</button>`,
    )}</div>`
  }`;
}

const SHOW = "Afficher";
/** A button stands for what only an adult may see. */
export const isShut = ({ act }: AnyValueRow): boolean => !!act && asks(act);

function control(row: AnyValueRow): Markup {
  const name = html`data-k="${row.k}" aria-label="${row.label}"`;
  // Must come first: the kinds below write the stored value into the page.
  if (isShut(row))
    return html`<button type="button" class="btn" data-show aria-label="${row.label} : ${SHOW}">${SHOW}</button>`;
  if (row.of) return select(row, name);
  if (row.range) return slider(row, name);
  if (row.color) return html`<input type="color" ${name} value="${shownIn(row)}">`;
  // An empty placeholder still makes a text field, which is why this compares with undefined. A
  // row with none of these fields becomes a switch.
  if (row.ph !== undefined)
    return html`<input type="${row.secret ? "password" : "text"}" class="field" ${name} value="${shownIn(row)}" placeholder="${row.ph}" autocomplete="off" spellcheck="false">`;
  // Only true itself counts as on, not a 1 or a filled string.
  return html`<input type="checkbox" role="switch" ${name} ${stored(row.k) === true && html`checked`}>`;
}

/** What a row holds as things are now. */
export function content(row: ActionRow | AnyValueRow): Markup {
  const desc = descOf(row);
  const info = isAction(row) && row.info?.();
  const text = html`<div><b>${row.label}</b>${desc && html`<small>${desc}</small>`}${info && html`<small class="set-info">${info}</small>`}</div>`;
  if (isAction(row))
    return html`<div class="set-row">${text}<button type="button" class="btn ${row.danger && "dg"}" data-run aria-label="${row.label} : ${row.btn}">${row.btn}</button></div>`;
  // Repeats the tests of control, so a new kind of control has to be added in both places.
  // Otherwise its row would be wrapped in a label like a switch.
  const isSwitch = !row.of && !row.range && !row.color && row.ph === undefined;
  // The whole row turns its switch.
  return isSwitch
    ? html`<label class="set-row">${text}${control(row)}</label>`
    : html`<div class="set-row ${!row.color && "set-wide"} ${row.presets && "set-tall"}">${text}${control(row)}</div>`;
}
