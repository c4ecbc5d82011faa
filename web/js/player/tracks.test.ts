/*
 * Checks how tracks are labelled, which one a title starts with, and whether the media element can
 * play a file directly. The functions get small hand-made track lists and need no player. What
 * they share is the option `audioDesc` in `S.o`, which turns the choice between described and
 * plain sound and is therefore put back after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { S } from "../store";
import { pickHlsAudio } from "./modes";
import { audioBad, audioLabel, nativeOk, niceTrack, pickAudio } from "./tracks";

afterEach(() => {
  Object.assign(S.o, { audioDesc: undefined });
});

// A name that only numbers the track or repeats its language is left out. The index counts from 0,
// so 3 without code or name gives "Piste 4".
test.each([
  ["fre", "Track 2", 1, "Français"],
  ["eng", "Commentary", 0, "Anglais · Commentary"],
  ["ENG", "anglais", 0, "Anglais"],
  ["", "", 3, "Piste 4"],
  ["xyz", "", 0, "XYZ"],
])("track %j %j", (code, name, i, label) => expect(niceTrack(code, name, i)).toBe(label));

// The title "Doublage cinéma" is dropped because the label already says "Français"; after
// "Anglais" a title stays.
test.each([
  [
    { lang: "eng", codec: "ac3", ch: "stereo", title: "Director's cut" },
    "Anglais – Director's cut (AC3 stereo)",
  ],
  [{ lang: "fre", codec: "eac3", ch: "5.1", title: "Doublage cinéma" }, "Français (EAC3 5.1)"],
  [{ codec: "aac" }, "Piste 2 (AAC)"],
])("%j", (track, label) => expect(audioLabel(track, 1)).toBe(label));

test("the first track: by language, with or without description, else by a French title", () => {
  const described = { lang: "fre", title: "Français Audio-description" };
  const tracks = [{ lang: "eng" }, described, { lang: "fre" }];
  expect(pickAudio(tracks, "fr")).toBe(2);
  Object.assign(S.o, { audioDesc: true });
  expect(pickAudio(tracks, "fr")).toBe(1);
  expect(pickAudio(tracks, "orig")).toBe(0);
  // As it was stored when a track was chosen, and as another file spells it.
  expect(pickAudio([{ lang: "fre" }, { lang: "de" }], "ger")).toBe(1);
  // Titles count only when no track has the wanted language, and only for French.
  expect(pickAudio([{ lang: "spa" }, { lang: "eng", title: "Version française (VF)" }], "fr")).toBe(1);
  // "Frères" begins with "fr", but the letter after it rules out a match, so the first track
  // remains.
  expect(pickAudio([{ lang: "spa" }, { lang: "eng", title: "Frères" }], "fr")).toBe(0);
});

test("a playlist's described sound is for who wants it, also when only its characteristics tell", () => {
  const described = {
    lang: "fr",
    name: "Français 2",
    characteristics: "public.accessibility.describes-video",
  };
  // The described track stands first, so language alone would choose it.
  const tracks = [described, { lang: "fr", name: "Français" }];
  expect(pickHlsAudio(tracks, "fr")).toBe(1);
  Object.assign(S.o, { audioDesc: true });
  expect(pickHlsAudio(tracks, "fr")).toBe(0);
});

test.each([
  ["mp4a.40.2", false],
  ["ec-3", true],
  ["A_DTS", true],
  [undefined, false],
])("undecodable: %s", (codec, bad) => expect(audioBad(codec)).toBe(bad));

// An MKV needs H.264, hence VP9 with Opus fails there. Two sounds fail even when both codecs are
// playable.
test.each([
  ["http://h/1.MP4?t=1", "h264", ["aac"], true],
  ["http://h/1.mkv", "h264", ["aac"], true],
  ["http://h/1.mkv", "vp9", ["opus"], false],
  ["http://h/1.mp4", "h264", ["ac3"], false],
  ["http://h/1.mp4", "h264", ["aac", "aac"], false],
  ["http://h/1.avi", "h264", [], false],
])("%s with %s and %j plays directly: %s", (url, codec, sounds, ok) => {
  const audio = sounds.map((c) => ({ lang: "", title: "", codec: c }));
  expect(nativeOk({ ok: true, dur: 1, video: { codec, w: 1 }, audio, subs: [], hdr: false }, url)).toBe(ok);
});

test("a preferred language is found by its other code too, which Safari leaves as it is", () => {
  const same = class {
    constructor(readonly language: string) {}
  };
  // Leaves a code as given, so "fre" doesn't become "fr" through `Intl.Locale`.
  vi.spyOn(Intl, "Locale").mockImplementation(same as never);
  const tracks = [{ lang: "eng" }, { lang: "fre" }, { lang: "ger" }, { lang: "dut" }];
  expect(["fr", "de", "nl"].map((wanted) => pickAudio(tracks, wanted))).toEqual([1, 2, 3]);
});
