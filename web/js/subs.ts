import { webReq } from "../common/sources/webreq";
import { blobText } from "./lib/decode";
import { langName, langOf } from "./lib/lang";
import { decimal } from "./lib/locale";
import { download, query, search } from "./lib/opensubs";
import { parseSubs, TEXT_SUB } from "./lib/subs";
import { connections, playing } from "./playing";
import { decPw, getTrk, opt, setTrk } from "./store";
import { type Reading, readTrack, type Track, tracksOf } from "./subs/inside";
import type { MenuItem } from "./types/ctx";
import type { Cue } from "./types/playback";
import { pop, toast, whileHere } from "./ui";
import { $ } from "./util";

export { type Reading, readTrack, type Track, tracksOf };

/*
 * Subtitles of the page's player: tracks inside a film, files, those of the stream itself, and the online search.
 * The first two are drawn here, over the picture; the web view draws those of the stream.
 */

type Choice = { kind: "emb"; i: number; lang: string } | { kind: "file" } | { kind: "hls" | "tt"; i: number };

let cues: Cue[] = [];
/** The cue last looked at. */
let at = -1;
/** Seconds; positive when the subtitles come later. */
let offset = 0;
let active: Choice | null = null;
/** A track that the host reads, while it is shown too. Whatever else is chosen ends it, and frees its connection. */
let reading: Reading | null = null;
/** The user wants none, until another title plays. */
let refused = false;
/** The wanted language was looked for in this title. */
let sought = false;
let embedded: Track[] | null = null;
let probed = "";
let probing: { url: string; answer: Promise<Track[]> } | null = null;

/** A track as a menu calls it. */
export const nameOf = (t: Track): string =>
  (langName(t.lang) || `Piste ${t.i + 1}`) + (t.title ? ` – ${t.title}` : "") + (t.forced ? " (forcés)" : "");

// The look

let sheet: CSSStyleSheet | undefined;

/** Brings the subtitles in line with the options, those that the web view draws too. */
export function style(): void {
  const size = opt("subSize");
  const color = opt("subColor");
  const back = { none: "transparent", solid: "#000", dark: "rgba(0, 0, 0, 0.62)" }[opt("subBg")];
  const el = $("#subs");
  el?.style.setProperty("--sub-size", String(size / 100));
  el?.style.setProperty("--sub-color", color);
  el?.style.setProperty("--sub-bg", back);
  el?.classList.toggle("top", opt("subPos") === "top");
  if (!sheet) {
    sheet = new CSSStyleSheet();
    sheet.insertRule("video::cue {}");
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  }
  const cue = (sheet.cssRules[0] as CSSStyleRule).style;
  cue.setProperty("color", color);
  cue.setProperty("background-color", back);
  cue.setProperty("font-size", `${Math.round((22 * size) / 100)}px`);
}

/** The lines of a cue with their italic, bold and underlined parts; any other sign is text. */
export function linesOf(text: string): HTMLElement[] {
  /** Tags that are open, the outermost first: a part may go on over several lines. */
  const open: string[] = [];
  return text.split("\n").map((row) => {
    const line = document.createElement("span");
    let at: HTMLElement = line;
    const into = (tag: string) => (at = at.appendChild(document.createElement(tag)));
    open.forEach(into);
    for (const part of row.split(/(<\/?[ibu]>)/i)) {
      const [, end, tag] = /^<(\/?)([ibu])>$/i.exec(part) ?? [];
      if (!tag) at.append(part);
      else if (!end) {
        open.push(tag);
        into(tag);
      } else if (open.pop()) at = at.parentElement!;
    }
    return line;
  });
}

let shown = "";

function show(text: string): void {
  if (text === shown) return;
  shown = text;
  const el = $("#subs");
  if (!el) return;
  el.hidden = !text;
  el.replaceChildren(...(text ? linesOf(text) : []));
}

/** The last cue that starts at or before `t`; -1 when none does. */
function find(t: number): number {
  let low = -1;
  for (let high = cues.length - 1; low < high; ) {
    const mid = (low + high + 1) >> 1;
    if (cues[mid]!.s <= t) low = mid;
    else high = mid - 1;
  }
  return low;
}

/** Draws what is said at this time of a film or episode. */
export function tick(time: number): void {
  reading?.at(time);
  // The clock of a channel says nothing of what is said there.
  if (!cues.length || playing.player.live) return;
  const t = time - offset;
  const cue = cues[at];
  const following = cues[at + 1];
  if (!cue || t < cue.s - 0.05 || (following && t >= following.s)) at = find(t);
  const now = cues[at];
  show(now && t >= now.s && t < now.e ? now.t : "");
}

// What is chosen

const textTracks = (): TextTrack[] =>
  [...playing.player.v.textTracks].filter((t) => t.kind === "subtitles" || t.kind === "captions");

function mark(): void {
  const button = $("#ccs");
  button?.classList.toggle("on", !!active);
  button?.setAttribute("aria-pressed", String(!!active));
}

function hideTracks(): void {
  for (const track of textTracks()) if (track.mode === "showing") track.mode = "disabled";
}

function noHls(): void {
  const { hls } = playing.player;
  if (hls && hls.subtitleTrack >= 0) hls.subtitleTrack = -1;
}

function remember(lang: string): void {
  const key = playing.player.item?.key;
  if (key && opt("rememberTracks")) setTrk(key, { s: lang });
}

function leave(): void {
  reading?.stop();
  reading = null;
}

function drop(): void {
  leave();
  cues = [];
  at = -1;
  active = null;
  show("");
  mark();
}

/** No subtitles: the user's own wish, or before another kind takes over. */
function off(wish = true): void {
  drop();
  for (const track of textTracks()) track.mode = "disabled";
  noHls();
  refused = wish;
  if (wish) remember("");
}

/** For another title, or none. */
export function reset(): void {
  drop();
  for (const track of textTracks()) track.mode = "disabled";
  embedded = probing = null;
  probed = "";
  offset = 0;
  refused = sought = false;
}

function setCues(list: Cue[], choice: Choice): void {
  if (active !== choice) {
    hideTracks();
    noHls();
    active = choice;
    refused = false;
    mark();
  }
  cues = list;
  at = -1;
  tick(playing.player.time());
}

// Tracks inside a film

const canProbe = (): boolean => {
  const { player } = playing;
  return !!globalThis.tx && !!player.item && !player.live && /^https?:/i.test(player.curUrl());
};

function probe(): Promise<Track[]> {
  const { player } = playing;
  const url = player.curUrl();
  if (embedded && probed === url) return Promise.resolve(embedded);
  if (!canProbe()) return Promise.resolve([]);
  if (probing?.url === url) return probing.answer;
  const ask = async (): Promise<Track[]> => {
    const found = await tracksOf(player);
    if (player.curUrl() !== url) return [];
    probing = null;
    if (!found) return [];
    probed = url;
    embedded = found;
    return found;
  };
  const answer = ask();
  probing = { url, answer };
  return answer;
}

function pickEmbedded(track: Track): void {
  const { player } = playing;
  if (!TEXT_SUB.has(track.codec))
    return toast("Ce sous-titre est une image (DVD/Blu-ray) : non pris en charge", "warn");
  if (!connections.free())
    toast("Limite de connexions : l'extraction des sous-titres utilise une connexion du fournisseur", "warn");
  toast("Extraction des sous-titres…");
  leave();
  const choice: Choice = { kind: "emb", i: track.i, lang: langOf(track.lang) };
  reading = readTrack(player.curUrl(), track.i, player.time(), {
    lines: (list) => setCues(list, choice),
    none(why) {
      reading = null;
      if (why) toast(`Sous-titres indisponibles : ${why.message}`, "err");
      else toast("Aucune réplique trouvée dans cette piste", "warn");
    },
  });
}

/** Some subtitles exist, or may be found. */
export const available = (): boolean =>
  cues.length > 0 ||
  !!embedded?.length ||
  !!playing.player.hls?.subtitleTracks?.length ||
  textTracks().length > 0 ||
  canProbe();

function onTracks(): void {
  const button = $("#ccs");
  if (button) button.hidden = !available();
}

/** Chooses the language that the user wants, once the title is known. */
export async function onMeta(): Promise<void> {
  const { player } = playing;
  const { item } = player;
  // Each connection of a stream begins with its own choice.
  if (active?.kind === "hls" && player.hls) player.hls.subtitleTrack = active.i;
  else if (active && active.kind !== "tt") noHls();
  if (!item || active || reading) return;
  const remembered = opt("rememberTracks") && item.key ? getTrk(item.key)?.s : undefined;
  const auto = opt("subAuto");
  const wanted = refused ? "" : (remembered ?? (auto === "off" ? "" : auto));
  if (!wanted) {
    if (player.live && !refused) return;
    hideTracks();
    noHls();
    return;
  }
  // Each jump brings the title's details anew. Nobody asked for them now: they may not cost the film its own connection.
  if (player.live || sought || !connections.second()) return;
  sought = true;
  const tracks = (await probe()).filter((t) => TEXT_SUB.has(t.codec));
  const spoken = tracks.filter((t) => langOf(t.lang) === langOf(wanted));
  const found =
    wanted === "forced" ? tracks.find((t) => t.forced) : (spoken.find((t) => !t.forced) ?? spoken[0]);
  if (found && !active && !refused && !reading && player.item === item) pickEmbedded(found);
}

// Files and the online search

/** A subtitle file that the user gave, or the text of one. */
export async function loadFile(file: { name: string; text(): Promise<string> }): Promise<void> {
  try {
    const text = await (file instanceof Blob ? blobText(file) : file.text());
    // Some files have lines added at their end, and `find` wants them in the order of time.
    const list = parseSubs(text).sort((a, b) => a.s - b.s);
    if (!list.length) return toast("Fichier de sous-titres illisible", "err");
    leave();
    setCues(list, { kind: "file" });
    toast(`Sous-titres chargés : ${file.name}`, "ok");
  } catch {
    toast("Fichier illisible", "err");
  }
}

function pickFile(): void {
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    accept: ".srt,.vtt,.ass,.ssa,.txt",
  });
  input.onchange = () => input.files?.[0] && void loadFile(input.files[0]);
  input.click();
}

/** The user's key of the online search, in the clear. */
const searchKey = (): string => decPw(opt("osKey")).trim();

async function online(anchor?: Element): Promise<void> {
  const { player } = playing;
  const { item } = player;
  const key = searchKey();
  if (!key)
    return toast(
      "Collez d'abord votre clé API OpenSubtitles dans Réglages › Lecture, avancé (gratuite sur opensubtitles.com)",
      "warn",
      { ms: 8000 },
    );
  if (!item) return;
  const failed = (e: unknown) => toast((e as Error).message, "err");
  const q = query(item.name, item.name);
  const auto = opt("subAuto");
  const lang = auto && auto !== "off" && auto !== "forced" ? auto : document.documentElement.lang || "fr";
  toast("Recherche des sous-titres…");
  const isHere = whileHere();
  try {
    const hits = await search(webReq, key, q, lang);
    if (player.item !== item) return;
    if (!hits.length) return toast(`Aucun sous-titre trouvé pour « ${q.query} »`, "warn");
    if (!isHere()) return;
    const episode = q.season ? ` S${q.season}E${q.episode}` : "";
    const load = (id: number, label: string) => async () => {
      try {
        const text = await download(webReq, key, id);
        const name = `${label.replace(/\.srt$/i, "")}.srt`;
        if (player.item === item) await loadFile({ name, text: async () => text });
      } catch (e) {
        failed(e);
      }
    };
    pop(
      [
        { hdr: `OpenSubtitles · ${q.query}${episode}` },
        ...hits.map((h) => ({
          label: `${h.lang.toUpperCase()} · ${h.label}${h.hi ? " (SME)" : ""} · ${h.n} ↓`,
          fn: load(h.id, h.label),
        })),
      ],
      anchor && { anchor },
    );
  } catch (e) {
    failed(e);
  }
}

// The menu

const seconds = (): string => decimal(offset).replace("-", "−");

function shift(by: number): void {
  offset = by ? Math.round((offset + by) * 10) / 10 : 0;
  at = -1;
  tick(playing.player.time());
  if (by) toast(`Décalage : ${seconds()} s`);
}

function hlsEntries(): MenuItem[] {
  const { hls } = playing.player;
  return (hls?.subtitleTracks ?? []).map((t, i) => ({
    label: t.name || t.lang || `Piste ${i + 1}`,
    on: active?.kind === "hls" && active.i === i,
    fn() {
      off(false);
      hls!.subtitleDisplay = true;
      hls!.subtitleTrack = i;
      active = { kind: "hls", i };
      mark();
    },
  }));
}

function textEntries(): MenuItem[] {
  // The HLS player shows its own subtitles through tracks of the element.
  const own = new Set(playing.player.hls?.subtitleTracks?.map((t) => t.name));
  const tracks = textTracks().filter((t) => t.kind === "captions" || !own.has(t.label));
  return tracks.map((t, i) => {
    const captions = /cc|608|708/i.test(t.label || t.id);
    return {
      label: (t.label || t.language.toUpperCase() || `Sous-titres ${i + 1}`) + (captions ? " (CC)" : ""),
      on: t.mode === "showing",
      fn() {
        off(false);
        t.mode = "showing";
        active = { kind: "tt", i };
        mark();
      },
    };
  });
}

export async function menu(anchor?: Element): Promise<void> {
  const { player } = playing;
  if (canProbe() && probed !== player.curUrl()) {
    toast("Recherche des sous-titres…");
    const { item } = player;
    const isHere = whileHere();
    await probe();
    if (player.item !== item || !isHere()) return;
  }
  const inside = (embedded ?? []).map((t) => ({
    label: nameOf(t) + (TEXT_SUB.has(t.codec) ? "" : " (image)"),
    on: active?.kind === "emb" && active.i === t.i,
    fn() {
      refused = false;
      remember(langOf(t.lang));
      pickEmbedded(t);
    },
  }));
  const tracks = [...inside, ...hlsEntries(), ...textEntries()];
  const items: MenuItem[] = [
    { hdr: "Sous-titres" },
    { label: "Désactivés", on: !active, fn: () => off() },
    ...(tracks.length ? tracks : [{ label: "Aucune piste détectée" }]),
    { sep: true },
    { label: "Charger un fichier (.srt, .vtt, .ass)…", icon: "folder", fn: pickFile },
  ];
  if (player.item && !player.live)
    items.push({
      label: "Rechercher en ligne (OpenSubtitles)…",
      icon: "search",
      fn: () => void online(anchor),
    });
  if (cues.length)
    items.push(
      { hdr: `Décalage : ${offset >= 0 ? "+" : ""}${seconds()} s` },
      { label: "Plus tôt (−0,5 s)", fn: () => shift(-0.5) },
      { label: "Plus tard (+0,5 s)", fn: () => shift(0.5) },
      { label: "Réinitialiser le décalage", fn: () => shift(0) },
    );
  pop(items, anchor && { anchor });
}

export function init(): void {
  style();
  playing.player.on("tracks", onTracks).on("meta", () => void onMeta());
}
