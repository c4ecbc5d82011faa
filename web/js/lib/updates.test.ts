/*
 * Checks the steps around an update: whether a version is offered, what the next start reports,
 * and how release notes and journal lines are read. The tests share no state; the one on starting
 * makes its own storage and passes times in, so that it needs neither a browser nor a wait.
 */
import { expect, test } from "vitest";
import { CUR } from "../../common/care/notes";
import { NOTES } from "../../common/care/notes/texts";
import { journalLines } from "./journal";
import { splitNote } from "./notesview";
import { WEEK } from "./units";
import { cmpVer, holdUpdate } from "./updates";
import { updNotes } from "./updnotes";
import { afterBoot, markInstall } from "./updwatch";

const storage = () => {
  const map = new Map<string, string>();
  return {
    getItem: (k: string) => map.get(k) ?? null,
    setItem: (k: string, v: string) => void map.set(k, v),
    removeItem: (k: string) => void map.delete(k),
  };
};

test("a version in trial is held back from those who don't test it", () => {
  // The release's state is read as JSON from storage, whatever the key asked for.
  const held = (latest: string, rel: object) => holdUpdate(latest, { getItem: () => JSON.stringify(rel) });
  const rel = { mode: "test", released: "6.4.6", tester: false };
  expect([
    held("6.5.0", rel),
    held("6.4.6", rel),
    held("6.5.0", { ...rel, tester: true }),
    held("7.0.0", {}),
  ]).toEqual([true, false, false, false]);
  // Parts compare as numbers. Sorted as text, 6.10.0 would come first and 6.4.10 before 6.4.9.
  expect(["6.4.10", "6.4.9", "6.10.0"].sort(cmpVer)).toEqual(["6.4.9", "6.4.10", "6.10.0"]);
});

test("the start after an update says once whether it is there", () => {
  const store = storage();
  markInstall("1.1.0", "1.0.0", store, 0);
  expect(afterBoot("1.0.0", store, 120_000)).toEqual({ res: "fail", ver: "1.1.0", from: "1.0.0", min: 2 });
  // The first report uses up the mark, which is why each case below sets it again.
  expect(afterBoot("1.0.0", store, 120_000)).toBeUndefined();
  markInstall("1.1.0", "1.0.0", store, 0);
  expect(afterBoot("1.1.0", store, 60_000)?.res).toBe("ok");
  markInstall("1.1.0", "1.0.0", store, 0);
  expect(afterBoot("1.0.0", store, WEEK + 1)).toBeUndefined();
  // A mark cut short must count as none, not stop the start with an error.
  store.setItem("vynUpdPend", "{");
  expect(afterBoot("1.0.0", store)).toBeUndefined();
});

test("of a release's page only the news are left", () => {
  // The "##" title, the table row and "S'installe seul" are dropped. Neighbouring bullets form one
  // list whatever their sign, and code loses its backticks.
  const md = "## V\r\n| a | b |\nS'installe seul\n- un **mot** et `code`\n* deux\ntexte\n#### Titre\n• trois";
  expect(updNotes(md)).toEqual([
    { kind: "list", items: [[{ t: "un " }, { t: "mot", b: true }, { t: " et code" }], [{ t: "deux" }]] },
    { kind: "text", runs: [{ t: "texte" }] },
    { kind: "head", runs: [{ t: "Titre" }] },
    { kind: "list", items: [[{ t: "trois" }]] },
  ]);
});

test("the notes of this version are the same in every language, each with a device or a title", () => {
  for (const notes of Object.values(NOTES)) {
    expect(notes).toHaveLength(NOTES.fr.length);
    // Only the first CUR notes need a head, but every note needs a text of at least 22 characters,
    // from a capital to a full stop.
    expect(notes.slice(0, CUR).every((note) => splitNote(note).head)).toBe(true);
    for (const note of notes)
      expect(splitNote(note)).toMatchObject({ text: expect.stringMatching(/^\p{Lu}.{20,}\.$/u) });
  }
  expect(splitNote("TV : guide : plus clair")).toEqual({ dev: "TV", head: "Guide", text: "Plus clair" });
});

test("a journal line with a time yet to come is of yesterday", () => {
  const now = new Date("2026-05-20T12:00:00").getTime();
  const text = "23:59:00 soir\n2026-05-20 11:59:00 daté\n11:00:00 matin\nsans heure";
  // Lines since 10:00 are asked for at noon. 23:59 without a date would lie ahead, so it falls on
  // the day before and drops out, as does the line without an hour.
  expect(journalLines(text, now - 2 * 3_600_000, now).map(({ t }) => t)).toEqual(["daté", "matin"]);
  expect(journalLines(text, 0, now)[0]!.at).toBe(new Date("2026-05-19T23:59:00").getTime());
});
