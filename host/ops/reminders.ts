import { which } from "../../scripts/find.mjs";
import type { HostOps } from "../../web/js/types/host";
import { openClock } from "../clock";
import { hasDesktop, launch } from "../desktop";
import { list, type MakeRoom, map, num, str } from "../room";

type Alarm = Parameters<HostOps["rem:set"]>[0][number];

const alarms = (v: unknown): v is Alarm[] =>
  list(v) && v.every((a) => map(a) && str(a.id) && num(a.at) && str(a.title) && str(a.body) && str(a.tag));

/** An alarm that the machine slept through is shown as long as it is of use. */
const LATE = 10 * 60_000;

/** Desktops read the text as markup. */
const plain = (text: string) =>
  text.replaceAll("\0", "").replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;");

/** The television's alarms, shown by the desktop while its page is closed. */
export const room: MakeRoom = (host) => {
  const program = host.face === "tv" && hasDesktop && which("notify-send");
  if (!program) return;
  const set = new Map<string, Alarm>();
  const clock = openClock();
  const ticking = setInterval(() => {
    clock.look();
    for (const { id, at, title, body } of set.values()) {
      if (!clock.due(at)) continue;
      set.delete(id);
      if (!clock.due(at + LATE))
        void launch(program, ["--app-name=Vyn TV", "--", title.replaceAll("\0", ""), plain(body)]);
    }
  }, 1000);
  host.onClose(() => clearInterval(ticking));

  return {
    ops: {
      "rem:set": {
        args: [alarms],
        run(all) {
          set.clear();
          for (const alarm of all) set.set(alarm.id, alarm);
        },
      },
      "rem:done": { args: [str], run: (id) => void set.delete(id) },
    },
  };
};
