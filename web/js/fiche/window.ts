import { embedUrl, FRENCH_CAPTIONS, isGone, YtFrame } from "../../common/titles/ytframe";
import { ccTrackFor, isVF, type TrailerEntry } from "../lib/trailer";
import type { CatalogItem } from "../types/catalog";
import { openDlg } from "../ui";
import { $, html, ic, insert, type Markup } from "../util";
import { stopAuto } from "./auto";
import { trailersFor } from "./warm";

/* The trailer in a window of its own. */

const box = () => $<HTMLDialogElement>("#tr")!;
let frame: YtFrame | undefined;
/** Whatever comes for an earlier window draws nothing. */
let turn = 0;

/** Opens a page of another site, outside the application where that is possible. */
export function openPage(url: string): void {
  const { appx } = globalThis;
  if (appx?.openUrl) void appx.openUrl(url).catch(() => {});
  else open(url, "_blank", "noopener");
}

/** Looks for it where people look for trailers. */
const search = (...words: string[]): void =>
  openPage(
    `https://www.youtube.com/results?search_query=${encodeURIComponent(words.filter(Boolean).join(" "))}`,
  );

const close = (): void => box().close();

/** Ends every trailer, before anything else plays. */
export function endTrailers(): void {
  stopAuto();
  close();
}

function onClose(): void {
  // It may be open again, for another trailer.
  if (box().open) return;
  turn++;
  frame?.stop();
  frame = undefined;
  box().className = "";
  box().replaceChildren();
  globalThis.appx?.trailerMode?.(false)?.catch(() => {});
}

const button = (id: string, label: string, icon: string): Markup =>
  html`<button type="button" id="${id}" title="${label}" aria-label="${label}">${ic(icon, 20)}</button>`;

function show(content: Markup, more?: Markup): void {
  // Notices stand in the dialog on top.
  for (const el of [...box().children]) if (el.id !== "toasts") el.remove();
  insert(box(), "afterbegin", html`<div class="trb">${more}${button("trX", "Fermer", "x")}</div>${content}`);
  const out = $("#trX")!;
  out.onclick = close;
  out.focus();
}

const versionOf = ({ lang, title }: TrailerEntry): string =>
  lang !== "fr"
    ? "version originale (pas de bande-annonce française trouvée)"
    : /vost/i.test(title)
      ? "version originale sous-titrée"
      : "version française";

/**
 * French captions for a trailer that isn't dubbed. Said again while the player starts: it loads captions of its own
 * then.
 */
async function captions(player: YtFrame, trailer: TrailerEntry): Promise<void> {
  const choice = isVF(trailer) ? null : await ccTrackFor(trailer.id);
  // Whoever can't tell leaves it to the player, which follows its address.
  if (choice === undefined) return;
  for (const ms of [0, 900, 2500]) player.later(ms, () => player.captions(choice));
}

/** What can't be played in a frame is opened outside, or named. */
function elsewhere({ id, title }: TrailerEntry): void {
  if (globalThis.ytWatch) {
    close();
    void globalThis.ytWatch(id).catch(() => {});
    return;
  }
  show(html`<div class="empty">${ic("film", 40)}<b>Cette bande-annonce ne se lit que sur YouTube</b>
    <p translate="no">${title}</p><button type="button" class="btn pri">Ouvrir YouTube</button></div>`);
  $(".btn", box())!.onclick = () => openPage(`https://www.youtube.com/watch?v=${encodeURIComponent(id)}`);
}

/** `again` looks for others when none of the list is to be had any more. */
function play(list: readonly TrailerEntry[], again: () => unknown, i = 0): void {
  frame?.stop();
  const trailer = list[i];
  if (!trailer) {
    const there = list.find((one) => !isGone(one));
    return there ? elsewhere(there) : void again();
  }
  show(
    html`<div id="trV"></div><p><b translate="no">${trailer.title}</b> – ${versionOf(trailer)}</p>`,
    button("trF", "Plein écran", "full"),
  );
  const at = $("#trV")!;
  $("#trF")!.onclick = () =>
    void (document.fullscreenElement ? document.exitFullscreen() : at.requestFullscreen()).catch(() => {});
  const own = {
    ...{ autoplay: 1, mute: 0, controls: 1, disablekb: 0, fs: 1 },
    ...(!isVF(trailer) && FRENCH_CAPTIONS),
  };
  const player = new YtFrame(
    at,
    embedUrl(trailer.id, own),
    trailer.id,
    {
      ready() {
        player.send("setPlaybackQuality", "hd1080");
        player.send("playVideo");
      },
      state: (state) => state === "playing" && void captions(player, trailer),
      // A player that is silent from the start can't be reached: no other trailer would do better.
      failed: (why) => (why === "silent" && !i ? elsewhere(trailer) : play(list, again, i + 1)),
    },
    { patience: 12_000 },
  );
  player.el.tabIndex = 0;
  frame = player;
}

/** Opens the window, and looks for the title's trailers. */
export async function trailer(tt: string, yr: string, serie: boolean, c?: CatalogItem): Promise<void> {
  stopAuto();
  if (!globalThis.yt) return search(tt, yr, "bande annonce vf");
  const mine = ++turn;
  frame?.stop();
  box().className = "on";
  show(html`<div class="empty"><i class="spin"></i><span>Recherche de la bande-annonce…</span></div>`);
  openDlg(box());
  globalThis.appx?.trailerMode?.(true)?.catch(() => {});

  const list = await trailersFor(tt, yr, serie, c);
  if (mine !== turn) return;
  if (list.length) return play(list, () => trailer(tt, yr, serie, c));
  const { orig } = list;
  show(html`<div class="empty">${ic("film", 40)}<b>Aucune bande-annonce trouvée</b>
    <p>${tt}${yr && ` (${yr})`}${orig && ` · titre original : ${orig}`}</p>
    <button type="button" class="btn pri">Chercher sur YouTube</button></div>`);
  $(".btn", box())!.onclick = () => {
    close();
    if (orig) search(orig, yr, "trailer");
    else search(tt, yr, "bande annonce");
  };
}

export function installWindow(): void {
  insert($("#dAsk")!, "beforebegin", html`<dialog id="tr" aria-label="Bande-annonce"></dialog>`);
  box().addEventListener("close", onClose);
}
