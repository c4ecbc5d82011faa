/*
 * What to watch next. TMDB tells what those who liked a title also liked, and what is popular; only what the catalogue
 * has, and who watches may see, is ever proposed. Whenever there is something new, the change "home" is told.
 */
export { recsOf } from "./recs/ask";
export { actorTitles, genreTitles } from "./recs/genres";
export {
  type HomeRecs,
  homeRecs,
  NO_SURPRISE,
  nextSurprise,
  stillGood,
  surprise,
  type WatchedEntry,
} from "./recs/home";
export { likeOf, passLikes, SAID, setLike } from "./recs/likes";
export { type News, newTitles, popRanks } from "./recs/news";
export { type Offer, offerTo, titles } from "./recs/offer";
