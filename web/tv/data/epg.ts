/** The television's guide: what is on, loading it, and checking it against the provider. */
export { epgVerify } from "../../common/guide/check";
export {
  ensureShort,
  eo,
  epgCandidates,
  epgKey,
  epgMapOf,
  nextOf,
  nowOf,
  rawEpg,
  shortOf,
} from "../../common/guide/programmes";
export { epgUrls, type GuideRun, guided, refreshEPG, setEpgMap, takeGuide, tvLogos } from "./epg/load";
export { epgEndOf, epgOf, epgRange, epgSearch, pastOf } from "./epg/look";
