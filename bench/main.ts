import { spawnSync } from "node:child_process";
import { type Bench, kept, line } from "./table";

/*
 * The speed table. Each area is a file of its own; name some to run only these: `npm run bench -- guide playback`.
 */
const AREAS: Record<string, () => Promise<{ default: Bench }>> = {
  machine: () => import("./machine"),
  playlist: () => import("./playlist"),
  guide: () => import("./guide"),
  catalogue: () => import("./catalogue"),
  columns: () => import("./columns"),
  languages: () => import("./languages"),
  playback: () => import("./playback"),
  loading: () => import("./loading"),
  recording: () => import("./recording"),
  desktop: () => import("./desktop"),
  desktophome: () => import("./desktophome"),
  typing: () => import("./typing"),
  television: () => import("./television"),
  home: () => import("./home"),
  sync: () => import("./sync"),
};

/** Measures one area. Gives how many of its limits don't hold. */
async function measure(name: string): Promise<number> {
  console.info(`\n${name}`);
  const { default: bench } = await AREAS[name]!();
  let over = 0;
  await bench((row) => {
    if (!kept(row)) over++;
    console.info(line(row));
  });
  return over;
}

const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !Object.hasOwn(AREAS, name));
if (unknown.length) {
  console.error(`Inconnu : ${unknown.join(", ")}. Il y a ${Object.keys(AREAS).join(", ")}.`);
  process.exit(2);
}
const [only] = wanted;
if (only && wanted.length === 1) process.exit(await measure(only));

// Each in a process of its own: what one leaves in memory would count for the next.
let over = 0;
for (const name of wanted.length ? wanted : Object.keys(AREAS))
  over +=
    spawnSync(process.execPath, [...process.execArgv, process.argv[1]!, name], { stdio: "inherit" }).status ??
    1;
console.info(`\n${over} hors limite`);
process.exit(over ? 1 : 0);
