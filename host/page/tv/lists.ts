import type { PlayerRequest, PlayItem, ZapEntry } from "../../../web/js/types/playback";
import { html } from "../../../web/js/util";
import { logo, say, side } from "./osd";
import { player, root } from "./stage";

/** The channels that the user zaps through. */
export function channels(list: readonly ZapEntry[], at: number, zapTo: (i: number) => void): void {
  side.open({
    title: "Chaînes",
    count: list.length,
    at,
    row(i) {
      const c = list[i]!;
      const now = globalThis.__andInfo?.(c.id)?.nt;
      return {
        line: html`<em>${c.num}</em>${logo(c)}<span><b>${c.name}</b>${now && html`<small>${now}</small>`}</span>`,
        run: () => i !== at && zapTo(i),
      };
    },
  });
}

/** What was on, is on and comes. A choice plays it again, or has it recorded. */
export function programme({ id, name }: PlayItem): void {
  const lines = globalThis.__andGuide?.(id) ?? [];
  if (!lines.length) {
    say("Pas de programme pour cette chaîne");
    return;
  }
  side.open({
    title: name,
    count: lines.length,
    at: Math.max(
      0,
      lines.findIndex((l) => l.startsWith("▶")),
    ),
    row(i) {
      const [when, title = ""] = lines[i]!.split(/ {3}(.*)/s);
      return {
        line: html`<span><small>${when}</small><b>${title}</b></span>`,
        run: () => say(globalThis.__andGuidePick?.(id, i) ?? ""),
      };
    },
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

export const subtitles = () => player.hls?.subtitleTracks ?? [];

/** -1: none. */
export function subtitle(i: number): void {
  if (!player.hls) return;
  player.hls.subtitleDisplay = i >= 0;
  player.hls.subtitleTrack = i;
}

interface Choice {
  text: string;
  on?: boolean;
  /** Absent in a heading. */
  run?(): void;
}

function choices(request: PlayerRequest): Choice[] {
  const audio = player.audioTracks();
  const subs = subtitles();
  const shown = player.hls?.subtitleTrack ?? -1;
  return [
    ...(audio.length ? [{ text: "Langue" }] : []),
    ...audio.map((t) => ({ text: t.label, on: t.on, run: () => player.setAudio(t.i) })),
    ...(subs.length
      ? [{ text: "Sous-titres" }, { text: "Aucun", on: shown < 0, run: () => subtitle(-1) }]
      : []),
    ...subs.map((t, i) => ({ text: t.name || t.lang || "", on: i === shown, run: () => subtitle(i) })),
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
  ];
}

/** Languages, subtitles, sound and shape of what plays. */
export function options(request: PlayerRequest): void {
  side.open({
    title: "Son et image",
    count: choices(request).length,
    at: 1,
    stays: true,
    row(i) {
      const { text, on, run } = choices(request)[i] ?? { text: "" };
      return { line: html`<span><b>${text}</b></span>${on && html`<i>✓</i>`}`, run };
    },
  });
}
