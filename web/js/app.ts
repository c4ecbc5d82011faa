import "./trust";
import "./app/state";
import "./app/catalog";
import "./app/favs";
import "./app/epg";
import { installBar } from "./app/bar";
import { installControls } from "./app/controls";
import { ctx, provide } from "./app/ctx";
import { installEpisodes } from "./app/episodes";
import { installGroups } from "./app/groups";
import { installGuide } from "./app/guide";
import { installHealth } from "./app/health";
import { installHostPlayer } from "./app/hostplayer";
import { installImages } from "./app/images";
import { installItems } from "./app/items";
import { installKeys } from "./app/keys";
import { installLinks } from "./app/links";
import { installLook } from "./app/look";
import { installNav } from "./app/nav";
import { installPlay } from "./app/play";
import { installRestore } from "./app/restore";
import { installRows } from "./app/rows";
import { installSleep } from "./app/sleep";
import { installSources } from "./app/sources";
import { installStage } from "./app/stage";
import { installWatch, startApp } from "./app/start";
import { installTrash } from "./app/trash";
import "./app/zap";
import { dialogs } from "./ui";
import { hydrate } from "./util";

hydrate();
provide(dialogs);
for (const install of [
  installImages,
  installStage,
  installLook,
  installSources,
  installPlay,
  installHostPlayer,
  installHealth,
  installSleep,
  installEpisodes,
  installControls,
  installRows,
  installItems,
  installGroups,
  installTrash,
  installRestore,
  installGuide,
  installNav,
  installBar,
  installKeys,
  installLinks,
  installWatch,
]) {
  try {
    install();
  } catch (e) {
    // One part that fails leaves the others at work.
    setTimeout(() => {
      throw e;
    });
  }
}

/** For the host, and for the menu of a phone's header. */
Object.assign(globalThis, { __vyn: { player: ctx.player, S: ctx.S, ctx } });
void startApp();
