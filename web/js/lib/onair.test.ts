/*
 * Checks what is picked from the guide for a given moment: sport events, followed names that are
 * starting, and the programme of the evening. Channels and programmes are built by small helpers,
 * and the guide is a function from channel to programmes. The moment is passed in, so the real
 * clock plays no part.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import type { ChannelProgramme, Programme } from "../types/guide";
import { isSportEvent, sportList, startingNow } from "./sport";
import { finish } from "./steps";
import { tonight } from "./tonight";

/**
 * Without an offset the time is local, so the tests hold in any time zone.
 */
const at = (time: string) => new Date(`2026-12-20T${time}`).getTime();
/**
 * The title defaults to the start, which lets the evening test tell programmes apart by their
 * hour.
 */
const p = (from: string, to: string, t = from): Programme => ({ s: at(from), e: at(to), t });
const channel = (name: string, group = ""): CatalogItem => ({ id: name, name, group, logo: "", tvg: "" });
const said = (list: ChannelProgramme[]) => list.map((x) => `${x.c.name}: ${x.p.t}`);

// The same title can depend on its channel: "PSG - OM" counts on beIN Sports 1 but not on TF1,
// unless a competition is named. Summaries and talk shows don't count even on a sport channel.
test.each([
  ["PSG - OM", "TF1", false],
  ["PSG - OM", "beIN Sports 1", true],
  ["Ligue 1 : PSG - OM", "TF1", true],
  ["France contre Italie", "L'Équipe", true],
  ["Tennis : Roland-Garros", "Eurosport 1", true],
  ["Résumé : PSG - OM", "beIN Sports 1", false],
  ["L’Équipe du soir : PSG - OM", "beIN Sports 1", false],
  ["Jour de match - replay", "Eurosport 1", false],
  ["Matchs du jour", "Eurosport 1", false],
  ["", "Eurosport 1", false],
])("« %s » on %s is a sport event: %s", (t, name, event) => {
  expect(isSportEvent({ t }, channel(name))).toBe(event);
});

test("a match stands once, on the first channel that has it, and those that run lead", () => {
  // At 18:00 "A - B" has just ended. "PSG - OM" is on two channels, 4 minutes apart and spelled
  // differently, and must come out once. "Brest - Lyon" would be a fourth entry where `max` is 3.
  const guide: Record<string, Programme[]> = {
    "Foot 1": [p("17:00", "18:00", "A - B"), p("21:00", "23:00", "PSG  - OM")],
    "Foot 2": [p("16:00", "19:00", "Lens vs Lille"), p("21:04", "23:00", "psg - om")],
    "Foot 3": [p("18:05", "20:00", "Nice - Metz"), p("22:00", "23:00", "Brest - Lyon")],
  };
  const list = sportList(
    Object.keys(guide).map((name) => channel(name)),
    (c) => guide[c.name]!,
    {
      now: at("18:00"),
      hours: 4,
      max: 3,
    },
  );
  expect(said(finish(list))).toEqual(["Foot 2: Lens vs Lille", "Foot 3: Nice - Metz", "Foot 1: PSG  - OM"]);
});

test("followed names are announced from their beginning, for as long as it is worth it", () => {
  const now = at("21:00");
  // A began 15 minutes ago and still counts, B began 25 minutes ago or is an hour away, and C has
  // only 9 minutes left. D matches two followed names but is listed once.
  const guide: Record<string, Programme[]> = {
    A: [p("20:45", "22:00", "Ligue 1 : P.S.G. - OM")],
    B: [p("20:35", "22:00", "Anderlecht - Genk"), p("22:00", "23:00", "Anderlecht")],
    C: [p("20:55", "21:09", "Anderlecht en bref")],
    D: [p("21:02", "22:00", "Thalassa : Anderlecht")],
  };
  const channels = Object.keys(guide).map((name) => channel(name));
  const found = startingNow(
    channels,
    (c) => guide[c.name]!,
    ["X", "anderlécht", "OM", "thalassa", "p s g"],
    now,
  );
  expect(said(finish(found))).toEqual(["D: Thalassa : Anderlecht", "A: Ligue 1 : P.S.G. - OM"]);
});

// At 22:00 the film from 20:45 still has half an hour to run and is kept; at 22:40 the next one
// takes over. At 23:00 nothing is given, though a programme is running.
test.each([
  ["18:00", "20:00"],
  ["00:10", "20:00"],
  ["22:00", "20:45"],
  ["22:40", "22:30"],
  ["23:00", undefined],
])("at %s, the programme of the evening is that of %s", (now, from) => {
  const list =
    from === "20:00"
      ? [p("20:00", "21:30"), p("21:30", "23:30")]
      : [p("20:45", "22:30"), p("22:30", "23:50")];
  // "Muette" has no programmes and must add nothing to the list.
  expect(
    tonight([channel("TF1"), channel("Muette")], (c) => (c.name === "TF1" ? list : []), at(now)).map(
      (x) => x.p.t,
    ),
  ).toEqual(from ? [from] : []);
});
