import type { TelemetryClient } from "../../js/lib/telem";
import type { PanelEventKind, PanelEvents } from "../../js/types/telemetry";

/* What anybody may tell the maker's panel. The client comes after the first picture; what was told before waits. */

const MOST = 20;
const early: [PanelEventKind, PanelEvents[PanelEventKind]][] = [];
let client: TelemetryClient | undefined;

export const tel = (): TelemetryClient | undefined => client;

export function telemEv<K extends PanelEventKind>(kind: K, data: PanelEvents[K]): void {
  if (client) client.ev(kind, data);
  else if (early.length < MOST) early.push([kind, data]);
}

/** From now on there is somebody to tell. */
export function connect(made: TelemetryClient): void {
  client = made;
  for (const [kind, data] of early.splice(0)) made.ev(kind, data);
}
