import { nowOf } from "../common/guide/programmes";
import { catalogue } from "./catalogue";
import { hear } from "./changes";
import { isLive } from "./lib/itemrules";
import { isSep } from "./lib/names";
import { COVERED, MOST_CHANNELS } from "./lib/remotelist";
import { still } from "./lib/still";
import { playing } from "./playing";
import { qrCards } from "./qrcards";
import { mine, opt, S } from "./store";
import type { RemoteChannel, RemoteState } from "./types/remote";
import { lockShown } from "./ui";
import { $, debounce, draw, html, sleep } from "./util";

/* What phones see of this device while they drive it, and the QR codes that lead them here. */

/** How often a phone learns how far a film is, ms. */
const POSITION = 5000;

function state(): RemoteState {
  if (lockShown()) return COVERED;
  const { player, cur } = playing;
  const item = player.item ?? (playing.now() ? cur : null);
  const live = !!item && (player.item ? !!player.item.live : !!cur && isLive(cur));
  return {
    title: item?.name ?? "",
    sub: (live && cur && nowOf(cur)?.t) || (item && cur && catalogue.catLabel(cur.group)) || "",
    live,
    id: (item && cur?.id) || "",
    playing: !!item && playing.now(),
    muted: player.v.muted,
    vol: Math.round(player.v.volume * 100),
    t: Math.floor(player.time() || 0),
    d: live ? 0 : Math.floor(player.duration() || 0),
    state: player.state,
  };
}

/** Another tab that took over tells what it plays itself. */
const isOn = (): boolean => opt("remote") && !!globalThis.appx?.remote && mine();

let waiting = false;

/** Tells phones how playback stands: soon, and once for all that changes until then. */
function push(): void {
  if (waiting || !isOn()) return;
  waiting = true;
  setTimeout(() => {
    waiting = false;
    globalThis.appx?.remote?.state?.(JSON.stringify(state()));
  }, 300);
}

/** What a lock covers here is hidden on a phone too. */
function channels(): RemoteChannel[] {
  if (lockShown()) return [];
  const liked = catalogue.favAll();
  const isVisible = catalogue.visibles(true);
  const isListed = catalogue.listed();
  const live = catalogue.list("live").filter((c) => !isSep(c));
  // A phone has room for so many: favourites are among them.
  const favs = live.filter((c) => liked.has(c.id) && isVisible(c));
  const others = live.filter((c) => !liked.has(c.id) && isListed(c));
  return [...favs, ...others].slice(0, MOST_CHANNELS).map((c) => ({
    id: c.id,
    n: catalogue.name(c),
    ...(Object.hasOwn(S.ren, c.id) && { o: c.name }),
    g: catalogue.catLabel(c.group),
    f: liked.has(c.id) ? 1 : 0,
    no: catalogue.numOf(c) || 0,
  }));
}

const pushList = debounce(() => {
  if (isOn()) globalThis.appx?.remote?.list?.(JSON.stringify(channels()));
}, 800);

/** The way here for a phone, in the settings. */
async function drawCodes(at: HTMLElement): Promise<void> {
  const remote = globalThis.appx?.remote;
  if (!remote?.info) return draw(at, html`<p class="note">Disponible dans l'application Windows.</p>`);
  let told = await remote.info();
  // The host opens and closes its door a moment after the switch.
  for (let i = 0; i < 6 && opt("remote") !== told.on; i++) {
    await sleep(300);
    told = await remote.info();
  }
  const open = told.on && told.urls.length;
  if (open) pushList();
  draw(
    at,
    open
      ? await qrCards(told.urls, "Même réseau Wi-Fi que ce PC")
      : html`<p class="note">Activez la télécommande ci-dessus, puis revenez ici pour obtenir le QR code.</p>`,
  );
}

const redraw = debounce(async (at: HTMLElement, toSee: boolean) => {
  await drawCodes(at);
  if (toSee) $("figure", at)?.scrollIntoView({ block: "nearest", behavior: still() ? "instant" : "smooth" });
}, 300);
let codesAt: HTMLElement | undefined;

/** Draws the QR codes into the settings. They follow the switch, the port and the code while they are seen. */
export async function qr(at: HTMLElement): Promise<void> {
  codesAt = at;
  await drawCodes(at);
}

export function init(): void {
  // The first lock comes before everything else.
  hear("cover", () => {
    push();
    pushList();
  });
}

export function start(): void {
  if (!globalThis.appx?.remote) return;
  playing.player.on("state", push);
  for (const change of ["play", "pause", "volumechange", "seeked"])
    playing.player.v.addEventListener(change, push);
  hear(["playing", "minute"], push);
  setInterval(() => playing.now() && push(), POSITION);
  hear(["catalogue", "profile", "hide", "fav", "sources"], () => pushList());
  hear("option", (k) => {
    if (k !== "remote" && k !== "remotePort") return;
    push();
    pushList();
    // Whoever turns it on wants to scan the code, which may lie below.
    if (codesAt?.isConnected) redraw(codesAt, k === "remote");
  });
  push();
  pushList();
}
