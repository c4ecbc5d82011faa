import { keepNewest } from "./cachegc";
import { spelt } from "./names";
import { titleKey } from "./title";

/** Original titles learned so far, by simplified title, each with its time. */
export interface OriginalTitles {
  otit?: Record<string, unknown>;
}

const MOST = 1500;
type Learned = [title: string, at: number];
const isLearned = (v: unknown): v is Learned => Array.isArray(v) && typeof v[0] === "string";

/** Learns what a title is called originally. False when there is nothing new in it. */
export function noteOrig(state: OriginalTitles, title: string, orig: string, now = Date.now()): boolean {
  const key = titleKey(title);
  const name = orig.trim();
  if (!key || !name || titleKey(name) === key) return false;
  const all = (state.otit ??= {});
  const known = Object.hasOwn(all, key) ? all[key] : undefined;
  if (isLearned(known) && known[0] === name) return false;
  all[key] = [name, now] satisfies Learned;
  keepNewest(all, MOST, (learned) => isLearned(learned) && learned[1]);
  return true;
}

/** The original titles as they are typed: each search looks at all of them. */
const simple = new WeakMap<Learned, string>();

function simplified(learned: Learned): string {
  let form = simple.get(learned);
  if (form === undefined) simple.set(learned, (form = spelt(learned[0])));
  return form;
}

/** Simplified titles of what has the query in its original title. Two letters are found everywhere. */
export function origHits({ otit }: OriginalTitles, query: string): string[] {
  const wanted = spelt(query);
  if (!otit || wanted.length < 3) return [];
  return Object.entries(otit)
    .filter(([, known]) => isLearned(known) && simplified(known).includes(wanted))
    .map(([title]) => title);
}
