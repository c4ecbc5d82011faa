/*
 * Puts a control bar over the picture and a row of buttons under a live channel, and ties both to
 * the player. Clicks, drags and the wheel call the player or change the `V` element; the resulting
 * events come back through `updCtl`, `keepVolume` or `drawSeek`, which redraw from the current
 * state. `dragging` keeps those redraws off the seek bar while the user holds it, and `tap`
 * carries what a finger found on landing over to the click that follows. `init` has to insert the
 * markup first, since the other functions look elements up by id and assume they exist. The
 * channel buttons are drawn apart, by `tools`.
 */
import { hear } from "../changes";
import { openGuide } from "../epgui";
import { opt, setOpts } from "../store";
import * as Subs from "../subs";
import type { CatalogItem } from "../types/catalog";
import { popOpen } from "../ui";
import { $, draw, fmtT, html, hydrate, ic, insert, type Markup, nameLine, speedText, update } from "../util";
import { connFree, secondConn } from "./connections";
import { later } from "./ctx";
import { type Said, said } from "./menu";
import { audioMenu, moreMenu, qualityMenu, speedMenu } from "./menus/player";
import { flashOsd, hideOsd } from "./osd";
import { extOpen, setMini } from "./outside";
import { closePl, outsideUrl, play } from "./play";
import { fading, sleepMenu } from "./sleep";
import { isLive, name, st } from "./state";
import { player, reconnect, setVolume, stage, toggleFs, togglePip, togglePlay, V } from "./video";

/* The controls over the picture, the gestures on it, and the buttons under a channel. */

const el = (id: string): HTMLElement => $(`#${id}`, stage)!;
const input = (id: string) => el(id) as HTMLInputElement;

/**
 * The name of the drawn icon is kept in `data-i`, so the frequent calls from `updCtl` leave an
 * unchanged button alone. A new size with the same name is therefore not drawn.
 */
function setIcon(id: string, icon: string, size = 20): void {
  const button = el(id);
  if (button.dataset["i"] === icon) return;
  button.dataset["i"] = icon;
  draw(button, ic(icon, size));
}

function setLabel(id: string, text: string | Markup): void {
  update($("span", el(id))!, html`${text}`);
}

/** Moves a slider. Its filled part is drawn by the style sheet, from `--p`. */
function setRange(id: string, value: number, max: number): void {
  const range = input(id);
  // Setting the value from code fires no `input` event, so a redraw can't be taken for a drag. The
  // value is rounded but `--p` is not: 333.4 of 1000 gives "333" and "0.3334".
  range.value = String(Math.round(value));
  range.style.setProperty("--p", (value / max).toFixed(4));
}

const skip = (): number => opt("skip");

// The seek bar

/** The user is moving it. */
let dragging = false;

/**
 * A film needs a known duration; a live stream needs both the option and a window to move in.
 * Otherwise `updCtl` disables the bar.
 */
const seekable = (): boolean =>
  !!player.item && (player.live ? opt("liveSeek") && !!player.liveWindow() : player.duration() > 0);

/** Share of the bar, 0 to 1, as the user holds it. */
const held = (): number => Number(input("sk").value) / 1000;

/** Where a film or a live stream is, in words. The bar says the same to those who don't see it. */
function setTime(t: number, d: number): void {
  // Both values are on the same scale, and equal ones mean live without delay. A live stream with
  // `t` 100 and `d` 130 reads as minus 30 seconds; with both at 130 the visible text is empty and
  // only "Direct" is spoken.
  const late = player.live && t < d;
  const text = late ? `−${fmtT(d - t)}` : player.live ? "" : d ? `${fmtT(t)} / ${fmtT(d)}` : fmtT(t);
  const said = late ? `${fmtT(d - t)} de retard` : text.replace("/", "sur") || "Direct";
  const sk = input("sk");
  // The spoken text changes whenever the visible one does, so comparing it alone is enough to skip
  // both writes.
  if (sk.ariaValueText === said) return;
  sk.ariaValueText = said;
  el("tm").textContent = text;
}

/** Brings the seek bar and the time in line with the player. */
function drawSeek(): void {
  // Playback goes on during a drag, and its time events would pull the slider away from the user.
  if (dragging || !player.item) return;
  if (!player.live) {
    const d = player.duration();
    const t = player.time();
    setRange("sk", d ? (t / d) * 1000 : 0, 1000);
    return setTime(t, d);
  }
  const w = opt("liveSeek") ? player.liveWindow() : null;
  // A window of 3 seconds or less is too short to move in: the time reads as live and the slider
  // stays where it was.
  if (!w || w.end - w.start <= 3) return setTime(0, 0);
  setRange("sk", ((w.cur - w.start) / (w.end - w.start)) * 1000, 1000);
  // Up to 4 seconds from the end count as live. With the end at 600, a position of 597 shows no
  // delay, while 590 shows 10 seconds.
  setTime(w.end - w.cur > 4 ? w.cur : w.end, w.end);
}

/**
 * Only previews the time; the player moves in `onDrop`. The slider is given back its own value
 * because `--p` has to follow it.
 */
function onDrag(): void {
  dragging = true;
  flashOsd();
  setRange("sk", held() * 1000, 1000);
  const w = player.live ? player.liveWindow() : null;
  const d = player.duration();
  // The share held is laid over the live window, or over the whole film. In a window from 1000 to
  // 1600, the middle of the bar means 1300, shown as 300 seconds late.
  const [from, to] = w ? [w.start, w.end] : [0, d];
  setTime(from + held() * (to - from), to);
}

function onDrop(): void {
  if (!dragging) return;
  // Has to come before `drawSeek`, which returns at once while a drag is under way.
  dragging = false;
  const w = player.live ? player.liveWindow() : null;
  if (w) player.seekLive(w.start + held() * (w.end - w.start));
  else player.seek(held() * player.duration());
  drawSeek();
}

let thumbTimer: ReturnType<typeof setTimeout> | undefined;

/** A picture costs a connection of its own: not where the account may have none left. */
const thumbs = (): boolean =>
  opt("thumbs") && !!globalThis.tx && secondConn() && /^https?:/i.test(player.curUrl());

function onHover(e: PointerEvent): void {
  const d = player.duration();
  if (player.live || !d) return;
  const bar = el("sk").getBoundingClientRect();
  const box = stage.getBoundingClientRect();
  const frame = el("skw").getBoundingClientRect();
  // Clamped to the bar, so a pointer slightly past either end still gives a time within the film.
  const t = Math.max(0, Math.min(1, (e.clientX - bar.left) / bar.width)) * d;
  const tip = el("thb");
  // Keeps the centre of the tip 90 pixels from the edges of the stage. The next line turns that
  // into a position within `skw`: with the stage at 0, the pointer at 20 and `skw` starting at 16,
  // x is 90 and `--x` is 74px.
  const x = Math.max(90, Math.min(box.width - 90, e.clientX - box.left));
  tip.style.setProperty("--x", `${x - (frame.left - box.left)}px`);
  tip.hidden = false;
  setLabel("thb", fmtT(t));
  clearTimeout(thumbTimer);
  // The time is already shown by now; only the picture depends on this.
  if (!thumbs()) return;
  thumbTimer = setTimeout(() => {
    // Rounded down to 5 seconds, so 127 and 129 both ask for the picture at 125. The delay of 160
    // ms spares requests while the pointer is still moving.
    const at = Math.floor(t / 5) * 5;
    ($("img", tip) as HTMLImageElement).src = `/thumb?u=${encodeURIComponent(player.curUrl())}&t=${at}`;
  }, 160);
}

function hideThumb(): void {
  clearTimeout(thumbTimer);
  el("thb").hidden = true;
  // Without this the next hover would open on the picture of the previous one.
  $("img", el("thb"))!.removeAttribute("src");
}

// What the bar shows

function updVol(): void {
  // Volume zero is shown as muted. When muted, the slider stands at 0 while `V.volume` keeps its
  // level for the return of the sound.
  const silent = V.muted || V.volume === 0;
  setIcon("cm", silent ? "mute" : "vol");
  el("cm").ariaPressed = String(silent);
  setRange("cv", silent ? 0 : V.volume * 100, 100);
}

function updMenus(): void {
  const { item, live } = player;
  const tracks = player.audioTracks();
  // A film keeps this button even with a single track; a live channel needs two.
  el("cau").hidden = !item || (tracks.length < 2 && live);
  const track = tracks.length > 1 ? tracks.find((t) => t.on) : undefined;
  // Drops what stands in brackets, from the first opening one to the last closing one, then cuts
  // at 14 characters: "Audio [5.1] (fr)" becomes "Audio".
  setLabel("cau", track?.label.replace(/\s*[([].*[)\]]/, "").slice(0, 14) || "Son");

  // A player without hls counts as automatic.
  const auto = !player.hls || player.hls.autoLevelEnabled;
  const level = player.qualityLabel();
  el("cq").hidden = player.levels.length < 2;
  setLabel("cq", [auto && "Auto", level].filter(Boolean).join(" · "));
  el("ccs").hidden = !item || !Subs.available();

  const late = player.behind();
  // Delays of up to 12 seconds still read as "Direct", a wider margin than the 4 seconds of the
  // seek bar.
  const behind = late > 12 ? `−${fmtT(late)}` : "";
  update(el("lv"), html`${behind || "Direct"}`);
  el("lv").classList.toggle("late", !!behind);
}

/** Brings the bar in line with the player and the options. */
export function updCtl(): void {
  const { item, live } = player;
  setIcon("cp", V.paused ? "play" : "pause", 24);
  stage.classList.toggle("paused", !!item && V.paused && player.state !== "loading");
  input("sk").disabled = !seekable();
  for (const [id, word, key] of [
    ["cr", "Reculer", "←"],
    ["cf", "Avancer", "→"],
  ] as const) {
    const button = el(id);
    // The number already on the button tells whether the step has changed; a button still empty
    // never matches and gets drawn.
    if ($("i", button)?.textContent === String(skip())) continue;
    button.title = button.ariaLabel = `${word} de ${skip()} s (${key})`;
    draw(button, html`${ic("rewind", 24)}<i>${skip()}</i>`);
  }
  update(el("ott"), nameLine(item?.name ?? ""));
  if (item && !live) el("otp").textContent = "";
  setLabel("csp", speedText(opt("speed")));
  const { cur, prevCh } = st;
  // Offered only while a live channel plays and the previous one is a different channel.
  const back = cur && isLive(cur) && prevCh && prevCh.id !== cur.id ? prevCh : null;
  el("prv").hidden = !back;
  if (back) {
    setLabel("prv", html`<span translate="no" class="nl">${nameLine(name(back))}</span>`);
    el("prv").title = `Revenir à « ${name(back)} »`;
  }
  updMenus();
  updVol();
  drawSeek();
}

const MODES: Record<string, string> = {
  hls: "HLS",
  ts: "MPEG-TS",
  native: "Natif",
  tx: "Moteur audio (ffmpeg)",
  txts: "Moteur audio (ffmpeg, TS)",
};

/** The technical overlay, while it is shown. */
export function hud(): void {
  const panel = el("hud");
  panel.hidden = !player.item || !panel.classList.contains("on");
  // The statistics are gathered only while the panel is visible.
  if (panel.hidden) return;
  const s = player.stats();
  panel.textContent = [
    `Mode            ${MODES[s.mode] ?? "–"}`,
    `État            ${s.state}`,
    `Résolution      ${s.res}  ${s.level}`,
    `Tampon          ${s.buffer}`,
    `Débit           ${s.bw}`,
    `Images perdues  ${s.dropped}/${s.total}`,
    `Reconnexions    ${s.fails}   Source ${s.alt + 1}/${s.urls}`,
    `Son décodé      ${s.audioBytes}`,
  ].join("\n");
}

// What the buttons do

function mute(): void {
  V.muted = !V.muted;
  // Unmuting at volume zero would remain silent, so the level goes to half.
  if (!V.muted && V.volume === 0) V.volume = 0.5;
}

function jump(by: number): void {
  flashOsd();
  if (player.live) player.seekLive(V.currentTime + by);
  else player.step(by);
}

/**
 * Keyed by element id, which is how the click listener in `followPointer` finds the action. An id
 * without an entry does nothing.
 */
const BUTTONS: Record<string, (button: HTMLElement) => void> = {
  bCl: () => closePl(),
  cp: togglePlay,
  cr: () => jump(-skip()),
  cf: () => jump(skip()),
  cm: mute,
  lv: () => player.goLive(),
  prv: () => st.prevCh && void play(st.prevCh),
  slp: sleepMenu,
  cau: audioMenu,
  ccs: (b) => void Subs.menu(b),
  cq: qualityMenu,
  csp: speedMenu,
  cmo: moreMenu,
  cpi: () => void togglePip(),
  cfs: toggleFs,
};

// Gestures on the picture

let clickTimer: ReturnType<typeof setTimeout> | undefined;
/** What the tap under way will do to the controls. Were they shown as the finger comes down, it would press one. */
let tap: "show" | "hide" | undefined;

const onPicture = (el: EventTarget | null): boolean => (el as Element).matches("#v, #cover, #psd");
/** A tap between the controls counts as one on the picture, of which they leave little on a phone. */
const isBeside = (el: EventTarget | null): boolean =>
  !(el as Element).matches("input") && !!(el as Element).closest("#oh, #ctl");

function onTap(target: EventTarget | null): void {
  if ((target as Element).id === "psd") togglePlay();
  else if (tap === "hide") hideOsd();
  else flashOsd(3000);
}

function onClick(): void {
  clearTimeout(clickTimer);
  // Waits 230 ms, so that a double click can cancel the pause through `onDouble`.
  if (player.item) clickTimer = setTimeout(togglePlay, 230);
}

function onDouble(): void {
  clearTimeout(clickTimer);
  if (!player.item) return;
  if (document.body.classList.contains("mini")) void setMini(false);
  else toggleFs();
}

function onWheel(e: WheelEvent): void {
  if (!player.item || !e.deltaY) return;
  // Stops the page from scrolling along, which works only because the listener is registered as
  // not passive.
  e.preventDefault();
  setVolume(V.volume + (e.deltaY < 0 ? 0.05 : -0.05));
  flashOsd();
}

// Under a channel

interface Tool {
  id: string;
  /**
   * Fixed text or a function of the channel, worked out at each drawing; that is how the recording
   * button changes its face.
   */
  icon: Said<CatalogItem, string>;
  label: Said<CatalogItem, string>;
  title?: string;
  /**
   * Left out, the button is shown for any live channel.
   */
  when?(): unknown;
  run(c: CatalogItem): unknown;
}

/**
 * Asked at the time of the call, because `later` starts as an empty object that is filled
 * afterwards.
 */
const isRec = (c: CatalogItem): boolean => later.isRec(c);

/**
 * The order here is the order on screen.
 */
const TOOLS: readonly Tool[] = [
  { id: "guide", icon: "cal", label: "Guide / Revoir", run: openGuide },
  { id: "again", icon: "refresh", label: "Reconnecter", title: "Relancer le flux (R)", run: reconnect },
  {
    id: "rec",
    icon: (c) => (isRec(c) ? "stop" : "rec"),
    label: (c) => (isRec(c) ? "Arrêter" : "Enregistrer"),
    when: () => globalThis.rec,
    run: (c) => later.toggleRec(c),
  },
  {
    id: "plan",
    icon: "clock",
    label: "Programmer",
    when: () => globalThis.rec,
    run: (c) => later.openPlan(c),
  },
  {
    id: "ext",
    icon: "ext",
    label: "VLC",
    title: "Ouvrir dans VLC",
    // Beside a recording it takes a connection of its own.
    when: () => globalThis.ext && !later.kids() && (!player.item?.relay || connFree()),
    run: () => extOpen(outsideUrl()),
  },
];

/**
 * `label` has to stand before `title` in the pattern, as the default of `title` reads it.
 */
function tool(c: CatalogItem, { id, icon, label, title = said(label, c) }: Tool): Markup {
  return html`<button type="button" class="btn" data-do="${id}" title="${title}">${ic(said(icon, c), 16)}<span>${said(label, c)}</span></button>`;
}

/** Draws the buttons under the channel that plays. */
export function tools(): void {
  const { cur } = st;
  const shown = cur && player.live ? TOOLS.filter((t) => !t.when || t.when()) : [];
  draw($("#tools")!, html`${shown.map((t) => tool(cur!, t))}`);
}

function keepVolume(): void {
  updVol();
  // Volume changes made while `fading()` holds must not be stored as the user's choice, and
  // unchanged values need no write.
  if (fading() || (opt("vol") === V.volume && opt("muted") === V.muted)) return;
  void setOpts({ vol: V.volume, muted: V.muted });
}

/** A bar that has less room shows less. */
function fitBar(width: number): void {
  // The classes add up: at 400 pixels the stage is both "slim" and "tiny", but not "least".
  stage.classList.toggle("slim", width < 640);
  stage.classList.toggle("tiny", width < 440);
  stage.classList.toggle("least", width < 340);
  $("#under")!.classList.toggle("tight", width < 480);
}

/** The line above the picture, and the bar below it. */
const bars = (): Markup => html`<div id="oh">
    <button type="button" id="bCl" data-ic="back" data-s="20" title="Fermer le lecteur (Échap)" aria-label="Fermer le lecteur"></button>
    <div><b translate="no" id="ott" class="nl"></b><span id="otp"></span></div>
  </div>
  <div id="ctl" role="toolbar" aria-label="Commandes de lecture">
    <div id="skw">
      <div id="thb" hidden><img alt=""><span></span></div>
      <input id="sk" type="range" min="0" max="1000" value="0" aria-label="Position">
    </div>
    <div class="cb">
      <button type="button" id="cp" title="Lecture / pause (Espace)" aria-label="Lecture ou pause"></button>
      <button type="button" id="cr" class="jump"></button>
      <button type="button" id="cf" class="jump"></button>
      <button type="button" id="cm" title="Couper le son (M)" aria-label="Couper le son"></button>
      <input id="cv" type="range" min="0" max="100" aria-label="Volume">
      <button type="button" id="lv" title="Revenir au direct"></button>
      <span id="tm"></span>
      <span class="grow"></span>
      <button type="button" id="prv" class="lb" hidden>${ic("back", 16)}<span></span></button>
      <button type="button" id="slp" class="lb" title="Minuteur de veille" hidden>${ic("moon", 16)}<span></span></button>
      <button type="button" id="cau" class="lb" title="Piste audio" hidden>${ic("phones", 17)}<span></span></button>
      <button type="button" id="ccs" data-ic="subs" data-s="20" title="Sous-titres (C)" aria-label="Sous-titres" hidden></button>
      <button type="button" id="cq" class="lb" title="Qualité" hidden><span></span></button>
      <button type="button" id="csp" class="lb" title="Vitesse"><span></span></button>
      <button type="button" id="cmo" data-ic="more" data-s="20" title="Plus de réglages" aria-label="Plus de réglages"></button>
      <button type="button" id="cpi" data-ic="pip" data-s="19" title="Image dans l'image (P)" aria-label="Image dans l'image"></button>
      <button type="button" id="cfs" title="Plein écran (F)" aria-label="Plein écran"></button>
    </div>
  </div>`;

function followPointer(): void {
  stage.addEventListener("click", (e) => {
    const button = (e.target as Element).closest<HTMLElement>("#oh button, #ctl button");
    if (button) BUTTONS[button.id]?.(button);
    else if (!player.item) return;
    else if (tap && (onPicture(e.target) || isBeside(e.target))) onTap(e.target);
    else if (onPicture(e.target)) onClick();
  });
  stage.addEventListener("dblclick", (e) => onPicture(e.target) && onDouble());
  stage.addEventListener("wheel", onWheel, { passive: false });
  const tapOf = ({ pointerType }: PointerEvent) =>
    pointerType === "touch" ? (stage.classList.contains("osd") ? "hide" : "show") : undefined;
  // Runs in the capture phase, ahead of the listener below that may show the controls. Read after
  // it, `osd` would already be set and a first tap would hide what it should show.
  stage.addEventListener("pointerdown", (e) => (tap = tapOf(e)), true);
  // While a tap is about to show the controls, touch and focus events hold back and leave that to
  // the click. A mouse is let through.
  for (const near of ["pointermove", "pointerdown", "focusin"])
    stage.addEventListener(
      near,
      (e) =>
        player.item && !(tap === "show" && (e as PointerEvent).pointerType !== "mouse") && flashOsd(3000),
      { passive: true },
    );
  // Lifting a finger also fires this event, hence the test for a mouse. An open menu or a drag
  // keeps the controls up.
  stage.addEventListener("pointerleave", (e) => {
    if (e.pointerType === "mouse" && !dragging && !popOpen()) hideOsd();
  });
}

function followBars(): void {
  const sk = input("sk");
  sk.addEventListener("input", onDrag);
  sk.addEventListener("change", onDrop);
  sk.addEventListener("pointermove", onHover);
  sk.addEventListener("pointerleave", hideThumb);
  // The arrows belong to the player: they move by the user's own step.
  for (const id of ["sk", "cv"])
    el(id).addEventListener("keydown", (e) => e.key.startsWith("Arrow") && e.preventDefault());
  input("cv").addEventListener("input", () => setVolume(Number(input("cv").value) / 100));

  // Listens on the row itself, since `tools` replaces the buttons inside it.
  $("#tools")!.addEventListener("click", (e) => {
    const id = (e.target as Element).closest<HTMLElement>("[data-do]")?.dataset["do"];
    if (st.cur) TOOLS.find((t) => t.id === id)?.run(st.cur);
  });
}

function followPlayer(): void {
  for (const change of ["play", "pause", "emptied", "durationchange"]) V.addEventListener(change, updCtl);
  V.addEventListener("volumechange", keepVolume);
  // Loading a source resets the playback rate, so the chosen speed is set again for a film; live
  // stays at 1.
  V.addEventListener("loadedmetadata", () => {
    if (!player.live && V.playbackRate !== opt("speed")) V.playbackRate = opt("speed");
    if (player.live) V.playbackRate = 1;
  });
  for (const news of ["state", "meta", "tracks", "levels", "mode"] as const) player.on(news, updCtl);
  player.on("time", () => {
    drawSeek();
    if (!player.live) Subs.tick(player.time());
  });
}

export function init(): void {
  insert(stage, "beforeend", bars());
  hydrate(stage);
  insert($("#under")!, "afterbegin", html`<div id="tools" role="toolbar" aria-label="Chaîne"></div>`);
  followPointer();
  followBars();
  followPlayer();
  const wishHud = () => {
    el("hud").classList.toggle("on", opt("hud"));
    hud();
  };
  hear("option", (k) => k === "hud" && wishHud());
  wishHud();
  document.addEventListener("fullscreenchange", () =>
    setIcon("cfs", document.fullscreenElement ? "unfull" : "full"),
  );
  setIcon("cfs", "full");
  // The delay behind live can grow without an event from the player, for instance during a pause,
  // so it is read each second.
  setInterval(() => {
    if (player.live) updMenus();
    hud();
  }, 1000);
  // The observer also reports once when it starts, which sets the classes for the initial width.
  new ResizeObserver(([entry]) => fitBar(entry!.contentRect.width)).observe(stage);
}
