import type { MakeRoom } from "../room";

const page = (title: string, text: string) => `<!doctype html>
<html lang="fr"><meta charset="utf-8"><meta name="color-scheme" content="dark light"><title>Vyn TV</title>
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
export const room: MakeRoom = () => {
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
          res.end(
            code
              ? page("Connexion réussie", "Vous pouvez fermer cet onglet et revenir à Vyn TV.")
              : page("Connexion annulée", "Fermez cet onglet, puis recommencez depuis Vyn TV."),
          );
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
