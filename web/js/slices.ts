import { tidySoon } from "./lib/tidy";
import { sleep } from "./util";

/** Work on the whole catalogue stops this often for the user, ms. */
const SLICE = 10;

/** Lets input and the next picture go first. Not a timer: those of a hidden page run once a minute. */
export function breathe(): Promise<void> {
  return new Promise((done) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      done();
    };
    port2.postMessage(0);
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

/** Goes through a long list in short slices. `each` may see the list change meanwhile. */
export async function inSlices<T>(list: ArrayLike<T>, each: (item: T) => void): Promise<void> {
  let end = performance.now() + SLICE;
  for (let i = 0; i < list.length; i++) {
    if (i % 256 === 0 && performance.now() > end) {
      await nextTurn();
      end = performance.now() + SLICE;
    }
    each(list[i]!);
  }
}

/** Does a task that stops by itself now and then in short slices. */
export async function inTurns<T>(task: Generator<void, T>): Promise<T> {
  let end = performance.now() + SLICE;
  let step = task.next();
  while (!step.done) {
    if (performance.now() > end) {
      await nextTurn();
      end = performance.now() + SLICE;
    }
    step = task.next();
  }
  return step.value;
}
