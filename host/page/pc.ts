/*
 * Builds the globals through which the page calls the host, from tables of object, member and
 * operation. Offered operations become functions first; event subscriptions then go only on
 * objects that exist by that time, so this order matters. One `onEvent` handler passes each event
 * to its channel's subscribers.
 */
import "../../web/js/polyfills";
import {
  EVENT_MEMBERS,
  type EventName,
  HOST_MEMBERS,
  type OpName,
  PC_MEMBERS,
  SYNC_MEMBERS,
} from "../../web/js/types/host";
import { offers, onEvent, run, runNow } from "./common";

type Table<T> = Record<string, Record<string, T>>;
type Call = (...args: unknown[]) => unknown;

/**
 * `appx` is there from the start, so it gets its event members even when none of its operations is
 * offered.
 */
const objects: Record<string, Record<string, unknown>> = { appx: {} };

/** Adds the members whose operation this host carries out. An object without any of them doesn't exist. */
function offer(table: Table<OpName>, how: (name: OpName) => Call): void {
  for (const [object, members] of Object.entries(table))
    for (const [member, name] of Object.entries(members))
      if (offers(name)) (objects[object] ??= {})[member] = how(name);
}

offer(
  HOST_MEMBERS,
  (name) =>
    (...args) =>
      run(name, args),
);
offer(
  PC_MEMBERS,
  (name) =>
    (...args) =>
      run(name, args),
);
offer(
  SYNC_MEMBERS,
  (name) =>
    (...args) =>
      runNow(name, args),
);

const listeners = new Map<EventName, ((data: unknown) => void)[]>();
for (const [object, members] of Object.entries(EVENT_MEMBERS as Table<EventName>))
  for (const [member, channel] of Object.entries(members))
    if (objects[object])
      objects[object][member] = (f: (data: unknown) => void) => {
        // A new array each time: a listener added while an event is being passed on first hears
        // the next one.
        listeners.set(channel, [...(listeners.get(channel) ?? []), f]);
      };

onEvent((channel, data) => {
  for (const f of listeners.get(channel) ?? []) {
    // One listener that throws doesn't keep the event from the others.
    try {
      f(data);
    } catch (e) {
      console.error(e);
    }
  }
});

// A channel that is being recorded can be watched through its recording.
if (objects.rec) objects.rec.relay = true;

/**
 * `remote` and `cast` go inside `appx`, while the members of `page` become globals themselves.
 */
const { appx, remote, cast, page, ...others } = objects;
Object.assign(globalThis, others, page, {
  appx: { ...appx, ...(remote && { remote }), ...(cast && { cast }) },
});
