export * from "../common/titles/infocache";
