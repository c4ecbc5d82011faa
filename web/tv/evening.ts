import { catalogue } from "../common/catalogue";
import { shown } from "../common/home/offer";
import { hear } from "../js/changes";
import { takeNext, toggleQueued } from "../js/lib/evening";
import type { CatalogItem, ItemId } from "../js/types/catalog";
import { C } from "./ctx";
import { opt, setOpt } from "./data";
import { say } from "./say";
import { toast } from "./ui";

/* "Ma soirée": titles to watch tonight, one after the other. Each profile has its own. */

/** What was started from the queue goes on by itself, until the player is closed. */
let on = false;
let next: ReturnType<typeof setTimeout> | undefined;

const PAUSE = 1500;

export const inQueue = (id: ItemId): boolean => opt("queue").includes(id);
export const queued = (): CatalogItem[] => shown(opt("queue"));

export function queueToggle({ id }: CatalogItem): void {
  const added = !inQueue(id);
  void setOpt("queue", toggleQueued(opt("queue"), id));
  toast(added ? `Ajouté à « Ma soirée » (${queued().length})` : "Retiré de « Ma soirée »", added ? "ok" : "");
}

/** What was started from the queue, until something plays. */
let started: ItemId | undefined;

/** It leaves the queue once it plays, whatever code that takes: a child who is refused it leaves it there. */
hear("playing", () => {
  // A phone may have started something else before the next title came.
  clearTimeout(next);
  const id = C.curId();
  if (!started || !id) return;
  on = id === started;
  started = undefined;
  if (on && inQueue(id)) void setOpt("queue", toggleQueued(opt("queue"), id));
});

/** Starts the first title that can be seen. A hidden one waits. */
export function queueStart(): void {
  const found = takeNext(opt("queue"), catalogue.shown);
  if (!found)
    return toast(
      "« Ma soirée » est vide : ajoutez des films (touche Menu › Ajouter à Ma soirée)",
      "info",
      6000,
    );
  const { c } = found;
  started = c.id;
  if (c.url) C.playVod(c, 0);
  else C.resumeSeries(c);
}

/** A film is over: the next one follows. False when there is none. */
export function nextOfEvening(): boolean {
  if (!on) return false;
  // Nothing is watched now: whoever sits there may be spoken to.
  globalThis.__vynCinema = false;
  on = queued().length > 0;
  if (on) {
    say("Film suivant de « Ma soirée »…", "info", 3000);
    next = setTimeout(queueStart, PAUSE);
  } else toast("La soirée est terminée. Bonne nuit !", "info", 6000);
  return on;
}

export function watchEnded(): void {
  clearTimeout(next);
  on = false;
}
