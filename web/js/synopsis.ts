/* Kept as the address of this module. What it does is the same for both faces, which ask `common` for it. */
export * from "../common/titles/synopsis";
