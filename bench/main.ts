import { type Bench, kept, line, type Row } from "./table";

/*
 * The speed table. Each area is a file of its own; name some to run only these: `npm run bench -- guide player`.
 */
const AREAS: Record<string, () => Promise<{ default: Bench }>> = {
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
  television: () => import("./television"),
  home: () => import("./home"),
  sync: () => import("./sync"),
};

const wanted = process.argv.slice(2);
const rows: Row[] = [];
for (const [name, load] of Object.entries(AREAS)) {
  if (wanted.length && !wanted.includes(name)) continue;
  console.info(`\n${name}`);
  const { default: bench } = await load();
  await bench((row) => {
    rows.push(row);
    console.info(line(row));
  });
}
const over = rows.filter((r) => !kept(r)).length;
console.info(`\n${rows.length} mesures, ${over} hors limite`);
process.exit(over ? 1 : 0);
