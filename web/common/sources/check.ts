/*
 * Tries one source and resolves to a verdict with a French text for it: a plain link only has to
 * answer, while an "xt" source is judged by its account. What is thrown on the way becomes a
 * `false` verdict too.
 */
import { s, shortDay } from "../../js/lib/locale";
import type { Refusal } from "../../js/lib/refusals";
import { xtInfo } from "../../js/lib/xtream";
import { save } from "../../js/store";
import type { Source } from "../../js/types/catalog";
import { ask } from "./ask";
import { account } from "./load";

/** Whether a source answers, for the check of the whole installation, and what it says. */
export async function srcCheck(source: Source, trial = true): Promise<[boolean, string]> {
  const start = performance.now();
  const took = () => `répond en ${Math.round(performance.now() - start)} ms`;
  const how = { ms: 20_000 };
  try {
    if (source.kind !== "xt") {
      if (!source.url) return [true, "liste importée d'un fichier"];
      // The callback takes nothing from the answer: that `ask` resolves is the whole test.
      await ask(source.url, async () => {}, how);
      return [true, took()];
    }
    const answer = await account(source, how);
    // Worked out here, so that the time covers the request alone.
    const said = [took()];
    xtInfo(source, answer, Date.now(), trial);
    save();
    // A missing `auth` counts as 1 and passes; 0 or "0" refuses.
    if (Number(answer?.user_info?.["auth"] ?? 1) === 0) return [false, "identifiants refusés"];
    // Some servers tell nothing about an account that works.
    const { status = "", exp, maxc, act } = source.info ?? {};
    // The word boundaries keep "Inactive" from passing for "active": it is shown as it came.
    if (status) said.push(`compte ${/\bactive\b/i.test(status) ? "actif" : status}`);
    if (exp) said.push(`expire le ${shortDay(new Date(exp))}`);
    if (maxc) said.push(`${act}/${maxc} connexion${s(maxc)}`);
    return [!/expired|banned|disabled/i.test(status), said.join(" · ")];
  } catch (e) {
    const { why, message } = e as Refusal;
    // The 20 s in this text repeat `how.ms`, so both have to change together.
    return [false, why === "late" ? "ne répond pas (20 s)" : message];
  }
}
