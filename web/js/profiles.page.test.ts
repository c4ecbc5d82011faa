/*
 * Runs the household's profiles and their parental code through the desktop page in a browser. The
 * page is loaded once and shared by the tests, so `family()` puts the global state `S` back before
 * each of them. Most tests start an action without awaiting it, read the question it raises,
 * answer or cancel that, and only then await the action's result. Awaiting it earlier would hang,
 * since it settles only after the dialog is answered.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { answer, click, desktop, item, press, reset, texts } from "../../test/desktop";
import { read } from "../../test/read";
import { holdGuide } from "../common/guide/programmes";
import { st } from "./app/state";
import { drawNow } from "./changes";
import { open as openGrid } from "./grid";
import { newPin } from "./lib/pin";
import { HOUR } from "./lib/units";
import { addProfile, askPin, changePin, open, pick, removePin, setupPin, switchTo } from "./profiles";
import { square } from "./profiles/avatar";
import { opt, S, type State, setOpt } from "./store";
import type { Profile } from "./types/state";
import { closePop, toast } from "./ui";
import { $, $$ } from "./util";

const profile = (n: number, name: string, more: Partial<Profile> = {}): Profile => ({
  id: `p${n}`,
  name,
  color: "#3da9ff",
  kids: false,
  ...more,
});
/**
 * A function, so that each call gives fresh objects: tests rename, lock and turn the profiles in
 * `S`, and one compares them with an untouched copy.
 */
const FAMILY = () => [
  profile(0, "Anne"),
  profile(1, "Léo", { kids: true }),
  profile(2, "Bob", { lock: true }),
  profile(3, "Zoé", { kids: true }),
];

/**
 * What `newPin` makes of "1234", the code that tests type. It exists only after `beforeAll`, so
 * `family()` can't be called while tests are being declared.
 */
let PIN: string;
/** A home with a code, and who watches. */
const family = (prof = "p0", more: Partial<State> = {}) =>
  reset({ ch: [item("x1", "Une"), item("x2", "Deux")], profiles: FAMILY(), pin: PIN, prof, ...more });

const asks = () => $<HTMLDialogElement>("#dAsk")!.open;
/**
 * Gives the text of the question once the dialog is open. One that is already open is read at
 * once, so where a question follows another directly, wait for the new title instead.
 */
const question = async () => {
  await vi.waitFor(() => expect(asks()).toBe(true));
  return read($("#askM"));
};
const cancel = () => $("#askC")!.click();
/**
 * Earlier notices are still among them, so tests look at the last ones.
 */
const notices = () => texts("#toasts span");

beforeAll(async () => {
  PIN = await newPin("1234");
  await desktop();
});
// The lock after wrong codes lies in the browser's storage and would otherwise reach the tests
// that follow.
beforeEach(() => {
  localStorage.removeItem("vyn_pinlock");
  family();
});

// With the code removed, the way back from the child's profile raises no question. What belongs to
// the present profile lies directly in `S`, and that of the others in `S.pd`.
test("two clicks change the profile, with all that is its own, and two bring it back", async () => {
  S.profiles = S.profiles.slice(0, 2);
  S.pin = "";
  Object.assign(S, { fav: ["x1"], hist: [{ id: "x1", at: 1 }], pos: { u: 5 }, hg: ["live|Sport"] });
  S.lists = [{ id: "l1", name: "Soir", ids: ["x2"] }];
  S.pd["p1"] = { fav: ["x2"], pos: { v: 7 } };
  void setOpt("qhist", ["dune"]);
  Object.assign(st, { tab: "fav", grp: "F:l1", prevCh: S.ch[0] });
  // The menu entry returns before the change is done, so the button's title tells when it is. Only
  // the first word of the label is looked for: "Léo" of "Léo (enfant)".
  const to = async (name: string) => {
    click("#bProf");
    press(name, $(".pop")!);
    await vi.waitFor(() => expect($("#bProf")!.title).toContain(name.split(" ")[0]));
  };
  await to("Léo (enfant)");
  // `S.pd["p1"]` held only favourites and positions. The rest has to come out empty, not stay as
  // Anne left it.
  expect(S).toMatchObject({ prof: "p1", fav: ["x2"], pos: { v: 7 }, hist: [], hg: [], lists: [] });
  // Nothing on the page is the other one's.
  expect([st.grp, st.prevCh, opt("qhist")]).toEqual(["*", null, []]);
  await to("Anne");
  expect(S).toMatchObject({
    prof: "p0",
    fav: ["x1"],
    pos: { u: 5 },
    hist: [{ id: "x1" }],
    hg: ["live|Sport"],
    o: { qhist: ["dune"] },
  });
  drawNow();
  expect(texts("#chs .t b").sort()).toEqual(["Deux", "Une"]);
});

test("what one has filtered categories and guide by isn't there for the next", async () => {
  // Runs from an hour ago to two hours from now, so it is on air whenever the test runs.
  const s = Date.now() - HOUR;
  holdGuide({ E: { t: [{ s, e: s + 3 * HOUR, t: "Film" }] }, N: {}, I: {} });
  reset({ ch: [item("x1", "Une", { tvg: "t" })], profiles: [profile(0, "Anne"), profile(1, "Bob")] });
  await openGrid();
  const fields = $$<HTMLInputElement>("#gq, #gQ");
  for (const field of fields) {
    field.value = "zzz";
    // A value set by script raises no event, and the filters would not notice it.
    field.dispatchEvent(new Event("input"));
  }
  // Counts the "nothing found" signs of both views: 2 when each field filters everything away, 0
  // when neither does.
  const none = () => $$("#gl .gnone, #gNone:not([hidden])").length;
  await vi.waitFor(() => expect(none()).toBe(2));
  await switchTo("p1");
  await openGrid();
  await vi.waitFor(() => expect(none()).toBe(0));
  expect(fields.map(({ value }) => value)).toEqual(["", ""]);
  $<HTMLDialogElement>("#dGrid")!.close();
});

// The last column is the question expected, null for none. From a child's profile to a locked one,
// the question is about leaving the child's, not about Bob's lock.
test.each([
  ["an adult's", "p0", "p1", null],
  ["a child's, to another child's", "p1", "p3", null],
  ["a child's, to an adult's", "p1", "p0", "Code PIN requis pour quitter le profil enfant"],
  ["a child's, to a locked one", "p1", "p2", "Code PIN requis pour quitter le profil enfant"],
  ["an adult's, to a locked one", "p0", "p2", "Code PIN du profil « Bob »"],
])("leaving %s profile", async (_, from, to, code) => {
  // Where a code is needed, the change is first refused by cancelling, which must leave the
  // profile as it was, and then allowed with the code.
  family(from);
  if (code) {
    const refused = switchTo(to);
    expect(await question()).toBe(code);
    cancel();
    expect([await refused, S.prof]).toEqual([false, from]);
  }
  const done = switchTo(to);
  if (code) await answer("1234");
  expect([await done, S.prof, asks()]).toEqual([true, to, false]);
});

test("a wrong code tells nothing, and soon can't be tried", async () => {
  const asked = askPin("Pour voir");
  expect(await question()).toBe("Pour voir");
  // What can't be a code was sent by mistake.
  for (const code of ["0000", "1235", "123", "12345", "5321"]) {
    await answer(code);
    expect(await question()).toBe("Code incorrect. Réessayez.");
  }
  // Five entries were sent, but "123" is too short to count: 5 tries less 4 leaves 1. "9999" then
  // uses up the last, and the next `askPin` gives false without opening a dialog.
  expect(notices().at(-1)).toBe("Code incorrect (1 essai restant)");
  await answer("9999");
  expect([await asked, await askPin(), asks()]).toEqual([false, false, false]);
  expect(notices().slice(-2)).toEqual([
    "5 codes erronés : verrouillé 60 secondes",
    "Trop d'essais : réessayez dans 60 s",
  ]);
  // Who has lost it finds the way out there.
  press("Code oublié ?", $("#toasts")!);
  expect(await question()).toContain("effacez tout");
  expect($("#askO")!.textContent).toBe("Tout effacer");
  cancel();
});

test("a code is chosen twice, changed by who knows it, and goes with the locks made by hand", async () => {
  family("p0", { pin: "", lock: ["Nuit"] });
  // Without `again` the first entry must already end it, as a code that is too short does.
  const choose = async (first: string, again?: string) => {
    const done = setupPin();
    await answer(first);
    if (again === undefined) return done;
    // Enter, pressed twice.
    press("Enregistrer");
    await answer(again);
    return done;
  };
  // The entries of the array are evaluated in order, so `S.pin` is read after both failures: one
  // code too short, one repeated wrongly.
  expect([await choose("123"), await choose("4321", "4322"), S.pin]).toEqual([false, false, ""]);
  expect(await choose("4321", " 4321 ")).toBe(true);
  const before = S.pin;
  const changed = changePin();
  await answer("4321");
  await answer("87654321");
  await answer("87654321");
  expect([await changed, S.pin === before]).toEqual([true, false]);
  const removed = removePin();
  expect(await question()).toContain("Les catégories verrouillées à la main seront déverrouillées");
  await answer("87654321");
  // With no code left, `askPin` agrees without a question, and a second removal has nothing to do.
  expect([await removed, S.pin, S.lock, await askPin(), await removePin()]).toEqual([
    true,
    "",
    [],
    true,
    false,
  ]);
  // Nothing can be locked now but with a new one.
  click("#bLock");
  expect(await question()).toContain("Choisissez un code");
  cancel();
});

test("a child can't make a profile with a fresh day, nor a code of its own", async () => {
  family("p1");
  const made = addProfile();
  expect(await question()).toBe("Entrez votre code PIN");
  cancel();
  expect(await made).toBeNull();
  // Without a code there is nothing to ask a child for, so the refusal must come at once.
  S.pin = "";
  expect([await setupPin(), asks()]).toEqual([false, false]);
});

test("profiles are made, edited and removed in their dialog", async () => {
  open();
  press("Nouveau profil", $("#profB")!);
  await answer("  Grand-mère Marie-Thérèse ");
  await answer();
  await vi.waitFor(() => expect(S.profiles).toHaveLength(5));
  const made = S.profiles[4]!;
  // The name is trimmed and cut to 20 characters: "Grand-mère " makes 11 and "Marie-Thé" 9.
  expect(made).toMatchObject({ name: "Grand-mère Marie-Thé", kids: true, color: "#ff5b7a" });
  expect([S.prof, S.pd[made.id]]).toMatchObject(["p0", { fav: [], lastId: null }]);

  const row = () => $(`#profB [data-id="${made.id}"]`)!;
  // The pencil leads through the code, the name, the avatar menu, the adult question and the lock,
  // in that order.
  $("[data-edit]", row())!.click();
  await answer("1234");
  await answer("Mamie");
  await vi.waitFor(() => expect($(".pop")).toBeTruthy());
  press("🚀", $(".pop")!);
  // An adult's profile, and the latest word on that.
  expect(await question()).toContain("En faire un profil adulte ?");
  await answer();
  await vi.waitFor(() => expect(read($("#askT"))).toBe("Verrouiller ce profil ?"));
  await answer();
  await vi.waitFor(() => expect(made.lock).toBe(true));
  expect(made).toMatchObject({ name: "Mamie", av: "🚀", kids: false });
  // The id after its first letter is a number in base 36. `kidsAt` must be above it, so that
  // becoming an adult's counts as later than the making.
  expect(made.kidsAt).toBeGreaterThan(Number.parseInt(made.id.slice(1), 36));

  $("[data-del]", row())!.click();
  await answer("1234");
  await answer();
  await vi.waitFor(() => expect(S.profiles).toHaveLength(4));
  expect(S.pd).not.toHaveProperty(made.id);
  // The profile in use can't be removed; a notice says so.
  $('#profB [data-id="p0"] [data-del]')!.click();
  expect(notices().at(-1)).toBe("Changez de profil avant de supprimer celui-ci");
});

test("the first profile is greeted by the name that its pencil gives it", async () => {
  S.pin = "";
  void setOpt("greetName", "Anne");
  open();
  click('#profB [data-id="p0"] [data-edit]');
  await answer("Annie");
  await vi.waitFor(() => expect($(".pop")).toBeTruthy());
  closePop();
  expect([S.profiles[0]!.name, opt("greetName")]).toEqual(["Annie", "Annie"]);
});

test("without a code nobody becomes a child's, and a child's profile can become an adult's", async () => {
  S.pin = "";
  S.profiles[0]!.kids = true;
  open();
  // Bob comes first: were he asked about becoming a child's, the question read below would not be
  // Anne's.
  for (const id of ["p2", "p0"]) {
    click(`#profB [data-id="${id}"] [data-edit]`);
    await answer();
    await vi.waitFor(() => expect($(".pop")).toBeTruthy());
    closePop();
  }
  expect(await question()).toContain("« Anne » est un profil enfant");
  // The second Enter after the avatar isn't an answer.
  expect(read(document.activeElement)).toBe("Non");
  await answer();
  expect(S.profiles.map((p) => p.kids)).toEqual([false, true, false, true]);
});

test.each([
  ["a child's", 1, ["Renommer le profil", "Profil adulte ?"]],
  ["a locked", 2, ["Renommer le profil", "Profil enfant ?", "Déverrouiller ce profil ?"]],
])("questions that are closed leave %s profile as it is", async (_, n, titles) => {
  open();
  click(`#profB [data-id="p${n}"] [data-edit]`);
  await answer("1234");
  for (const title of titles) {
    // The avatar menu comes up between the questions after a short wait. Each try closes it, until
    // the next title is there.
    await vi.waitFor(() => {
      closePop();
      expect([asks(), read($("#askT"))]).toEqual([true, title]);
    });
    cancel();
  }
  await vi.waitFor(() => expect(asks()).toBe(false));
  expect(S.profiles[n]).toMatchObject(FAMILY()[n]!);
});

test("what an adult opened is closed to the next profile, and to the same one later", async () => {
  family("p0", { lock: ["Infos"], profiles: [...FAMILY(), profile(4, "Max")] });
  const seen = () => {
    drawNow();
    return texts("#chs .t b").length;
  };
  click("#bLock");
  await answer("1234");
  expect(seen()).toBe(2);
  // Neither profile needs a code here. Coming back to "p0" shows that the unlocking isn't
  // remembered for it.
  for (const id of ["p4", "p0"]) {
    open();
    toast("« Une » commence", "bell");
    await switchTo(id);
    expect(seen()).toBe(0);
    expect([$$("dialog[open]").length, texts("#toasts .toast:not(.out) span").length]).toEqual([0, 1]);
  }
});

test("the code of another device is asked for as this one's is, and isn't taken for it", async () => {
  const other = await newPin("8888");
  // Without a code of its own the device would agree to a plain `askPin`; the other's must still
  // be asked for. Both rounds count from 5, so "1234" leaves 4 each time.
  for (const pin of [PIN, ""]) {
    family("p0", { pin });
    const asked = askPin("Code de la sauvegarde", other);
    expect(await question()).toBe("Code de la sauvegarde");
    await answer("1234");
    expect(notices().at(-1)).toBe("Code incorrect (4 essais restants)");
    await answer("8888");
    expect(await asked).toBe(true);
  }
});

test("at the start, a locked profile that was left open lets nobody in", async () => {
  family("p2");
  const chosen = pick(true);
  const dialog = $<HTMLDialogElement>("#dProf")!;
  expect([$("#profT")!.textContent, $$("#profB [data-edit]").length]).toEqual(["Qui regarde ?", 0]);
  // Closing isn't a choice: the dialog has to come back.
  dialog.close();
  await vi.waitFor(() => expect(dialog.open).toBe(true));
  click('#profB [data-id="p2"] .go');
  expect(await question()).toBe("Code PIN du profil « Bob »");
  cancel();
  await vi.waitFor(() => expect(asks()).toBe(false));
  expect(dialog.open).toBe(true);
  click('#profB [data-id="p1"] .go');
  await chosen;
  expect([S.prof, dialog.open, $("#profT")!.textContent]).toEqual(["p1", false, "Profils"]);
});

test("a picture becomes a small square of its middle", async () => {
  const canvas = Object.assign(document.createElement("canvas"), { width: 400, height: 300 });
  const pen = canvas.getContext("2d")!;
  pen.fillStyle = "red";
  pen.fillRect(0, 0, 400, 300);
  pen.fillStyle = "blue";
  // Blue fills exactly the middle 300 × 300, with 50 red pixels left on either side.
  pen.fillRect(50, 0, 300, 300);
  const file = await new Promise<Blob | null>((done) => canvas.toBlob(done));
  const made = await square(file!);
  expect(made).toMatch(/^data:image\/webp;base64,/);
  const picture = await createImageBitmap(await (await fetch(made)).blob());
  pen.drawImage(picture, 0, 0);
  // Near the left edge, at half height. Had the whole width been squeezed in, the first 24 of 192
  // columns would be red (50 × 192 / 400). The bounds are loose because the compression shifts
  // colours.
  const [r = 0, , b = 0] = pen.getImageData(1, 96, 1, 1).data;
  expect([picture.width, picture.height, r < 60, b > 200]).toEqual([192, 192, true, true]);
  await expect(square(new Blob(["x"]))).rejects.toThrow();
});
