/*
 * Describes the menus of the player's controls as tables and carries out the shift of the sound.
 * Ticks, conditions and changing lines are functions, so they are asked again at each opening,
 * while the tables are made once. The four exported functions at the end open a table on the
 * button that was pressed. The largest table takes that button as its subject, so that a line can
 * open another menu in the same place.
 */
import { decimal } from "../../lib/locale";
import { opt, setOpt, setTrk } from "../../store";
import type { MenuItem } from "../../types/ctx";
import { toast } from "../../ui";
import { $, speedText } from "../../util";
import { later } from "../ctx";
import { type MenuRow, openMenu } from "../menu";
import { castMenu, screenshot, setMini } from "../outside";
import { play } from "../play";
import { sleepMenu } from "../sleep";
import { isLive, st } from "../state";
import { player, resync, setSpeed, togglePip, V } from "../video";

/* The menus of the player's controls. Each hangs on the button that opened it. */

// Sound

/** Shifts the sound of a film by so many ms; 0 puts it back. */
export function adj(ms: number): void {
  // A step is relative and 0 is absolute: from −100 ms, `adj(100)` asks for 0, and `adj(0)` does
  // so from anywhere.
  const delay = ms ? player.audioDelay() + ms : 0;
  if (!player.setAudioDelay(delay)) return toast("Réglage disponible pour les films", "warn");
  // What the player now holds is announced and stored, not what was asked.
  const d = player.audioDelay();
  toast(d > 0 ? `Son retardé de ${d} ms` : d < 0 ? `Son avancé de ${-d} ms` : "Son synchronisé", "ok");
  const key = player.item?.key;
  // A `d` of 0 is stored too, so a reset is remembered as well.
  if (key && opt("rememberTracks")) setTrk(key, { d });
}

/**
 * True for whatever is loaded and not live, so it covers more than films in the strict sense.
 */
const isFilm = (): boolean => !!player.item && !player.live;

const delay = (): string => {
  // A shift of 0 is falsy and reads as « aucun décalage ».
  const d = player.audioDelay();
  return `Synchronisation : ${d ? `${d} ms` : "aucun décalage"}`;
};

const tracks = (): MenuItem[] =>
  player.audioTracks().map((t) => ({
    label: t.label,
    on: t.on,
    fn() {
      player.setAudio(t.i);
      const key = player.item?.key;
      // Remembered by language, since an index says nothing about another set of tracks. Without a
      // language the choice holds but isn't stored.
      if (key && t.lang && opt("rememberTracks")) setTrk(key, { a: t.lang });
    },
  }));

/**
 * Each line about the shift has its own `isFilm` test, so a live channel keeps only the part about
 * the tracks. The length of the track list serves as a condition: 0 drops the header.
 */
const AUDIO: readonly MenuRow[] = [
  { when: isFilm, hdr: delay },
  { when: isFilm, label: "Son plus tôt (−100 ms)", run: () => adj(-100) },
  { when: isFilm, label: "Son plus tard (+100 ms)", run: () => adj(100) },
  { when: isFilm, label: "Réinitialiser", run: () => adj(0) },
  { when: isFilm, label: "Resynchroniser (relancer ici)", icon: "refresh", run: resync },
  { when: () => player.audioTracks().length, hdr: "Piste audio" },
  { each: tracks },
];

// Picture

const autoQuality = (): boolean => !player.hls || player.hls.autoLevelEnabled;

function levels(): MenuItem[] {
  // The position is noted before the sort, because `setQuality` and `currentLevel` count in the
  // player's own order.
  const rows = player.levels.map((l, i) => ({
    i,
    height: l.height || 0,
    bitrate: l.bitrate || 0,
    label: [l.height && `${l.height}p`, l.bitrate && `${decimal(l.bitrate / 1e6)} Mb/s`]
      .filter(Boolean)
      .join(" · "),
  }));
  // By height, then by bitrate, both falling; a level without either value sinks to the end.
  rows.sort((a, b) => b.height - a.height || b.bitrate - a.bitrate);
  return rows.map(({ i, label }) => ({
    label: label || `Niveau ${i + 1}`,
    on: !autoQuality() && player.hls?.currentLevel === i,
    fn: () => player.setQuality(i),
  }));
}

const QUALITY: readonly MenuRow[] = [
  { hdr: "Qualité" },
  { label: "Automatique", on: autoQuality, run: () => player.setQuality("auto") },
  { each: levels },
];

const SPEED: readonly MenuRow[] = [
  { hdr: "Vitesse" },
  ...[0.5, 0.75, 1, 1.25, 1.5, 2].map((rate) => ({
    label: rate === 1 ? "Normale" : speedText(rate),
    // A function, so that the tick follows the present rate and not the one at load. A rate of 0
    // counts as 1.
    on: () => rate === (V.playbackRate || 1),
    run: () => setSpeed(rate),
  })),
];

// Everything else

const aspect = (value: "fit" | "fill" | "stretch" | "zoom", label: string): MenuRow<Element> => ({
  label,
  on: () => opt("aspect") === value,
  run: () => setOpt("aspect", value),
});

const sound = (value: "off" | "on" | "night" | "voice", label: string): MenuRow<Element> => ({
  label,
  on: () => opt("normalize") === value,
  run() {
    // The option comes first, as `applyVolFx` receives no value of its own.
    void setOpt("normalize", value);
    player.applyVolFx();
  },
});

/** Buttons that are away for another reason than too little room. */
const useless = (id: string): boolean =>
  (id === "csp" && player.live) ||
  (id === "cpi" && (!!player.item?.radio || !document.pictureInPictureEnabled));

/** A button that has no room on a small picture has its place here. */
const crowded = (
  id: string,
  label: string,
  icon: IconName,
  open: (anchor: Element) => void,
): MenuRow<Element> => ({
  when() {
    const button = $(`#${id}`);
    // `offsetParent` is `null` for a button that isn't displayed, even when an element around it
    // is what hides it. One that carries `hidden` is away on purpose and isn't offered here.
    return button && !button.hidden && !button.offsetParent && !useless(id);
  },
  label,
  icon,
  run: open,
});

/**
 * The subject is the pressed button, and `run` receives it: the menus for sound, quality, speed
 * and sleep open on it, their own buttons being out of sight or absent from the bar.
 */
const MORE: readonly MenuRow<Element>[] = [
  { hdr: "Format de l'image" },
  aspect("fit", "Ajuster"),
  aspect("fill", "Remplir (recadrer)"),
  aspect("stretch", "Étirer"),
  aspect("zoom", "Zoom 115 %"),
  { sep: true },
  { hdr: "Son" },
  sound("off", "Volume normal"),
  sound("on", "Volume égalisé"),
  sound("night", "Mode nuit (sons forts atténués)"),
  sound("voice", "Dialogues renforcés"),
  { sep: true },
  {
    when: () => globalThis.appx?.popout && player.item,
    label: "Détacher sur un autre écran",
    icon: "monitor",
    // `later.popOut` is looked up at the click, not when this table is made.
    run: () => later.popOut(),
  },
  crowded("cau", "Piste audio et synchronisation…", "phones", audioMenu),
  crowded("cq", "Qualité…", "gauge", qualityMenu),
  crowded("csp", "Vitesse…", "clock", speedMenu),
  crowded("prv", "Chaîne précédente", "back", () => st.prevCh && void play(st.prevCh)),
  crowded("cpi", "Image dans l'image", "pip", () => void togglePip()),
  { label: "Minuteur de veille…", icon: "moon", run: sleepMenu },
  { label: "Capture d'écran", icon: "camera", run: screenshot },
  { when: () => globalThis.appx?.mini, label: "Mini-lecteur", icon: "mini", run: () => setMini(true) },
  {
    when: () => player.live && st.cur && isLive(st.cur),
    label: "Ajouter à la multi-vue",
    icon: "layout",
    run: () => later.addToMultiview(st.cur!),
  },
  {
    // An item whose address begins with this origin's own `/rec?` isn't offered to another device.
    when: () => player.item && !player.item.url.startsWith(`${location.origin}/rec?`),
    label: "Continuer sur un autre appareil Vyn TV…",
    icon: "phone",
    run: (anchor) => later.handoffMenu(anchor),
  },
  { label: "Envoyer vers un appareil (Chromecast)…", icon: "cast", run: castMenu },
];

/**
 * As a function declaration it is hoisted, so the table above can already name it.
 */
export function audioMenu(anchor: Element): void {
  openMenu(AUDIO, undefined, { anchor });
}
export function qualityMenu(anchor: Element): void {
  openMenu(QUALITY, undefined, { anchor });
}
export function speedMenu(anchor: Element): void {
  openMenu(SPEED, undefined, { anchor });
}
/**
 * The button is passed twice: as the subject that the rows receive and as the place where the menu
 * opens.
 */
export const moreMenu = (anchor: Element): void => openMenu(MORE, anchor, { anchor });
