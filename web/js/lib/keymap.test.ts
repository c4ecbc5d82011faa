/*
 * Checks what a key does in a given situation. The others are spread from `film`, a full situation
 * in the player, so each row names only what differs.
 */
import { expect, test } from "vitest";
import { type KeySituation, keyAction } from "./keymap";

const film: KeySituation = {
  live: false,
  playing: true,
  inPlayer: true,
  anywhere: false,
  liveSeek: false,
  shift: false,
  prev: true,
  ep: false,
};
const live = { ...film, live: true };
const behind = { ...live, inPlayer: false };
const idle = { ...film, playing: false, inPlayer: false };

// "F" is lowered before its lookup, but "k" is compared as it comes, so "K" does nothing.
// "toString" finds nothing because the tables are Maps, which ignore inherited names.
test.each<[string, KeySituation, string]>([
  ["+", film, "vol+"],
  ["Subtract", idle, ""],
  ["ArrowUp", live, "zap-"],
  ["ArrowUp", behind, ""],
  ["ArrowDown", { ...behind, anywhere: true }, "zap+"],
  ["ArrowLeft", live, "vol-"],
  ["ArrowLeft", { ...live, liveSeek: true }, "lseek-"],
  ["ArrowUp", film, "vol+"],
  ["ArrowRight", film, "seek+"],
  ["ArrowLeft", { ...film, shift: true }, "seek-3"],
  [">", { ...film, shift: true }, "speed+"],
  [">", live, ""],
  ["k", live, "play"],
  ["K", live, ""],
  ["F", live, "fs"],
  ["f", idle, ""],
  ["l", { ...live, prev: null }, ""],
  ["Backspace", film, ""],
  ["Backspace", live, "prev"],
  ["n", film, ""],
  ["N", { ...film, ep: {} }, "next"],
  ["toString", film, ""],
])("%s", (key, situation, action) => expect(keyAction(key, situation)).toBe(action));
