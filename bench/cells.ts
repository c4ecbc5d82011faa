import { Player, warm } from "../web/js/player";
import { sleep } from "../web/js/util";

/**
 * Plays channels side by side for so many seconds after their first pictures: the frames they had, and lost. All of them
 * are in view: a browser leaves out frames of what nobody sees.
 */
export async function sideBySide(
  urls: string[],
  seconds: number,
): Promise<{ total: number; dropped: number }> {
  await warm();
  const players = urls.map((url) => {
    const v = Object.assign(document.createElement("video"), { width: 640, muted: true });
    document.body.append(v);
    const p = new Player(v, { quiet: true });
    p.load({ id: url, name: "", url, type: "live", live: true });
    return p;
  });
  await Promise.all(players.map(({ v }) => new Promise((done) => v.requestVideoFrameCallback(done))));
  const sum = () => {
    const all = players.map((p) => p.stats());
    return [all.reduce((n, s) => n + s.total, 0), all.reduce((n, s) => n + s.dropped, 0)] as const;
  };
  const [total, dropped] = sum();
  await sleep(seconds * 1000);
  const [totalNow, droppedNow] = sum();
  for (const p of players) {
    p.dispose();
    p.v.remove();
  }
  return { total: totalNow - total, dropped: droppedNow - dropped };
}
