/*
 * Works the column of categories in a browser page with clicks, drags, keys and menus, then reads
 * back the rows, the settings in `S` and the database. The common start is four items in three
 * categories, in edit mode and with nothing locked. Sport holds both a channel and a film, which
 * shows whether an action keeps to the type of its tab. Tests change `S` directly and call `show`,
 * `touch` or `applyGren` where the page has to take that over. Results that arrive later are
 * awaited with `vi.waitFor`.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { answer, item as any, click, desktop, press, reset, show, texts } from "../../../test/desktop";
import { drawNow, tell } from "../changes";
import { newPin } from "../lib/pin";
import { addHist, boot, idbGet, idbSetMany, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { $, $$ } from "../util";
import { migrateHg } from "./categories";
import { provide } from "./ctx";
import { applyGren } from "./renames";
import { openMgr } from "./restore";
import { setCatalogue, st, touch } from "./state";
import { delChs, setHiddenItems } from "./trash";

/* The categories: their column, their menu, the edit mode, and the way back for what was hidden or deleted. */

const item = (n: number, group: string, more: Partial<CatalogItem> = {}): CatalogItem =>
  any(`x${n}`, `Chaîne ${n}`, { group, x: n, ...more });

beforeAll(desktop);
beforeEach(() => {
  // Given anew each time, because some tests put their own lock in place.
  provide({ lockActive: () => false, unlock: async () => true });
  const ch = [
    item(1, "Infos"),
    item(2, "Sport"),
    item(3, "Ciné"),
    item(4, "Sport", { type: "film", vid: 4 }),
  ];
  reset(
    { ch, srcs: [{ id: "a", kind: "xt", name: "", h: "http://tv.example", at: 1, on: true }] },
    { edit: true },
  );
});

// Without this, the clock that one test stops would stand still in the next ones too.
afterEach(() => void vi.restoreAllMocks());

/**
 * Only rows of real categories in edit mode have `data-move`: "Toutes les catégories" is never
 * among the names, and outside that mode the list is empty.
 */
const names = () => $$("#gl .gr[data-move]").map((row) => row.dataset["g"]);
const row = (group: string) => $(`#gl .gr[data-g="${group}"]`)!;

test("a category is moved by mouse or keys, and the order of other tabs stays", async () => {
  // No item here has this category. It stands for one of another tab, whose place in the order
  // must survive both moves.
  S.ord = ["Films d'ailleurs"];
  await userEvent.dragAndDrop(row("Ciné"), row("Infos"));
  expect(names()).toEqual(["Ciné", "Infos", "Sport"]);
  $(".g", row("Ciné"))!.focus();
  // The first two steps take Ciné past Infos and then Sport. At the third no row follows, and
  // nothing moves.
  await userEvent.keyboard("{Alt>}{ArrowDown}{ArrowDown}{ArrowDown}{/Alt}");
  expect(names()).toEqual(["Infos", "Sport", "Ciné"]);
  expect(document.activeElement?.parentElement).toBe(row("Ciné"));
  expect(S.ord).toEqual(["Films d'ailleurs", "Infos", "Sport", "Ciné"]);
});

test("a click on a category is heard while a long catalogue is taken over", async () => {
  const many = Array.from({ length: 10_001 }, (_, n) => item(n, n % 2 ? "Sport" : "Infos"));
  // Outside the edit mode a click opens the category instead of ticking it, which is what `st.grp`
  // shows at the end.
  show(many, { edit: false });
  const takeOver = () => {
    // No press ends because the machine is slow.
    vi.spyOn(performance, "now").mockReturnValue(performance.now());
    setCatalogue([...many, item(-1, "Ciné")]);
  };
  // The new catalogue arrives at the start of the press, and the 400 ms before its release leave
  // time for a redraw in between.
  addEventListener("pointerdown", takeOver, { once: true });
  await userEvent.click(row("Sport"), { delay: 400 });
  expect(st.grp).toBe("Sport");
});

test("a click is heard whose press fell on a column drawn an instant ago", async () => {
  show(S.ch, { edit: false });
  const { x, y } = row("Sport").getBoundingClientRect();
  const at = { bubbles: true, clientX: x + 20, clientY: y + 10 };
  // The added category changes what the column shows, so its rows are drawn anew under the
  // pointer.
  show([...S.ch, item(5, "Jeunesse")]);
  // This can be a block instead of a row, as the browser may not have laid out the inside of a
  // block this new.
  const under = document.elementFromPoint(at.clientX, at.clientY)!;
  under.dispatchEvent(new PointerEvent("pointerdown", at));
  await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  // Release and click go to the element of the press. If that is a block, the column has to find
  // the row by the coordinates.
  under.dispatchEvent(new PointerEvent("pointerup", at));
  under.dispatchEvent(new MouseEvent("click", at));
  expect(st.grp).toBe("Sport");
});

test("the column counts what was watched at once, and its other rows stay", () => {
  const watch = (c: CatalogItem) => {
    addHist(c);
    drawNow();
    return texts('#gl [data-g="@recent"] small');
  };
  expect(watch(S.ch[0]!)).toEqual(["1"]);
  const { firstChild } = row("Sport");
  expect(watch(S.ch[1]!)).toEqual(["2"]);
  expect(row("Sport").firstChild).toBe(firstChild);
});

test("with a filter, only what the column lists is ticked and passed by", async () => {
  const filter = async (text: string, n: number) => {
    $<HTMLInputElement>("#gq")!.value = text;
    $("#gq")!.dispatchEvent(new Event("input"));
    // The column filters a moment after the last input, so the rows are awaited.
    await vi.waitFor(() => expect(names()).toHaveLength(n));
  };
  show(["FR 1", "DE 1", "FR 2", "DE 2", "FR 3"].map((group, i) => item(i, group)));
  await filter("fr", 3);
  $(".g", row("FR 2"))!.focus();
  // FR 2 goes past FR 3, the next row listed, and so past the unlisted DE 2 as well: FR 1, DE 1,
  // DE 2, FR 3, FR 2.
  await userEvent.keyboard("{Alt>}{ArrowDown}{/Alt}");
  // Dropped on the lower part of the last row, FR 1 lands behind it. The two DE categories keep
  // their order and are now first.
  await userEvent.dragAndDrop(row("FR 1"), row("FR 2"), { targetPosition: { x: 40, y: 30 } });
  expect([names(), S.ord]).toEqual([
    ["FR 3", "FR 2", "FR 1"],
    ["DE 1", "DE 2", "FR 3", "FR 2", "FR 1"],
  ]);
  // The words of a filter may come in another order than in the name: this finds FR 1.
  await filter("1 fr", 1);
  await filter("fr", 3);
  press("Les 3 catégories affichées");
  press("Supprimer");
  await answer();
  await filter("", 2);
  expect(names()).toEqual(["DE 1", "DE 2"]);
});

test("a category that is deleted or hidden is that of the tab in which it was asked", async () => {
  // Asks in the film tab and goes to the live tab at once, so the action finishes while another
  // Sport is on show.
  const ask = (act: string) => {
    show(S.ch, { tab: "film" });
    row("Sport").dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, button: 2 }));
    press(act, $(".pop")!);
    show(S.ch, { tab: "live" });
  };
  let open = (_: boolean) => {};
  S.lock = ["Sport"];
  // Keeps the answer of the lock open until the test calls `open`, by which time the tab has
  // changed.
  provide({ lockActive: () => true, unlock: () => new Promise<boolean>((done) => (open = done)) });
  ask("Masquer");
  open(true);
  await vi.waitFor(() => expect(S.hg).toEqual(["film|Sport"]));
  provide({ lockActive: () => false });
  // Hidden by now, Sport still has a row in the film tab, because the edit mode lists hidden
  // categories too.
  ask("Supprimer");
  await answer();
  await vi.waitFor(() => expect(st.tr.map((c) => c.id)).toEqual(["x4"]));
  // The channel's Sport is untouched, and the hidden key of the film category went with it.
  expect([names(), S.hg]).toEqual([["Infos", "Sport", "Ciné"], []]);
});

test("a new name holds for hidden keys, locks and later loads, and the old one can come back", async () => {
  Object.assign(S, {
    hg: ["film|Sport"],
    lock: ["Sport"],
    ord: ["Sport"],
    pd: { p2: { hg: ["live|Sport"] } },
  });
  const rename = async (from: string, to: string) => {
    row(from).dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, button: 2 }));
    press("Renommer…");
    await answer(to);
    await vi.waitFor(() => expect(names()).toContain(to));
  };
  st.selG.add("Sport");
  // On a plain object this name reaches the prototype instead of making an entry, so it shows
  // whether names are stored with care.
  await rename("Sport", "__proto__");
  expect([...st.selG]).toEqual(["__proto__"]);
  // The new name reaches the key of another type than the tab's and the one parked in `pd` as
  // well.
  expect([S.hg, S.lock, S.ord, S.pd["p2"]!.hg]).toEqual([
    ["film|__proto__"],
    ["__proto__"],
    ["__proto__"],
    ["live|__proto__"],
  ]);
  // A later load brings the old name again. Just this one item has to be renamed, hence the 1.
  S.ch = [...S.ch, item(5, "Sport")];
  expect(applyGren()).toBe(1);
  await rename("__proto__", "Sport");
  expect(S.ch.map((c) => c._og)).toEqual([undefined, undefined, undefined, undefined, undefined]);
  expect(S.grenK!["Sport"]![0]).toBe("");
});

test("a new name that another category had before stays apart from it when their source is loaded again", () => {
  // The names form a chain: Infos is now called Ciné, and the former Ciné is called Films. Going
  // through it twice would turn Infos into Films.
  S.grenK = { Ciné: ["Films", 1], Infos: ["Ciné", 2] };
  applyGren();
  S.hg = ["live|Ciné"];
  const fresh = [item(1, "Infos"), item(3, "Ciné")];
  expect(applyGren(fresh)).toBe(2);
  expect(fresh.map((c) => c.group)).toEqual(["Ciné", "Films"]);
  // The key means the former Infos, which bears this name now. Renaming fresh items must not carry
  // it on to Films.
  expect(S.hg).toEqual(["live|Ciné"]);
});

test("a locked category stays locked when another one that took its name gives it up", () => {
  S.ch = [item(1, "Ciné"), item(2, "Infos")];
  S.lock = ["Ciné"];
  // In the first round Infos joins Ciné under its name, in the second it leaves again. The lock
  // held for both while they were one, so both keep it.
  for (const [i, name] of ["Ciné", ""].entries()) {
    S.grenK = { Infos: [name, i + 1] };
    applyGren();
  }
  expect(S.lock).toEqual(["Ciné", "Infos"]);
});

test("categories that had one name are both locked and hidden as it was, once an emptied name parts them", async () => {
  S.ch = [item(1, "Nuit A"), item(2, "Nuit B")];
  S.grenK = { "Nuit A": ["Nuit", 1], "Nuit B": ["Nuit", 1] };
  // Both categories become Nuit before anything is locked or hidden, so the settings below know
  // the common name only.
  applyGren();
  Object.assign(S, { lock: ["Nuit"], hg: ["live|Nuit"], pd: { p2: { hg: ["live|Nuit"] } } });
  show(S.ch, { edit: true });
  row("Nuit").dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, button: 2 }));
  press("Renommer…");
  await answer("");
  await vi.waitFor(() => expect(names()).toEqual(["Nuit A", "Nuit B"]));
  const hidden = ["live|Nuit A", "live|Nuit B"];
  expect([S.lock, S.hg, S.pd["p2"]!.hg]).toEqual([["Nuit A", "Nuit B"], hidden, hidden]);
});

test("the menu of a locked category does nothing without the PIN", async () => {
  S.lock = ["Sport"];
  const unlock = vi.fn(async () => false);
  provide({ lockActive: () => true, unlock });
  show(S.ch);
  row("Sport").dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, button: 2 }));
  press("Masquer");
  // Waits for the question first: that nothing is hidden would prove little before it was asked.
  await vi.waitFor(() => expect(unlock).toHaveBeenCalledOnce());
  expect(S.hg).toEqual([]);
});

test("ticked categories of one tab are not those of the same name in another", async () => {
  const ticked = () => $$("#gl .chk").map((r) => r.dataset["g"]);
  click(row("Sport").querySelector("button")!);
  press("Désélectionner");
  await vi.waitFor(() => expect(ticked()).toEqual([]));
  click(row("Sport").querySelector("button")!);
  expect(ticked()).toEqual(["Sport"]);
  expect($("#ab b")!.textContent).toBe("1 catégorie");
  // The film tab has a Sport too, and would show it as ticked if the ticks were kept by name
  // alone.
  click('#tabs [data-t="film"]');
  expect($("#ab b")).toBeNull();
});

test("a deleted category comes back from the trash, written with the catalogue", async () => {
  S.hg = ["live|Sport"];
  click(row("Sport").querySelector("button")!);
  press("Supprimer");
  await answer();
  await vi.waitFor(() => expect(names()).toEqual(["Infos", "Ciné"]));
  // The film in Sport stays, as only the category of the live tab was deleted.
  expect(S.ch.map((c) => c.id)).toEqual(["x1", "x3", "x4"]);
  const ids = async (key: string) => (await idbGet<CatalogItem[]>(key))?.map((c) => c.id);
  await vi.waitFor(async () =>
    expect([await ids("ch"), await ids("trash")]).toEqual([["x1", "x3", "x4"], ["x2"]]),
  );

  press("Restaurer (1 supprimé)");
  press("Restaurer", $("#dMgr")!);
  // The restored channel now comes after the others, so its category is last.
  await vi.waitFor(() => expect(names()).toEqual(["Infos", "Ciné", "Sport"]));
  expect(st.tr).toEqual([]);
  await vi.waitFor(async () => expect([(await ids("ch"))?.length, await ids("trash")]).toEqual([4, []]));
});

test("the way back names nothing that is locked", async () => {
  await delChs(["x2"]);
  Object.assign(S, { hg: ["live|Ciné", "live|Infos"], lock: ["Ciné", "Sport"] });
  touch();
  const tabs = () => {
    openMgr();
    return $$("#dMgr [role=tab]").map((tab) => /\d+/.exec(tab.textContent!)?.[0]);
  };
  // Two hidden categories, no hidden items, one deleted item. With the lock active, Ciné and the
  // deleted item of Sport drop out of the counts.
  expect(tabs()).toEqual(["2", "0", "1"]);
  provide({ lockActive: () => true });
  expect(tabs()).toEqual(["1", "0", "0"]);
  press("Catégories masquées (1)");
  expect($$("#dMgr .mrow b").map((b) => b.textContent)).toEqual(["Infos"]);
});

test("what a removed source had in the trash comes back with it, not without", async () => {
  await delChs(["x2"]);
  S.srcs = [];
  openMgr();
  press("Tout restaurer");
  await vi.waitFor(() => expect(st.tr).toEqual([]));
  // x2 has left the trash, but without its source it doesn't enter the catalogue.
  expect(S.ch.map((c) => c.id)).toEqual(["x1", "x3", "x4"]);
});

test("what is deleted before the full list is there leaves the full list", async () => {
  const [one, ...full] = S.ch;
  S.ch = [one!];
  boot.partial = true;
  const done = delChs([one!.id]);
  // The full list has a copy of the item, so the deletion must go by id and not by object.
  S.ch = [{ ...one! }, ...full];
  boot.partial = false;
  await done;
  expect([S.ch.length, st.tr.length]).toEqual([3, 1]);
});

test("a trash that couldn't be read at the start is asked for again, and holds what it held", async () => {
  await idbSetMany({ trash: [item(9, "Sport")] });
  // Makes every read of the database fail, which `idbGet` reports as null and not as an empty
  // trash.
  const unread = vi.spyOn(IDBObjectStore.prototype, "get").mockImplementation(() => {
    throw new Error("unreadable");
  });
  expect(await idbGet("trash")).toBeNull();
  unread.mockRestore();
  await delChs(["x2"]);
  const trash = () => idbGet<CatalogItem[]>("trash");
  // x9 was on the disk only. Had the failed read passed for an empty trash, writing x2 would have
  // wiped it out.
  await vi.waitFor(async () => expect((await trash())?.map((c) => c.id)).toEqual(["x9", "x2"]));
});

test("old hidden categories, kept by name, mean every type that they can", () => {
  S.hg = ["Sport", "film|Noël | Kids", "Perdue"];
  migrateHg();
  // Sport has a channel and a film, hence two keys. The second entry is a key already, though its
  // name contains a bar. No item is left of Perdue, so it gets all three types.
  expect(S.hg).toEqual([
    "live|Sport",
    "film|Sport",
    "film|Noël | Kids",
    "live|Perdue",
    "film|Perdue",
    "serie|Perdue",
  ]);
});

test("what leaves the trash for good is remembered, until everything is restored", async () => {
  const remembered = async () => (await idbGet<{ marks: Map<string, unknown> }>("deleted"))?.marks.size;
  await delChs([S.ch[1]!.id]);
  openMgr();
  press("Vider la corbeille");
  await answer("");
  // Emptying the trash leaves one mark for the one item, and restoring everything brings the marks
  // back to 0.
  await vi.waitFor(async () => expect([await remembered(), await idbGet("trash")]).toEqual([1, []]));
  expect([st.tr, S.hidK]).toEqual([[], []]);
  press("Tout restaurer");
  await vi.waitFor(async () => expect(await remembered()).toBe(0));
});

test("a child needs an adult to get back what was deleted, not what he has hidden", async () => {
  S.pin = await newPin("1234");
  S.profiles = [{ ...S.profiles[0]!, kids: true }];
  tell("profile");
  S.hg = ["film|Drame"];
  openMgr();
  // Nothing is in the trash yet, so this has to work without a PIN.
  press("Tout restaurer");
  await vi.waitFor(() => expect(S.hg).toEqual([]));
  await delChs(["x2"]);
  for (const button of ["Restaurer", "Tout restaurer"]) {
    openMgr();
    press(button, $("#dMgr")!);
    await vi.waitFor(() =>
      expect($("#askM")!.textContent).toBe("Code PIN pour restaurer ce qui a été supprimé"),
    );
    // Cancelling must leave the item in the trash, whichever of the two buttons was pressed.
    $("#askC")!.click();
    await vi.waitFor(() => expect($("#dAsk[open]")).toBeNull());
    expect(st.tr.length).toBe(1);
  }
  press("Tout restaurer");
  await answer("1234");
  await vi.waitFor(() => expect(st.tr).toEqual([]));
});

test("20,000 hidden items are a list like any other", () => {
  show(Array.from({ length: 20_000 }, (_, n) => item(n, "Sport")));
  setHiddenItems(S.ch, true);
  openMgr();
  expect($("#dMgr [aria-selected=true]")!.textContent).toMatch(/^Éléments masqués \(20.000\)$/);
  // Only the rows near the visible part are made, however long the list.
  expect($$("#dMgr .mrow").length).toBeLessThan(60);
  const body = $("#dMgr .body")!;
  body.scrollTop = body.scrollHeight;
  // Sent by hand, so that the last rows are there without waiting for the browser's own event.
  body.dispatchEvent(new Event("scroll"));
  expect($$("#dMgr .mrow b").pop()!.textContent).toBe("Chaîne 19999");
});
