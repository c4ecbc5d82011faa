import { html, make } from "../../js/util";

/** Says what the application is at while `work` lasts, when that is longer than a moment. Keys go on as ever. */
export async function working(text: string, work: () => Promise<unknown>): Promise<void> {
  const pill = make(html`<div id="ldpill"><i class="spin sm"></i>${text}</div>`);
  const shown = setTimeout(() => document.body.append(pill), 300);
  try {
    await work();
  } finally {
    clearTimeout(shown);
    pill.classList.add("out");
    setTimeout(() => pill.remove(), 500);
  }
}
