import { conclude, listAt, needsReread, sampleGuide } from "../lib/epg";
import { candidates } from "../lib/epgassoc";
import { cleanName, isSep, normName } from "../lib/names";
import { opt, S, save, setOpts } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { MenuItem, MenuPlace } from "../types/ctx";
import type { GuideCheck } from "../types/guide";
import { ask, pop, toast } from "../ui";
import { sleep } from "../util";
import { ctx, provide } from "./ctx";
import { askShort, canAsk, eo, epgKey, forgetNow, guideMaps, refreshHome, relink } from "./epg";
import { isLive, name, st } from "./state";

declare module "./ctx" {
  interface Core {
    /** Has the user choose the guide channel of a channel. */
    epgAssoc(c: CatalogItem, place?: MenuPlace): Promise<void>;
  }
}

const HOUR = 3_600_000;

const hasGuide = (): boolean => Object.keys(guideMaps().E).length > 0;

// The guide against the provider

/** Channels worth asking about: the favourites, then those in the list's order. */
function* watched(): Generator<CatalogItem> {
  for (const id of S.fav) {
    const c = st.byId.get(id);
    if (c) yield c;
  }
  for (const c of S.ch) if (isLive(c) && !isSep(c) && ctx.visible(c)) yield c;
}

let checking: Promise<GuideCheck> | undefined;

async function check(): Promise<GuideCheck> {
  const samples = await sampleGuide(watched(), {
    canAsk,
    listOf: (c) => listAt(guideMaps().E, epgKey(c)) ?? [],
    ask: askShort,
    rest: () => sleep(250),
  });
  const { epgSync, ...found } = conclude(samples, S.o, Date.now());
  void setOpts({ ...found, epgSync });
  forgetNow();
  ctx.updNow();
  refreshHome();
  const why = needsReread(S.o, S.elast, Date.now());
  if (why) void ctx.refreshEPG(why === "stale" ? "auto" : "sync");
  return epgSync;
}

/**
 * Compares the guide with what the provider says is on, to find the guide's offset and wrong links. Nothing comes
 * back without a guide. Unless forced, it never runs during playback and an answer holds for 6 hours.
 */
async function epgVerify(force = false): Promise<GuideCheck | null> {
  if (!force && ctx.isPlaying?.()) return null;
  if (checking) return checking;
  if (!hasGuide()) return null;
  const last = opt("epgSync");
  if (!force && last && Date.now() - last.at < 6 * HOUR) return last;
  checking = check().finally(() => (checking = undefined));
  return checking;
}

// Links made by hand

function link(id: ItemId, key: string): void {
  // A new object: what was worked out from the old one is stale.
  const { [id]: _, ...others } = S.epgMap ?? {};
  S.epgMap = key ? { ...others, [id]: key } : others;
  relink(id);
  save();
  ctx.render();
  ctx.showInfo();
  toast(key ? "Programme associé" : "Association retirée", "ok");
  // The guide knows this channel by name only, because nobody wanted its programmes.
  if (key && !guideMaps().E[key]?.length) setTimeout(() => ctx.refreshEPG("sync"), 500);
}

async function epgAssoc(c: CatalogItem, place?: MenuPlace): Promise<void> {
  if (!hasGuide()) return toast("Chargez d'abord le guide des programmes", "warn");
  const text = await ask({
    title: "Associer au guide",
    msg: "Nom de la chaîne dans le guide :",
    value: cleanName(name(c)),
    ok: "Chercher",
  });
  if (!text?.trim()) return;
  const { E, N } = guideMaps();
  const found = candidates(E, N, text, normName, Date.now() - eo());
  if (!found.length) return toast(`Aucune chaîne du guide ne correspond à « ${text} »`, "warn");
  const chosen = S.epgMap && Object.hasOwn(S.epgMap, c.id) ? S.epgMap[c.id] : undefined;
  const items: MenuItem[] = found.map(({ key, label, now }) => ({
    label: now ? `${label} · ${now}` : label,
    on: key === chosen,
    fn: () => link(c.id, key),
  }));
  if (chosen)
    items.push({ sep: true }, { label: "Retirer l'association", icon: "x", fn: () => link(c.id, "") });
  pop([{ hdr: `Guide pour « ${name(c)} »` }, ...items], place);
}

export function installGuideCheck(): void {
  const verify = () => void epgVerify().catch(() => {});
  setTimeout(verify, 60_000);
  setInterval(verify, 6 * HOUR);
}

provide({ epgVerify, epgAssoc });
