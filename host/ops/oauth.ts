import type { MakeRoom } from "../room";

const page = (title: string, text: string) => `<!doctype html>
<html lang="fr"><meta charset="utf-8"><meta name="color-scheme" content="dark light"><title>Vyn TV</title>
<style>body{font:18px/1.5 system-ui;display:grid;place-content:center;min-height:90vh;text-align:center}</style>
<h1>${title}</h1><p>${text}</p></html>`;

/** The return address of a sign-in: another site sends the browser here, and the waiting page asks what came. */
export const room: MakeRoom = () => {
  const came = new Map<string, { code: string } | { error: string }>();
  return {
    routes: [
      {
        path: "/oauth",
        open: true,
        handle(_req, res, { searchParams: q }) {
          const state = q.get("state") ?? "";
          const [code, error] = [q.get("code"), q.get("error")];
          if (/^[\w-]{16,200}$/.test(state) && (code || error)) {
            came.set(state, code ? { code } : { error: error ?? "" });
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
