import { shown } from "../../common/home/offer";
import { catalogue } from "../catalogue";
import { tell } from "../changes";
import { countdown } from "../countdown";
import { takeNext, toggleQueued } from "../lib/evening";
import { pictures } from "../pictures";
import { playing } from "../playing";
import { S, save } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import { toast } from "../ui";
import { shell } from "./shell";

/* The evening queue of this device: titles to watch tonight, one after the other. */

/** The queue from the first title that the catalogue has: others may come back. A hidden one waits for its time. */
function queue(): ItemId[] {
  const all = S.queue ?? [];
  const first = all.findIndex((id) => !!catalogue.get(id));
  return all.slice(Math.max(0, first));
}

export const isQueued = (c: CatalogItem): boolean => !!S.queue?.includes(c.id);
export const queued = (): CatalogItem[] => shown(queue());

function keep(ids: ItemId[]): void {
  S.queue = ids;
  save();
  tell("home");
}

export function toggleQueue(c: CatalogItem): void {
  const added = !isQueued(c);
  keep(toggleQueued(S.queue ?? [], c.id));
  toast(added ? `Ajouté à la soirée (${S.queue!.length})` : "Retiré de la soirée", "ok");
}

export const clearQueue = (): void => keep([]);

/** A child may be refused it: then it waits for another evening. */
async function playQueued(c: CatalogItem): Promise<void> {
  await shell.play(c, { pos: 0 });
  if (playing.cur?.id !== c.id && !isQueued(c)) keep([c.id, ...(S.queue ?? [])]);
}

/** Starts what comes next, and takes it off the queue. */
export function startQueue(): void {
  const next = takeNext(queue(), catalogue.shown);
  if (!next) return toast("La soirée est terminée");
  const { c, rest } = next;
  keep(rest);
  if (c.url) {
    shell.setEpCtx(null);
    void playQueued(c);
  } else {
    // The film before still lies over the page.
    shell.stopAll();
    shell.openDet(c);
  }
}

/** After a film, the evening goes on. False when there is nothing to go on with. */
export function afterEnd(): boolean {
  const next = playing.epCtx ? undefined : takeNext(queue(), catalogue.shown);
  if (!next) return false;
  const { c } = next;
  // The host's own player lies over the card.
  if (globalThis.__andPlaying) startQueue();
  else
    countdown({
      label: `Suite de la soirée : ${catalogue.name(c)}`,
      logo: pictures.src(c.logo, 220),
      run: startQueue,
    });
  return true;
}
