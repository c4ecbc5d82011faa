import { hear } from "../../js/changes";
import { isLive } from "../../js/lib/itemrules";
import { titleAge } from "../../js/lib/kids";
import type { Row } from "../../js/lib/told";
import { opt, S, setOpt } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { catalogue } from "../catalogue";
import { aboutOf } from "../titles/about";
import { hasKey } from "../titles/tmdb";
import { getJson } from "../titles/webservices";

/* The age that a title is made for, and what a child may watch of those for older ones. */

const isKnown = (c: CatalogItem): boolean => Object.hasOwn(opt("ageC"), c.id);

/** Without a key that works only what is known already counts. */
const ask: typeof getJson = (url) => (hasKey() ? getJson(url) : Promise.reject(new Error("no key")));

/** A child waits no longer for what the provider tells of a title, ms. */
const PATIENCE = 5000;

/** The minimum age of a title, null when it has none. Nothing while nobody answers: that says nothing of the title. */
async function ageOf(c: CatalogItem, info: Viewer["info"]): Promise<number | null | undefined> {
  const known = { ages: opt("ageC"), get: catalogue.get, name: catalogue.name };
  /** False while only its provider could tell the film from others of its name, and hasn't. */
  let isSure = true;
  const told = async () => {
    if (!hasKey()) return "";
    let row: Row | null | undefined;
    const about = aboutOf(c, async () => (row = await info(c)));
    // Whoever looked at the film before may have asked.
    const year = (await Promise.race([about, sleep(PATIENCE)]))?.year;
    isSure = !!year || !!row || !c.vid;
    return year ?? "";
  };
  const age = await titleAge(c, known, ask, S.tmdb, told).catch(() => undefined);
  if (age !== undefined && isSure && !isKnown(c)) void setOpt("ageC", { ...opt("ageC"), [c.id]: age });
  return age;
}

/** What a face tells of its viewer. */
export interface Viewer {
  /** What the provider tells of a title. */
  info(c: CatalogItem): Promise<Row | null | undefined>;
  /** A child watches. */
  child(): boolean;
  /** The title that plays, for an episode its series, and how to stop it and ask again all that is asked before it. */
  plays(): { c: CatalogItem; stop(): unknown } | undefined;
  /** Shows that an answer is on its way. False once the viewer wants something else. */
  waits(answer: Promise<unknown>, isOver: () => boolean): Promise<boolean>;
  /** Asks an adult for the code. */
  asks(c: CatalogItem, age: number): Promise<boolean>;
}

export function agesFor({ info, child, plays, waits, asks }: Viewer) {
  const counts = (c: CatalogItem): boolean => child() && !!opt("kidsAge") && !isLive(c);
  const isOlder = (age?: number | null): age is number => (age ?? 0) > opt("kidsAge");

  /** Without network every title may begin, but none for older ones goes on when there is one again. */
  async function askAgain(): Promise<void> {
    const now = plays();
    if (now && counts(now.c) && !isKnown(now.c) && isOlder(await ageOf(now.c, info))) await now.stop();
  }
  hear("minute", () => void askAgain());

  return {
    /** Whether the one who watches may watch this, and still wants to. A title for older ones asks for the code. */
    async mayWatch(c: CatalogItem, isOver = () => false): Promise<boolean> {
      if (!counts(c)) return true;
      const answer = ageOf(c, info);
      if (!(await waits(answer, isOver))) return false;
      const age = await answer;
      return !isOlder(age) || asks(c, age);
    },
    /** The same for what plays by itself: nobody is asked for a code. */
    suits: async (c: CatalogItem): Promise<boolean> => !counts(c) || !isOlder(await ageOf(c, info)),
  };
}
