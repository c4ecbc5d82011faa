import "./notes.css";
import { languageOf } from "../../js/lib/locale";
import { iconOf, splitNote } from "../../js/lib/notesview";
import { type Run, updNotes } from "../../js/lib/updnotes";
import { html, ic, type Markup } from "../../js/util";

/* What is new, for every face of the program. */

/** Release notes as a list with pictures. */
export const notesHtml = (notes: readonly string[], size = 22): Markup =>
  html`<div class="rnotes">${notes.map((note) => {
    const { dev, head, text } = splitNote(note);
    return html`<div class="rn"><span class="rni">${ic(iconOf(note), size)}</span><p>${
      dev && html`<i class="rnd">${dev}</i>`
    }${head && html`<b>${head}</b>`}${text}</p></div>`;
  })}</div>`;

const runs = (all: readonly Run[]): Markup => html`${all.map(({ t, b }) => (b ? html`<b>${t}</b>` : t))}`;

/** The notes of a release that is offered, as its page has them. */
export const updNotesHtml = (md?: string): Markup =>
  html`<div class="unotes" translate="no">${updNotes(md).map((block) => {
    if (block.kind === "list")
      return html`<ul>${block.items.map((item) => html`<li>${runs(item)}</li>`)}</ul>`;
    return block.kind === "head" ? html`<h4>${runs(block.runs)}</h4>` : html`<p>${runs(block.runs)}</p>`;
  })}</div>`;

/** How many notes, from the first on, are those of the running version. */
export const CUR = 4;

/** What this version and those before it brought, the newest first. */
export async function notesFor(lang?: string): Promise<readonly string[]> {
  const { NOTES } = await import("./notes/texts");
  return NOTES[languageOf(lang)];
}
