import { existsSync } from "node:fs";
import { which } from "../../scripts/find.mjs";
import { isStream } from "../../web/js/lib/streams";
import { hasDesktop, launch } from "../desktop";
import type { MakeRoom } from "../room";

/** Players by the names they have on each system, with the arguments that come before the address. */
const PLAYERS: [string[], string[]][] = [
  [
    [
      "vlc",
      "vlc.exe",
      "/Applications/VLC.app/Contents/MacOS/VLC",
      "C:\\Program Files\\VideoLAN\\VLC\\vlc.exe",
      "C:\\Program Files (x86)\\VideoLAN\\VLC\\vlc.exe",
    ],
    [],
  ],
  [
    ["mpv", "mpv.exe", "/Applications/mpv.app/Contents/MacOS/mpv"],
    ["--no-terminal", "--force-window=immediate", "--"],
  ],
];

/** The media player that this machine has. */
export function player(): [program: string, args: string[]] | undefined {
  if (!hasDesktop) return;
  for (const [names, args] of PLAYERS) {
    const program = which(...names) ?? names.find((n) => /^([/]|\w:)/.test(n) && existsSync(n));
    if (program) return [program, args];
  }
}

export const room: MakeRoom = () => {
  const found = player();
  if (!found) return;
  const [program, args] = found;
  return { ops: { ext: { args: [isStream], run: (url) => launch(program, [...args, url]) } } };
};
