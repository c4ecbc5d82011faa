import { toast } from "../ui";
import { $, html, ic, insert } from "../util";

/* Searching by voice. */

async function onMic(): Promise<void> {
  const answer = await globalThis.appx!.voice!().catch((e: Error) => ({ text: "", error: e.message }));
  if (answer?.text) {
    const field = $<HTMLInputElement>("#q")!;
    field.value = answer.text;
    field.dispatchEvent(new Event("input", { bubbles: true }));
  } else if (answer?.error && !/annul/i.test(answer.error))
    toast(`Recherche vocale : ${answer.error}`, "warn");
}

/** Phones and tablets that can listen have a button for it beside the search. */
export function start(): void {
  const { android, appx } = globalThis;
  if (!android || android.tv || !appx?.voice || $("#qMic")) return;
  insert(
    $("#qk")!,
    "afterend",
    html`<button type="button" id="qMic" title="Recherche vocale" aria-label="Recherche vocale">${ic("mic", 17)}</button>`,
  );
  $("#sq")!.classList.add("voice");
  $("#qMic")!.addEventListener("click", onMic);
}
