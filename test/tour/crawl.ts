import type { Choice, Hand } from "./hand";
import type { Look } from "./look";

/** What the tour doesn't press: it would end the page, or leave it. */
const NEVER =
  /quitter|redémarrer|relancer|recharger|plein écran|fermer vyn|\bquit\b|restart|reload|full ?screen|un fichier|a file/i;
/** So many screens lead from a main one to the last. */
const DEPTH = 3;

export interface Tour {
  hand: Hand;
  look(): Promise<Look>;
  pass(ms: number): Promise<void>;
  /** Loads the page anew, with what the device remembered at first. */
  again(): Promise<void>;
  keep(way: string, look: Look): Promise<void>;
}

/** What the tour has met so far: it isn't looked at twice. */
export interface Known {
  /** Keys of what was pressed. */
  pressed: Set<string>;
  shapes: Set<string>;
}

interface Plan {
  /** What leads to the main screen; without it the tour stays where the page has started. */
  first?: Choice;
  known: Known;
  /** So often something is pressed. */
  presses: number;
}

/** A screen, and what was pressed on which others to come to it. */
interface Place {
  look: Look;
  way: string;
  steps: readonly { from: Look; choice: Choice }[];
}

/** So many texts of a screen may have changed: an option that was switched isn't worth a new start. */
const SWITCHED = 2;

const lacking = (a: Look, b: Look): number => a.place.filter((text) => !b.place.includes(text)).length;

const isSame = (a: Look, b: Look): boolean =>
  a.at === b.at && Math.max(lacking(a, b), lacking(b, a)) <= SWITCHED && a.place[0] === b.place[0];

/** The same screen, whatever is selected there and was changed. */
const isLike = (a: Look, b: Look): boolean =>
  a.place[0] === b.place[0] && lacking(a, b) * 2 < a.place.length && lacking(b, a) * 2 < b.place.length;

/** Finds the screens behind a main one by itself, the nearest first: presses whatever can be pressed, and goes back. */
export async function crawl({ hand, look, pass, again, keep }: Tour, plan: Plan): Promise<void> {
  const { first, known, presses } = plan;
  const { pressed, shapes } = known;
  const ways = new Map<string, number>();
  /** What was pressed on the way from the main screen to here. */
  let here: Choice[] = [];

  async function press(choice: Choice): Promise<Look> {
    here.push(choice);
    await choice.press();
    await pass(1500);
    return look();
  }

  async function start(): Promise<Look> {
    if (first) await press(first);
    here = [];
    return look();
  }

  /** Comes to a place that was seen before by going back. False when something is no longer as it was. */
  async function goBack({ steps, look: goal }: Place): Promise<boolean> {
    const places = [...steps.map(({ from }) => from), goal];
    for (let tries = 4; tries; tries--) {
      let now = await look();
      let i = places.findLastIndex((place) => isSame(now, place));
      if (i < 0) i = places.findLastIndex((place, i) => i <= here.length && isLike(now, place));
      const place = places[i];
      const undo = here[i]?.undo;
      if (place && undo && !isSame(now, place)) {
        await undo();
        await pass(400);
        now = await look();
      }
      if (place && isSame(now, place)) {
        here.length = i;
        for (const { choice } of steps.slice(i)) now = await press(choice);
        return isSame(now, goal);
      }
      await hand.back();
      await pass(400);
    }
    return false;
  }

  /** The same, if by starting anew. False when the place is no more. */
  async function reach(to: Place): Promise<boolean> {
    // Whatever was pressed may have led to another page.
    if (await goBack(to).catch(() => false)) return true;
    await again();
    let now = await start();
    for (const { choice } of to.steps) now = await press(choice);
    return isSame(now, to.look);
  }

  async function show(way: string, seen: Look): Promise<void> {
    shapes.add(seen.shape);
    const times = (ways.get(way) ?? 0) + 1;
    ways.set(way, times);
    await keep(times > 1 ? `${way} (${times})` : way, seen);
  }

  const way = first?.name ?? "Départ";
  const places: Place[] = [{ look: await start(), way, steps: [] }];
  await show(way, places[0]!.look);
  let left = presses;
  while (places.length) {
    // Pages lead further than windows.
    const [place] = places.splice(
      Math.max(
        0,
        places.findIndex(({ look }) => look.isPage),
      ),
      1,
    );
    if (!place || !(await reach(place))) continue;
    for (const choice of await hand.choices()) {
      if (pressed.has(choice.key) || NEVER.test(choice.key)) continue;
      if (!left--) return;
      pressed.add(choice.key);
      const seen = await press(choice).catch(() => undefined);
      if (seen?.lines.length && (choice.looks ? !isSame(seen, place.look) : !shapes.has(seen.shape))) {
        const to = `${place.way} › ${choice.name}`;
        await show(to, seen);
        const steps = [...place.steps, { from: place.look, choice }];
        if (steps.length < DEPTH && !seen.asks && !choice.looks) places.push({ look: seen, way: to, steps });
      }
      if (!(await reach(place))) break;
    }
  }
}
