import { join } from "node:path";
import type { Dispatcher } from "undici";
import { type Places, reroute } from "../web/js/lib/reroute";
import { openOutside } from "./desktop";
import { type Home, sweep } from "./files";
import { outside, userAgent, wayOut } from "./net";
import { lacksProxy, openConfig } from "./ops/config";
import { openJournal } from "./ops/journal";
import { openKey } from "./ops/secrets";
import type { Face, Host } from "./room";

declare const __VERSION__: string;

export interface Core extends Pick<Host, "emit" | "seen" | "gone" | "quit" | "holds" | "onClose"> {
  face: Face;
  home: Home;
  origin: string;
  dist: string;
  outside?: Places;
  /** Lets the host read its own recordings as a page does. */
  cookie: string;
}

/** What players and ffmpeg read from here as they would from a provider. */
const OWN = ["/rec?", "/recrelay/"];

/** What all rooms share: settings, journal, and the way to the outside. */
export function makeHost({ home, cookie, outside: places, ...core }: Core): Host {
  void sweep(home.data);
  const open = openOutside;
  const journal = openJournal(join(home.data, "journal"));
  const config = openConfig(join(home.data, "config.json"));

  let chosen = "";
  let way: Dispatcher | undefined;
  config.on((c) => {
    const now = JSON.stringify([c.proxyMode, c.proxyHost]);
    if (now === chosen) return;
    chosen = now;
    // What runs over the old way ends in its own time.
    way?.close().catch(() => {});
    way = undefined;
    if (lacksProxy(c)) {
      journal.add(["Réglages illisibles, mis de côté : aucune connexion avant qu'une page donne les siens."]);
      return;
    }
    try {
      way = wayOut(c, () => openKey(join(home.data, "key")));
    } catch {
      // Going out without the proxy would show what the user wanted hidden.
      journal.add(["L'adresse du proxy est incorrecte : aucune connexion possible."]);
    }
  });
  core.onClose(() => void way?.destroy().catch(() => {}));

  const ask = outside(() => ({ agent: userAgent(config.get()), way }), places);
  const own = (url: string) => OWN.some((path) => url.startsWith(core.origin + path));

  return {
    ...core,
    ...home,
    version: __VERSION__,
    config: config.get,
    setConfig: config.set,
    onConfig: config.on,
    ask: (url, how) => ask(url, own(url) ? { ...how, headers: { ...how?.headers, cookie } } : how),
    browse: open && ((url) => open(reroute(url, places))),
    journal,
    log: (line) => journal.add([line]),
    report: "",
  };
}
