import { tell } from "../../../js/changes";
import { conclude, needsReread, sampleGuide } from "../../../js/lib/epg";
import { HOUR } from "../../../js/lib/units";
import { opt, S, saveNow, setOpts } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import type { GuideCheck } from "../../../js/types/guide";
import { sleep } from "../../../js/util";
import { D } from "../catalog";
import { refreshEPG } from "./load";
import { canAsk, guideList, shortOf } from "./look";

/** Channels worth asking about: the favourites, those watched last, then the list's order. */
function* watched(): Generator<CatalogItem> {
  for (const id of [...S.fav, ...(S.tvh ?? [])]) {
    const c = D.byId.get(id);
    if (c) yield c;
  }
  yield* D.live;
}

async function check(): Promise<GuideCheck> {
  const samples = await sampleGuide(watched(), {
    canAsk,
    listOf: (c) => guideList(c) ?? [],
    ask: shortOf,
    rest: () => sleep(250),
  });
  const { epgSync, ...found } = conclude(samples, S.o, Date.now(), S.srcs);
  void setOpts({ ...found, epgSync });
  saveNow();
  tell("guide");
  if (needsReread(S.o, S.elast, Date.now())) await refreshEPG();
  return epgSync;
}

let checking: Promise<GuideCheck> | undefined;

/**
 * Compares the guide with what the provider says is on, to find the guide's offset and wrong links. Nothing comes
 * back without a guide. Unless forced, an answer holds for 6 hours.
 */
export async function epgVerify(force = false): Promise<GuideCheck | null> {
  if (checking) return checking;
  if (!Object.keys(D.E).length) return null;
  const last = opt("epgSync");
  if (!force && last && Math.abs(Date.now() - last.at) < 6 * HOUR) return last;
  checking = check().finally(() => (checking = undefined));
  return checking;
}
