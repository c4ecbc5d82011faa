/*
 * Drives the television page with key presses and judges it by what has the focus, what the player
 * shows and how often the player reports a closing. Most tests enter through go, which backs out
 * to the rail from wherever the page stands and walks to a screen; choose also opens the account
 * if none is there yet. All tests share one page and one program, so recordings and positions
 * carry over from test to test. After each start or change of picture, moving has to be awaited
 * before the title or time is trusted.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, press as pressOn, reload, startProgram } from "../program";
import { catalogue, type Provider } from "../provider";

/* The television face as people use it: by the keys of a remote control alone, on an account that allows one connection. */

const USER = "demo-one-tv";
/**
 * Also given to catalogue further down, to foretell which channel has number 3.
 */
const SIZE = 400;
let program: Program;
let provider: Provider;
let page: Page;

beforeAll(async () => {
  program = await startProgram("tv", { size: SIZE, ffmpeg: false });
  ({ provider, page } = program);
});
afterAll(() => program?.close());

const press = (...keys: string[]) => pressOn(page, ...keys);
/**
 * Line breaks within an element become single spaces, so texts can be compared whatever the
 * layout.
 */
const shown = async (selector: string) => (await page.locator(selector).innerText()).replace(/\s+/g, " ");
const row = async () => (await page.locator(".page.vis .chans .row.f b").textContent()) ?? "";
const title = () => shown(".tvp h2");
const time = () =>
  page.evaluate(() => document.querySelector<HTMLVideoElement>(".tvp video:not(.spare)")!.currentTime);
/** The picture moves, in the small window or over the whole page, and the player has heard of it: that may come later. */
const moving = (where: "preview" | "full") =>
  page.waitForFunction((where) => {
    // Ranges in played exist once something has run, and a readyState above 2 means there is data
    // beyond the current frame. A video that is merely loaded, or still seeking, does not pass.
    const video = document.querySelector<HTMLVideoElement>(`.tvp.${where} video:not(.spare)`);
    const waits = document.querySelector(".tvp.full .mid.wait");
    return video?.played.length && video.readyState > 2 && !video.seeking && !waits;
  }, where);

/** Counts from now on how often the player tells the page that it was closed. */
async function countClosed(): Promise<() => Promise<number>> {
  // The counter lives in the page and is read through a handle, so it does not outlast a reload.
  // Each call wraps the handler anew and starts at 0, which lets every test count for itself.
  const ends = await page.evaluateHandle(() => {
    const answer = globalThis.__andPl!;
    const ends = { n: 0 };
    globalThis.__andPl = (event) => {
      if (event.t === "closed") ends.n++;
      // The event is passed on, or the page would never learn what its player does.
      answer(event);
    };
    return ends;
  });
  return () => ends.evaluate(({ n }) => n);
}

const welcome = () => page.locator(".ways");

/** To an entry of the rail, from wherever the test before has ended, and on it OK. */
async function choose(to: string): Promise<void> {
  if (page.url() === "about:blank" || (await welcome().isVisible())) {
    // Nobody has typed the account.
    program.running.demo = { kind: "xt", name: "Essai", ...provider.account, u: USER };
    await page.goto(program.running.host.origin);
    await page.locator("#pg-home .on .cr .f").waitFor();
  }
  await expect
    .poll(async () => {
      // One step back per round, as the number of layers above the rail differs with where the
      // last test ended.
      await press("Escape");
      return page.locator("body.railon").count();
    })
    .toBe(1);
  const labels = await page.locator("#rail .it").allInnerTexts();
  // The difference of the two places is the number of presses, its sign the direction: from entry
  // 1 to entry 3 gives 2, two presses down; from 2 to 0 gives -2, two presses up.
  const way = labels.indexOf(to) - labels.indexOf(await shown("#rail .f"));
  await press(...Array<string>(Math.abs(way)).fill(way < 0 ? "ArrowUp" : "ArrowDown"));
  await press("Enter");
}

/** To a screen of the rail, and into it. */
async function go(to: string): Promise<void> {
  await choose(to);
  await page.locator(".page.vis h1", { hasText: to }).waitFor();
}

test("an account is typed, and the home has something to show", async () => {
  await page.goto(program.running.host.origin);
  await page.locator(".page.vis .f").first().waitFor();
  await press("Enter");
  for (const text of [provider.account.h, USER, provider.account.p]) {
    await page.locator("dialog.ask input").waitFor();
    // insertText enters the text without key presses, so letters and digits cannot act as keys of
    // the remote control.
    await page.keyboard.insertText(text);
    await press("Enter");
  }
  await press("Enter");
  await page.locator("#pg-home .on .cr .f").waitFor();
});

test("a channel starts, changes and comes back to its row", async () => {
  await go("Direct");
  const closed = await countClosed();
  await press("ArrowLeft", "ArrowDown");
  await page.locator(".chans .chead", { hasText: "GÉNÉRALISTES" }).waitFor();
  await press("ArrowRight", "ArrowDown", "ArrowDown");
  const chosen = await row();
  await moving("preview");
  await press("Enter");
  await moving("full");
  expect(await title()).toBe(chosen);
  await page.locator(".tvp h3").waitFor();

  await press("ArrowUp");
  expect(await title()).not.toBe(chosen);
  await press("3");
  // Numbers count from 1 and the list from 0, so key 3 means index 2.
  const third = catalogue(SIZE).st[2]!.name;
  await expect.poll(title).toBe(third);
  await moving("full");
  await press("Escape");
  await moving("preview");
  // The start, both changes of channel and the return report one closing together; a closing for
  // each change would make more.
  expect([await row(), await closed()]).toEqual([third, 1]);
});

test("a film that was left goes on where it was", async () => {
  await go("Films");
  const closed = await countClosed();
  await press("Enter");
  await page.locator(".layer.in .btn.f", { hasText: "Lecture" }).waitFor();
  await press("Enter");
  await moving("full");
  await press("ArrowRight", "ArrowRight", "ArrowRight", "ArrowRight");
  await expect.poll(time).toBeGreaterThan(39);
  await press("Escape");
  await page.locator(".layer.in .btn.f", { hasText: "Reprendre" }).waitFor();
  await press("Enter");
  await moving("full");
  // Read once, without polling: a film that began anew would stand near 0 here and only later
  // jump.
  expect(await time()).toBeGreaterThan(39);
  await press("Escape");
  // One closing for each of the two times the film was left.
  expect(await closed()).toBe(2);
});

test("an episode ends, and the next one follows", async () => {
  await go("Séries");
  const closed = await countClosed();
  await press("Enter");
  await page.locator(".layer.in .eps .ep").first().waitFor();
  await page.locator(".layer.in .btn.pri.f").waitFor();
  await press("Enter");
  await moving("full");
  expect(await title()).toContain("S1 E1");
  // One press for each begun 120 of the length: 300 would take three, at 300, 180 and 60. That
  // carries the episode to its end from any point.
  for (let left = provider.length; left > 0; left -= 120) await press("PageUp");
  await expect.poll(title).toContain("S1 E2");
  await moving("full");
  // The next episode takes over within the same player, so nothing is reported as closed until
  // Escape.
  expect(await closed()).toBe(0);
  await press("Escape");
  expect(await closed()).toBe(1);
});

test("the guide's key leads to all channels at this hour, and the search to one of them", async () => {
  await go("Direct");
  const chosen = await row();
  await press("g");
  await page.locator(".grid-lane > .on.sel").waitFor();
  expect(await shown(".row.f .grid-chan b")).toContain(chosen);
  await press("ArrowDown");
  await press("Enter");
  await moving("full");
  // The title serves twice: it shows that the guide started another channel, and it is then the
  // text to search for.
  const next = await title();
  expect(next).not.toBe(chosen);
  await press("Escape");

  await press("s");
  await page.locator("dialog.ask input").waitFor();
  await page.keyboard.insertText(next);
  await press("Enter");
  await page.locator(".page.vis .on .cr .card.f b", { hasText: next }).waitFor();
  await press("Enter");
  await moving("full");
  expect(await title()).toBe(next);
  await press("Escape");
});

test("a channel is recorded while it is watched, on the one connection, and its file plays", async () => {
  const said = (text: string) => page.locator(".tvp", { hasText: text }).waitFor();
  await go("Direct");
  const channel = await row();
  await press("Enter");
  await moving("full");
  await press("r");
  await said("même flux, vous continuez à regarder");
  await moving("full");
  // Answers 0 while there is no recording yet, so the poll can begin before the file exists.
  const bytes = () => page.evaluate(async () => (await globalThis.rec!.list!())[0]?.bytes ?? 0);
  await expect.poll(bytes).toBeGreaterThan(1_000_000);

  // Looking at other channels meanwhile would end it.
  await press("Escape", "ArrowDown");
  await page.locator(".pvw", { hasText: "Pas d'aperçu pendant l'enregistrement" }).waitFor();
  const so = await bytes();
  // Growth by another 500,000 bytes shows that the recording goes on while the list is browsed;
  // the total alone would also fit one that had stopped.
  await expect.poll(bytes).toBeGreaterThan(so + 500_000);
  // ArrowUp takes back the ArrowDown from before, so Enter opens the recorded channel again.
  await press("ArrowUp", "Enter");
  await moving("full");
  await press("r");
  await said("Enregistrement terminé");
  await moving("full");
  await press("Escape");

  await go("Enregistrements");
  await page.locator(".rec-lib").waitFor();
  await press("ArrowDown", "Enter", "Enter");
  await moving("full");
  expect(await title()).toContain(channel);
  await press("Escape");
});

test("a second channel beside the first is refused, is watched alone, and Back leads out step by step", async () => {
  const add = async () => {
    await press("F2");
    await page.locator(".layer.in .it.f").waitFor();
    const entries = await page.locator(".layer.in .it b").allInnerTexts();
    // The focus starts on the first entry, so the index is the number of presses. A missing entry
    // gives -1, for which Array throws instead of choosing something else.
    await press(...Array<string>(entries.indexOf("Ajouter au multi-écran")).fill("ArrowDown"), "Enter");
  };
  const refused = page.locator(".mosaic > .on", { hasText: "la regarder seule" });
  await go("Direct");
  await add();
  await press("ArrowDown");
  const second = await row();
  await add();
  await page.locator(".layer.in", { hasText: "autorise 1 connexion" }).waitFor();
  // Enter goes on in spite of the notice about the one connection, and the second channel gets its
  // place in the mosaic, where the refusal then shows.
  await press("Enter");
  await page.locator(".mosaic > .on").waitFor();
  await press("ArrowRight");
  await refused.waitFor();

  await press("Enter");
  await moving("full");
  expect(await title()).toBe(second);
  // Back goes from the full picture to the mosaic, and from there to the list, whose focus stays
  // on the second channel.
  await press("Escape");
  await page.locator(".mosaic > .on", { hasText: second }).waitFor();
  await press("Escape");
  await moving("preview");
  expect(await row()).toBe(second);
});

test("the home begins with what was left last, also after a new start", async () => {
  await go("Séries");
  await press("Enter");
  await page.locator(".layer.in .btn.pri.f").waitFor();
  await press("Enter");
  await moving("full");
  await press("ArrowRight", "ArrowRight", "ArrowRight", "ArrowRight");
  await expect.poll(time).toBeGreaterThan(39);
  const left = await title();
  await press("Escape");

  const goOn = async () => {
    await page.locator("#view #pg-home.vis .on .cr .f").waitFor();
    expect(await shown("#view #pg-home .cr h3")).toBe("Continuer à regarder");
    const titles = page.locator("#view #pg-home.vis .rw").first().locator(".po > .t");
    // Titles may be filled in after their cards, so the list is read once none of them is empty.
    await expect.poll(() => titles.allInnerTexts()).not.toContain("");
    return titles.allInnerTexts();
  };
  await choose("Accueil");
  const begun = await goOn();
  // The player's title says more than the card's, which is why one has to contain the other and
  // not equal it.
  expect(left).toContain(begun[0]);
  await press("Enter");
  await moving("full");
  expect(await title()).toBe(left);
  await press("Escape");

  await reload(page);
  // After the reload the row can come only from what was saved, and it must have the same titles
  // in the same order.
  expect(await goOn()).toEqual(begun);
  await expect.poll(() => shown("#view .home-about h1")).toBe(begun[0]);
});
