import { tidySoon } from "./tidy";

/*
 * A worker's long list reaches the page in parcels. Each is unpacked in a few milliseconds, where the whole list
 * would stop the page for half a second.
 */

const PARCEL = 500;
/** So many items are worth tidying up for. */
const MANY = 2000;

export interface Parcel<T> {
  part: T[];
  /** How many items are still to come. */
  left: number;
}

/** Sends a list from a worker. */
export function sendList<T>(list: readonly T[], post: (message: Parcel<T>) => void): void {
  let at = 0;
  do {
    const part = list.slice(at, at + PARCEL);
    at += PARCEL;
    post({ part, left: Math.max(0, list.length - at) });
  } while (at < list.length);
}

/** Takes the parcels of one list, and answers with all of it at the last one. */
export function receiver<T>(): (parcel: Parcel<T>) => T[] | undefined {
  const list: T[] = [];
  return ({ part, left }) => {
    for (const item of part) list.push(item);
    if (list.length % MANY === 0) tidySoon();
    return left ? undefined : list;
  };
}
