import { crashNotice } from "../common/care/incidents";
import { telemEv } from "../common/care/telemetryqueue";
import { canUpdate } from "../common/care/updates";
import { type Shell, use } from "./diagnosis/shell";
import { missed } from "./lib/updates";
import { afterBoot } from "./lib/updwatch";
import { reportText } from "./report";
import { toast } from "./ui";
import { loadOnce } from "./util";
import { VERSION } from "./version";

/*
 * When something goes wrong: where it comes from, what helps, and what others must know to help. The settings name
 * the panes and checks that stand here; each is loaded when it is first opened.
 */

export type { Shell };

const tools = loadOnce(() => import("./diagnosis/tools"));
const updates = loadOnce(() => import("./update"));

/** Panes of the section "Diagnostic". Each fills the element that it is given, and follows its own buttons. */
export const verdict = async (el: HTMLElement): Promise<void> => (await tools()).verdict(el);
export const health = async (el: HTMLElement): Promise<void> => (await tools()).health(el);
export const reports = async (el: HTMLElement): Promise<void> => (await tools()).reports(el);
/** This one is called again and again while it is looked at. */
export const information = async (el: HTMLElement): Promise<void> => (await tools()).information(el);

/** "Vérifier mon installation" and "Repérer les chaînes mortes". */
export const selfTest = async (): Promise<void> => (await tools()).selfTest();
export const checkFavs = async (): Promise<void> => (await tools()).checkFavs();

/** The pane of the section "Mises à jour". */
export const updatePane = async (el: HTMLElement): Promise<void> => (await updates()).updatePane(el);
/** The user asks for a new version. */
export const checkUpdate = async (): Promise<void> => void (await updates()).lookForUpdate();

export const init = (ctx: Shell): void => use(ctx);

export function start(ctx: Shell): void {
  const update = afterBoot(VERSION);
  if (update) telemEv("update", update);
  if (update?.res === "fail")
    setTimeout(toast, 5000, missed(update.ver, !!globalThis.android), "warn", { ms: 14_000 });
  setTimeout(() => crashNotice(VERSION, () => reportText("démarrage après la fermeture")), 4000);
  void import("./telemetry").then((t) => t.start(ctx));
  if (canUpdate()) void updates().then((u) => u.start());
}
