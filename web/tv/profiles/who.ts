import { passOn } from "../../common/people/removed";
import { tell } from "../../js/changes";
import { without } from "../../js/lib/gestures";
import { bare } from "../../js/lib/objects";
import { anew, goneProfiles, profileOf, removedOf, UNNAMED } from "../../js/lib/profile";
import { gestureAt, posChanged, setOpt, setOpts } from "../../js/store";
import type { Profile } from "../../js/types/state";
import { C } from "../ctx";
import { opt, S, saveNow } from "../data";

declare module "../ctx" {
  interface TvCtx {
    /**
     * Gives what was done on this television the date of now: nobody does it later for a profile that is left. Absent on
     * a host without an account.
     */
    dateGestures?(): void;
  }
}

/*
 * Who can watch, and who does. The records of the profile that is followed stand in the state itself; those of the
 * others that were followed here before are parked in `S.tvPd`.
 */

/** The same with those that were removed: the account is to hear of it. */
const known = (): readonly Profile[] => (opt("gProfiles").length ? opt("gProfiles") : S.profiles);

/** The profiles of the account, else those of this television. Who uses a removed one keeps it until he changes. */
export function profiles(): Profile[] {
  const gone = goneProfiles(known());
  gone.delete(curId());
  const left = known().filter((p) => !gone.has(p.id));
  return left.map((p) => ({
    ...p,
    name: p.name ?? UNNAMED,
    color: p.color || "#ff8a3d",
    kids: !!p.kids,
  }));
}

/** The profile that is followed. An account may lack it for a while: then `cur` is another one. */
export const curId = (): string => opt("gProf") || "p0";
export const cur = (): Profile => profiles().find((p) => p.id === curId()) ?? profiles()[0]!;

/** Puts the profiles in place. `edited` is the one that was made or changed here: the account is to have it. */
export function setProfiles(list: readonly Profile[], edited?: string): void {
  const listed = new Set(list.map((p) => p.id));
  S.profiles = list.map(profileOf);
  const gProfEd = edited ? [...new Set([...opt("gProfEd"), edited])] : opt("gProfEd");
  const removed = opt("gProfiles").filter((p) => !listed.has(p.id));
  void setOpts({ gProfiles: [...list, ...removed], gProfEd });
  saveNow();
  C.syncSoon?.(3000);
}

/** Changes one profile. Whether it is a child's is dated: the latest word on that holds on every device. */
export function changeProfile(p: Profile, change: Partial<Profile>): void {
  const dated = "kids" in change && { kidsAt: gestureAt(p.kidsAt) };
  const next = profiles().map((other) => (other.id === p.id ? { ...other, ...change, ...dated } : other));
  // That one word says nothing of the rest, which may be newer elsewhere.
  setProfiles(next, Object.keys(change).some((k) => k !== "kids") ? p.id : undefined);
  if (dated) tell("profile");
}

/** What a profile has of its own, as it is for one that was never followed here. */
const records = () => ({
  fav: [],
  lists: [],
  pos: bare(),
  sp: bare(),
  tvh: [],
  tvHid: { live: [], film: [], serie: [] },
  tvHidK: [],
  ks: bare<string>(),
});
/** The same among the options: mostly when things were done, for the account's other devices. */
export const marks = () => ({
  tvhT: bare<number>(),
  tvhAt: 0,
  gFavAt: bare<number>(),
  gFavDel: bare<number>(),
  gFavOrd: 0,
  gPosDel: bare<number>(),
  gHistDel: bare<number>(),
  gHidAt: bare<number>(),
  gShwAt: bare<number>(),
  gLm: bare<never>(),
  gLi: bare<never>(),
  // A profile that is new here has nothing from before the others.
  gDated: opt("gDated"),
  queue: [] as string[],
  tvRecentQ: [] as string[],
  lastFrom: undefined,
});

type Bag = Record<string, unknown>;

/** The keys of `form` with what `from` has under them, else their own. */
const laid = <T extends object>(form: T, from: object): T =>
  Object.fromEntries(Object.entries(form).map(([k, v]) => [k, (from as Bag)[k] ?? v])) as T;

/** Parks the records of the profile that is followed, and puts those of another in their place. */
export function follow(id: string): void {
  C.dateGestures?.();
  const { [id]: next, ...others } = bare(S.tvPd) as Record<string, Bag | undefined>;
  const left = { ...laid(records(), S), o: laid(marks(), S.o) };
  const stays = !goneProfiles(known()).has(curId());
  S.tvPd = { ...others, ...(stays && { [curId()]: left }) };
  Object.assign(S, laid(records(), next ?? {}));
  // Names belong to the device: their keys stay.
  S.ks = { ...left.ks, ...S.ks };
  posChanged();
  // Whoever stays up late said so for himself.
  const own = { gProf: id, tvLast: S.tvh?.[0] ?? "", cfSkip: 0 };
  void setOpts({ ...laid(marks(), Object(next?.["o"])), ...own });
  saveNow();
}

/** Forgets which profiles were removed: it is for another account to say that of its own. */
export function forgetRemoved(): void {
  const left = new Set(profiles().map((p) => p.id));
  void setOpts({ gProfiles: opt("gProfiles").flatMap(({ del, back, ...p }) => (left.has(p.id) ? p : [])) });
}

/** Removes the records of the profiles that are gone. */
export function dropParked(): void {
  const gone = goneProfiles(known());
  if (S.tvPd) S.tvPd = without(S.tvPd, (id) => gone.has(id));
}

/** The profile that is followed, when another device has removed it. */
export const removed = (): Profile | undefined => removedOf(known(), curId());

/** Leaves the records in use to a new profile, in the place of the one that was removed. */
export function keepRemoved(): void {
  const p = removed();
  if (!p) return;
  const next = anew(p, known());
  void setOpt("gProf", next.id);
  passOn(p.id, next.id);
  const list = profiles();
  if (list.some(({ id }) => id === next.id)) setProfiles(list);
  else setProfiles([...list, next], next.id);
}

/** Gives a profile another id, with all that hangs on it. */
export function moveProfile(from: string, to: string): void {
  const gProfiles = known().map((p) => (p.id === from ? { ...p, id: to } : p));
  // The first one of the account isn't called so.
  void setOpts({ gProfiles, greetName: "", ...(curId() === from && { gProf: to }) });
  passOn(from, to);
  setProfiles(profiles());
}

/** Removes a profile, here and on the account's other devices. */
export function dropProfile(id: string): void {
  const removed = (p: Profile) => (p.id === id ? { ...p, del: gestureAt(p.back) } : p);
  void setOpts({ gProfiles: known().map(removed) });
  dropParked();
  setProfiles(profiles());
}
