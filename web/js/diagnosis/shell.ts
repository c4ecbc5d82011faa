import type { FailedChannel } from "../lib/diagnose";
import type { Player } from "../player";
import type { Offered } from "../types/ctx";
import { dlgHead } from "../ui";
import { $, html, insert } from "../util";

export type Shell = Offered & { readonly player: Player };

export let shell: Shell;

const LATELY = 10 * 60_000;
let failure: (FailedChannel & { at: number }) | undefined;

/** The channel that failed in the last minutes. */
export const failedLately = (): FailedChannel | undefined =>
  failure && Date.now() - failure.at < LATELY ? failure : undefined;

export function use(ctx: Shell): void {
  shell = ctx;
  const note = (id: string, why: Pick<FailedChannel, "reason" | "code">) => {
    const c = ctx.byId.get(id);
    failure = { ...why, name: c ? ctx.name(c) : (ctx.player.item?.name ?? "?"), at: Date.now() };
  };
  ctx.player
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
  shell.openDlg(`#${id}`);
  return $(`#${id} .body`)!;
}
