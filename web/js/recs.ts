export * from "../common/titles/recs";
