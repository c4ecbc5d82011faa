import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import type { Face } from "../../host/room";
import { chromium as program } from "../../scripts/find.mjs";
import { type Album, compare, type Shown } from "./compare";
import { crawl } from "./crawl";
import { startDevice } from "./device";
import { furnish } from "./furnish";
import { type Look, look } from "./look";
import { mouse } from "./mouse";
import { remote } from "./remote";
import { VARIANTS } from "./variants";

/**
 * `mark` is another one for each version of the tour. `most`: how often something is pressed in one part of the plain
 * program; its variants are looked at less closely.
 */
const [out = "", only = "", mark = "", most = "", ...names] = process.argv.slice(2);

/** A face as somebody has it, with the program of one album. */
interface Round {
  album: Album;
  face: Face;
  variant: string;
}

/** Pages at a time. */
const HANDS = 6;

const open = () =>
  chromium.launch({
    executablePath: program(),
    args: ["--no-sandbox", "--disable-gpu", "--no-first-run"],
  });

/** Walks the parts of a face: what its start shows, and what each entry of its main menu leads to. */
async function walk({ album, face, variant }: Round, only: string): Promise<Shown[]> {
  const browser = await open();
  const all: Shown[] = [];
  const { page, rest, again, close } = await startDevice(
    browser,
    join(out, album.name, "program"),
    face,
    variant,
  );
  try {
    const hand = face === "tv" ? remote(page, rest) : mouse(page, !!VARIANTS[variant]!.phone);
    const parts = await hand.parts();
    const known = { pressed: new Set(parts.map(({ key }) => key)), shapes: new Set<string>() };
    const presses = Math.ceil(Number(most) / (variant === "plain" ? 1 : 6));
    for (const first of [undefined, ...parts]) {
      const part = `${face}/${variant}/${first?.name ?? "Départ"}`;
      if (!part.startsWith(only)) continue;
      const from = performance.now();
      let n = 0;
      const keep = async (way: string, { lines }: Look) => {
        n++;
        const name = `${face}/${variant}: ${way}`;
        const picture = `${createHash("sha1").update(name).digest("hex").slice(0, 16)}.png`;
        await page.screenshot({ path: join(album.folder, picture) });
        all.push({ way: name, lines, picture });
      };
      const tell = (text: string) =>
        console.info(`${album.name} ${part}: ${text}, ${Math.round((performance.now() - from) / 1000)} s`);
      try {
        if (first) await again();
        await crawl(
          { hand, look: () => look(page), pass: rest.pass, again, keep },
          { first, known, presses },
        );
        tell(`${n} écrans`);
      } catch (e) {
        if (!browser.isConnected()) throw e;
        tell(`interrompu après ${n} écrans : ${(e as Error).message.split("\n")[0]}`);
        process.exitCode = 1;
      }
    }
    return all;
  } finally {
    await close();
    await browser.close();
  }
}

/** Walks all that `only` names, a beginning such as "tv/plain", with the programs of all albums side by side. */
async function tour(albums: Album[], only: string): Promise<void> {
  const rounds = Object.entries(VARIANTS).flatMap(([variant, { face: its }]) =>
    (["tv", "pc"] as const)
      .filter((face) => (its ?? face) === face)
      .map((face) => ({ face, variant, name: `${face}/${variant}` }))
      .filter(({ name }) => name.startsWith(only) || only.startsWith(`${name}/`))
      .flatMap((round) => albums.map((album) => ({ ...round, album }))),
  );
  async function go(): Promise<void> {
    for (let round = rounds.shift(); round; round = rounds.shift()) {
      const now = round;
      const walked = () => walk(now, only);
      // A machine without memory ends a browser.
      const shown = await walked()
        .catch(walked)
        .catch((e) => {
          console.error(`${now.name}: ${e.message.split("\n")[0]}`);
          process.exitCode = 1;
          return [];
        });
      now.album.screens.push(...shown);
    }
  }
  await Promise.all(Array.from({ length: HANDS }, go));
}

/** What the same tour has seen of a commit, it needn't see again. */
const albums = names.map((name): Album => {
  const folder = join(out, name, `${mark} ${most} ${only.replaceAll("/", " ")}`.trim());
  for (const old of readdirSync(join(out, name)))
    if (/^[0-9a-f]{12}\b/.test(old) && !old.startsWith(mark))
      rmSync(join(out, name, old), { recursive: true });
  mkdirSync(folder, { recursive: true });
  return { name, folder, screens: [] };
});
const listOf = ({ folder }: Album) => join(folder, "screens.json");
const known = albums.filter((album) => existsSync(listOf(album)));

for (const { name } of albums) furnish(join(out, name, "program"));
await tour(
  albums.filter((album) => !known.includes(album)),
  only,
);
const browser = await open();
try {
  for (const album of albums)
    if (known.includes(album)) album.screens = JSON.parse(readFileSync(listOf(album), "utf8"));
    else {
      album.screens.sort((a, b) => (a.way < b.way ? -1 : 1));
      if (!process.exitCode) writeFileSync(listOf(album), JSON.stringify(album.screens, null, 1));
    }
  const [now, was] = albums;
  console.info(`${now!.screens.length} écrans : ${now!.folder}`);
  if (was) {
    const file = join(out, "differences.html");
    console.info("");
    if (await compare(browser, was, now!, file)) console.info("Aucune différence.");
    else console.info(`\nEn images : ${file}`);
  }
} finally {
  await browser.close();
}
