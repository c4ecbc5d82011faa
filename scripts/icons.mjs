import { readFileSync } from "node:fs";
import { createRequire } from "node:module";

const NAMES = new URL("../web/js/util/icons.json", import.meta.url);

/** The drawings behind `virtual:icons`: the inner part of each icon of Lucide's set that the code names. */
export function icons() {
  const id = "virtual:icons";
  return {
    name: "vyn-icons",
    resolveId: (source) => (source === id ? `\0${id}` : undefined),
    load(source) {
      if (source !== `\0${id}`) return;
      const find = createRequire(import.meta.url).resolve;
      const drawings = {};
      for (const [name, file] of Object.entries(JSON.parse(readFileSync(NAMES, "utf8")))) {
        const svg = readFileSync(find(`lucide-static/icons/${file}.svg`), "utf8");
        drawings[name] = svg
          .slice(svg.indexOf(">", svg.indexOf("<svg")) + 1, svg.lastIndexOf("</svg>"))
          .replace(/\s*\n\s*/g, "");
      }
      drawings.play = drawings.play.replace(/^<(\w+)/, '<$1 fill="currentColor"');
      return `export default ${JSON.stringify(drawings)}`;
    },
  };
}
