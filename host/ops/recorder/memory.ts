import { join } from "node:path";
import type { EventName } from "../../../web/js/types/host";
import type { RecordingSchedule, RecordingStart } from "../../../web/js/types/recording";
import { put, readOwn } from "../../files";
import type { Host } from "../../room";
import { openKey, unwrap, wrap } from "../secrets";
import type { Version } from "./film";

/** A recording or download that has begun. */
export interface Begun extends RecordingStart {
  file: string;
  start: number;
  /** When a recording is over. */
  until: number;
  /** Made by a schedule, whose time holds also after a long interruption. */
  planned?: boolean;
  version: Version;
  /** A download that was given up: it goes on when it is asked for again. */
  rests?: boolean;
}

export interface Memory {
  begun: Begun[];
  plans: RecordingSchedule[];
  /** What no page has heard yet. */
  missed: [EventName, unknown][];
  save(): void;
  /** Settles when everything saved is on the disk: with an empty text, or with what kept it from there. */
  stored(): Promise<string>;
  /** What was remembered can't be read. It lies beside the new file. */
  lost?: true;
}

/** What the recorder must still know after a restart. The addresses in it hold passwords, so it rests wrapped. */
export function openMemory(host: Host): Memory {
  const file = join(host.data, "recorder");
  const key = openKey(join(host.data, "key"));
  const { found = {}, lost } = readOwn(file, (text): Partial<Memory> | null =>
    JSON.parse(unwrap(key, text) ?? "null"),
  );
  let writing = Promise.resolve("");
  const memory: Memory = {
    begun: found.begun ?? [],
    plans: found.plans ?? [],
    missed: found.missed ?? [],
    save() {
      writing = writing
        .then(() => {
          const { begun, plans, missed } = memory;
          return put(file, wrap(key, JSON.stringify({ begun, plans, missed })));
        })
        .then(
          () => "",
          (e: Error) => {
            host.log(`Enregistrements non mémorisés : ${e.message}`);
            return e.message;
          },
        );
    },
    stored: () => writing,
    ...(lost && { lost }),
  };
  // It is told once.
  if (lost) memory.save();
  return memory;
}
