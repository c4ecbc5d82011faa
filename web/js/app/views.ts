import { drawInTurns, drawNow, drawViews, hear, released, type View } from "../changes";
import { guideShown, renderGuide, showInfo } from "../epgui";
import { gridReady, gridShown, renderGrid } from "../grid";
import { breathe, nextPicture } from "../pacing";
import { refreshBadge } from "../profiles";
import { recsShown, renderButton, renderRecs } from "../recui";
import { renderSettings, settingsShown } from "../settings";
import { S } from "../store";
import { style as styleSubs } from "../subs";
import type { Change } from "../types/changes";
import { countGroups } from "./categories";
import { markTicks, renderGroups } from "./column";
import { tools, updCtl } from "./controls";
import { renderBar } from "./editbar";
import { epgStatus, guideOpen } from "./guide/window";
import { isFinding, listReady, pickItems } from "./list";
import { applyLook } from "./look";
import { renderDown } from "./refresh";
import { leaveRows, measureRows, noteTop, refreshRows, remeasure, renderChs, warmRows } from "./rows";
import { renderQProg } from "./search";
import { drawIdle, drawStage } from "./stage";
import { st } from "./state";
import { listing } from "./tabs";
import { renderTop } from "./topbar";
import { applyAspect, player } from "./video";

const isList = (): boolean => !!listing();

const LIST = ["view", "catalogue", "profile", "guide"] as const;

/**
 * Everything on the page that follows the data: what draws it, which changes make it old, and when it is shown. They
 * are drawn in this order, each at most once a frame.
 */
const VIEWS: readonly View[] = [
  { on: LIST, shown: isList, draw: noteTop },
  { on: ["look"], draw: applyLook },
  { on: ["look"], draw: applyAspect },
  { on: ["look"], draw: styleSubs },

  { on: ["view", "catalogue", "profile", "sources"], draw: renderTop },
  { on: ["profile", "option", "account"], draw: refreshBadge },
  { on: ["view", "catalogue", "profile", "history"], shown: isList, draw: renderGroups },
  { on: ["ticks"], shown: isList, draw: markTicks },
  // What is being looked for is drawn once it is found.
  { on: LIST, shown: () => isList() && !isFinding(), draw: renderChs },
  { on: ["profile", "guide", "reminders"], shown: () => !!st.q.trim(), draw: renderQProg },
  { on: ["catalogue"], shown: () => !isList(), draw: leaveRows },
  { on: ["sources"], shown: () => isList() && !S.ch.length, draw: renderChs },
  { on: ["look"], shown: isList, draw: remeasure },
  {
    on: ["playing", "fav", "ticks", "dead", "epgsync", "minute", "recording"],
    shown: isList,
    draw: refreshRows,
  },
  { on: ["view", "catalogue", "ticks"], draw: renderBar },

  { on: ["playing", "option"], draw: drawStage },
  {
    on: ["catalogue", "sources", "fav", "history", "profile", "playing"],
    shown: () => !player.item,
    draw: drawIdle,
  },
  { on: ["playing", "option", "catalogue"], draw: updCtl },
  { on: ["playing", "recording"], draw: tools },
  {
    on: ["playing", "catalogue", "profile", "guide", "epgsync", "minute", "reminders"],
    draw: showInfo,
  },

  { on: ["guide", "epgsync", "minute"], shown: guideShown, draw: renderGuide },
  { on: ["guide", "epgsync", "catalogue", "fav", "minute"], shown: gridShown, draw: renderGrid },
  { on: ["guide", "sources"], shown: guideOpen, draw: epgStatus },
  { on: ["sources", "catalogue"], draw: renderDown },
  {
    on: ["option", "look", "profile", "sources", "catalogue", "fav", "guide", "recorder", "reports"],
    shown: settingsShown,
    draw: renderSettings,
  },
  { on: ["recorder", "profile", "catalogue"], draw: renderButton },
  { on: ["recorder", "profile", "catalogue"], shown: recsShown, draw: renderRecs },
];

/** Up to so many items, one frame has time for everything. */
const SHORT = 10_000;

const isLong = (): boolean => S.ch.length > SHORT && isList();

/** What changes the programmes that rows and guides show. */
const PROGRAMMES: ReadonlySet<Change> = new Set<Change>(["guide", "epgsync", "minute"]);

/** The lists of a long catalogue are worked out in turns of their own before they are drawn. */
async function makeReady(): Promise<void> {
  for (const make of [countGroups, pickItems, listReady, warmRows, measureRows, gridReady, renderGroups]) {
    await breathe();
    await released();
    await make();
  }
}

/** Draws the page, with `more` views of features. From then on it follows the changes. */
export async function drawPage(more: readonly View[]): Promise<void> {
  let lists: Promise<void> | undefined;
  const ready = (what: Change) => {
    if (what === "catalogue" && isLong()) return (lists = makeReady().then(nextPicture));
    if (what === "view" && isLong() && st.q.trim()) return listReady();
    // These change every row. Making them and laying them out in one task would hold up the page, and so would lists that
    // are still being worked out.
    if (PROGRAMMES.has(what) && isLong()) return Promise.all([lists, breathe().then(gridReady)]);
  };
  drawViews([...VIEWS, ...more], ready);
  hear("language", () => drawNow(true));
  if (!isLong()) return drawNow(true);
  await makeReady();
  await breathe();
  await drawInTurns();
}
