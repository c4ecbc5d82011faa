/** Line drawings by icon name, made of the names in `js/util/icons.json` when the pages are built. */
declare module "virtual:icons" {
  const drawings: Record<string, string>;
  export default drawings;
}

/** What the MPEG-TS player runs in a worker. */
declare module "mpegts.js/src/core/transmuxing-worker.js" {
  export default class TransmuxingWorker {
    constructor(scope: typeof globalThis);
  }
}

/** A drawing's own markup. */
declare module "*.svg?raw" {
  const markup: string;
  export default markup;
}

/** The icons that the code can draw. `js/util/icons.json` has a row for each: its name here, then in Lucide's set. */
type IconName = keyof typeof import("./js/util/icons.json");
