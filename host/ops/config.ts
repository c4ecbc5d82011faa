import { readFileSync } from "node:fs";
import { put } from "../files";
import { type MakeRoom, map } from "../room";

export type Settings = Readonly<Record<string, unknown>>;

/** The settings that the host owns, in one JSON file. */
export function openConfig(file: string) {
  let now: Settings = {};
  try {
    const found = JSON.parse(readFileSync(file, "utf8"));
    if (map(found)) now = found;
  } catch {}
  const listeners: ((config: Settings) => void)[] = [];
  let writing: Promise<unknown> = Promise.resolve();

  return {
    get: () => now,
    /** Settles when stored. What can't be stored isn't applied either. */
    set(change: Record<string, unknown>): Promise<void> {
      const done = writing.then(async () => {
        const next = { ...now, ...change };
        await put(file, JSON.stringify(next, null, 2));
        now = next;
        for (const f of listeners) f(now);
      });
      writing = done.catch(() => {});
      return done;
    },
    on(f: (config: Settings) => void) {
      listeners.push(f);
      f(now);
    },
  };
}

export const room: MakeRoom = (host) => ({
  ops: {
    "cfg:get": { args: [], run: host.config },
    "cfg:set": { args: [map], run: host.setConfig },
  },
});
