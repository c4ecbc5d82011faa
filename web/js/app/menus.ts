/*
 * Builds the menus that hang on the player's controls and gives the actions behind them to the
 * shared `ctx` object. A menu function reads the player and the options when it is called, makes
 * its lines and hands them to `pop` with the element to hang on. `moreMenu` also leads to the
 * audio, quality and speed menus when their buttons have no room. Screenshots, the mini player,
 * the external player and casting depend on optional globals of the host, so each looks for its
 * own before doing anything. Casting leaves its state in `st.nCast`.
 */
import { opt, S, setOpt, setTrk } from "../store";
import type { MenuItem } from "../types/ctx";
import { pop, toast } from "../ui";
import { $ } from "../util";
import { ctx, provide } from "./ctx";
import "./stage";
import { isLive, st } from "./state";

/* The menus of the player's controls, and what only they and the keys do. */

declare module "./ctx" {
  // This merges into the type alone. The functions themselves reach `ctx` through `provide` at the
  // end, and the optional ones are tested before use.
  interface Core {
    /** Shifts the sound of a film by so many ms; 0 puts it back. */
    adj(ms: number): void;
    /** Starts picture and sound again together. */
    resync(): void;
    popOut?(): void;
    handoffMenu?(anchor: Element): void;
  }
}

/**
 * Read once, when the module loads: both must be on `ctx` by then, and the imports above run
 * first.
 */
const { player, V } = ctx;

// Sound

function adj(ms: number): void {
  // Steps add up: with 200 ms in force, `adj(-100)` asks for 100. Zero is no step but a reset, so
  // it skips the addition.
  const delay = ms ? player.audioDelay() + ms : 0;
  if (!player.setAudioDelay(delay)) return toast("Réglage disponible pour les films", "warn");
  // Read back from the player, so that the message and the stored value show what it holds and not
  // what was asked.
  const d = player.audioDelay();
  toast(d > 0 ? `Son retardé de ${d} ms` : d < 0 ? `Son avancé de ${-d} ms` : "Son synchronisé", "ok");
  const key = player.item?.key;
  // Only the key and the option are tested, not `d`: a reset to 0 is stored like any other shift.
  if (key && opt("rememberTracks")) setTrk(key, { d });
}

function resync(): void {
  if (player.resync()) toast("Resynchronisation…", "ok");
}

export function audioMenu(anchor: Element): void {
  const items: MenuItem[] = [];
  // A live channel, or a player without an item, gets no lines for the shift, only those of its
  // tracks.
  if (player.item && !player.live) {
    const d = player.audioDelay();
    items.push(
      { hdr: `Synchronisation : ${d ? `${d} ms` : "aucun décalage"}` },
      { label: "Son plus tôt (−100 ms)", fn: () => adj(-100) },
      { label: "Son plus tard (+100 ms)", fn: () => adj(100) },
      { label: "Réinitialiser", fn: () => adj(0) },
      { label: "Resynchroniser (relancer ici)", icon: "refresh", fn: resync },
    );
  }
  const tracks = player.audioTracks();
  if (tracks.length) items.push({ hdr: "Piste audio" });
  for (const t of tracks)
    items.push({
      label: t.label,
      on: t.on,
      fn() {
        player.setAudio(t.i);
        const key = player.item?.key;
        // The language is remembered, not the index, which only has meaning for the tracks at
        // hand. A track without a language is switched to but not stored.
        if (key && t.lang && opt("rememberTracks")) setTrk(key, { a: t.lang });
      },
    });
  pop(items, { anchor });
}

// Picture

export function qualityMenu(anchor: Element): void {
  const { hls, levels } = player;
  // Without an `hls` object there is no level to hold, so « Automatique » is ticked. When `auto`
  // is false `hls` must exist, which the ticks below rely on.
  const auto = !hls || hls.autoLevelEnabled;
  // `i` is taken before the sort because `setQuality` and `currentLevel` count in the player's
  // order. A height of 1080 with a bitrate of 5500000 reads "1080p · 5,5 Mb/s"; a part that is
  // unknown is left out, and with neither the line falls back to its number.
  const rows = levels.map((l, i) => ({
    i,
    height: l.height || 0,
    bitrate: l.bitrate || 0,
    label: [l.height && `${l.height}p`, l.bitrate && `${(l.bitrate / 1e6).toFixed(1).replace(".", ",")} Mb/s`]
      .filter(Boolean)
      .join(" · "),
  }));
  // Tallest first, and the higher bitrate first among equals. Unknown values count as 0 and so go
  // last.
  rows.sort((a, b) => b.height - a.height || b.bitrate - a.bitrate);
  pop(
    [
      { hdr: "Qualité" },
      { label: "Automatique", on: auto, fn: () => player.setQuality("auto") },
      ...rows.map(({ i, label }) => ({
        label: label || `Niveau ${i + 1}`,
        on: !auto && hls.currentLevel === i,
        fn: () => player.setQuality(i),
      })),
    ],
    { anchor },
  );
}

export function speedMenu(anchor: Element): void {
  // A rate of 0 is taken as 1. A rate that isn't in the list, such as 1.1, leaves every line
  // without a tick.
  const now = V.playbackRate || 1;
  pop(
    [
      { hdr: "Vitesse" },
      ...[0.5, 0.75, 1, 1.25, 1.5, 2].map((rate) => ({
        label: rate === 1 ? "Normale" : `${rate}×`,
        on: rate === now,
        fn: () => ctx.setSpeed(rate),
      })),
    ],
    { anchor },
  );
}

/**
 * In each pair the first word is the value that the option stores and the second is the label. `as
 * const` keeps the values as literal types.
 */
const ASPECTS = [
  ["fit", "Ajuster"],
  ["fill", "Remplir (recadrer)"],
  ["stretch", "Étirer"],
  ["zoom", "Zoom 115 %"],
] as const;

const SOUNDS = [
  ["off", "Volume normal"],
  ["on", "Volume égalisé"],
  ["night", "Mode nuit (sons forts atténués)"],
  ["voice", "Dialogues renforcés"],
] as const;

/** The buttons that have no room on a small picture. */
function crowded(anchor: Element): MenuItem[] {
  const menus: [id: string, label: string, icon: string, open: (anchor: Element) => void][] = [
    ["cau", "Piste audio et synchronisation…", "phones", audioMenu],
    ["cq", "Qualité…", "gauge", qualityMenu],
    ["csp", "Vitesse…", "clock", speedMenu],
  ];
  return menus.flatMap(([id, label, icon, open]) => {
    const button = $(`#${id}`);
    // A button that isn't marked `hidden` and yet has no `offsetParent` is normally one that the
    // styles don't display. Speed is left out for a live channel even then.
    const left = button && !button.hidden && !button.offsetParent && !(id === "csp" && player.live);
    // The menu hangs on the anchor of the present one, since its own button isn't displayed and
    // has no position.
    return left ? [{ label, icon, fn: () => open(anchor) }] : [];
  });
}

export function moreMenu(anchor: Element): void {
  const { cur } = st;
  // Looked up at each opening: when one of these isn't there, its line is left out.
  const { popOut, addToMultiview, handoffMenu } = ctx;
  const { item, live } = player;
  // A line that doesn't apply comes out as a falsy value in its place, and the filter before `pop`
  // takes those away.
  const items: (MenuItem | false | undefined | null)[] = [
    { hdr: "Format de l'image" },
    ...ASPECTS.map(([aspect, label]) => ({
      label,
      on: opt("aspect") === aspect,
      fn() {
        void setOpt("aspect", aspect);
      },
    })),
    { sep: true },
    { hdr: "Son" },
    ...SOUNDS.map(([normalize, label]) => ({
      label,
      on: opt("normalize") === normalize,
      fn() {
        void setOpt("normalize", normalize);
        // `applyVolFx` isn't handed the new value, so the option is set first.
        player.applyVolFx();
      },
    })),
    { sep: true },
    !!globalThis.appx?.popout &&
      !!item &&
      !!popOut && { label: "Détacher sur un autre écran", icon: "monitor", fn: popOut },
    ...crowded(anchor),
    { label: "Minuteur de veille…", icon: "moon", fn: () => ctx.sleepMenu(anchor) },
    { label: "Capture d'écran", icon: "camera", fn: () => void screenshot() },
    !!globalThis.appx?.mini && { label: "Mini-lecteur", icon: "mini", fn: () => void setMini(true) },
    !!addToMultiview &&
      live &&
      !!cur &&
      isLive(cur) && { label: "Ajouter à la multi-vue", icon: "layout", fn: () => addToMultiview(cur) },
    !!handoffMenu &&
      !!item && {
        label: "Continuer sur un autre appareil Vyn TV…",
        icon: "phone",
        fn: () => handoffMenu(anchor),
      },
    { label: "Envoyer vers un appareil (Chromecast)…", icon: "cast", fn: () => void castMenu(anchor) },
  ];
  pop(
    items.filter((i): i is MenuItem => !!i),
    { anchor },
  );
}

// The host's part

const WINDOWS = "Disponible dans l'application Windows";

async function screenshot(): Promise<void> {
  const shot = globalThis.appx?.shot;
  if (!shot) return toast(WINDOWS, "warn");
  // The host looks at its window, whose pixels know nothing of the page's zoom.
  const zoom = globalThis.appx?.zoom ? (S.z || 1) * (opt("tvMode") ? 1.3 : 1) : 1;
  // These are CSS pixels of the viewport. With a zoom of 1.3, an `x` of 100 becomes 130 and a
  // width of 640 becomes 832.
  const { x, y, width, height } = V.getBoundingClientRect();
  // A rejected call becomes `null`, so a failure and an empty answer end in the same message.
  const file = await shot({
    x: Math.round(x * zoom),
    y: Math.round(y * zoom),
    width: Math.round(width * zoom),
    height: Math.round(height * zoom),
  }).catch(() => null);
  if (!file) return toast("Capture impossible", "err");
  const reveal = globalThis.rec?.show;
  toast(
    "Capture enregistrée dans Images\\Vyn-IPTV",
    "ok",
    reveal && { action: { label: "Afficher", fn: () => void reveal(file) } },
  );
}

async function setMini(on: boolean): Promise<void> {
  const mini = globalThis.appx?.mini;
  if (!mini) return;
  try {
    await mini(on);
  } catch {
    // Only a failure to enter stops here. A failure to leave goes on, so that the page still loses
    // its `mini` class.
    if (on) return toast("Mini-lecteur indisponible pour l'instant", "warn");
  }
  // Where the host has no window to shrink, the picture floats in one of its own and the page stays as it is.
  const floats = !!document.pictureInPictureElement;
  // The second argument forces the state: with `on` false the class goes, whatever the picture
  // does.
  document.body.classList.toggle("mini", on && !floats);
  if (on && !floats) toast("Mini-lecteur : double-clic sur l'image pour revenir", "info");
}

/** The address as other players understand it: a portal's reference stands for one that it gives on request. */
const resolved = async (url: string): Promise<string> => (await globalThis.__stkResolve?.(url)) ?? url;

const STREAM = /^(https?|rtsp|rtmp|udp|rtp):\/\//i;

async function extOpen(url: string): Promise<void> {
  const { ext } = globalThis;
  if (!ext || !url) return;
  let address = "";
  try {
    address = await resolved(url);
  } catch {}
  // If resolving failed, `address` is still as it began and doesn't match either, so both cases
  // get this message. A `blob:` address is refused too.
  if (!STREAM.test(address)) return toast("Cette adresse ne s'ouvre pas dans un autre lecteur", "warn");
  // The picture here stops only once the other player has accepted; a rejection counts as a
  // refusal.
  if (await ext(address).catch(() => false)) {
    V.pause();
    toast("Ouverture dans le lecteur externe…");
  } else toast("VLC est introuvable : installez-le gratuitement depuis videolan.org", "warn");
}

async function castMenu(anchor?: Element): Promise<void> {
  const cast = globalThis.appx?.cast;
  // Held from here on: a device chosen later receives this item, even if the player has moved to
  // another one meanwhile.
  const { item } = player;
  if (!cast?.scan || !cast.play) return toast(WINDOWS, "warn");
  if (!item) return toast("Lancez d'abord une chaîne ou un film", "warn");
  toast("Recherche des appareils Chromecast…");
  // A rejected scan takes the shape of an ordinary answer, so the two tests below cover both.
  const found = await cast.scan().catch((e: Error) => ({ ok: false, error: e.message, devices: [] }));
  if (!found.ok) return toast(found.error || "Recherche impossible", "err");
  if (!found.devices?.length) return toast("Aucun appareil Chromecast trouvé sur le réseau", "warn");
  const send = (host: string, device: string) => async () => {
    // Set before the first wait, so the state already holds while the device is being reached. A
    // failure puts it back to 0.
    st.nCast = 1;
    try {
      const url = await resolved(item.url);
      const answer = await cast.play!({ host, url, title: item.name, live: item.live });
      // A refusal is thrown so that it shares the `catch` with a call that fails.
      if (!answer.ok) throw new Error(answer.error);
      V.pause();
      toast(`Lecture lancée sur ${device}`, "ok");
    } catch (e) {
      st.nCast = 0;
      toast(`Échec : ${(e as Error).message}`, "err");
    }
  };
  pop(
    [
      { hdr: "Envoyer vers" },
      ...found.devices.map((d) => ({ label: d.name, icon: "cast", fn: send(d.host, d.name) })),
      { sep: true },
      {
        label: "Arrêter la diffusion",
        icon: "stop",
        fn() {
          // Cleared at once, without waiting for the host, whose failure is ignored.
          st.nCast = 0;
          cast.stop?.().catch(() => {});
        },
      },
    ],
    anchor && { anchor },
  );
}

provide({
  adj,
  resync,
  screenshot: () => void screenshot(),
  setMini: (on) => void setMini(on),
  extOpen: (url) => void extOpen(url),
  // Called through `ctx` there is no anchor, so `pop` gets no place.
  castMenu: () => void castMenu(),
  nCastSet(n) {
    st.nCast = n;
  },
});
