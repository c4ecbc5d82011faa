import { redate } from "../../../js/lib/redate";
import { docText, readDoc } from "../../../js/lib/syncdoc";
import { DAY } from "../../../js/lib/units";
import { gestureAt, opt, setOpt } from "../../../js/store";
import type { SyncTransport } from "../../../js/types/sync";
import { trueNow } from "../truetime";
import { instead, REFUSED } from "./run";

/* Earlier versions of the account's document: how one is kept each week, and becomes the present one again. */

/** Where they lie beside the document. */
export interface Copies {
  keep(text: string): Promise<unknown>;
  /** The newest first. */
  list(): Promise<readonly { createdTime?: unknown }[]>;
}

/**
 * Keeps the document as it was read, when the last copy is a week old, whichever device made it: Drive keeps few. One
 * that fails is tried again a day later.
 */
export async function keepWeekly(text: string, { keep, list }: Copies): Promise<void> {
  if (!text || Math.abs(Date.now() - opt("gbkAt")) < 7 * DAY) return;
  void setOpt("gbkAt", Date.now());
  try {
    const [newest] = await list();
    const made = Date.parse(String(newest?.createdTime ?? ""));
    if (Date.now() - made < 6 * DAY) return void setOpt("gbkAt", made);
    if ((await keep(text)) === false) throw new Error(REFUSED);
  } catch {
    void setOpt("gbkAt", Date.now() - 6 * DAY);
  }
}

/**
 * Makes an earlier version the account's present one, for all its devices. `follow` has this device take everything from
 * there. Rejects with a reason for the user.
 */
export async function goBack(place: SyncTransport, text: string | null, follow: () => void): Promise<void> {
  const copy = readDoc(text).accepted;
  if (!copy) throw new Error(text ? "copie illisible" : "copie vide");
  // A run would write its own document over this one.
  await instead(place.id, async () => {
    const present = readDoc(await place.read()).accepted;
    const now = trueNow();
    if (!(await place.write(docText(redate(copy, present, gestureAt(), now), now)))) throw new Error(REFUSED);
    follow();
  });
}

/** The code that the account's document holds; empty for none. */
export const codeAt = async (place: SyncTransport): Promise<string> =>
  readDoc(await place.read()).doc.shared?.par?.[0]?.pin ?? "";
