/** The television's guide: what is on, loading it, and checking it against the provider. */
export { epgVerify } from "./epg/check";
export { epgUrls, type GuideRun, guided, refreshEPG, setEpgMap, takeGuide, tvLogos } from "./epg/load";
export {
  ensureShort,
  epgCandidates,
  epgEndOf,
  epgKey,
  epgMapOf,
  epgOf,
  epgRange,
  epgSearch,
  nextOf,
  nowOf,
  off,
  pastOf,
  rawEpg,
  shortOf,
} from "./epg/look";
