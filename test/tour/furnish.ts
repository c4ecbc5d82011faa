import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { NOW } from "./now";

/** The date of a page doesn't reach its workers. */
const STILL = `{ const Real = Date; globalThis.Date = class extends Real {
  constructor(...from) { from.length ? super(...from) : super(${NOW}); } static now() { return ${NOW}; } }; }\n`;

const taken = (names: string): string => `export const { ${names} } = globalThis.tourHouse;\n`;

/** Puts a built program into the world of the tour, in the place of the one that it brings for its demonstration. */
export function furnish(program: string): void {
  writeFileSync(join(program, "host/provider.js"), taken("startProvider, viewer"));
  writeFileSync(join(program, "host/outside.js"), taken("startOutside, placesAt, ENTERED"));
  const assets = join(program, "web/assets");
  for (const name of readdirSync(assets).filter((name) => /\.worker-.*\.js$/.test(name))) {
    const text = readFileSync(join(assets, name), "utf8");
    if (!text.startsWith(STILL)) writeFileSync(join(assets, name), STILL + text);
  }
}
