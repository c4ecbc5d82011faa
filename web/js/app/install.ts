import "./offer";
import type { Feature } from "../types/feature";
import { hydrate } from "../util";
import { type Ctx, ctx } from "./ctx";
import { FEATURES } from "./features";
import { layOut } from "./pagelife";
import { screens } from "./screens";
import { TABS } from "./tabs";
import { drawPage } from "./views";

/** One part that fails leaves the others at work. */
function each(act: (feature: Feature<Ctx>) => void): void {
  for (const feature of FEATURES)
    try {
      act(feature);
    } catch (e) {
      setTimeout(() => {
        throw e;
      });
    }
}

/** Brings the parts of the page to life. Nothing is drawn yet, and nothing is asked of anyone. */
export function install(): void {
  hydrate();
  each(({ tabs = [], init }) => {
    TABS.push(...tabs);
    init?.(ctx);
  });
}

/** Draws the page for the first time. From then on it follows the changes. */
export function firstPicture(): Promise<void> {
  layOut();
  return drawPage(screens(ctx));
}

/** Starts what could wait for the first picture. */
export const begin = (): void => each(({ start }) => start?.(ctx));
