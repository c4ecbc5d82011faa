import type { ItemId } from "./catalog";
import type { ResumePoint } from "./playback";

/** A film or episode was seen to its end. */
export interface Watched {
  url: string;
  /** The series that it belongs to: what its resume point tells, or its id alone. */
  m?: ResumePoint["m"];
  sid?: ItemId;
}

/** Everything that is told when it changes, with what is told along. */
export interface Changes {
  /** What there is to list: items, their names and order, what is hidden or locked. */
  catalogue: undefined;
  /** The television has listed it anew, or for the first time: the start says nothing else of what it reads. */
  index: undefined;
  /** The sources, or how one of them stands. */
  sources: undefined;
  /** The user's favourites or lists. */
  fav: undefined;
  /** The watch-later list. */
  lists: undefined;
  /** The user hid or showed something, or moved a category. */
  hide: undefined;
  /** What only the homes show: their rows, what they suggest, the evening queue, episodes to come. */
  home: undefined;
  /** What was watched lately, and where it was left. */
  history: undefined;
  watched: Watched;
  /** What plays: another item, or none. */
  playing: undefined;
  /** A channel went out of service at the provider, or came back. */
  dead: undefined;
  /** Programmes came or went, or stand elsewhere in time. */
  guide: undefined;
  /** The provider's own programmes arrived for a channel that the guide lacks or had wrong. */
  epgsync: undefined;
  /** A reminder was set or taken back. */
  reminders: undefined;
  /** A recording began or ended. */
  recording: undefined;
  /** What the recorder has: running, planned and kept recordings. */
  recorder: undefined;
  /** The device found out that it is elsewhere. */
  loc: undefined;
  /** A minute of the clock began. */
  minute: undefined;
  /** Who watches, or what the lock lets him see. */
  profile: undefined;
  /** A profile goes on under another id. */
  passed: { from: string; to: string };
  /** A lock or the question who watches covers the page, or no longer does. */
  cover: undefined;
  /** A menu, dialog or trailer came over the page, or went. */
  over: undefined;
  /** The account that keeps the devices alike: who is signed in, or how the last exchange with it went. */
  account: undefined;
  /** Incident reports came or went. */
  reports: undefined;
  /** The tab, category, search or mode that the user looks at. */
  view: undefined;
  /** Categories or items were ticked in the edit mode, or no longer are. */
  ticks: undefined;
  /** The interface speaks another language: texts with dates or numbers in them are old. */
  language: undefined;
  /** An option, by its name. */
  option: string;
  /** Options of the kind that their row names: colours and sizes, or what a running stream was opened with. */
  look: undefined;
  stream: undefined;

  /** The application came to the front, or left it. */
  shown: undefined;
  hidden: undefined;
  /** Another window of this device has taken over. */
  retired: undefined;
  /** What the user changes isn't kept any more: the error's name, when there is one. Or only a list isn't: `LISTS_FULL`. */
  quota: string;
  /** How far the load of a source is. */
  loadstep: { id: string; txt: string };
}

export type Change = keyof Changes;
