import { tellPlayer } from "../../common/playing/hostplayer";
import { hear } from "../../js/changes";
import { backupOf } from "../../js/lib/backup";
import { isKept } from "../../js/lib/copies";
import { isLive } from "../../js/lib/itemrules";
import { note } from "../../js/lib/perf";
import { COVERED, MOST_CHANNELS } from "../../js/lib/remotelist";
import { isStream, onOtherServer, sameStream } from "../../js/lib/streams";
import { inSlices } from "../../js/pacing";
import { mine, unasked } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import type { HostEvents } from "../../js/types/host";
import type { RemoteChannel, RemoteState } from "../../js/types/remote";
import { debounce, hash, sleep } from "../../js/util";
import { C } from "../ctx";
import { D, favs, isFav, liveUrls, nameOf, nowOf, opt, S, srcOf, titleOf, zapFrom } from "../data";
import { takeBackup } from "../maint";
import { mayDo, mayOpen } from "../profiles";
import { confirm, handsOff, toast } from "../ui";
import { allowed } from "./events";
import { playing } from "./state";

/* A phone drives this television: what it is shown, and what it may ask for. */

const playChannel = (c: CatalogItem): void => C.playLive(c, zapFrom(c, [c]));

// What a phone is shown

function state(): RemoteState {
  if (C.entering) return COVERED;
  const p = playing();
  const channel = p && isLive(p.c);
  return {
    title: p ? (channel ? nameOf(p.c) : titleOf(p.c)) : "",
    sub: (channel && nowOf(p.c)?.t) || "",
    live: p?.kind === "live",
    id: p?.c.id ?? "",
    playing: !!p,
  };
}

const channel = (c: CatalogItem): RemoteChannel => ({
  id: c.id,
  n: nameOf(c),
  ...(Object.hasOwn(S.ren, c.id) && { o: c.name }),
  g: c.group,
  f: isFav(c.id) ? 1 : 0,
  no: c._n || 0,
});

/** Another tab that took over tells what it plays itself. */
const isOn = (): boolean => opt("remote") && mine();

const push = debounce(() => {
  if (isOn()) globalThis.appx?.remote?.state?.(JSON.stringify(state()));
}, 200);
/** The channels that are being told. */
let latest: readonly CatalogItem[] = [];
const pushList = debounce(async () => {
  if (!isOn()) return;
  note("télécommande du téléphone");
  // Only what the lock, the children's mode and the sources let through.
  const all = C.entering ? [] : [...new Set([...favs("live"), ...D.live])];
  const list = all.slice(0, MOST_CHANNELS);
  latest = list;
  const told: RemoteChannel[] = [];
  await inSlices(list, (c) => told.push(channel(c)));
  if (list === latest) globalThis.appx?.remote?.list?.(JSON.stringify(told));
}, 800);

// What a phone asks for

async function command(c: string): Promise<void> {
  if (!c.startsWith("play:")) return;
  const id = c.slice(5);
  // The phone may have the whole list already.
  if (!allowed(id) && D.quick) await D.loadFull?.();
  const item = allowed(id);
  if (item && isLive(item)) playChannel(item);
}

/** What the sources in use have of it. That may be locked: then it asks for the code before it plays. */
const known = (fits: (c: CatalogItem) => boolean): CatalogItem | undefined =>
  S.ch.find((c) => fits(c) && srcOf(c)?.on !== false);

/** Another device hands over what it plays. It may know the server by another name. */
function goOn({ url, name = "", live, type, pos = 0, dur = 0, from }: HostEvents["remote:open"]): void {
  if (!(isStream(url) || /^stalker:/i.test(url)) || !globalThis.android) return;
  toast(`Reçu${from ? ` de ${from}` : ""} : ${name}`, "ok", 4000);
  const at = Math.max(0, Math.floor(pos));
  const elsewhere = onOtherServer(url);
  const isThere = (c: CatalogItem) => !!c.url && elsewhere(c.url, srcOf(c));
  if (live) {
    const same = (own?: string) => !!own && sameStream(own, url);
    const c = known((c) => isLive(c) && (same(c.url) || same(liveUrls(c)[0]) || isThere(c)));
    if (c) return playChannel(c);
  } else {
    const film = known((c) => c.type === "film" && (c.url === url || isThere(c)));
    if (film) return C.playVod(film, at);
  }
  const other: CatalogItem = {
    // What is known of it, such as for whom it is made, is known the next time too.
    id: `h${hash(url)}`,
    name: name || (live ? "Chaîne" : ""),
    url,
    type: live ? "live" : type === "serie" ? "serie" : "film",
    group: "",
    logo: "",
    tvg: "",
  };
  C.playOther(other, at, dur);
}

async function open(message: HostEvents["remote:open"]): Promise<void> {
  // The short list of the start doesn't know what is locked.
  if (D.quick) await D.loadFull?.();
  if (message) goOn(message);
}

async function search({ q }: HostEvents["remote:search"]): Promise<void> {
  if (!q) return;
  if (C.entering) await C.entering;
  C.search(q.slice(0, 80));
  // The player covers what was found.
  if (playing()) tellPlayer({ note: true, msg: "Recherche prête : Retour pour la voir" });
}

async function takeFile(file: unknown): Promise<void> {
  const backup = backupOf(file);
  if (!backup) return;
  const text =
    "Sources, favoris, listes, reprises et réglages de ce fichier remplacent ceux de cette TV. L'application redémarre.";
  if (playing()) tellPlayer({ note: true, long: true, msg: "Sauvegarde reçue : Retour pour la confirmer" });
  // An OK that was meant for something else must not answer.
  while (!handsOff()) await sleep(500);
  const sure = await confirm("Sauvegarde reçue du téléphone", text, "Importer", "Annuler", true);
  if (!sure || !(await mayDo("restore"))) return;
  if (isKept(backup) && !(await mayOpen(backup))) return;
  try {
    await takeBackup(backup, "Sauvegarde importée : redémarrage…");
  } catch (e) {
    toast(`Restauration impossible : ${(e as Error).message}`, "err");
  }
}

export function installPhone(): void {
  const { remote } = globalThis.appx ?? {};
  if (!remote) return;
  // All open tabs hear a phone: only the one that is in use obeys, or a channel would play twice.
  remote.onCmd?.(unasked((c) => void command(c)));
  remote.onSearch?.(unasked(search));
  remote.onOpen?.(unasked(open));
  remote.onImport?.(unasked((file) => void takeFile(file)));
  // Its keys come past these. A key that is pressed on the device itself starts such a tab anew.
  hear("retired", () => {
    globalThis.__tvKey = () => {};
  });
  hear(["playing", "minute", "guide", "cover"], () => push());
  hear(["index", "fav", "cover"], () => pushList());
  hear("option", (k) => {
    if (k !== "remote") return;
    push();
    pushList();
  });
  push();
}
