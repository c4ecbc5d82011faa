/*
 * Sends the state of a PC to a television's form and back, and checks both ends. Each row of the
 * table gives only the fields it is about; they are laid over a full default state, converted, and
 * compared in part, so fields that a row doesn't name go unchecked. The result of the way back is
 * then converted once more, which shows that a state survives more than one trip.
 */
import { expect, test } from "vitest";
import type { StateOf } from "../types/state";
import { pcState, televisionState } from "./faces";
import type { Bag } from "./objects";

type State = StateOf<Bag>;

const EPISODE = "http://tv/series/ann/pw/70.mkv";
/**
 * "p0" is the current profile unless a row says otherwise. The other one's records lie parked
 * under its id, in `pd` on a PC and in `tvPd` on a television.
 */
const profiles = ["p0", "p1"].map((id) => ({ id, name: id, color: "#fff", kids: id === "p1" }));
/**
 * Keyed by the provider's name, with the user's name first in the value. The empty one of INFO
 * counts as not renamed, so INFO keeps its own name both ways.
 */
const grenK = { "FR | SPORT": ["Sport", 5], "FR | CINEMA": ["Films", 6], INFO: ["", 7] } as const;
const list = { id: "l1", name: "Soir", ids: ["x1"] };

/**
 * The conversion goes through `pd`, `rem`, `rules` and `profiles` without a fallback, so these
 * must exist. Later spreads win and replace whole fields: a row that gives `o` replaces all of it.
 * Without `tvHid` the state counts as a PC's.
 */
const device = (more: Bag = {}): State =>
  ({
    ...{ fav: [], lists: [], pos: {}, hist: [], hg: [], hidK: [], ren: {}, ks: {}, pd: {}, rem: [] },
    ...{ ord: [], lock: [], rules: [], pad: 2, profiles, prof: "p0", o: {} },
    ...more,
  }) as unknown as State;

/** What stands on a PC, and what a television keeps of it. Where that alone isn't enough to tell, `pc` is what comes back. */
const KEPT: [what: string, pc: Bag, tv: Bag, back?: Bag][] = [
  [
    "renamed categories: locked, arranged and hidden",
    { grenK, lock: ["Sport", "Autre"], ord: ["Films", "INFO"], hg: ["live|Sport", "film|Autre"] },
    {
      lock: ["FR | SPORT", "Autre"],
      ord: ["FR | CINEMA", "INFO"],
      tvHid: { live: ["FR | SPORT"], film: ["Autre"], serie: [] },
      o: { gGrenK: grenK },
    },
  ],
  [
    "two categories under one name, as the account knows them",
    {
      ...{ grenK: { "FR | SPORT": ["Sport", 5] }, lock: ["Sport"], ord: ["Sport"] },
      o: { shared: { par: [{ lock: ["FR | SPORT", "Sport"] }, 9], ord: [["Sport", "FR | SPORT"], 9] } },
    },
    { lock: ["FR | SPORT", "Sport"], ord: ["Sport", "FR | SPORT"] },
  ],
  [
    "two categories under the name of one",
    { grenK: { "FR | SPORT": ["Sport", 5], Sport: ["Sport", 5] }, lock: ["Sport"] },
    { lock: ["FR | SPORT", "Sport"] },
  ],
  [
    "hidden items, names and lists",
    { hidK: ["L|tv|1"], ren: { x1: "Une" }, lists: [list], fav: ["x1"] },
    { tvHidK: ["L|tv|1"], ren: { x1: "Une" }, lists: [list], fav: ["x1"] },
  ],
  [
    "the dates of what an account knows",
    {
      ...{ hidAt: { "G|live|INFO": 8, "C|L|tv|3": 8 }, shwAt: {}, lm: {}, li: {}, favAt: { x1: 4 } },
      ...{ renAt: { "L|tv|1": ["Une", 3] }, hg: ["live|INFO"] },
    },
    {
      ...{ tvHid: { live: ["INFO"], film: [], serie: [] }, tvHidK: ["L|tv|3"] },
      o: { gDated: true, gFavAt: { x1: 4 }, gRenK: { "L|tv|1": ["Une", 3] } },
    },
    // What lay in the trash is hidden by its key from then on.
    { hidAt: { "G|live|INFO": 8, "C|L|tv|3": 8 }, hg: ["live|INFO"], hidK: ["L|tv|3"] },
  ],
  [
    "the other profile's things",
    { grenK, pd: { p1: { fav: ["x2"], lists: [list], hg: ["live|Sport"], hidK: ["L|tv|2"] } } },
    {
      tvPd: {
        p1: {
          ...{ fav: ["x2"], lists: [list] },
          ...{ tvHid: { live: ["FR | SPORT"], film: [], serie: [] }, tvHidK: ["L|tv|2"] },
        },
      },
    },
  ],
  [
    "what each one searched for",
    { o: { qhist: ["dune"] }, pd: { p1: { qhist: ["oggy"] } } },
    { o: { tvRecentQ: ["dune"] }, tvPd: { p1: { o: { tvRecentQ: ["oggy"] } } } },
  ],
  [
    "who watches, and who was removed",
    { prof: "p1", profGone: [{ id: "p2", name: "Léo", color: "#fff", del: 5 }] },
    { o: { gProf: "p1", gProfiles: [...profiles, { id: "p2", del: 5 }] } },
  ],
  [
    "what was watched",
    {
      hist: [
        { id: "x2", at: 9 },
        { id: "x1", at: 8 },
      ],
      pos: { [EPISODE]: { t: 60, d: 600, at: 7, m: { id: "s7", n: "", logo: "", s: 1, e: 2 } } },
      queue: ["v1"],
    },
    {
      ...{ tvh: ["x2", "x1"], sp: { s7: { at: 7, ep: { id: "70", url: EPISODE, s: 1, n: 2 } } } },
      ...{ pos: { [EPISODE]: { t: 60, sid: "s7" } }, o: { tvhT: { x2: 9, x1: 8 }, queue: ["v1"] } },
    },
  ],
  [
    "reminders and rules",
    {
      rem: [{ id: "r1", cid: "x1", s: 7_200_000, t: "Le Match", name: "Une" }],
      rules: [{ id: "u1", cid: "x1", key: "match", title: "Le Match FHD", name: "Une" }],
      ...{ pad: 5, o: { epgOffset: 1 } },
    },
    {
      rem: [{ id: "r1", s: 10_800_000 }],
      o: { recPad: 5, recRules: [{ id: "u1", key: "le match fhd", title: "Le Match FHD" }] },
    },
    { rem: [{ s: 7_200_000 }], rules: [{ id: "u1", title: "Le Match FHD" }], pad: 5 },
  ],
];

// A row without a fourth entry must come back as it went.
test.each(KEPT)("%s go to a television and back", (_, pc, tv, back = pc) => {
  const there = televisionState(device(pc));
  // Locks show the renaming: "Sport" becomes "FR | SPORT", or both names when the account's shared
  // lock holds both and they show as "Sport". Arrays must agree in length, so an extra name fails
  // the row.
  expect(there).toMatchObject(tv);
  // The same object, not an equal one: `tvHid` marks it as a television's, and it is handed back
  // untouched.
  expect(televisionState(there)).toBe(there);
  // This takes `tvHid` and the television's other fields and options out again. With an offset of
  // 1 it also moves a reminder from 10,800,000 back to 7,200,000.
  const here = pcState(there);
  expect(here).toMatchObject(back);
  // The next time it must not be taken for a television's.
  expect(televisionState(here)).toMatchObject(tv);
});
