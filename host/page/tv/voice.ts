/*
 * Turns the browser's event-driven speech recognition into a promise for one phrase. Each call
 * starts a recogniser of its own and passes its progress on as `voice:state` events. The result
 * and error handlers only note what they learn; the end event settles the promise. The running
 * recogniser is shared through `on`, so that a stop can abort it.
 */
import { LANGUAGES, languageOf } from "../../../web/js/lib/locale";
import type { Appx } from "../../../web/js/types/host";
import { emit } from "../common";

/** The part of the browser's speech recognition that is used here. */
interface Recogniser extends EventTarget {
  lang: string;
  interimResults: boolean;
  start(): void;
  abort(): void;
}

const page = globalThis as {
  [name in "SpeechRecognition" | "webkitSpeechRecognition"]?: new () => Recogniser;
};
const Speech = page.SpeechRecognition ?? page.webkitSpeechRecognition;

const STATES = [
  ["audiostart", { s: "ready" }],
  // Browsers tell when there is a voice, not how loud it is.
  ["speechstart", { s: "level", t: "7" }],
  ["speechend", { s: "wait" }],
] as const;

const ERRORS: Partial<Record<string, string>> = {
  aborted: "annulée",
  "audio-capture": "aucun micro trouvé, branchez-en un",
  "not-allowed": "autorisez le micro dans le navigateur",
  "service-not-allowed": "autorisez le micro dans le navigateur",
  network: "le service du navigateur ne répond pas",
};

let on: Recogniser | undefined;

const listen = (Recogniser: new () => Recogniser): ReturnType<NonNullable<Appx["voice"]>> =>
  new Promise((answer) => {
    const speech = new Recogniser();
    let text = "";
    let error = "je n'ai rien entendu, réessayez";
    speech.lang = LANGUAGES[languageOf(document.documentElement.lang)].voice;
    speech.interimResults = true;
    for (const [event, state] of STATES) speech.addEventListener(event, () => emit("voice:state", state));
    speech.addEventListener("result", (e) => {
      const results = [...(e as Event & { results: SpeechRecognitionResultList }).results];
      const heard = results.map((r) => r[0]!.transcript).join("");
      // While any part is still interim, `text` keeps its former value: a session that ends before
      // its first final result answers with the error.
      if (results.every((r) => r.isFinal)) text = heard.trim();
      emit("voice:state", { s: "partial", t: heard.trim() });
    });
    speech.addEventListener("error", (e) => {
      // A code without an entry, such as `no-speech`, leaves the default message in place.
      error = ERRORS[(e as SpeechRecognitionErrorEvent).error] ?? error;
    });
    // Final text outweighs an error: a phrase completed before an abort is still answered as ok.
    speech.addEventListener("end", () => {
      on = undefined;
      answer(text ? { ok: true, text } : { ok: false, error });
    });
    on = speech;
    speech.start();
  });

/** Recognises one phrase in the page's language. Empty where the browser can't: most have a server of their maker do it. */
export const voice: Pick<Appx, "voice" | "voiceStop"> = Speech
  ? { voice: () => listen(Speech), voiceStop: async () => on?.abort() }
  : {};
