/*
 * Makes a view for each tab that brings its own screen, and fetches that screen when the view is
 * first drawn. Until it arrives, the tab's section shows a spinner, or an error with a button to
 * try again; later draws go straight to the screen.
 */
import type { View } from "../changes";
import type { Screen, Tab } from "../types/feature";
import { $, draw, html, ic, make } from "../util";
import type { Ctx } from "./ctx";
import { st } from "./state";
import { TABS } from "./tabs";

/* Tabs with a screen of their own. */

type Showing = Extract<Tab<Ctx>, { screen: unknown }>;

function section(id: string): HTMLElement {
  const at = make(html`<section id="${id}" class="screen"></section>`);
  $("#app")!.append(at);
  return at;
}

function view({ id, on, screen }: Showing, ctx: Ctx): View {
  let at: HTMLElement | undefined;
  let loaded: Screen<Ctx> | undefined;
  async function load(): Promise<void> {
    draw(at!, html`<div class="empty"><i class="spin"></i></div>`);
    try {
      loaded = await screen();
      loaded.draw(at!, ctx);
    } catch {
      const text = "Cet écran n'a pas pu s'ouvrir.";
      draw(
        at!,
        html`<div class="empty">${ic("warn", 40)}<b>${text}</b><button type="button" class="btn">Réessayer</button></div>`,
      );
      $("button", at!)!.onclick = load;
    }
  }
  return {
    on: ["view", ...on],
    shown: () => st.tab === id,
    draw() {
      // While a load runs or after it failed, `at` is set but `loaded` isn't: a draw then does
      // nothing, so changes start no second load and the retry button stays.
      if (loaded) loaded.draw(at!, ctx);
      else if (!at) {
        at = section(id);
        void load();
      }
    },
  };
}

/** Their views, each drawn while its tab is open. */
export const screens = (ctx: Ctx): View[] =>
  TABS.filter((t): t is Showing => !!t.screen).map((tab) => view(tab, ctx));
