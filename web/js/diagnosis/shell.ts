/*
 * Holds the app functions that `use` is given, notes what the player couldn't play, and makes
 * dialogs on demand. `shell` is undefined until `use` has run, so nothing may read it while
 * modules load.
 */
import { noteFailure } from "../../common/care/cuts";
import { catalogue } from "../catalogue";
import type { FailedChannel } from "../lib/diagnose";
import { playing } from "../playing";
import type { Offered } from "../types/ctx";
import { dlgHead, openDlg } from "../ui";
import { $, html, insert } from "../util";

export type Shell = Pick<
  Offered,
  "commit" | "play" | "refreshEPG" | "refreshSource" | "setHiddenItems" | "stopPlayer"
>;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
  const note = (id: string, why: Pick<FailedChannel, "reason" | "code">) => {
    const c = catalogue.get(id);
    noteFailure({ ...why, name: c ? catalogue.name(c) : (playing.player.item?.name ?? "?") });
  };
  // A `fail` counts only for live channels and not for the reason "veille"; a `dead` carries just
  // an id, so its reason and code are filled in here.
  playing.player
    .on("fail", (f) => f.live && f.reason !== "veille" && note(f.id, f))
    .on("dead", (id) => note(id, { reason: "network", code: 503 }));
}

/** The body of a dialog that is made when it is first needed. Whoever opens it draws it anew. */
export function sheet(id: string, title: string): HTMLElement {
  if (!$(`#${id}`))
    insert(
      $("#dAsk")!,
      "beforebegin",
      html`<dialog id="${id}" class="diag" aria-labelledby="${id}T">${dlgHead(`${id}T`, title)}<div class="body"></div></dialog>`,
    );
  openDlg(`#${id}`);
  return $(`#${id} .body`)!;
}
