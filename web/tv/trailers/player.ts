import "../../css/tv/trailer.css";
import {
  embedUrl,
  FRENCH_CAPTIONS,
  type FrameFailure,
  isGone,
  type PlayerState,
  YtFrame,
} from "../../common/titles/ytframe";
import { hear } from "../../js/changes";
import { ccTrackFor, isVF, type TrailerEntry } from "../../js/lib/trailer";
import { draw, fmtT, html, ic } from "../../js/util";
import { C } from "../ctx";
import { $, Layer, popLayer, pushLayer } from "../ui";

const FAILURES: Record<FrameFailure | "stuck", string> = {
  silent: "La bande-annonce ne répond pas.",
  stuck: "La bande-annonce ne démarre pas dans l'application (YouTube demande peut-être une vérification).",
  forbidden: "YouTube n'autorise pas la lecture de cette vidéo dans l'application.",
  broken: "Bande-annonce indisponible.",
};
/** So many videos fail before the user is told. */
const TRIES = 4;

/** After the player is ready, ms: the system refused to start it with sound; it doesn't start at all. */
const REFUSED = 2500;
const STUCK = 12_000;
/** The player loads captions of its own just after it started, ms. */
const CAPTIONS = [0, 900, 2500];

/** How long the title and the time stay over a playing video, ms. */
const OVERLAY = 4000;
/** Between two drawings of the time, ms. */
const PACE = 400;

function versionOf({ lang, title }: TrailerEntry): string {
  if (lang !== "fr") return "Version originale";
  return /vost/i.test(title) ? "VOST" : "Version française";
}

/** Trailers over the whole screen, driven by the remote. Back returns to what was there before. */
class TrailerPlayer extends Layer {
  private k = 0;
  private frame?: YtFrame;
  /** Failures since the player opened, or since the user chose a video. */
  private fails = 0;
  private failed = false;
  /** It had to start without sound. */
  private muted = false;
  /** The user paused it. */
  private held = false;
  private drawn = 0;
  private hiding?: ReturnType<typeof setTimeout>;
  private deaf?: () => void;

  constructor(
    private readonly name: string,
    private readonly list: readonly TrailerEntry[],
    private readonly again?: () => unknown,
  ) {
    super(
      "trl",
      html`<div class="fr"></div><div class="spin"></div>
        <div class="ov">
          <p class="kick">Bande-annonce</p><h2 translate="no">${name}</h2><p class="sub"></p>
          <div class="pos"><i class="bar big"><i></i></i><span></span></div>
          <p class="help">${ic("play", 24)}OK : pause · ← → : reculer / avancer · ↑ ↓ : autre bande-annonce · Retour : revenir à la fiche</p>
        </div>
        <div class="fail">
          <p></p>${globalThis.ytWatch && html`<div class="btns on"><div class="btn pri f">${ic("ext", 30)}Ouvrir dans YouTube</div></div>`}
        </div>`,
    );
  }

  override shown(): void {
    // It said that the trailer was being looked for.
    document.getElementById("toast")?.removeAttribute("class");
    // A phone or another device may start something meanwhile: there is one picture and one sound.
    this.deaf = hear("playing", () => C.isPlaying() && popLayer(this));
    this.load();
  }
  override hidden(): void {
    this.deaf?.();
    clearTimeout(this.hiding);
    this.frame?.stop();
  }

  private get trailer(): TrailerEntry {
    return this.list[this.k]!;
  }

  /** Loading (`wait`), the picture stands still for a moment (`buf`), or nothing plays (`bad`). */
  private look(now = ""): void {
    for (const cls of ["wait", "buf", "bad"]) this.el.classList.toggle(cls, cls === now);
  }

  private load(): void {
    const { trailer } = this;
    this.frame?.stop();
    this.failed = this.muted = this.held = false;
    this.look("wait");
    const own = { autoplay: 1, mute: 0, ...(!isVF(trailer) && FRENCH_CAPTIONS) };
    let begun = false;
    const frame = new YtFrame(
      $(".fr", this.el)!,
      embedUrl(trailer.id, own),
      "vyn",
      {
        ready: () => this.ready(frame),
        time: () => performance.now() - this.drawn > PACE && this.paint(),
        failed: (why) => this.fail(why),
        state: (state) => {
          if (state === "playing" && !begun) {
            begun = true;
            for (const ms of CAPTIONS) frame.later(ms, () => void this.captions(frame));
          }
          this.became(frame, state);
        },
      },
      { every: 300 },
    );
    this.frame = frame;
    this.paint();
    this.overlay(6000);
  }

  private ready(frame: YtFrame): void {
    // It may play before it answers.
    this.look(frame.state === "playing" ? "" : "buf");
    frame.send("setPlaybackQuality", "hd1080");
    frame.sound(100);
    if (!this.held) frame.send("playVideo");
    void this.captions(frame);
    frame.later(REFUSED, () => {
      if (frame.state === "playing" || this.held) return;
      this.muted = true;
      frame.sound(0);
      frame.send("playVideo");
    });
    frame.later(STUCK, () => {
      if (frame.state !== "idle" && frame.state !== "buffering") return;
      frame.stop();
      this.fail("stuck");
    });
  }

  private became(frame: YtFrame, state: PlayerState): void {
    if (state === "ended") return this.list[this.k + 1] ? this.go(1) : popLayer(this);
    if (state === "playing" && this.muted) {
      this.muted = false;
      frame.sound(100);
    }
    if (state !== "idle") this.look(state === "buffering" ? "buf" : "");
    this.paint();
  }

  /** French captions, unless it is spoken in French. They need the lower edge of the picture. */
  private async captions(frame: YtFrame): Promise<void> {
    const choice = isVF(this.trailer) ? null : await ccTrackFor(this.trailer.id);
    // Whoever can't tell leaves it to the player, which follows its address.
    if (!frame.alive || choice === undefined) return;
    this.el.classList.toggle("ccon", !!choice);
    frame.captions(choice);
  }

  private fail(why: keyof typeof FAILURES): void {
    if (++this.fails < TRIES && this.list[this.k + 1]) return this.go(1);
    if (this.again && this.list.every(isGone)) {
      popLayer(this);
      return void this.again();
    }
    this.failed = true;
    draw($(".fail > p", this.el)!, FAILURES[why]);
    this.look("bad");
  }

  private go(step: 1 | -1): void {
    const { name, list, again } = this;
    // Bedtime has begun: an adult may go on, as with films.
    if (C.barred()) {
      popLayer(this);
      C.gate(() => trailerPlayer(name, list, again));
      return;
    }
    const { length } = list;
    this.k = (this.k + step + length) % length;
    this.load();
  }

  /** Shows the title and the time. They stay while the video doesn't play. */
  private overlay(ms = OVERLAY): void {
    clearTimeout(this.hiding);
    this.el.classList.add("on");
    this.hiding = setTimeout(() => {
      if (this.frame?.state === "playing") this.el.classList.remove("on");
      else this.overlay();
    }, ms);
  }

  private paint(): void {
    this.drawn = performance.now();
    const { trailer, list, k, frame } = this;
    const { time = 0, length = 0 } = frame ?? {};
    // Whoever watches presses nothing.
    if (frame?.state === "playing") C.wake();
    const about = [versionOf(trailer), trailer.title, list.length > 1 && `${k + 1} / ${list.length}`];
    $(".sub", this.el)!.textContent = about.filter(Boolean).join("\u00a0 · \u00a0");
    $(".pos i i", this.el)!.style.transform = `scaleX(${length && Math.min(1, time / length)})`;
    $(".pos span", this.el)!.textContent = length ? `${fmtT(time)} / ${fmtT(length)}` : "";
  }

  private toggle(): void {
    const playing = this.frame?.state === "playing";
    this.held = playing;
    this.frame?.send(playing ? "pauseVideo" : "playVideo");
    this.overlay(playing ? 600_000 : 2500);
  }

  private seek(way: 1 | -1, rep: number): void {
    const { frame } = this;
    if (!frame) return;
    const last = frame.length ? frame.length - 1 : Number.POSITIVE_INFINITY;
    frame.time = Math.max(0, Math.min(last, frame.time + way * (rep > 12 ? 30 : 10)));
    frame.send("seekTo", frame.time, true);
    this.paint();
    this.overlay();
  }

  /** Nothing that lies beneath gets a key. */
  override key(k: string, rep = 0): boolean {
    const other = k === "up" ? -1 : k === "down" ? 1 : 0;
    if (other && !rep && this.list.length > 1) {
      this.fails = 0;
      this.go(other);
    } else if (this.failed) {
      if (k === "ok" && !rep) void globalThis.ytWatch?.(this.trailer.id);
    } else if (k === "ok") {
      if (!rep) this.toggle();
    } else if (k === "left" || k === "right") this.seek(k === "left" ? -1 : 1, rep);
    else this.overlay();
    return true;
  }
}

/**
 * Plays trailers over the whole screen, the first of them first. `name`: the title that they are of. `again` looks for
 * others once all of these turned out to be gone.
 */
export function trailerPlayer(name: string, list: readonly TrailerEntry[], again?: () => unknown): void {
  if (list.length) pushLayer(new TrailerPlayer(name, list, again));
}
