import { isLive } from "../js/lib/itemrules";
import { isCode } from "../js/lib/pin";
import type { CatalogItem, ItemId } from "../js/types/catalog";
import type { ChannelProgramme, Programme } from "../js/types/guide";
import { C } from "./ctx";

declare module "./ctx" {
  interface TvCtx {
    /** Offers what can be done with a programme that isn't over. */
    programmeMenu(x: ChannelProgramme): unknown;
    /** Offers what can be done with a recording that runs. Absent without a recorder. */
    recordingMenu?(id: ItemId): unknown;
  }
}

/** What a card or a row stands for: a channel, a programme of one, a film or a series. */
interface Listed {
  c: CatalogItem;
  p?: Programme;
}

interface Keys {
  /** `list`: the channels around it. */
  ok(on: Listed, list?: readonly CatalogItem[]): unknown;
  /** OK held, or the Menu key. `after` runs when the item looks different now. */
  long(on: Listed, after?: () => void): unknown;
}

interface Table {
  channel: Keys;
  coming: Keys;
  film: Keys;
  recording: { ok(id: ItemId): unknown };
  /** `first`: the place of the answer that OK gives at once. */
  question: { first(answers: readonly { danger?: boolean }[]): number };
  /** Whether OK sends what was typed, and whether Back leaves: else it erases a digit. */
  code: { ok(typed: string): boolean; back(typed: string, held: boolean): boolean };
}

/** So soon after what OK has brought, another OK is the same one, pressed twice, ms. */
export const TWICE = 400;

const programme = ({ c, p }: Listed): unknown => C.programmeMenu({ c, p: p! });

/**
 * What the remote does with what is selected. Back closes what is open, where nothing else is said. Two rules hold for
 * all: Back leads out in the end, and OK twice never destroys.
 */
export const KEYS: Table = {
  channel: {
    ok: ({ c }, list = [c]) => C.playLive(c, list),
    long: ({ c }, after) => C.liveMenu(c, after),
  },
  coming: { ok: programme, long: programme },
  film: {
    ok: ({ c }) => C.details(c),
    long: ({ c }, after) => C.vodMenu(c, after),
  },
  recording: { ok: (id) => C.recordingMenu?.(id) },
  question: {
    first: (answers) =>
      Math.max(
        0,
        answers.findIndex((a) => !a.danger),
      ),
  },
  code: {
    // Anything else would count as a wrong one.
    ok: isCode,
    back: (typed, held) => held || !typed,
  },
};

/** A programme that is on stands for its channel. */
function keysOf({ c, p }: Listed): Keys {
  if (!isLive(c)) return KEYS.film;
  return p && p.s > Date.now() ? KEYS.coming : KEYS.channel;
}
export const ok: Keys["ok"] = (on, list) => keysOf(on).ok(on, list);
export const long: Keys["long"] = (on, after) => keysOf(on).long(on, after);
