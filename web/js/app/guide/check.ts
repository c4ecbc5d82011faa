import { tell } from "../../changes";
import { conclude, listAt, sampleGuide } from "../../lib/epg";
import { isSep } from "../../lib/names";
import { HOUR } from "../../lib/units";
import { opt, S, setOpts, unasked } from "../../store";
import type { CatalogItem } from "../../types/catalog";
import type { GuideCheck } from "../../types/guide";
import { sleep } from "../../util";
import { visible } from "../catalog";
import { askShort, canAsk, epgKey, forgetNow, guideMaps } from "../epg";
import { isLive, st } from "../state";
import { isPlaying } from "../video";

/* The guide against what the provider says is on. */

/** Channels worth asking about: the favourites, then those in the list's order. */
function* watched(): Generator<CatalogItem> {
  for (const id of S.fav) {
    const c = st.byId.get(id);
    if (c) yield c;
  }
  for (const c of S.ch) if (isLive(c) && !isSep(c) && visible(c)) yield c;
}

let checking: Promise<GuideCheck> | undefined;

async function check(): Promise<GuideCheck> {
  const samples = await sampleGuide(watched(), {
    canAsk,
    listOf: (c) => listAt(guideMaps().E, epgKey(c)) ?? [],
    ask: askShort,
    rest: () => sleep(250),
  });
  const { epgSync, ...found } = conclude(samples, S.o, Date.now(), S.srcs);
  forgetNow();
  void setOpts({ ...found, epgSync });
  tell("guide");
  return epgSync;
}

/**
 * Compares the guide with what the provider says is on, to find the guide's offset and wrong links. Nothing comes
 * back without a guide. Unless forced, it never runs during playback and an answer holds for 6 hours.
 */
export async function epgVerify(force = false): Promise<GuideCheck | null> {
  if (!force && isPlaying()) return null;
  if (checking) return checking;
  if (!Object.keys(guideMaps().E).length) return null;
  const last = opt("epgSync");
  if (!force && last && Math.abs(Date.now() - last.at) < 6 * HOUR) return last;
  checking = check().finally(() => (checking = undefined));
  return checking;
}

export function start(): void {
  const verify = unasked(() => void epgVerify().catch(() => {}));
  setTimeout(verify, 60_000);
  setInterval(verify, 6 * HOUR);
}
