import * as Account from "../account";
import * as Backups from "../backups";
import * as Cloud from "../cloud";
import * as Diagnosis from "../diagnosis";
import * as Guide from "../epgui";
import * as Handoff from "../extras/handoff";
import * as Trakt from "../extras/trakt";
import * as Grid from "../grid";
import * as Home from "../home";
import * as Language from "../i18n";
import * as Library from "../library";
import * as Locks from "../locks";
import * as Multiview from "../multiview";
import * as NextUp from "../nextup";
import * as Palette from "../palette";
import * as Profiles from "../profiles";
import * as Recordings from "../recui";
import * as Remote from "../remote";
import * as Settings from "../settings";
import * as Shortcuts from "../shortcuts";
import * as Sources from "../srcui";
import * as Subtitles from "../subs";
import * as Sync from "../sync";
import * as Tv from "../tv";
import type { Feature } from "../types/feature";
import * as Wizard from "../wizard";
import * as Column from "./column";
import * as Connections from "./connections";
import * as Controls from "./controls";
import type { Ctx } from "./ctx";
import * as DeadChannels from "./deadchannels";
import * as Detach from "./detach";
import * as Drops from "./drops";
import * as EditBar from "./editbar";
import * as GuideCheck from "./guide/check";
import * as GuideRuns from "./guide/run";
import * as GuideWindow from "./guide/window";
import * as HostPlayer from "./hostplayer";
import * as Images from "./images";
import * as Items from "./items";
import * as Keys from "./keys";
import * as Links from "./links";
import * as Lists from "./lists";
import * as Loaders from "./loaders";
import * as Lock from "./lock";
import * as Look from "./look";
import * as Osd from "./osd";
import * as Watch from "./pagelife";
import * as Place from "./place";
import * as Play from "./play";
import * as Refresh from "./refresh";
import * as Restore from "./restore";
import * as Rows from "./rows";
import * as Samples from "./samples";
import * as Saver from "./saver";
import * as Search from "./search";
import * as Stage from "./stage";
import * as Tips from "./tips";
import * as Titles from "./titles";
import * as TopBar from "./topbar";
import * as Video from "./video";
import * as Voice from "./voice";

/**
 * The parts of the PC face, in the order in which they come to life; their tabs stand in the same order. One line adds
 * one.
 */
export const FEATURES: readonly Feature<Ctx>[] = [
  Language,
  // Their keys come before those of all others.
  Shortcuts,
  Tv,
  Home,
  Lists,
  Images,
  Video,
  Stage,
  Osd,
  Look,
  Saver,
  Sources,
  Account,
  Profiles,
  Cloud,
  Lock,
  Locks,
  Backups,
  Sync,
  Wizard,
  Loaders,
  Refresh,
  Play,
  HostPlayer,
  Connections,
  DeadChannels,
  Samples,
  Controls,
  NextUp,
  Multiview,
  Detach,
  Subtitles,
  Rows,
  Place,
  Items,
  Column,
  EditBar,
  Restore,
  Guide,
  GuideWindow,
  GuideRuns,
  GuideCheck,
  Grid,
  Recordings,
  Library,
  Settings,
  TopBar,
  Search,
  Palette,
  Drops,
  Keys,
  Links,
  Watch,
  Tips,
  Titles,
  Voice,
  Remote,
  Handoff,
  Trakt,
  Diagnosis,
];
