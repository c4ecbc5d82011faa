import { chosenDetached, pauseDetached, sharesDetached } from "../detached";
import { sentence } from "../lib/refusals";
import { accountOf } from "../lib/streams";
import { getPos, idbGet, idbSet, mine, opt, S, setPos, unasked } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { EpisodeContext } from "../types/ctx";
import type { HostEvents } from "../types/host";
import { toast } from "../ui";
import { resolved } from "./outside";
import { outsideUrl, play, savePos, setEpCtx, stopPlayer } from "./play";
import { seriesOf, st } from "./state";
import { player } from "./video";

/* What plays can have a window of its own, and come back from it. */

/** What the other window has, as it was here, and who watches it. */
interface Away {
  c: CatalogItem;
  ep: EpisodeContext | null;
  who: string;
}
let away: Away | undefined;

/** Where that rests: the other window may outlive this page. */
const AWAY = "away";

async function recall(): Promise<Away | undefined> {
  const kept = away ?? (await idbGet<Away>(AWAY));
  return (away ??= kept ?? undefined);
}

/** Moves what plays to a window of its own. The picture here goes on until that one is open. */
export async function popOut(): Promise<void> {
  const { cur, epCtx } = st;
  const { item } = player;
  const open = globalThis.appx?.popout;
  if (!open || !cur || !item) return;
  const { live, name } = item;
  const pos = live ? 0 : Math.floor(player.time());
  const source = outsideUrl();
  const of = accountOf(source);
  try {
    const url = await resolved(player.curUrl());
    const own = item.relay && { own: await resolved(source) };
    // A portal takes its time to answer: the user may have chosen something else.
    if (player.item !== item) return;
    if (!(await open({ id: cur.id, name, url, live, pos, at: Date.now(), of, ...own })))
      return toast("La fenêtre n'a pas pu s'ouvrir : autorisez-la dans votre navigateur", "warn");
  } catch (e) {
    return toast(`Échec : ${(e as Error).message}`, "err");
  }
  away = { c: cur, ep: epCtx, who: S.prof };
  idbSet(AWAY, away);
  savePos(true);
  stopPlayer();
  toast("Lecture détachée sur l'autre écran", "ok");
}

/** The other window notes here how far its film is. Only this page writes to the state. */
const PLACE = "vynPopPos";

/** Takes that note over. `past`: it was made while no page was open, and a newer position may be known by now. */
function follow(past = false): number | undefined {
  try {
    const { id, t, d, at = 0 } = JSON.parse(localStorage.getItem(PLACE) ?? "{}");
    if (away?.c.id !== id || away?.who !== S.prof) return;
    const { url = "" } = away.c;
    if (past && at <= Math.max(getPos(url)?.at ?? 0, S.posDel?.[url] ?? 0)) return;
    if (opt("rememberPos")) setPos(url, t, d, seriesOf(url, { epCtx: away.ep }), past ? at : undefined);
    return t;
  } catch {
    return;
  }
}

async function onBack(id: string): Promise<void> {
  const kept = await recall();
  const mine = kept?.c.id === id ? kept : undefined;
  const c = mine?.c ?? st.byId.get(id);
  if (!c) return;
  const pos = follow();
  setEpCtx(mine?.ep ?? null);
  void play(c, { pos });
}

/** When the user last asked for what plays here. What starts again by itself isn't asked for. */
let chosen = 0;

/** This window and the other one cut each other off. The connection is for what the user asked for last. */
function share({ of }: HostEvents["watch:rivals"]): void {
  if (!mine() || !player.item || accountOf(player.curUrl()) !== of || !sharesDetached(of)) return;
  if (chosen > chosenDetached()) return pauseDetached();
  player.stop(true);
  player.setState("error", `Flux indisponible : ${sentence("detached")}`);
}

export function init(): void {
  player.on("state", ({ s }) => {
    if (s === "loading") chosen = Date.now();
  });
  globalThis.appx?.onRivals?.(share);
  globalThis.appx?.onPopBack?.(unasked(onBack));
  addEventListener("storage", (e) => {
    if (e.key === PLACE) follow();
  });
}

export async function start(): Promise<void> {
  await recall();
  follow(true);
}
