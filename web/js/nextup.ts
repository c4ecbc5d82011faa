import { cancelCountdown, countdown } from "./countdown";
import { inCredits } from "./lib/credits";
import { pictures } from "./pictures";
import { playing } from "./playing";
import { opt } from "./store";
import type { EpisodeContext, Offered } from "./types/ctx";
import { $, html, ic, insert } from "./util";

/* Both ends of an episode: the way past its opening titles, and the next one, announced while the credits run. */

type Shell = Pick<Offered, "nextEpisode">;
type Episode = EpisodeContext["list"][number];

let shell: Shell;

const following = (): Episode | undefined => {
  const { epCtx } = playing;
  return opt("autoNext") ? epCtx?.list[epCtx.i + 1] : undefined;
};

function announce({ name, logo }: Episode, secs: number, refuse?: () => void): void {
  countdown({ label: name, logo: pictures.src(logo, 220), secs, run: () => shell.nextEpisode(), refuse });
}

// The end

/** Address of the episode that the credits announced. */
let announced = "";
/** Those that the user didn't want. */
const refused = new Set<string>();

/** Starts what follows an episode, or announces it. False when nothing does. */
export function afterEnd(): boolean {
  const next = following();
  if (!next) return false;
  if (next.url === announced) return true;
  // The host's own player lies over the card.
  if (opt("nextCountdown") && !globalThis.__andPlaying) announce(next, 8);
  else shell.nextEpisode();
  return true;
}

function credits(left: number, length: number): void {
  const { v } = playing.player;
  const over = inCredits(left, length) && !(v.paused && v.readyState > 0);
  // Paused, or gone back in the story: what the card said no longer holds.
  if (announced && !over && !v.ended) {
    cancelCountdown();
    if (!refused.has(announced)) announced = "";
  }
  if (!over || left <= 2 || !opt("nextCountdown") || playing.endsWithTitle()) return;
  const next = following();
  if (!next || next.url === announced || refused.has(next.url)) return;
  announced = next.url;
  announce(next, Math.max(3, Math.round(left)), () => refused.add(next.url));
}

// The opening titles

/** The button leaves by itself after so long. */
const OFFERED = 10;
/** Where the present titles were entered; -1 outside. */
let from = -1;

const button = (): HTMLElement => $("#intro")!;

function intro(t: number): void {
  const length = opt("introSkip");
  const inside = length > 0 && !!playing.epCtx && t > 2 && t < length - 5;
  if (inside && (from < 0 || t < from)) from = t;
  else if (t <= 2) from = -1;
  button().hidden = !inside || t - from >= OFFERED;
}

function skip(): void {
  const to = opt("introSkip") || 90;
  if (playing.player.reached() < to) playing.player.seek(to);
  button().hidden = true;
}

function onTime(): void {
  const { player } = playing;
  if (player.live || !player.item) return;
  const t = player.time();
  const length = player.duration();
  intro(player.reached());
  credits(length - t, length);
}

function onEnd(): void {
  cancelCountdown();
  announced = "";
  from = -1;
  button().hidden = true;
}

export function init(ctx: Shell): void {
  shell = ctx;
  insert(
    $("#stage")!,
    "beforeend",
    html`<button type="button" id="intro" class="btn" hidden>${ic("fwd", 17)}Passer l'intro</button>`,
  );
  button().addEventListener("click", skip);
  playing.player.on("time", onTime).on("state", ({ s }) => s === "idle" && onEnd());
}
