import { put, readOwn } from "../files";
import { type MakeRoom, map } from "../room";

export type Settings = Readonly<Record<string, unknown>>;

/** Whether the user's proxy is unknown: the settings were lost, and no page has told it since. */
export const lacksProxy = ({ lost, proxyMode, proxyHost }: Settings): boolean =>
  !!lost && (proxyMode === undefined || proxyHost === undefined);

/**
 * The settings that the host owns, in one JSON file. `lost` marks those that couldn't be read, until a page has told the
 * proxy again.
 */
export function openConfig(file: string) {
  const { found, lost } = readOwn(file, (text) => {
    const read: unknown = JSON.parse(text);
    return map(read) ? read : null;
  });
  let now: Settings = found ?? (lost ? { lost } : {});
  const listeners: ((config: Settings) => void)[] = [];
  let writing: Promise<unknown> = Promise.resolve();

  return {
    get: () => now,
    /** Settles when stored. What can't be stored isn't applied either. */
    set(change: Record<string, unknown>): Promise<void> {
      const done = writing.then(async () => {
        const { lost, ...known } = { ...now, ...change };
        const next = lacksProxy({ lost, ...known }) ? { lost, ...known } : known;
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
