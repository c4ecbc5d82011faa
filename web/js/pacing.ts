import { tidySoon } from "./lib/tidy";
import { type Trace, traceOf } from "./lib/trace";
import { sleep } from "./util";

/** Work on the whole catalogue stops this often for the user, ms. */
const SLICE = 5;

/** One way round for all who breathe: to open it takes longer than the way. */
let round: MessagePort | undefined;
const breathing: (() => void)[] = [];

function openRound(): MessagePort {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => breathing.shift()!();
  return port2;
}

/** Lets input and the next picture go first. Not a timer: those of a hidden page run once a minute. */
export function breathe(): Promise<void> {
  return new Promise((done) => {
    breathing.push(done);
    (round ??= openRound()).postMessage(0);
  });
}

/** The same, between two turns of work that makes many things. */
export function nextTurn(): Promise<void> {
  tidySoon();
  return breathe();
}

/** Does right after the next picture what that picture can do without. */
export function afterPicture(f: () => void): void {
  requestAnimationFrame(() => void breathe().then(f));
}

/** Settles after the next picture, or soon where nothing is shown. */
export const nextPicture = (): Promise<void> =>
  Promise.race([new Promise<void>(afterPicture), sleep(document.hidden ? 0 : 200)]);

/** Settles when the page has nothing to do, or after `ms`. */
export const atLeisure = (ms: number): Promise<unknown> =>
  new Promise((done) => {
    if ("requestIdleCallback" in globalThis) requestIdleCallback(done, { timeout: ms });
    else setTimeout(done, 60);
  });

let ends = 0;

/** When the slice under way ends. Work that follows other work at once has what that left of its slice. */
function sliceEnd(): number {
  const now = performance.now();
  if (now > ends) ends = now + SLICE;
  return ends;
}

/**
 * Goes through a long list in short slices, with a `rest` between them: who only looks at things needs no more than
 * `breathe`. `each` may see the list change meanwhile.
 */
export async function inSlices<T>(
  list: ArrayLike<T>,
  each: (item: T) => void,
  rest = nextTurn,
): Promise<void> {
  let end = sliceEnd();
  for (let i = 0; i < list.length; i++) {
    if (i % 128 === 0 && performance.now() > end) {
      await rest();
      end = sliceEnd();
    }
    each(list[i]!);
  }
}

/** Whether `test` holds for an item of a long list: to look at each takes as long as a picture may. */
export async function someOf<T>(list: ArrayLike<T>, test: (item: T) => boolean): Promise<boolean> {
  let found = false;
  await inSlices(list, (item) => (found ||= test(item)), breathe);
  return found;
}

/** Does a task that stops by itself now and then in short slices, with a `rest` between them. */
export async function inTurns<T>(task: Generator<void, T>, rest = nextTurn): Promise<T> {
  let end = sliceEnd();
  let step = task.next();
  while (!step.done) {
    if (performance.now() > end) {
      await rest();
      end = sliceEnd();
    }
    step = task.next();
  }
  return step.value;
}

/** Work that makes no more stops than this is done at once, and so is one of more while it takes less than `TRY`, ms. */
const FEW = 4;
const SHORT = 20;
const TRY = 3;
/** Turns of work that nobody waits for, ms. */
const TURN = 5;

let calm = breathe;

/** Settles when work that nobody waits for may be done. */
export const whenQuiet = (): Promise<void> => calm();

/** Says what work that nobody waits for waits for, before each of its turns. The television lets the remote rest. */
export function workAfter(f: () => Promise<void>): void {
  calm = f;
}

export interface UpToDate<A extends readonly unknown[], T> {
  (...from: A): T | undefined;
  /** Settles when the work under way has ended, for those who can't do without it. */
  settled(): Promise<void>;
}

/**
 * Keeps the result of `work` in step with what it is made from, compared by identity. It answers at once: with that
 * result when the work is short or done, else with the last one, or nothing, while the new one is made in turns. Then
 * `ready` is called, and whoever asks again gets it. One caller for each: two with other things undo each other's work.
 */
export function upToDate<A extends readonly unknown[], T>(
  work: (...from: A) => Generator<void, T>,
  ready: (now: T, before: T | undefined) => void,
): UpToDate<A, T> {
  let made: { isFrom: Trace; value: T } | undefined;
  let making: A | undefined;
  let job = Promise.resolve();
  const finish = (from: A, value: T) => {
    made = { isFrom: traceOf(...from), value };
    making = undefined;
  };

  async function goOn(from: A, task: Generator<void, T>): Promise<void> {
    for (;;) {
      await calm();
      await nextTurn();
      const end = performance.now() + TURN;
      while (making === from && performance.now() < end) {
        const step = task.next();
        if (!step.done) continue;
        const before = made?.value;
        finish(from, step.value);
        return ready(step.value, before);
      }
      if (making !== from) return;
    }
  }

  function ask(...from: A): T | undefined {
    if (made?.isFrom(...from)) making = undefined;
    else if (!making?.every((x, i) => x === from[i])) {
      making = from;
      const task = work(...from);
      const end = performance.now() + TRY;
      let step = task.next();
      for (let i = 1; !step.done && i < SHORT && (i < FEW || performance.now() < end); i++)
        step = task.next();
      if (step.done) finish(from, step.value);
      else job = goOn(from, task);
    }
    return made?.value;
  }
  return Object.assign(ask, { settled: () => job });
}
