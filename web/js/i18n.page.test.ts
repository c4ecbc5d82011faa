/*
 * Drives the translator over a small page in `document.body`, then compares the date and number
 * formats with fixed texts and with `Intl`. The chosen language, the loaded dictionary and the
 * observer are module state shared by the tests, so a test sets its language before it reads
 * anything. In the first test the order of steps matters: loaders have to be added before the
 * first `set` to another language, because the dictionary is built once.
 */
import { expect, test, vi } from "vitest";
import { addLoader, apply, ready, set } from "./i18n";
import {
  count,
  dayMonth,
  dayOfYear,
  dayTime,
  decimal,
  locale,
  longDay,
  shortDay,
  shortDayName,
} from "./lib/locale";
import { $, draw, html } from "./util";

const written = (): string => document.body.innerHTML.replace(/\s+/g, " ");
/**
 * Mutation observers report in a microtask, so a timer fires after they have translated what was
 * just written.
 */
const settled = () => new Promise((done) => setTimeout(done));

test("the page is put into a language as it stands and as it changes, and comes back to the same French", async () => {
  // A loader that fails is logged and skipped; the next one must still get its words into the
  // dictionary.
  addLoader(async () => {
    throw new Error("lost");
  });
  addLoader(async () => {
    const { DICT } = await import("./i18n.dict");
    Object.assign(DICT, {
      Zut: { en: "Damn", nl: "Verdorie" },
      "Zut ?": { en: "Damn?", nl: "Verdorie?" },
      Flûte: { en: "Drat", nl: "Potjandorie" },
    });
  });
  // Only the paragraph's own text and title may change. The links' titles repeat a name shown
  // inside them, `data-x` is no translated attribute, and the rest is marked or closed.
  draw(
    document.body,
    html`<p title="Flûte" data-x="Zut">
      Zut <a title="Zut · 20:00"><b translate="no">Zut</b></a><a title="Zut ?"><b translate="no">${"Zut ?"}</b></a><b class="own" translate="no" title="Zut">Zut</b><code>Zut</code></p><i></i><textarea>Zut</textarea>`,
  );
  const french = written();
  const [line, later] = [$("p")!, $("i")!];
  const text = (el: Element) => el.firstChild!.nodeValue!.trim();

  // Another choice before the dictionary has come: nothing is translated.
  set("en");
  // Back in French, `ready` resolves without waiting for the load that "en" began.
  set("fr");
  await ready();
  set("nl");
  expect(document.documentElement.lang).toBe("nl");
  await ready();
  await vi.waitFor(() => expect([text(line), line.title]).toEqual(["Verdorie", "Potjandorie"]));
  set("en");
  expect(written()).toBe(
    french.replace('<p title="Flûte"', '<p title="Drat"').replace("> Zut <a", "> Damn <a"),
  );

  later.textContent = "Flûte";
  later.title = "Zut";
  $(".own")!.textContent = "Flûte";
  await settled();
  expect([later.textContent, later.title, $(".own")!.textContent]).toEqual(["Drat", "Damn", "Flûte"]);
  // The page writes what it read: that is no new text.
  later.textContent = "Drat";
  await settled();
  set("nl");
  expect(later.textContent).toBe("Drat");

  // An unknown language falls back to French, which restores the remembered texts and stops the
  // observer.
  set("xx");
  expect([document.documentElement.lang, text(line), later.title]).toEqual(["fr", "Zut", "Zut"]);
  later.textContent = "Zut";
  await settled();
  apply();
  expect(later.textContent).toBe("Zut");
  // Text written during French was seen by no observer; the new visit of the whole page finds it.
  set("en");
  expect(later.textContent).toBe("Damn");
  set("fr");
  later.remove();
});

test("dates and numbers are written as the language does", () => {
  const say = (language: string) => {
    set(language);
    return [longDay(new Date(2026, 11, 24)), decimal(7.25), count(1234567)];
  };
  expect(say("en")).toEqual(["Thursday 24 December", "7.3", "1,234,567"]);
  expect(say("nl")).toEqual(["donderdag 24 december", "7,3", "1.234.567"]);
  expect(say("fr")).toEqual(["jeudi 24 décembre", "7,3", "1\u202f234\u202f567"]);
});

const browser = (parts: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale(), parts);

test("short dates read as the browser would write them", () => {
  // Day, month, hour and minute have one digit each, so a missing leading zero would show.
  const at = new Date(2026, 0, 2, 4, 5);
  const parts = { day: "2-digit", month: "2-digit", hour: "2-digit", minute: "2-digit" } as const;
  for (const language of ["en", "nl", "fr"]) {
    set(language);
    expect([shortDay(at), dayTime(at)]).toEqual([at.toLocaleDateString(locale()), browser(parts).format(at)]);
    // Every month and every day of the week.
    const days = Array.from({ length: 12 }, (_, month) => new Date(2026, month, 1));
    const day = { day: "numeric", month: "short" } as const;
    // The firsts of 2026 fall on all seven weekdays: Thursday in January, Sunday in February,
    // Wednesday in April, Friday in May, Monday in June, Saturday in August, Tuesday in September.
    expect(days.map(dayOfYear)).toEqual(days.map(browser({ ...day, year: "numeric" }).format));
    expect(days.map((d) => `${shortDayName(d.getTime())} ${dayMonth(d.getTime())}`)).toEqual(
      days.map(browser({ ...day, weekday: "short" }).format),
    );
  }
});
