import { tell } from "../../js/changes";
import { conclude, sampleGuide } from "../../js/lib/epg";
import { isSep } from "../../js/lib/names";
import { HOUR } from "../../js/lib/units";
import { opt, S, saveNow, setOpts } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import type { GuideCheck } from "../../js/types/guide";
import { sleep } from "../../js/util";
import { catalogue } from "../catalogue";
import { canAsk, face, forgetNow, guide, guideList, shortOf } from "./programmes";

/* The guide against what the provider says is on. Whoever hears of `epgSync` loads the guide again when that helps. */

/** Channels worth asking about: the favourites, those watched last, then the list's order. */
function* watched(): Generator<CatalogItem> {
  for (const id of [...S.fav, ...(S.tvh ?? [])]) {
    const c = catalogue.get(id);
    if (c) yield c;
  }
  for (const c of catalogue.list("live")) {
    if (isSep(c) || catalogue.shown(c.id) !== c) continue;
    // Nobody can be asked about a portal's channel: a version that stands behind it has the same on.
    const asked = [c, ...(c._dups ?? []), ...face.alike(c)].find(canAsk);
    if (asked) yield asked;
  }
}

let checking: Promise<GuideCheck> | undefined;

async function check(): Promise<GuideCheck> {
  const samples = await sampleGuide(watched(), {
    canAsk,
    listOf: (c) => guideList(c) ?? [],
    ask: shortOf,
    rest: () => sleep(250),
  });
  const { epgSync, ...found } = conclude(samples, S.o, Date.now(), S.srcs);
  forgetNow();
  void setOpts({ ...found, epgSync });
  saveNow();
  tell("guide");
  return epgSync;
}

/**
 * Compares the guide with what the provider says is on, to find the guide's offset and wrong links. Nothing comes
 * back without a guide. Unless forced, an answer holds for 6 hours.
 */
export async function epgVerify(force = false): Promise<GuideCheck | null> {
  if (checking) return checking;
  if (!Object.keys(guide.E).length) return null;
  const last = opt("epgSync");
  if (!force && last && Math.abs(Date.now() - last.at) < 6 * HOUR) return last;
  checking = check().finally(() => (checking = undefined));
  return checking;
}
