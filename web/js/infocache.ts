/* The address by which others than these pages know the module. The pages themselves ask `common`. */
export * from "../common/titles/infocache";
