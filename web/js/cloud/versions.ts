/*
 * Lists earlier versions of the account's document in a menu and puts the chosen one back.
 * versions() first asks for permission, then gathers this device's daily copies and the weekly
 * ones together; a menu entry leads to restore(), which confirms, writes the old text as the
 * present document and runs an exchange. Texts are fetched only once a version is chosen.
 */
import { codeAt, goBack } from "../../common/account/exchange";
import { sync } from "../devices";
import { locale, longDay } from "../lib/locale";
import { listSnaps, snapText } from "../lib/snaps";
import { accountTag } from "../lib/syncshared";
import { mayReturn } from "../profiles";
import { idbGet } from "../store";
import type { MenuItem } from "../types/ctx";
import { ask, pop, toast, whileHere } from "../ui";
import { timeFr } from "../util";
import { email, run } from "./account";
import { place, way } from "./drive";

/* Earlier versions of the account's document: one for each of the last days on this device, one a week on Drive. */

interface Version {
  at: number;
  text(): Promise<string | null>;
}

const date = (at: number): string => longDay(new Date(at));

/** Makes an earlier version the account's present one, for all its devices. */
async function restore({ at, text }: Version): Promise<void> {
  const sure = await ask({
    title: "Revenir à une version précédente",
    msg: `Favoris, listes, reprises, sources et réglages du compte reviennent à leur état du ${new Date(at).toLocaleString(locale())}, sur tous vos appareils.`,
    ok: "Revenir à cette version",
    danger: true,
  });
  if (!sure) return;
  try {
    // The text is awaited before goBack() is called, so a failed download ends in the message
    // below with the document untouched. The exchange must follow, as it brings the restored state
    // to this device.
    await goBack(place(), await text(), () => sync.forgetLocalMarks());
    if (await run(true)) toast(`Version du ${date(at)} rétablie`, "ok");
  } catch (e) {
    toast(`Impossible : ${(e as Error).message}`, "err");
  }
}

const entry = (version: Version, label: string, icon: string): MenuItem => ({
  label,
  icon,
  fn: () => void restore(version),
});

/** Whoever has erased this device must still know the code of the account, which may not have come back yet. */
async function mayGoBack(): Promise<boolean> {
  try {
    // The code is passed as a function, so it is read only if mayReturn() calls for it. A failure
    // there counts as a refusal.
    return await mayReturn("versions", () => codeAt(place()));
  } catch (e) {
    toast(`Impossible : ${(e as Error).message}`, "err");
    return false;
  }
}

export async function versions(anchor: Element): Promise<void> {
  if (!(await mayGoBack())) return;
  const copies = way().copies();
  // Taken before the waits, so that isHere() can later keep the menu from opening over another
  // screen.
  const isHere = whileHere();
  if (copies) toast("Chargement…");
  // Failures differ on purpose: daily copies that can't be read count as none, while weekly
  // becomes undefined. An empty weekly list means there are none or nobody keeps them. With two
  // daily copies and weekly undefined the menu still opens with those two; the error shows only
  // when there is nothing to list.
  const [daily, weekly] = await Promise.all([
    listSnaps(idbGet, accountTag(email())).catch(() => []),
    copies ? copies.list().catch(() => undefined) : [],
  ]);
  const items: MenuItem[] = [
    ...(daily.length ? [{ hdr: "Copies du jour (cet appareil)" }] : []),
    ...daily.map(({ at }) =>
      entry({ at, text: () => snapText(idbGet, at) }, `${date(at)} · ${timeFr(at)}`, "clock"),
    ),
    ...(weekly?.length ? [{ hdr: "Copies de la semaine (Google Drive)" }] : []),
    ...(weekly ?? []).map(({ id, createdTime }) => {
      const at = Date.parse(createdTime);
      return entry({ at, text: () => copies!.text(id) }, date(at), "upload");
    }),
  ];
  if (items.length) return isHere() ? pop(items, { anchor }) : undefined;
  if (!weekly)
    return toast("Google Drive ne répond pas : vérifiez la connexion à Internet, puis réessayez.", "err");
  toast("Aucune version précédente pour l'instant (une copie est gardée chaque jour)", "info");
}
