export * from "../common/titles/synopsis";
