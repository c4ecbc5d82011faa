import { deviceAt, deviceNames, devices, type Handoff, sendTo } from "../../common/account/handoff";
import { catalogue } from "../catalogue";
import { labelOf } from "../lib/devices";
import { isLive } from "../lib/itemrules";
import { connections, playing } from "../playing";
import { getPos, opt } from "../store";
import type { Offered } from "../types/ctx";
import type { DeviceRecord } from "../types/sync";
import { pop, toast } from "../ui";

/* "Continuer sur…" on a PC, a phone or a tablet. */

type Shell = Pick<Offered, "stopPlayer" | "togglePlay">;

let shell: Shell;

/** What the other device is told. `at` is the place that a player outside the page gives, in seconds. */
function nowPlaying(at?: number): Handoff | undefined {
  const { player, cur, epCtx } = playing;
  const item = player.item ?? (cur && playing.itemFor(cur));
  // A recording that is being watched has an address on this device only, and so has one of the library.
  const url = item?.relay ? cur?.url : item?.url;
  if (!item || !url || url.startsWith(`${location.origin}/`)) return;
  const live = player.item ? player.live : !!cur && isLive(cur);
  const place = player.item ? player.time() : getPos(url)?.t;
  return {
    name: item.name || (cur ? catalogue.name(cur) : ""),
    url,
    live,
    type: epCtx || cur?.type === "serie" ? "serie" : live ? "live" : "film",
    pos: live ? 0 : (at ?? Math.floor(place || 0)),
    logo: cur?.logo ?? "",
    from: opt("devName") || globalThis.android?.env().model || "PC",
  };
}

/** Has a title go on elsewhere, and a film only there. A channel stays here too where the account allows it. */
async function handoffTo(device: DeviceRecord, at?: number): Promise<boolean> {
  const message = nowPlaying(at);
  if (!message) {
    toast("Rien en cours de lecture", "warn");
    return false;
  }
  const { player } = playing;
  const { item } = player;
  const sent = await sendTo(device, message);
  if (sent) toast(`Lecture envoyée sur « ${device.name} »`, "ok", { ms: 6000 });
  else toast(`« ${device.name} » ne répond pas : même Wi-Fi ? application ouverte ?`, "warn", { ms: 6000 });
  // The other device may need the connection that a phone's own player has.
  if (sent && !item && globalThis.__andPlaying && !connections.free()) globalThis.android?.stop();
  if (!sent || !item || player.item !== item) return sent;
  // A paused film holds its connection too, and the other device may need that one.
  if (!item.relay && !connections.free()) shell.stopPlayer();
  else if (!message.live && !player.v.paused) shell.togglePlay();
  return sent;
}

/** The menu of the player's button. */
export function handoffMenu(anchor: Element): void {
  if (!globalThis.appx?.lanPost) return toast("Disponible dans l'application", "warn");
  const found = devices();
  if (!found.length)
    return toast(
      "Aucun autre appareil trouvé : connectez le même compte Google sur la TV (la télécommande s'active toute seule), puis réessayez",
      "info",
      { ms: 9000 },
    );
  void pop(
    [
      { hdr: "Continuer sur…" },
      ...found.map((device) => ({
        label: labelOf(device),
        icon: device.kind === "phone" ? "phone" : "tv",
        fn: () => void handoffTo(device),
      })),
    ],
    { anchor },
  );
}

export function init(ctx: Shell): void {
  shell = ctx;
  globalThis.__handoffTargets = deviceNames;
  globalThis.__handoffSend = (i, pos) => {
    const device = deviceAt(i);
    if (device) void handoffTo(device, Number(pos) || 0);
    return true;
  };
}
