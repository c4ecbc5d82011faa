import * as EpgUi from "../epgui";
import type { CatalogItem } from "../types/catalog";
import { ctx, provide } from "./ctx";
import { installGuideCheck } from "./epgcheck";
import { installGuideRuns } from "./guide/run";
import { installGuideWindow } from "./guide/window";

declare module "./ctx" {
  interface Core {
    /** Plays a past programme, given in guide time, or says why it can't. */
    replay(c: CatalogItem, s: number, e: number, t: string): void;
  }
}

/** Everything about the guide: its views, and what loads and checks it by itself. */
export function installGuide(): void {
  EpgUi.init(ctx);
  installGuideWindow();
  installGuideRuns();
  installGuideCheck();
}

provide({ openGuide: EpgUi.openGuide, showInfo: EpgUi.showInfo, replay: EpgUi.replay });
