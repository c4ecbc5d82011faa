import type { CheckLine } from "../types/diagnosis";
import { html, ic, type Markup } from "../util";

const SIGNS = { true: ["check", "good"], false: ["warn", "bad"], null: ["info", "idle"] } as const;

/** One line of a diagnosis: well, not well, or just to know. `more` stands below it. */
export function checkRow({ ok, name, detail }: CheckLine, more?: Markup): Markup {
  const [icon, cls] = SIGNS[`${ok}`];
  return html`<li class="${cls}">${ic(icon, 18)}<div><b>${name}</b><span>${detail}</span>${more}</div></li>`;
}
