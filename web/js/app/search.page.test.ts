/*
 * Types into the page's real fields in a browser and checks that the channel list, the guide grid
 * and the palette answer alike. Before each test the search field is emptied, the catalogue
 * becomes one channel for each entry of NAMES, and the guide gets one running programme under the
 * id "t"; a test that needs other data calls reset or holdGuide again. What is typed is looked up
 * after a rest and drawn later still, so results of typing are awaited, while those of show are
 * read at once.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, item, reset, show, texts } from "../../../test/desktop";
import { NAMES, TYPED } from "../../../test/typed";
import { holdGuide } from "../../common/guide/programmes";
import { tell } from "../changes";
import { toggleReminder } from "../epgui";
import { open as openGrid } from "../grid";
import { HOUR } from "../lib/units";
import { open as openPalette, pickChannel } from "../palette";
import { S } from "../store";
import { $ } from "../util";
import { st } from "./state";
import { player } from "./video";

const field = () => $<HTMLInputElement>("#q")!;
const palette = () => $<HTMLDialogElement>("#dPal")!;
const listed = () => st.curList.map((c) => c.name);

beforeAll(async () => {
  await desktop();
  // Nothing is streamed: the stub only notes the item, and a test reads player.item to learn what
  // was to be played.
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
  });
});
beforeEach(() => {
  field().value = "";
  reset({ ch: NAMES.map((name, i) => item(`x${i}`, name, { tvg: "t", url: `http://tv/${i}` })) });
  // Begun an hour ago and three hours long, it still runs for two: each channel has the id "t", so
  // each one found counts as "avec programme".
  const s = Date.now() - HOUR;
  holdGuide({ E: { t: [{ s, e: s + 3 * HOUR, t: "Un, deux, trois" }] }, N: {}, I: {} });
});

test.each(TYPED)(
  "$typed finds the same in the list, the guide and everywhere",
  async ({ typed, found, first }) => {
    show(S.ch, { q: typed });
    expect(listed()).toEqual(found);
    show(S.ch, { q: "" });

    await openGrid();
    await userEvent.fill($("#gQ")!, typed);
    const channels = `${found.length} chaîne${found.length > 1 ? "s" : ""} avec programme`;
    if (found.length) await vi.waitFor(() => expect($("#gInfo")!.textContent).toBe(channels));
    else await vi.waitFor(() => expect(texts(".grid-row")).toEqual([]));
    // With nothing found both sides are undefined, so this holds for the empty case too.
    expect(texts(".grid-ch > b")[0]).toBe(found[0]);
    await userEvent.clear($("#gQ")!);
    $<HTMLDialogElement>("#dGrid")!.close();

    // Here typing errors are forgiven.
    if (!first) return;
    openPalette(typed);
    await vi.waitFor(() => expect(texts(".pr > b")[0]).toBe(first));
    // Its result isn't awaited, since the test chooses nothing and only looks at what is offered
    // first.
    void pickChannel("Laquelle ?");
    await userEvent.fill($("#palI")!, typed);
    await vi.waitFor(() => expect(texts(".pr > b")[0]).toBe(first));
  },
);

test("a channel is found by the name that it was given and by its own", async () => {
  // The given name is typed without its accent. The list is read by the channel's own name, hence
  // the same expectation for both texts.
  S.ren["x0"] = "Ma préférée";
  for (const q of ["preferee", "portrait 0"]) {
    show(S.ch, { q });
    expect(listed()).toEqual(["Portrait 0"]);
  }
});

test("Enter right after the last letter searches everywhere what the list doesn't have", async () => {
  S.ch.push(item("v1", "Le Grand Bleu", { type: "film" }));
  show(S.ch);
  // Enter comes before the typing has rested, so withFound must drop the timer and search itself.
  // Only a list that is then empty lets searchOn open the palette; "tf1" below is in the list, and
  // the palette stays shut.
  await userEvent.type(field(), "grand bleu{Enter}");
  await vi.waitFor(() => expect(texts("#dPal[open] .pr > b")).toEqual(["Le Grand Bleu"]));
  palette().close();
  field().value = "";
  await userEvent.type(field(), "tf1{Enter}");
  await vi.waitFor(() => expect(listed()).toEqual(["TF1"]));
  expect(palette().open).toBe(false);
});

test("the arrow and Enter play the channel that fits, whatever the guide has of that name", async () => {
  const s = Date.now() + HOUR;
  holdGuide({ E: { t: [{ s, e: s + HOUR, t: "France 2 présente" }] }, N: {}, I: {} });
  await userEvent.fill(field(), "france 2");
  // Both must be there before the arrow is pressed: toResults prefers the list's first channel to
  // a programme, and this one, an hour ahead, would only get a reminder.
  await vi.waitFor(() => expect(texts("#qprog b")).toEqual(["France 2 présente"]));
  await userEvent.keyboard("{ArrowDown}{Enter}");
  await vi.waitFor(() => expect(player.item?.name).toBe("France 2"));
});

test("programmes of locked channels leave what was found with the rest", async () => {
  reset({ ch: [item("x", "France 2", { tvg: "t", group: "Nuit" })], lock: ["Nuit"] });
  await userEvent.fill(field(), "deux");
  await vi.waitFor(() => expect(texts("#qprog b")).toHaveLength(1));
  // Without a PIN the lock hid nothing. Setting it draws nothing by itself; "profile" does.
  S.pin = "a:b";
  tell("profile");
  await vi.waitFor(() => expect(texts("#qprog b")).toEqual([]));
});

test("a guide that comes after the search is searched too", async () => {
  holdGuide({ E: {}, N: {}, I: {} });
  show(S.ch, { q: "deux" });
  const s = Date.now() + HOUR;
  holdGuide({ E: { t: [{ s, e: s + HOUR, t: "À deux" }] }, N: {}, I: {} });
  tell("guide");
  // All the channels share the guide id "t", yet the title is listed once.
  await vi.waitFor(() => expect(texts("#qprog b")).toEqual(["À deux"]));
});

test("a reminder is marked at once where the search has found its programme, and under the player", async () => {
  const c = item("x", "France 2", { tvg: "t" });
  reset({ ch: [c] });
  const s = Date.now() + HOUR;
  holdGuide({ E: { t: [{ s, e: s + HOUR, t: "À deux" }] }, N: {}, I: {} });
  st.cur = c;
  await userEvent.fill(field(), "deux");
  await vi.waitFor(() => expect(texts("#qprog b")).toEqual(["À deux"]));
  // First the bell among the search results, then the button under the player, which shows the
  // guide of st.cur.
  const marked = () => ["#qprog i.on", "#epg [aria-pressed=true]"].map((mark) => !!$(mark));
  // What was typed is drawn once more a moment later.
  for (const set of [true, false]) {
    toggleReminder(c, s, "À deux");
    await vi.waitFor(() => expect(marked()).toEqual([set, set]));
  }
});

test("in a long list too the arrow right after the last letter leads to what fits", async () => {
  const many = Array.from({ length: 12_000 }, (_, i) => item(`y${i}`, `Chaîne ${i}`));
  show([...many, item("z", "Le Phare")]);
  await userEvent.type(field(), "phare{ArrowDown}");
  // The guide may arrive while it is being looked for.
  tell("guide");
  // The focus moves only when the long list is ready, and only if the text and the focused field
  // are still the same.
  await vi.waitFor(() => expect(document.activeElement).toBe($('#chs [data-id="z"]')));
  expect(listed()).toEqual(["Le Phare"]);
});

test("a channel is chosen among those that the lists show, not those of hidden categories", async () => {
  // An entry is the type, a bar and the category. The item made without a group is in "Infos", so
  // it is the hidden one.
  S.hg = ["live|Infos"];
  show([item("a", "Cachée"), item("b", "Montrée", { group: "Sport" })]);
  void pickChannel("Laquelle ?");
  await vi.waitFor(() => expect(texts(".pr > b")).toEqual(["Montrée"]));
});

test("the guide says when it has no channel of that name, and shows all again once Escape emptied the field", async () => {
  await openGrid();
  const filter = $<HTMLInputElement>("#gQ")!;
  await userEvent.type(filter, "zzz");
  await vi.waitFor(() => expect(texts("#gNone:not([hidden]) b")).toEqual(["Aucun résultat"]));
  // The message must end above the lower edge of the scrolled area, or it would be in the page
  // without being seen.
  const { bottom } = $("#gNone")!.getBoundingClientRect();
  expect(bottom).toBeLessThan($("#gSc")!.getBoundingClientRect().bottom);
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect($("#gNone")!.hidden).toBe(true));
  expect([filter.value, document.activeElement]).toEqual(["", filter]);
  // Safari's field keeps the key also when it is empty.
  addEventListener("keydown", (e) => e.preventDefault(), { once: true });
  // The key's default is prevented here, so the grid must close without the browser's own handling
  // of Escape.
  await userEvent.keyboard("{Escape}");
  expect($<HTMLDialogElement>("#dGrid")!.open).toBe(false);
});
