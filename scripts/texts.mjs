import { runnerImport } from "vite";

/*
 * The texts that the dictionaries lack, as entries to fill in. With paths, only those of these files.
 *
 *   node scripts/texts.mjs web/js/settings
 *   node scripts/texts.mjs check     what is wrong in the dictionaries, or in those named
 */
const { module } = await runnerImport("./test/translations.ts", { configFile: false, logLevel: "error" });
const paths = process.argv.slice(2);
const missing = module.missing();

if (paths[0] === "check") {
  const here = (line) => !paths[1] || paths.slice(1).some((path) => line.startsWith(path));
  for (const line of module.faults().filter(here)) console.info(line);
  console.info("\nNobody says these in so many words; right for texts that are put together at run time:");
  for (const line of module.unsaid().filter(here)) console.info(line);
} else {
  let file = "";
  for (const { path, text, gaps } of missing) {
    if (paths.length && !paths.some((start) => path.startsWith(start))) continue;
    if (path !== file) console.info(`\n// ${(file = path)}`);
    const about = gaps.map((code, i) => `{${i + 1}} ${code}`).join("  ");
    console.info(`[${JSON.stringify(text)}, "", ""],${about && ` // ${about}`}`);
  }
}
