import { isPaused } from "../../common/playing/hostplayer";
import { addStat } from "../store";
import type { QualitySample } from "../types/telemetry";
import { later } from "./ctx";
import { st, subject } from "./state";
import { player, V } from "./video";

/* What is measured while something plays: how well it does, for the maker's panel, and how long it was watched. */

let sample: QualitySample | undefined;
let sampled: unknown;
let before = { dropped: 0, total: 0, t: 0 };
let seconds = 0;

function measure(): void {
  const { tel } = later;
  if (!tel || !player.item || player.state !== "playing" || document.hidden || !V.videoWidth) return;
  const { dropped, total } = player.stats();
  const t = V.currentTime;
  if (sampled !== player.item || !sample) {
    sampled = player.item;
    sample = { drop: 0, jank: 0, frz: 0, und: 0, slow: 0, hz: 0, fps: 0, h: 0, dec: "web" };
    seconds = 0;
  } else {
    // The counters begin again with each stream.
    const lost = Math.max(0, dropped - before.dropped);
    sample.drop += lost;
    if (lost >= 2) sample.jank++;
    if (total === before.total && t - before.t > 0.5) sample.frz++;
  }
  sample.h = V.videoHeight;
  before = { dropped, total, t };
  if (++seconds % 30 === 0) tel.qual(sample);
}

/** Counts ten more seconds of what plays, be it in the host's own player. */
export function watched(): void {
  const c = st.cur && subject(st.cur);
  const plays = (!!globalThis.__andPlaying && !isPaused()) || (player.state === "playing" && !V.paused);
  if (c && plays && st.byId.has(c.id)) addStat(c.id, c.group, c.type, 10);
}

export function init(): void {
  player.on("recover", (reason) => {
    if (reason === "loop") later.tel?.restart("relance au direct");
    else if (!["seek", "online", "start"].includes(reason)) later.tel?.cut(reason);
  });
  setInterval(measure, 1000);
  setInterval(watched, 10_000);
}
