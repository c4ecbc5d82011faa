import { checkEpisodes, newlyMarked } from "../../js/lib/newepisodes";
import { srcOf } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { catalogue } from "../catalogue";
import { type UpcomingEpisode, upcomingList, upcomingRefresh } from "../titles/upcoming";
import type { Begun } from "./begun";
import { isSeries, shown } from "./offer";

/* The series that the user follows: their new episodes, and those to come. */

const MOST_ASKED = 25;
const MOST_FOLLOWED = 60;

type Counts = Readonly<Record<ItemId, number>>;

/** What the faces do each in their own way. */
export interface Following {
  loved(): Iterable<ItemId>;
  begun(): readonly Begun[];
  /** When new episodes of each series were noticed: those of everybody here. `mark` keeps them. */
  marks(): Counts;
  mark(marks: Counts): void;
  /** How many there are now. It asks the provider anew, and may fail. */
  count(c: CatalogItem): Promise<number>;
  pause(): Promise<unknown>;
  /** `more` episodes of a series came, which who watches may see. */
  announce(c: CatalogItem, more: number): void;
}

export function followedSeries(way: Following) {
  const followed = (): CatalogItem[] => {
    const begun = way.begun().map(({ c }) => c.id);
    return shown([...way.loved(), ...begun], isSeries).slice(0, MOST_FOLLOWED);
  };

  return {
    /** Of the series that who watches loves, the latest first: the marks are those of everybody here. */
    newEpisodes(): CatalogItem[] {
      const loved = new Set(shown(way.loved(), isSeries));
      return shown(newlyMarked(way.marks()), (c) => loved.has(c));
    },

    /** Their next episodes, the nearest first. */
    upcoming: (): UpcomingEpisode[] => upcomingList(followed()),
    lookAhead: (): Promise<void> => upcomingRefresh(followed()),

    /**
     * Asks the providers how many episodes the loved series have, and tells of those that are new. `counts` are those of
     * the last look; it gives them for the next one.
     */
    lookForNew(counts: Counts): Promise<Counts> {
      // The version that the home shows: it is the one that says so, and that is opened. A hidden series counts too.
      const loved = new Set([...way.loved()].flatMap((id) => catalogue.shown(id) ?? catalogue.get(id) ?? []));
      const asked = [...loved].filter((c) => isSeries(c) && c.sid !== undefined && srcOf(c)?.on !== false);
      return checkEpisodes(asked.slice(0, MOST_ASKED), {
        ...{ counts, count: way.count, pause: way.pause },
        found(c, more) {
          way.mark({ ...way.marks(), [c.id]: Date.now() });
          if (catalogue.shown(c.id)) way.announce(c, more);
        },
      });
    },
  };
}
