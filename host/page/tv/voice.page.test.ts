/*
 * Runs the voice module against a fake recogniser and checks that every call reads the page's
 * language anew.
 */
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => void (document.documentElement.lang = "fr"));

test("the television listens in the language that its page speaks at that moment", async () => {
  const heard: string[] = [];
  class Recogniser extends EventTarget {
    lang = "";
    start() {
      heard.push(this.lang);
      // Ends at once without a result, so the awaited promise settles with an error answer.
      this.dispatchEvent(new Event("end"));
    }
  }
  vi.stubGlobal("SpeechRecognition", Recogniser);
  // There is no host behind this page.
  vi.stubGlobal("__vynStart", { ops: [] });
  vi.stubGlobal("EventSource", class {});
  // Imported after the stubs, since the module picks its recogniser while it loads.
  const { voice } = await import("./voice");
  for (const lang of ["nl", "en", "fr"]) {
    document.documentElement.lang = lang;
    await voice.voice!();
  }
  expect(heard).toEqual(["nl-BE", "en-GB", "fr-FR"]);
});
