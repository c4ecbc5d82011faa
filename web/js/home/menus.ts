import { eo } from "../../common/guide/programmes";
import { catalogue } from "../catalogue";
import { drawNow } from "../changes";
import { sync } from "../devices";
import { hasRem } from "../epgui";
import { guideTime } from "../lib/epg";
import { hiddenSet, ROWS, type RowChoice, resetRows, toggleRow } from "../lib/homeplan";
import { asIs } from "../lib/translate";
import { opt, setOpts } from "../store";
import type { MenuItem } from "../types/ctx";
import type { ChannelProgramme } from "../types/guide";
import { pop } from "../ui";
import { $, $$ } from "../util";
import { shell } from "./shell";

/* The menus of the home. */

/** What can be done about a programme that hasn't begun. */
export function programmeMenu({ c, p }: ChannelProgramme, anchor: Element): void {
  // Reminders go by the guide's own time.
  const start = guideTime(p.s, eo());
  const items: MenuItem[] = [{ hdr: asIs(p.t) }];
  const { toggleReminder, openPlan } = shell;
  if (toggleReminder)
    items.push({
      label: hasRem(c, start) ? "Supprimer le rappel" : "Me le rappeler",
      icon: "bell",
      fn: () => toggleReminder(c, start, p.t),
    });
  if (openPlan && globalThis.rec)
    items.push({ label: "Enregistrer cette émission", icon: "rec", fn: () => openPlan(c, p.s, p.e, p.t) });
  items.push({
    label: `Regarder ${catalogue.name(c)} maintenant`,
    icon: "play",
    fn: () => void shell.play(c),
  });
  pop(items, { anchor });
}

/**
 * Lets the user choose the rows of his home. After each choice it opens anew at the button that `anchor` finds, with
 * the entry `at` where it was: so far `down` the menu had been scrolled.
 */
export function homeMenu(anchor: () => Element | null, at?: number, down = 0): void {
  const choice: RowChoice = { homeHide: opt("homeHide"), homeShow: opt("homeShow") };
  const hidden = hiddenSet(choice);
  const choose = (values: Partial<RowChoice> & { homeEve?: boolean }) => {
    void setOpts(values);
    sync.soon(2500);
  };
  pop(
    [
      { hdr: "Rangées de l'accueil" },
      ...ROWS.map(({ id, t }, i) => ({
        label: t,
        on: !hidden.has(id),
        fn() {
          choose(toggleRow(choice, id));
          drawNow();
          homeMenu(anchor, i, down);
        },
      })),
      { sep: true },
      {
        label: "Accueil du soir (dès 19 h : « Ce soir » et « Ma soirée » en tête)",
        on: opt("homeEve"),
        fn: () => choose({ homeEve: !opt("homeEve") }),
      },
      { label: "Accueil par défaut", icon: "refresh", fn: () => choose(resetRows()) },
    ],
    { anchor: anchor()! },
  );
  const menu = $(".pop")!;
  // It is gone when what was chosen runs.
  menu.addEventListener("click", () => (down = menu.scrollTop), true);
  if (at === undefined) return;
  menu.scrollTop = down;
  $$("button", menu)[at]?.focus({ preventScroll: true });
}
