import "./markup";
import { vi } from "vitest";
import { page } from "vitest/browser";
import type { Ctx } from "../web/js/app/ctx";
import { setCatalogue, st } from "../web/js/app/state";
import { drawNow, tell } from "../web/js/changes";
import { S, type State } from "../web/js/store";
import type { CatalogItem } from "../web/js/types/catalog";
import { closePop } from "../web/js/ui";
import { $, $$ } from "../web/js/util";
import { read } from "./read";

/*
 * The PC face in a page test: its own page and its whole shell, without the start that reads lists and asks providers.
 * Only what is outside is to be faked: host objects and providers.
 */

const firstDay = structuredClone({ ...S, ch: [] });
// The first questions were answered, and what is said of gamepads was said.
Object.assign(firstDay.o, { wizardDone: true, padHint: 1 });

/** Brings the shell to life, as the page does, and draws it. */
export async function desktop(): Promise<Ctx> {
  await page.viewport(1440, 900);
  const { install, firstPicture } = await import("../web/js/app/install");
  const { ctx } = await import("../web/js/app/ctx");
  install();
  firstPicture();
  return ctx;
}

/** The device as on its first day, but for `state`, and the user where `place` says. Nothing is open. */
export function reset(state: Partial<State> = {}, place: Partial<typeof st> = {}): void {
  closePop();
  for (const dialog of $$<HTMLDialogElement>("dialog[open]")) dialog.close();
  $("#toasts")!.replaceChildren();
  for (const k of Object.keys(S)) if (!(k in firstDay)) Reflect.deleteProperty(S, k);
  Object.assign(S, structuredClone(firstDay), { ren: Object.create(null) }, state);
  const start = { tab: "live", grp: "*", tgrp: {}, q: "", edit: false, cur: null, prevCh: null, epCtx: null };
  Object.assign(st, start, { tr: [], loading: false }, place);
  st.selG.clear();
  st.selC.clear();
  show(S.ch);
}

/** Puts a catalogue in place and draws it. */
export function show(items: CatalogItem[], place: Partial<typeof st> = {}): void {
  Object.assign(st, place);
  setCatalogue(items);
  tell("view");
  drawNow();
}

/** An item of the catalogue, a channel unless `more` says otherwise. */
export const item = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  type: "live",
  name,
  logo: "",
  group: "Infos",
  tvg: "",
  ...more,
});

export const texts = (selector: string): string[] => $$(selector).map((el) => read(el)!);

/** Clicks an element, and draws what this changes. */
export function click(at: string | Element): void {
  const el = typeof at === "string" ? $(at) : at;
  if (!el) throw new Error(`nothing to click: ${at}`);
  (el as HTMLElement).click();
  drawNow();
}

/** Presses the button that reads so. */
export function press(text: string, root: ParentNode = document): void {
  drawNow();
  const button = $$("button", root).find((b) => read(b) === text);
  if (!button) throw new Error(`no button « ${text} »`);
  click(button);
}

/** Answers the question in front with OK. */
export async function answer(text?: string): Promise<void> {
  const dialog = $<HTMLDialogElement>("#dAsk")!;
  await vi.waitFor(() => {
    if (!dialog.open) throw new Error("nothing is asked");
  });
  if (text !== undefined) $<HTMLInputElement>("#askI")!.value = text;
  const closed = new Promise((done) => dialog.addEventListener("close", done, { once: true }));
  $("#askO")!.click();
  await closed;
  await new Promise((done) => setTimeout(done));
  drawNow();
}
