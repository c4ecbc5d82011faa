import { opt, S, setPos } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { EpisodeContext } from "../types/ctx";
import { toast } from "../ui";
import { resolved } from "./outside";
import { outsideUrl, play, savePos, setEpCtx, stopPlayer } from "./play";
import { st } from "./state";
import { player } from "./video";

/* What plays can have a window of its own, and come back from it. */

/** What the other window has, as it was here, and who watches it. */
let away: { c: CatalogItem; ep: EpisodeContext | null; who: string } | undefined;

/** Moves what plays to a window of its own. The picture here goes on until that one is open. */
export async function popOut(): Promise<void> {
  const { cur, epCtx } = st;
  const { item } = player;
  const open = globalThis.appx?.popout;
  if (!open || !cur || !item) return;
  const { live, name } = item;
  const pos = live ? 0 : Math.floor(player.time());
  try {
    const url = await resolved(item.url);
    if (player.item !== item) return;
    const own = item.relay && { own: await resolved(outsideUrl()) };
    if (!(await open({ id: cur.id, name, url, live, pos, at: Date.now(), ...own })))
      return toast("La fenêtre n'a pas pu s'ouvrir : autorisez-la dans votre navigateur", "warn");
  } catch (e) {
    return toast(`Échec : ${(e as Error).message}`, "err");
  }
  away = { c: cur, ep: epCtx, who: S.prof };
  savePos(true);
  stopPlayer();
  toast("Lecture détachée sur l'autre écran", "ok");
}

/** Where the film in the other window is. That window leaves the state to this one. */
const PLACE = "vynPopPos";

function follow(): number | undefined {
  try {
    const { id, t, d } = JSON.parse(localStorage.getItem(PLACE) ?? "{}");
    const film = away?.c;
    if (!film || film.id !== id || away?.who !== S.prof) return;
    if (opt("rememberPos")) setPos(film.url ?? "", t, d);
    return t;
  } catch {
    return;
  }
}

function onBack(id: string): void {
  const mine = away?.c.id === id ? away : undefined;
  const c = mine?.c ?? st.byId.get(id);
  if (!c) return;
  const pos = follow();
  setEpCtx(mine?.ep ?? null);
  void play(c, { pos });
}

export function init(): void {
  globalThis.appx?.onPopBack?.(onBack);
  addEventListener("storage", (e) => {
    if (e.key === PLACE) follow();
  });
}
