import { bestWritten, calledSo } from "../../common/titles/said";
import { searched } from "../../common/titles/searched";
import { hear } from "../../js/changes";
import { TYPES } from "../../js/lib/itemrules";
import { dropBrackets, liveKeyOf, searchName, vodKeyOf } from "../../js/lib/names";
import { genreOf } from "../../js/lib/vodgenre";
import type { CatalogItem, ItemType } from "../../js/types/catalog";
import { C } from "../ctx";
import { D, nameOf, opt, search, zapFrom } from "../data";
import type { Vod } from "../pages/vod";
import { toast } from "../ui";
import { genreQuery, listen, spokenKind, spokenNames, voiceErr } from "../voice";
import { makeRoom as leavePlayer } from "./gate";
import { closeLayers, getPage, wholeList } from "./shell";
import { guarded } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /** Listens, then does what was said. */
    voiceKey(): Promise<void>;
    /** Does what was said. `fromPlayer`: over the host's player, which then makes room. */
    voiceGo(text: string, fromPlayer?: boolean): Promise<void>;
  }
}

declare global {
  /** A phrase that the host's player heard. */
  var __voiceZap: (text: unknown, fromPlayer: unknown) => void;
}

/** The first item, when all of them are versions of one, however their names are spaced. */
function single(items: CatalogItem[], keyOf: (c: CatalogItem) => string): CatalogItem | undefined {
  return new Set(items.map((c) => keyOf(c).replaceAll(" ", ""))).size === 1 ? items[0] : undefined;
}

/** Language and name, without what the guide calls it. */
const channelKey = (c: CatalogItem): string => liveKeyOf(c).split("|", 2).join("|");

/** A name without what public lists add to it: "France 24 Ⓨ", "KTO (404p) [Not 24/7]". */
const bareName = (name: string): string => searchName(dropBrackets(name).replace(/[\u24b6-\u24e9]/g, ""));

/** Those that are called so. The name that something had before the user's own counts when nothing else has it. */
function named(items: CatalogItem[], query: string): CatalogItem[] {
  const is = calledSo(query);
  const now = items.filter((c) => is({ n: searchName(nameOf(c)) }));
  return now.length ? now : items.filter((c) => is(searched(c)));
}

/** Those that are called so but for what is added. */
function barelyNamed(items: CatalogItem[], query: string): CatalogItem[] {
  const is = calledSo(query);
  return items.filter((c) => is({ n: bareName(nameOf(c)) }));
}

/** What a phrase names, of these types, as it was said or with a digit. */
function* lookedUp(text: string, types: readonly ItemType[]) {
  for (const query of spokenNames(text)) {
    const found = search(query);
    yield { query, found, items: types.flatMap((type) => found[type]) };
  }
}

/** Plays the channel, opens the title or the genre that was named; what is less clear is searched. */
async function voiceGo(text: string, fromPlayer = false): Promise<void> {
  if (C.entering) await C.entering;
  const makeRoom = () => {
    if (fromPlayer) globalThis.android?.stop();
    closeLayers();
  };

  const request = genreQuery(text);
  const genre = request && genreOf(request.g);
  if (genre) {
    // A device's player ends later, and that counts as a key: the viewer would seem to have gone on.
    if (fromPlayer) await leavePlayer();
    closeLayers();
    C.go(request.kind);
    void ((await getPage(request.kind)) as Vod).setGenre(genre.name);
    return;
  }

  if (D.quick && !(await wholeList())) return;
  const kind = spokenKind(text);
  const types = kind ? [kind] : TYPES;
  const { query, found } = bestWritten(lookedUp(text, types))!;
  // A series called "Friends" comes before a channel called "Friends (24h)".
  const look = types.some((type) => named(found[type], query).length) ? named : barelyNamed;
  const of = (type: ItemType) => (types.some((t) => t === type) ? look(found[type], query) : []);
  const channels = of("live");
  const channel = single(channels, channelKey);
  if (channel) {
    toast(`« ${query} » : ${nameOf(channel)}`, "ok", 2000);
    C.playLive(channel, zapFrom(channel));
    return;
  }

  const titles = [...of("film"), ...of("serie")];
  // Titles in other scripts can't be compared: each stands for itself.
  const title = channels.length ? undefined : single(titles, (c) => vodKeyOf(c) || c.id);
  makeRoom();
  if (title) C.details(title);
  else C.search(query);
}

async function voiceKey(): Promise<void> {
  if (!globalThis.appx?.voice) return toast("Recherche vocale indisponible sur cet appareil", "warn");
  const result = await listen();
  if (result.ok && result.text) await C.voiceGo(result.text);
  else voiceErr(result);
}

export function installVoice(): void {
  Object.assign(C, { voiceKey, voiceGo });
  globalThis.__voiceZap = (text, fromPlayer) =>
    void guarded("voix", () => voiceGo(String(text ?? ""), !!fromPlayer));
  const tellKey = () => globalThis.appx?.menuVoice?.(opt("tvMenuVoice")).catch(() => {});
  setTimeout(tellKey, 500);
  hear("option", (k) => k === "tvMenuVoice" && void tellKey());
}
