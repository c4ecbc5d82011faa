import { follow } from "./home/followed";
import { checkUpdate } from "./home/health";
import { resumable } from "./home/resume";
import { type Shell, use } from "./home/shell";
import { opt } from "./store";
import type { CatalogItem } from "./types/catalog";
import type { Tab } from "./types/feature";
import { loadOnce } from "./util";

/* The home of the PC and phone face, and what it knows of the user's evening and series. */

export { afterEnd, isQueued, toggleQueue } from "./home/evening";
export { resumable } from "./home/resume";

const recap = loadOnce(() => import("./recap"));

/** Opens "Mon année". */
export const openRecap = (year?: number): void => void recap().then((view) => view.openRecap(year));

/** The titles to go on with, the latest first. */
export const resumeList = (): CatalogItem[] => resumable().map(({ it }) => it);

const screen = loadOnce(() => import("./home/screen"));

export const tabs: readonly Tab[] = [
  {
    id: "home",
    label: "Accueil",
    icon: "home",
    when: () => opt("homeTab"),
    screen,
    on: [
      "catalogue",
      "sources",
      "fav",
      "lists",
      "hide",
      "home",
      "history",
      "playing",
      "profile",
      "guide",
      "epgsync",
      "reminders",
      "dead",
      "minute",
    ],
  },
];

export function init(ctx: Shell): void {
  use(ctx);
  // Most starts show it: it comes while the lists are read.
  if (opt("homeTab") && opt("startTab") === "home") void screen().catch(() => {});
}
export function start(): void {
  follow();
  checkUpdate();
}
