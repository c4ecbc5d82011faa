export * from "../common/titles/tmdb";
