/*
 * What the two faces do alike with a guide. Programmes rest in guide time, the time that the guide's file states;
 * `shownTime` and `guideTime` lead to what is shown and back.
 */
export {
  conclude,
  decodeShort,
  isMisled,
  lacksPast,
  needsReread,
  sampleGuide,
} from "./epg/check";
export {
  archived,
  epgKey,
  epgUrls,
  guideAccount,
  guideNames,
  guideWant,
  linkKey,
  nameKey,
  redactUrl,
  typedLinks,
  typedUrls,
  type Wanted,
} from "./epg/links";
export { covers, guideEnd, hasAny, inParts, listAt, mergeGuides, storedGuide } from "./epg/maps";
export { type SearchWays, searchGuide, titleFinder } from "./epg/search";
export {
  type Follow,
  guideFollower,
  guideOffset,
  guideTime,
  keepPast,
  shiftList,
  shiftP,
  shownTime,
} from "./epg/time";
