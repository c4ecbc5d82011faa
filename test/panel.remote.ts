import { vi } from "vitest";
import type { TelemetryClient } from "../web/js/lib/telem";
import type { Heartbeat, PanelInfo } from "./panel";
import { door } from "./provider/remote";

/** The panel as one device knows it, from a page. */
export function panelOf({ url }: PanelInfo, tel: TelemetryClient) {
  const call = door(url);
  const beats = (): Promise<Heartbeat[]> => call("beats", tel.id);
  return {
    beats,
    /** Changes what the panel answers this device. */
    set: (what: { rel?: object; refuse?: number }) => call("set", [tel.id, what]),
    /** Has the device do something, and gives what it says of that. */
    async order(cmd: string, arg?: unknown): Promise<unknown> {
      const id = await call("order", [tel.id, cmd, arg]);
      return vi.waitFor(async () => {
        await tel.flush();
        const ack = (await beats()).flatMap((beat) => beat.ack).find((a) => a.id === id);
        if (!ack) throw new Error(`no answer to ${cmd}`);
        return ack.r;
      });
    },
  };
}
