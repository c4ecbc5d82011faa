/*
 * Checks three sides of explaining cuts: the advice drawn from a week's journals, the sentence
 * built from a provider's account answer, and the pace at which that account is asked. The advice
 * cases go through `summarize` before `analyze`, so they cover both steps together. Time is fixed
 * by `NOW`, either passed in or offset by minutes, so no case depends on the clock.
 */
import { expect, test } from "vitest";
import type { CutJournal } from "../types/diagnosis";
import { connMessage, onCut } from "./conncheck";
import { summarize } from "./cuts";
import { analyze } from "./diag";

const NOW = new Date("2026-05-20T15:00").getTime();
/**
 * One source's journal with `n` cuts on a day, by default the day before `NOW`. Later fields
 * replace the empty maps whole, so a case states just the reasons, codes or formats it is about.
 */
const cuts = (n: number, more: Partial<CutJournal> = {}, day = "2026-05-19"): CutJournal => ({
  ...{ t: NOW, d: { [day]: n }, r: {}, c: {}, f: {}, m: {} },
  ...more,
});
const OPTIONS = { prefetch: true, stability: "stable", infiniteRetry: true, xtFmt: "ts" } as const;

// Counts sit right at the thresholds of the rules: 3 `stall` and 1 `starve` make the 4 that
// `stable` needs, and 2 of `m3u8` against 9 of `ts` is below a third while 3 is not. Cuts within
// the week stay at 5 or fewer except in the last case, because 6 on one channel would add `bad`.
test.each<[string, CutJournal[], Partial<Parameters<typeof analyze>[1]>, string[]]>([
  ["nothing this week", [cuts(9, {}, "2026-05-12")], {}, ["ok"]],
  ["a cut here and there", [cuts(3)], {}, ["few"]],
  ["refusals", [cuts(2, { c: { 429: 1, 509: 1 } })], {}, ["limit +prefetch"]],
  ["refusals, with nothing left to turn off", [cuts(2, { c: { 458: 2 } })], { prefetch: false }, ["limit"]],
  ["stalls", [cuts(4, { r: { stall: 3, starve: 1 } })], { stability: "low" }, ["stable +stability"]],
  ["stalls with the stable profile", [cuts(5, { r: { stall: 8 } })], {}, ["prov"]],
  ["one container", [cuts(5, { f: { ts: 9, m3u8: 2 } })], {}, ["fmt +xtFmt"]],
  ["both containers", [cuts(5, { f: { ts: 9, m3u8: 3 } })], {}, ["few"]],
  ["one bad channel", [cuts(6)], {}, ["bad"]],
])("advice after %s", (_, journals, options, ids) => {
  const sum = summarize(Object.fromEntries(journals.map((j, i) => [`x${i}`, j])), NOW);
  const found = analyze(sum, { ...OPTIONS, ...options });
  // Folds each advice into its id plus the settings its button would change, so "limit" without
  // "+prefetch" proves that no button is offered.
  expect(
    found.map(({ id, fix }) => [id, ...Object.keys(fix?.set ?? {}).map((k) => `+${k}`)].join(" ")),
  ).toEqual(ids);
});

test("who is offered to reconnect without a limit isn't told that there is none", () => {
  const sum = summarize({ x: cuts(4, { r: { eof: 4 } }) }, NOW);
  // Four cuts are too few for `bad`, so the `eof` advice is the first and sole one.
  const advice = (infiniteRetry: boolean) => analyze(sum, { ...OPTIONS, infiniteRetry })[0]!;
  expect([advice(true).fix, advice(true).why]).toEqual([undefined, expect.stringContaining("sans limite")]);
  expect([advice(false).fix?.set, advice(false).why]).toEqual([
    { infiniteRetry: true },
    expect.not.stringContaining("sans limite"),
  ]);
});

test.each([
  [{ status: "Expired" }, "Abonnement « Salon » : Expired. Le fournisseur coupe la lecture."],
  [
    { auth: 0 },
    "Abonnement « Salon » : identifiants refusés par le serveur. Le fournisseur coupe la lecture.",
  ],
  [
    { status: "Active", active_cons: "2", max_connections: "2" },
    "Votre abonnement « Salon » autorise 2 connexions et 1 autre est utilisée ailleurs (autre appareil ou lecteur) : fermez-la, c'est ce qui fait couper la chaîne.",
  ],
  [
    { status: "Active", active_cons: "1", max_connections: "1" },
    "« Une » coupe chez le fournisseur : votre abonnement « Salon » n'est pas en cause (aucun autre appareil connecté). Essayez une autre version de la chaîne (FHD, HD…) ou réessayez plus tard.",
  ],
])("an account that says %o explains a cut", (user_info, said) => {
  // The 1 is taken off the active connections: 2 active leave one used elsewhere, 1 active leaves
  // none.
  expect(connMessage({ user_info }, "Salon", 1, "Une")).toBe(said);
});

test("a cut is put down to what this device records itself, unless both streams pass", () => {
  const said = (dual?: boolean, max_connections = "1") => {
    const user_info = { status: "Active", active_cons: "1", max_connections };
    return connMessage({ user_info }, "Salon", 2, "Une", dual);
  };
  expect(said()).toMatch(/^Vos enregistrements ou vos autres lectures occupent votre abonnement « Salon »/);
  expect(said(true)).toContain("n'est pas en cause");
  // Where nobody knows whether they do, nothing is said.
  expect(said(undefined, "0")).toBe("");
});

test("the account is asked at the second cut in three minutes, and then left alone for ten", async () => {
  const src = { id: "a", kind: "xt" as const, name: "", at: 0, h: "http://h", u: "u", p: "p" };
  let asked = 0;
  const getJson = async () => {
    asked++;
    return { user_info: { status: "Active" } };
  };
  const at = async (minute: number) => {
    const said = await onCut({ src, label: "", getJson, ours: 1, chan: "" }, NOW + minute * 60_000);
    return !!said;
  };
  const told = [];
  // `onCut` remembers earlier cuts, so the minutes must rise and be awaited in turn. Minute 2 is
  // the second cut in three minutes and asks; 7 and 8 fall within the ten quiet minutes. At 13
  // these are over, but the cut before is five minutes old, so it takes 14 to ask again.
  for (const minute of [0, 2, 3, 7, 8, 13, 14]) told.push(await at(minute));
  expect([told, asked]).toEqual([[false, true, false, false, false, false, true], 2]);
});
