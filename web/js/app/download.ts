import { author } from "../../common/people/viewer";
import { mayName, NAMELESS } from "../../common/recorder/names";
import { begunHere, running } from "../../common/recorder/running";
import { canDl, noteRec } from "../recui";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { HostOps } from "../types/host";
import { toast } from "../ui";
import { hash } from "../util";
import { mayWatch } from "./lock";
import { st } from "./state";

/* Films and episodes kept on the device. The host brings them, also over cuts; they are followed like recordings. */

type Answer = ReturnType<HostOps["rec:start"]>;

/** `title`: the film, or the series of an episode. Whoever may not watch it may not keep it either. */
export async function download(title: ItemId, url: string, name: string): Promise<void> {
  if (!canDl()) return toast("Disponible dans l'application (Windows, téléphone, tablette)", "warn");
  if (/^stalker:/i.test(url)) return toast("Téléchargement indisponible pour ce type de source", "warn");
  const unknown: CatalogItem = { id: title, type: "film", name, logo: "", group: "", tvg: "" };
  if (!(await mayWatch({ ...unknown, ...st.byId.get(title), url }))) return;
  // The same address is the same download.
  const id = `dl${hash(url)}`;
  const by = running.has(id) ? running.get(id)!.by : author();
  const answer: Answer = await globalThis.rec!.start!({ id, url, name, vod: true }).catch((e: Error) => ({
    ok: false,
    reason: e.message,
    error: e.message,
  }));
  if (answer.ok) {
    begunHere.add(id);
    noteRec({ id, file: answer.file ?? name, start: Date.now(), bytes: 0, dl: true, by });
    // The host may have taken its time: somebody else looks now.
    const said = mayName({ id: title, file: name }) ? name : NAMELESS;
    const msg = answer.waits
      ? `« ${said} » sera téléchargé dès qu'une connexion est libre · suivez-le dans Enregistrements › Téléchargements`
      : `Téléchargement de « ${said} » lancé · suivez-le dans Enregistrements › Téléchargements`;
    return toast(msg, "ok", { ms: 6000 });
  }
  const why = answer.error ? ` : ${answer.error}` : "";
  toast(
    answer.reason === "disk" ? "Espace insuffisant sur l'appareil" : `Téléchargement impossible${why}`,
    "err",
  );
}
