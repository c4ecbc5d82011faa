import { download, type SubtitleRequest, search } from "../../../web/js/lib/opensubs";
import { parseSubs, TEXT_SUB } from "../../../web/js/lib/subs";
import { linesOf, nameOf, type Reading, readTrack, type Track, tracksOf } from "../../../web/js/subs";
import type { Cue, PlayerRequest, PlayItem } from "../../../web/js/types/playback";
import { html } from "../../../web/js/util";
import { say, side, spoken } from "./osd";
import { full, on, player } from "./stage";

/*
 * Subtitles. The host's engine reads those inside a file, the browser draws those of a stream, and more are found
 * online with the user's own key.
 */

/** One line of a menu; a heading when it does nothing. */
export interface Choice {
  text: string;
  on?: boolean;
  run?(): void;
}

let cues: Cue[] = [];
let shown: Cue | undefined;
/** Where the cues come from: a track of the file, or the online search; "" for nowhere. */
let chosen = "";
/** The track of the file that is being read. */
let reading: Reading | undefined;
/** Raised by every choice: what was on its way comes too late. */
let turn = 0;
/** Text tracks of the file; absent until someone has looked. */
let inside: Track[] | undefined;
let looking: Promise<void> | undefined;

/** The track that was chosen in the stream, -1 for none: each connection begins with a choice of its own. */
let inStream: number | undefined;
on("tracks", () => {
  if (full() && player.hls && inStream !== undefined) player.hls.subtitleTrack = inStream;
});

/** Another title plays. */
export function reset(): void {
  inside = looking = undefined;
  none();
  inStream = undefined;
}

/** The track that the browser draws; -1 for none. */
const drawn = () => player.hls?.subtitleTrack ?? -1;

function none(stream = -1): void {
  turn++;
  reading?.stop();
  reading = undefined;
  chosen = "";
  cues = [];
  tick();
  inStream = stream;
  if (player.hls) player.hls.subtitleTrack = stream;
}

/** Draws what is said now. */
export function tick(): void {
  const t = player.time();
  reading?.at(t);
  const now = cues.find((c) => t >= c.s && t < c.e);
  if (now === shown) return;
  shown = now;
  spoken.replaceChildren(...(now ? linesOf(now.t) : []));
}

/** Finds out what is in the file. It costs a short connection to the provider, unless the engine plays it. */
export async function findTracks(): Promise<void> {
  const { item } = player;
  if (item && !item.live && !player.hls) await (looking ??= read(item));
}

async function read(item: PlayItem): Promise<void> {
  const found = await tracksOf(player);
  if (player.item !== item) return;
  if (!found) looking = undefined;
  inside = found?.filter((t) => TEXT_SUB.has(t.codec));
  side.draw();
}

/** Shows subtitles that come as a text, unless the user has chosen others meanwhile. */
async function load(mark: string, text: () => Promise<string>): Promise<void> {
  none();
  chosen = mark;
  const mine = turn;
  const current = () => mine === turn;
  try {
    const list = parseSubs(await text());
    if (!current()) return;
    if (!list.length) throw new Error("aucune réplique trouvée");
    cues = list;
    tick();
  } catch (e) {
    if (current()) failed(e as Error);
  }
}

function failed({ message }: Error): void {
  chosen = "";
  say(`Sous-titres indisponibles : ${message}`, 6000);
  side.draw();
}

/** A file that a phone sent for the title that plays. */
export async function fromPhone(name: string, text: string): Promise<void> {
  if (!player.item) return;
  await load("phone", async () => text);
  if (chosen === "phone") say(`Sous-titres chargés : ${name}`);
}

function fromFile({ i }: Track): void {
  none();
  chosen = `file${i}`;
  reading = readTrack(player.curUrl(), i, player.time(), {
    lines(list) {
      cues = list;
      tick();
    },
    none(why = new Error("aucune réplique trouvée")) {
      reading = undefined;
      failed(why);
    },
  });
}

const request: SubtitleRequest = (method, url, headers, body) =>
  globalThis.appx!.webReq!({ method, url, headers, body });

async function online({ item: { osq }, osKey, osLang }: PlayerRequest): Promise<void> {
  const { item } = player;
  const [mine, under] = [turn, side.list];
  say("Recherche des sous-titres…");
  try {
    const hits = await search(request, osKey, osq!, osLang);
    if (player.item !== item) return;
    if (!hits.length) return say(`Aucun sous-titre trouvé pour « ${osq!.query} »`);
    // The viewer has chosen others meanwhile, or is in another list.
    if (mine !== turn || (side.list && side.list !== under)) return;
    side.open({
      title: "Sous-titres en ligne",
      count: hits.length,
      at: 0,
      row(i) {
        const { id, lang, label, hi } = hits[i]!;
        return {
          line: html`<em>${lang.toUpperCase()}</em><span><b translate="no">${label}</b>${hi && html`<small>Sourds et malentendants</small>`}</span>`,
          run: () => void load(`web${id}`, () => download(request, osKey, id)),
        };
      },
    });
  } catch (e) {
    say((e as Error).message, 6000);
  }
}

/** French subtitles, for a version that is of use with them only. */
export async function french(): Promise<void> {
  const { hls } = player;
  const mine = turn;
  const i = hls?.subtitleTracks.findIndex((t) => /^fr/i.test(t.lang ?? "")) ?? -1;
  if (i >= 0) return none(i);
  // Nobody asked for them now: they may not cost the film its own connection.
  if (!((globalThis.__andLeft?.() ?? 0) > 0)) return;
  await findTracks();
  const ours = inside?.filter((t) => /^fr/i.test(t.lang)) ?? [];
  const best = ours.find((t) => !t.forced) ?? ours[0];
  if (best && mine === turn) fromFile(best);
}

export function choices(asked: PlayerRequest): Choice[] {
  const canSearch = asked.osKey && asked.item.osq && globalThis.appx?.webReq;
  return [
    { text: "Sous-titres" },
    { text: "Aucun", on: !chosen && drawn() < 0, run: () => none() },
    ...(player.hls?.subtitleTracks ?? []).map((t, i) => ({
      text: t.name || t.lang || `Piste ${i + 1}`,
      on: drawn() === i,
      run: () => none(i),
    })),
    ...(inside ?? []).map((t) => ({
      text: nameOf(t),
      on: chosen === `file${t.i}`,
      run() {
        if ((globalThis.__andLeft?.() ?? 1) < 1)
          say(
            "Limite de connexions : l'extraction des sous-titres utilise une connexion du fournisseur",
            6000,
          );
        fromFile(t);
      },
    })),
    ...(canSearch
      ? [{ text: "Chercher en ligne…", on: chosen.startsWith("web"), run: () => void online(asked) }]
      : []),
  ];
}
