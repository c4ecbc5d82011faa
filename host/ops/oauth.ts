import { type Language, languageOf } from "../../web/js/lib/locale";
import type { MakeRoom } from "../room";

/** What the page says that the browser ends on. */
const WORDS = {
  fr: {
    done: ["Connexion réussie", "Vous pouvez fermer cet onglet et revenir à Vyn TV."],
    off: ["Connexion annulée", "Fermez cet onglet, puis recommencez depuis Vyn TV."],
  },
  en: {
    done: ["You're signed in", "You can close this tab and go back to Vyn TV."],
    off: ["Sign-in cancelled", "Close this tab, then try again from Vyn TV."],
  },
  nl: {
    done: ["U bent aangemeld", "U kunt dit tabblad sluiten en teruggaan naar Vyn TV."],
    off: ["Aanmelden geannuleerd", "Sluit dit tabblad en probeer het opnieuw vanuit Vyn TV."],
  },
} as const satisfies Record<Language, object>;

const page = (lang: string, [title, text]: readonly [string, string]) => `<!doctype html>
<html lang="${lang}"><meta charset="utf-8"><meta name="color-scheme" content="dark light"><title>Vyn TV</title>
<style>body{font:18px/1.5 system-ui;display:grid;place-content:center;min-height:90vh;text-align:center}</style>
<h1>${title}</h1><p>${text}</p></html>`;

/** What another site sent the browser back with. */
interface Came {
  code?: string;
  error?: string;
}

/** Those in the host itself who wait for a browser, by the state that it was sent out with. */
const waiting = new Map<string, (came?: Came) => void>();

/** What the browser that was sent out with `state` brings back. Nothing once `stop` is aborted. */
export function returnOf(state: string, stop: AbortSignal): Promise<Came | undefined> {
  return new Promise<Came | undefined>((done) => {
    waiting.set(state, done);
    stop.addEventListener("abort", () => done(undefined));
  }).finally(() => waiting.delete(state));
}

/** The return address of a sign-in: another site sends the browser here, and the waiting page asks what came. */
export const room: MakeRoom = (host) => {
  const came = new Map<string, Came>();
  return {
    routes: [
      {
        path: "/oauth",
        open: true,
        handle(_req, res, { searchParams: q }) {
          const state = q.get("state") ?? "";
          const [code, error] = [q.get("code"), q.get("error")];
          const back = code ? { code } : { error: error ?? "" };
          const wait = waiting.get(state);
          if (wait) wait(back);
          else if (/^[\w-]{16,200}$/.test(state) && (code || error)) {
            came.set(state, back);
            for (const old of [...came.keys()].slice(0, -20)) came.delete(old);
          }
          res.setHeader("content-type", "text/html; charset=utf-8");
          const to = languageOf(host.config().lang);
          res.end(page(to, WORDS[to][code ? "done" : "off"]));
        },
      },
      {
        path: "/oauth/code",
        handle(_req, res, { searchParams: q }) {
          const state = q.get("state") ?? "";
          res.setHeader("content-type", "application/json");
          res.end(JSON.stringify(came.get(state) ?? {}));
          came.delete(state);
        },
      },
    ],
  };
};
