import type { ParkedProfile, Profile } from "../types/state";
import { after, dateOf, without } from "./gestures";
import { asIs } from "./translate";

/** The colours behind names and avatars, given out in turn. */
const COLORS = ["#ff8a3d", "#3da9ff", "#5ad17a", "#c45bff", "#ff5b7a", "#f5c542", "#2ed3c6"];

/** What a profile is called until somebody names it: a word of ours, which every language has. */
export const UNNAMED = "Principal";

/** What a PC gives a profile's name, in characters. */
export const SHORT_NAME = 20;

/** The first characters of a name as typed; no sign is cut in half. */
export const cutName = (text: string | null | undefined, most: number): string =>
  [...(text ?? "").trim()].slice(0, most).join("").trim();

/** The same in a line of ours, which is translated. */
export const shownName = ({ name }: Pick<Profile, "name">): string => (name === UNNAMED ? name : asIs(name));

/** A profile that joins `others`, with their number. */
export const newProfile = (name: string, kids: boolean, others: number, now = Date.now()): Profile => ({
  id: `p${now.toString(36)}`,
  name,
  color: COLORS[others % COLORS.length]!,
  kids,
  kidsAt: now,
});

/** What is kept and shared of a profile: a new field is added here. */
export const profileOf = ({ id, name, color, kids, kidsAt, av, lock, del, back }: Profile): Profile => ({
  id,
  name,
  color,
  kids: !!kids,
  ...(kidsAt && { kidsAt }),
  ...(av && { av }),
  ...(lock && { lock }),
  ...(del && { del }),
  ...(back && { back }),
});

/** The same to compare, but for whether it is a child's, and is there: that goes by its own dates. */
export const entryText = ({ id, name, color, av, lock }: Profile): string =>
  JSON.stringify([id, name, color, av || "", !!lock]);

// Removing them

/** Whether a profile may be removed: somebody has to be left, and one who isn't a child. */
export const canGo = (list: readonly Profile[], p: Profile): boolean =>
  list.some((other) => other.id !== p.id && (p.kids || !other.kids));

const isGone = (p: Profile): boolean => dateOf(p.del) > dateOf(p.back);

/**
 * Ids of the removed profiles. Two devices may each have removed one of the last two: then the one that went last
 * stays, and an adult's before a child's.
 */
export function goneProfiles(list: readonly Profile[]): Set<string> {
  const left = list.filter((p) => !isGone(p));
  const gone = list.filter(isGone).sort((a, b) => b.del! - a.del! || (a.id < b.id ? 1 : -1));
  const needed = left.some((p) => !p.kids)
    ? undefined
    : (gone.find((p) => !p.kids) ?? (left.length ? undefined : gone[0]));
  return new Set(gone.filter((p) => p !== needed).map((p) => p.id));
}

/** The profile with this id, when it was removed. */
export const removedOf = (list: readonly Profile[], id: string): Profile | undefined =>
  goneProfiles(list).has(id) ? list.find((p) => p.id === id) : undefined;

/**
 * A profile that was removed from `list`, as a new one. Whoever keeps it on two devices has one in the end: each finds
 * the same id for it, and later the one that is there already.
 */
export function anew({ del, back: _, ...p }: Profile, list: readonly Profile[]): Profile {
  const gone = goneProfiles(list);
  let id: string;
  let at = dateOf(del);
  do id = `p${(++at).toString(36)}`;
  while (gone.has(id));
  return list.find((other) => other.id === id) ?? { ...p, id };
}

/** The profiles of a device: those that it lists, and what it remembers of others. */
export interface Household {
  profiles: Profile[];
  profGone?: Profile[];
  prof: string;
  pd: Record<string, ParkedProfile>;
}

/** Takes removed profiles from a device, with their records. Who uses one keeps it until he changes to another. */
export function dropGone(S: Household): void {
  const listed = new Set(S.profiles.map((p) => p.id));
  const all = [...S.profiles, ...(S.profGone ?? []).filter((p) => !listed.has(p.id))];
  const gone = goneProfiles(all);
  gone.delete(S.prof);
  if (!gone.size && !S.profGone) return;
  S.profiles = all.filter((p) => !gone.has(p.id));
  S.profGone = all.filter((p) => gone.has(p.id));
  S.pd = without(S.pd, (id) => gone.has(id));
}

/** Forgets which profiles were removed: it is for another account to say that of its own, whose ids may be the same. */
export function forgetGone(S: Pick<Household, "profiles" | "profGone">): void {
  delete S.profGone;
  for (const p of S.profiles) {
    delete p.del;
    delete p.back;
  }
}

/** The profiles of a backup. Those of `before` that were removed since it was made are there again; the others aren't. */
export function profilesBack(list: readonly Profile[], before: readonly Profile[], now: number): Profile[] {
  const gone = new Map(before.filter(isGone).map((p) => [p.id, p]));
  const back = list.map((p): Profile => {
    const del = gone.get(p.id)?.del;
    gone.delete(p.id);
    return del && !isGone(p) ? { ...p, del, back: after(now, del) } : p;
  });
  return [...back, ...gone.values()];
}

// Meeting an account

/** Every device begins with a profile of this id. */
export const FIRST = "p0";

/**
 * The id by which that profile, one of `mine`, goes on in the first account that its device meets. Where it is a child's on
 * one side alone, and no name says otherwise, it stands for two people: this one has a namesake there, or a new id. One
 * that nobody has `used` is nobody's, as long as the account has an adult.
 */
export function idAmong(
  theirs: readonly Profile[],
  mine: readonly Profile[],
  used: boolean,
  now: number,
): string {
  const gone = goneProfiles(theirs);
  const people = theirs.filter((p) => !gone.has(p.id));
  const [own, other] = [mine, people].map((list) => list.find((p) => p.id === FIRST));
  const isLike = (p: Profile) => !p.kids === !own?.kids;
  if (!own || !other || isLike(other)) return FIRST;
  if (own.name !== UNNAMED && own.name === other.name) return FIRST;
  if (!used && !own.kids && people.some(isLike)) return FIRST;
  const held = new Set(mine.map((p) => p.id));
  const namesake = people.find((p) => isLike(p) && p.name === own.name && !held.has(p.id));
  if (namesake) return namesake.id;
  for (const p of theirs) held.add(p.id);
  let at = now;
  while (held.has(`p${at.toString(36)}`)) at++;
  return `p${at.toString(36)}`;
}

// Beginning with them

/** What a device knows of a family: its code, and which profiles are children's. */
export interface Family {
  pin: string;
  children: readonly string[];
}

export const familyOf = (pin: string, profiles: readonly Profile[] = []): Family => ({
  pin,
  children: profiles.flatMap((p) => (p.kids ? p.id : [])),
});

/**
 * The child's profile that a device is to begin with, when it gets the code of a family of which it knew nothing
 * `before`: whoever has erased it must not come back as an adult.
 */
export function childFirst(
  before: Family,
  pin: string,
  theirs: readonly Profile[] = [],
): Profile | undefined {
  const gone = goneProfiles(theirs);
  const children = theirs.filter((p) => p.kids && !gone.has(p.id));
  if (!pin || pin === before.pin || children.some((p) => before.children.includes(p.id))) return;
  return children[0];
}

/** An avatar that is a picture of the user's own. Nothing else that a profile holds may become an address. */
export const isPicture = (av?: string): av is string =>
  /^data:image\/(?:jpeg|png|webp);base64,/.test(av ?? "");
