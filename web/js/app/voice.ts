/*
 * Adds a microphone button where the host can listen, and opens the palette with the name that was
 * heard. Speech may be written in several ways, so each candidate is looked up in the catalogue
 * and the one whose finds fit best becomes the query.
 */
import { bestWritten, type Written } from "../../common/titles/said";
import { searched } from "../../common/titles/searched";
import { lookUp } from "../lib/lookup";
import { searchName } from "../lib/names";
import { spokenNames } from "../lib/spoken";
import { breathe, inTurns } from "../pacing";
import { S } from "../store";
import { toast } from "../ui";
import { $, html, ic, insert } from "../util";
import { visible } from "./catalog";
import { later } from "./ctx";

/* Searching by voice. */

const max = { live: 1, film: 1, serie: 1 };

/** The name in what was said, as the catalogue writes it. */
async function nameIn(text: string): Promise<string> {
  const queries = spokenNames(text);
  // A single candidate leaves nothing to compare, so the catalogue isn't searched. The list must
  // hold at least one name.
  if (queries.length < 2) return queries[0]!;
  const ways: Written[] = [];
  for (const query of queries) {
    // One find of each type is enough to compare the spellings; the palette does the full search
    // afterwards.
    const looking = lookUp(S.ch, searchName(query), {
      max,
      few: 0,
      typoMs: 0,
      title: searched,
      shown: visible,
    });
    const { found } = await inTurns(looking, breathe);
    ways.push({ query, items: Object.values(found).flat() });
  }
  return bestWritten(ways)!.query;
}

async function onMic(): Promise<void> {
  // A rejected call takes the shape of an ordinary answer with an error, so both end in the same
  // message. An error that speaks of cancelling stays silent.
  const answer = await globalThis.appx!.voice!().catch((e: Error) => ({ text: "", error: e.message }));
  if (answer?.text) later.openPalette(await nameIn(answer.text));
  else if (answer?.error && !/annul/i.test(answer.error)) toast(`Recherche vocale : ${answer.error}`, "warn");
}

/** Phones and tablets that can listen have a button for it beside the search. */
export function start(): void {
  const { android, appx } = globalThis;
  // The test for the button also makes a second call harmless.
  if (!android || android.tv || !appx?.voice || $("#qMic")) return;
  insert(
    $("#qk")!,
    "afterend",
    html`<button type="button" id="qMic" title="Recherche vocale" aria-label="Recherche vocale">${ic("mic", 17)}</button>`,
  );
  $("#sq")!.classList.add("voice");
  $("#qMic")!.addEventListener("click", onMic);
}
