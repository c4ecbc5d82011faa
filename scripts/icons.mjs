import { readFileSync } from "node:fs";
import { createRequire } from "node:module";

const NAMES = new URL("../web/js/util/icons.json", import.meta.url);

/** What draws each shape as a path. */
const PATHS = {
  // Behind another path, a relative beginning would start from its end.
  path: ({ d }) =>
    d.replace(
      /^m\s*(-?\d*\.?\d+)[\s,]*(-?\d*\.?\d+)([\s,]*-?[\d.])?/,
      (_, x, y, line) => `M${x} ${y}${line ? `l${line}` : ""}`,
    ),
  line: ({ x1, y1, x2, y2 }) => `M${x1} ${y1}L${x2} ${y2}`,
  circle: ({ cx, cy, r }) => `M${cx - r} ${cy}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0z`,
  rect({ x = 0, y = 0, width, height, rx = 0, ry = rx }) {
    const corner = (dx, dy) => (+rx ? `a${rx} ${ry} 0 0 1 ${dx} ${dy}` : "");
    return [
      `M${+x + +rx} ${y}`,
      `h${width - 2 * rx}${corner(rx, ry)}`,
      `v${height - 2 * ry}${corner(-rx, ry)}`,
      `h${2 * rx - width}${corner(-rx, -ry)}`,
      `v${2 * ry - height}${corner(rx, -ry)}z`,
    ].join("");
  },
};

/** One path in place of several shapes: icons are most of the elements of many a screen. */
function join(drawing) {
  const paths = [...drawing.matchAll(/<([\w-]+)([^>]*?)\/?>/g)].map(([, shape, text]) => {
    const attributes = Object.fromEntries(
      [...text.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, k, v]) => [k, v]),
    );
    return !/ (fill|stroke|opacity|transform)/.test(text) && PATHS[shape]?.(attributes);
  });
  return paths.every(Boolean) ? `<path d="${paths.join("")}"/>` : drawing;
}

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
        drawings[name] = join(
          svg.slice(svg.indexOf(">", svg.indexOf("<svg")) + 1, svg.lastIndexOf("</svg>")),
        );
      }
      drawings.play = drawings.play.replace(/^<(\w+)/, '<$1 fill="currentColor"');
      return `export default ${JSON.stringify(drawings)}`;
    },
  };
}
