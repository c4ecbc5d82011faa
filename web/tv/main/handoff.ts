import { deviceAt, deviceNames, type Handoff, sendTo } from "../../common/account/handoff";
import { tellPlayer } from "../../common/playing/hostplayer";
import type { DeviceRecord } from "../../js/types/sync";
import { calm } from "../calm";
import { connLimit, liveUrls, nameOf, opt, srcOf, titleOf } from "../data";
import { heldWith, isShared } from "../rec";
import { type ToastKind, toast } from "../ui";
import { type Playing, playing } from "./state";

/* "Continuer sur…" of the host's player: what plays here goes on at another device of the account. */

type About = Pick<Handoff, "name" | "url" | "type">;

const ABOUT: { [K in Playing["kind"]]: (p: Playing & { kind: K }) => About } = {
  live: ({ c }) => ({ name: nameOf(c), url: liveUrls(c)[0], type: c.type ?? "live" }),
  replay: ({ c, url }) => ({ name: titleOf(c), url, type: "live" }),
  film: ({ c }) => ({ name: titleOf(c), url: c.url ?? "", type: "film" }),
  ep: ({ c, info, si, ei }) => ({
    name: titleOf(c),
    url: info.seasons[si]?.eps[ei]?.url ?? "",
    type: "serie",
  }),
};

/** The viewer has asked for it: he hears of it over the film too. */
function say(msg: string, kind: ToastKind): void {
  if (playing()) tellPlayer({ note: true, msg });
  else toast(msg, kind, 6000);
}

/** The other device needs a connection of its own: where there is none left, it gets this one's. */
async function makeRoom(p: Playing): Promise<void> {
  const most = connLimit([srcOf(p.c)]);
  // A recording keeps its connection, also without the viewer who sees it.
  if (playing() !== p || !most || most > heldWith(p.c) || isShared(p.c.id)) return;
  globalThis.android?.stop();
  await calm(0);
}

async function send(device: DeviceRecord, p: Playing, message: Handoff): Promise<void> {
  const { name } = device;
  if (!(await sendTo(device, message)))
    return say(`« ${name} » ne répond pas (même Wi-Fi ? application ouverte ?)`, "warn");
  await makeRoom(p);
  say(`Lecture envoyée sur « ${name} »`, "ok");
}

/** False when there is nothing to send, or nobody to send it to. */
function handOff(i: number, pos: unknown): boolean {
  const device = deviceAt(i);
  const p = playing();
  if (!device || !p) return false;
  const about = ABOUT[p.kind](p as never);
  if (!about.url) return false;
  const live = p.kind === "live";
  const from = opt("devName") || "TV";
  void send(device, p, { ...about, live, pos: live ? 0 : Number(pos) || 0, from });
  return true;
}

export function installHandoff(): void {
  globalThis.__handoffTargets = deviceNames;
  globalThis.__handoffSend = handOff;
}
