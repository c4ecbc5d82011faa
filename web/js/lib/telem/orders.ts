/*
 * Runs a command with a handler of its own when there is one, else on the device, and keeps the
 * result or the error text under the command's id. `told` hands out what has gathered, and
 * `forget` takes the same lists back once they were delivered, so answers that came in between
 * stay.
 */
import type { NetTold, PanelCommand, SpeedResult } from "../../types/telemetry";
import { redact } from "../redact";
import type { makeAlong } from "./along";
import { type Ask, speedOf } from "./speed";

interface Device {
  kind: string;
  net(): Promise<NetTold | null>;
  /** What only some devices do. */
  onCmd(cmd: string, arg: unknown): Promise<string>;
}

/** Carries out what the panel asks. `done`: there is something to tell of it. */
export function makeOrders(device: Device, ask: Ask, along: ReturnType<typeof makeAlong>, done: () => void) {
  let ack: { id: unknown; r: unknown }[] = [];
  let speed: SpeedResult | undefined;

  const OWN: Record<string, (arg: unknown) => unknown> = {
    async nettest() {
      const result = await speedOf(ask, device.kind === "pc" ? 25 : 10);
      const type = (await device.net().catch(() => null))?.type;
      speed = { ...result, ...(type && { type }) };
      return speed;
    },
    log(arg) {
      // Caps at 15: 30 gives 15, while 0, a negative number or no number gives 5.
      const minutes = Math.min(15, Math.max(0, Number(arg) || 0) || 5);
      along.begin(minutes);
      return `journal en direct pendant ${minutes} min`;
    },
  };

  return {
    /** What went how, until it is forgotten. */
    told: () => ({ ack, speed }),
    forget(sent: { ack: typeof ack; speed: typeof speed }): void {
      // Compares the objects themselves, so entries must come from `told`, not from a copy.
      ack = ack.filter((a) => !sent.ack.includes(a));
      if (speed === sent.speed) speed = undefined;
    },
    async run({ id, cmd, arg }: PanelCommand): Promise<void> {
      let r: unknown;
      try {
        // `hasOwn` sends a name such as "constructor" to the device, not to an inherited method.
        r = await (Object.hasOwn(OWN, cmd) ? OWN[cmd]!(arg) : device.onCmd(cmd, arg));
      } catch (e) {
        r = `erreur : ${redact((e as Error).message)}`;
      }
      ack = [...ack, { id, r }];
      done();
    },
  };
}
