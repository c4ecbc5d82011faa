import { createHash } from "node:crypto";
import { type MakeRoom, num, str } from "../host/room";
import { listen } from "./provider/base";

/* A host that installs new versions, as those of the devices do, with a place where they are published. */

const NOTES = `## Version 9.0.0
| fichier | lignes |
### Accueil
- **Plus rapide** au démarrage
- Un guide \`mieux\` rangé
S'installe d'un clic.`;

const digest = (data: Buffer) => createHash("sha256").update(data).digest("hex");

export async function startReleases() {
  const published = Buffer.alloc(300_000, "vyn");
  const state = {
    /** Somebody has changed the package on its way. */
    altered: false,
    installed: [] as string[],
  };
  const server = await listen("releases", 0, async (_, res) => {
    res.end(state.altered ? Buffer.concat([published, Buffer.from("!")]) : published);
  });

  const room: MakeRoom = (host) => {
    let fetched: Buffer | undefined;
    return {
      ops: {
        "upd:check": {
          args: [str],
          run: () => ({
            ok: true,
            newer: true,
            latest: "9.0.0",
            current: host.version,
            date: "2026-12-20",
            size: published.length,
            notes: NOTES,
            dl: `${server.url}/vyn.pkg`,
            name: "vyn.pkg",
          }),
        },
        "upd:download": {
          args: [str, str, num],
          async run(url, _, tot) {
            fetched = Buffer.from(await (await fetch(url)).arrayBuffer());
            host.emit("upd:progress", { pct: 100, got: fetched.length, tot });
            return { ok: true };
          },
        },
        "upd:install": {
          args: [],
          run() {
            if (!fetched || digest(fetched) !== digest(published)) {
              fetched = undefined;
              return {
                ok: false,
                error: "Le paquet reçu n'est pas celui qui a été publié : rien n'est installé",
              };
            }
            state.installed.push("9.0.0");
            return { ok: true };
          },
        },
      },
    };
  };
  return { room, state, close: server.close };
}
