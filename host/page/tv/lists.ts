import type { AudioTrackEntry } from "../../../web/js/player";
import { opt, setTrk } from "../../../web/js/store";
import type { PlayerRequest, PlayItem } from "../../../web/js/types/playback";
import { html, nameLine } from "../../../web/js/util";
import { logo, say, side } from "./osd";
import { player, root } from "./stage";
import type { Choice } from "./subs";
import * as subs from "./subs";
import { keyOf, type Title } from "./title";

/** The channels that the viewer zaps through. */
export function channels({ asked, at }: Title, zapTo: (i: number) => void): void {
  const { list, showNum } = asked;
  // One that another device sent stands alone.
  if (list.length < 2) return;
  side.open({
    title: "Chaînes",
    count: list.length,
    at,
    row(i) {
      const c = list[i]!;
      const now = globalThis.__andInfo?.(c.id)?.nt;
      return {
        line: html`<em>${showNum && c.num}</em>${logo(c)}<span translate="no"><b class="nl">${
          globalThis.__andRecOn?.(c.id) && html`<i class="recdot"></i>`
        }${nameLine(c.name)}</b>${now && html`<small>${now}</small>`}</span>`,
        run: () => i !== at && zapTo(i),
      };
    },
  });
}

/** What was on, is on and comes. A choice plays it again, or offers what can be done. `at`: the place selected first. */
export function programme(item: PlayItem, at = -1): void {
  const { id, name } = item;
  const lines = globalThis.__andGuide?.(id) ?? [];
  if (!lines.length) {
    say("Pas de programme pour cette chaîne");
    return;
  }
  side.open({
    title: html`<b translate="no" class="nl">${nameLine(name)}</b>`,
    count: lines.length,
    at: at < 0 ? lines.findIndex((l) => l.startsWith("▶")) : at,
    row(i) {
      const [when, title = ""] = lines[i]!.split(/ {3}(.*)/s);
      return {
        line: html`<span><small>${when}</small><b translate="no">${title}</b></span>`,
        run() {
          const menu = globalThis.__andGuideMenu?.(id, i);
          if (menu) return offer(menu, () => programme(item, i));
          const answer = globalThis.__andGuidePick?.(id, i);
          say(answer || (/^[▶⟲]/.test(when!) ? "" : "Cette émission n'a pas encore commencé"));
        },
      };
    },
  });
}

/** What can be done with a programme to come. */
function offer(
  { title, at, acts }: NonNullable<ReturnType<typeof globalThis.__andGuideMenu>>,
  from: () => void,
): void {
  side.open({
    ...{ title: html`<span translate="no">${title}</span>`, at, count: acts.length, from },
    row(i) {
      const { l, d, run } = acts[i]!;
      return { line: html`<span><b>${l}</b>${d && html`<small>${d}</small>`}</span>`, run };
    },
  });
}

/** A menu that stays open, so that one hears and sees what a choice does. */
function menu(title: string, choices: () => Choice[]): void {
  side.open({
    title,
    get count() {
      return choices().length;
    },
    at: choices().findIndex((c) => c.on),
    stays: true,
    row(i) {
      const { text, on, run } = choices()[i] ?? { text: "" };
      return { name: text, line: html`<span><b>${text}</b></span>${on && html`<i>✓</i>`}`, run };
    },
  });
}

const SIZES = [75, 100, 125, 150, 200];

function resize(request: PlayerRequest, v: number): void {
  request.subSize = v;
  globalThis.__andPl?.({ t: "opt", k: "subSize", v });
  scaleSubtitles(v);
}

export const scaleSubtitles = (percent: number): void =>
  root.style.setProperty("--subs", String((percent || 100) / 100));

/** A track that the viewer chose: the next episode begins with the same. */
function speak(item: PlayItem, { i, lang }: AudioTrackEntry): void {
  player.setAudio(i);
  if (lang && opt("rememberTracks")) setTrk(keyOf(item), { a: lang });
}

/** The languages that a title speaks and writes. */
export function languages({ asked: request, item }: Title): void {
  menu("Langues", () => {
    const audio = player.audioTracks();
    const written = subs.choices(request);
    return [
      ...(audio.length ? [{ text: "Son" }] : []),
      ...audio.map((t) => ({ text: t.label, on: t.on, run: () => speak(item, t) })),
      ...written,
      ...(written.length > 2 ? [{ text: "Taille des sous-titres" }] : []),
      ...(written.length > 2
        ? SIZES.map((v) => ({ text: `${v} %`, on: request.subSize === v, run: () => resize(request, v) }))
        : []),
    ];
  });
  void subs.findTracks();
}

/** Where the title can go on. The page tells how that went. */
export function devices(names: readonly string[]): void {
  side.open({
    title: "Continuer sur…",
    count: names.length,
    at: 0,
    row: (i) => ({
      line: html`<span><b translate="no">${names[i]}</b></span>`,
      run: () => globalThis.__handoffSend?.(i, Math.floor(player.time())),
    }),
  });
}

const SOUNDS = [
  ["off", "Normal"],
  ["on", "Volume égalisé"],
  ["night", "Nuit : sons forts adoucis"],
  ["voice", "Dialogues renforcés"],
] as const;
const SHAPES = [
  ["contain", "Image entière"],
  ["cover", "Remplir l'écran"],
  ["fill", "Étirer"],
] as const;
let shape: string = "contain";

/** How a title sounds and fills the screen. */
export function looks(request: PlayerRequest): void {
  menu("Son et image", () => [
    { text: "Son" },
    ...SOUNDS.map(([v, text]) => ({
      text,
      on: request.normalize === v,
      run() {
        request.normalize = v;
        globalThis.__andPl?.({ t: "opt", k: "normalize", v });
        player.applyVolFx();
      },
    })),
    { text: "Image" },
    ...SHAPES.map(([v, text]) => ({
      text,
      on: shape === v,
      run() {
        shape = v;
        root.style.setProperty("--shape", v);
      },
    })),
  ]);
}
