import { readFileSync } from "node:fs";

export const IS_TEST = /\.page\.test\.ts$/;

/** A test that names a module by its address, or comes before the modules, gets them as they are. */
export const apart = (path) => /import\.meta\.url|vi\.hoisted/.test(readFileSync(path, "utf8"));
