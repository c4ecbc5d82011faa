import { labelOf, send, targets } from "../../js/lib/devices";
import { opt } from "../../js/store";
import type { HostEvents } from "../../js/types/host";
import type { DeviceRecord } from "../../js/types/sync";

/* "Continuer sur…": what plays here goes on at another device of the account, over the home's own network. */

export type Handoff = HostEvents["remote:open"];

declare global {
  /** For the host's player: where its title can go on, and the choice, with the seconds at which it stands. */
  var __handoffTargets: (() => string[]) | undefined;
  var __handoffSend: ((i: number, pos: unknown) => boolean) | undefined;
}

export const devices = (): DeviceRecord[] => targets(opt("devs"), opt("devId"));

/** What the host's player lists. It names a device by its place there, whoever comes or goes meanwhile. */
let listed: DeviceRecord[] = [];
export const deviceNames = (): string[] => (listed = devices()).map(labelOf);
export const deviceAt = (i: number): DeviceRecord | undefined => listed[i];

/** True when the device has taken it. */
export const sendTo = (device: DeviceRecord, message: Handoff): Promise<boolean> =>
  send(async (url, text) => globalThis.appx?.lanPost?.(url, text), device, "open", message);
