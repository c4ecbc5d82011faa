/*
 * Asks findFault where a problem comes from, telling it how many recordings run here, and shows
 * the verdict above the list of what was checked.
 */
import { findFault } from "../../common/care/troubleshoot";
import { html } from "../../js/util";
import { asked } from "../calm";
import { info } from "../ui";
import { checkList } from "./check";
import { recording } from "./dead";

/** "D'où vient le problème ?" */
export async function whereFrom(): Promise<void> {
  const found = await asked("Vérification de l'abonnement et du réseau…", async () =>
    findFault({ ours: await recording(), safe: !!globalThis.__vynSafe, trial: false }),
  );
  if (!found) return;
  const { verdict, items } = found;
  // The list shared with the self-test reads `name` and `detail`.
  const lines = items.map(({ ok, t, d }) => ({ ok, name: t, detail: d }));
  await info("D'où vient le problème ?", html`<p class="diag-verdict">${verdict}</p>${checkList(lines)}`);
}
