import { esc } from "./service";

interface Playing {
  id: string;
  title: string;
  /** What stands for the moving picture. */
  picture?: string;
  /** The only page that it speaks to. Empty: it speaks to none. */
  origin: string;
  autoplay: boolean;
  muted: boolean;
  /** The error that it reports in place of playing. */
  error?: number;
  /** It reports errors and states also to a page that didn't ask for them, as it once did. */
  unasked?: boolean;
}

/**
 * Runs inside the frame. It plays nothing, but speaks as the real player does: silent until it is greeted, ready a
 * little later, and with states and errors only for a page that asked for them.
 */
function perform(o: Playing): void {
  const DURATION = 94;
  const STATE = { unstarted: -1, ended: 0, playing: 1, paused: 2, buffering: 3 };
  const asked = new Set(o.unasked ? ["onError", "onStateChange"] : []);
  /** What happened before it was greeted. */
  const early: [string, unknown][] = [];
  let widget: unknown;
  let loaded = false;
  let ready = false;
  let state = STATE.unstarted;
  let time = 0;
  let muted = o.muted;
  let volume = 100;
  let clock = 0;

  const post = (event: string, info: unknown) =>
    parent.postMessage(JSON.stringify({ event, info, id: widget, channel: "widget" }), o.origin);
  const tell = (event: string, info: unknown) => {
    if (!ready) early.push([event, info]);
    else if (asked.has(event)) post(event, info);
  };
  const about = () => ({
    playerState: state,
    currentTime: time,
    duration: DURATION,
    videoData: { video_id: o.id },
  });

  function become(next: number) {
    state = next;
    clearInterval(clock);
    document.body.className = next === STATE.playing ? "on" : "";
    if (ready) post("infoDelivery", about());
    tell("onStateChange", next);
    if (next !== STATE.playing) return;
    let last = performance.now();
    clock = window.setInterval(() => {
      time += (performance.now() - last) / 1000;
      last = performance.now();
      if (time >= DURATION) return become(STATE.ended);
      if (ready) post("infoDelivery", { currentTime: time, playbackRate: 1 });
    }, 260);
  }

  function play() {
    if (o.error) return tell("onError", o.error);
    if (state === STATE.playing) return;
    if (state === STATE.ended) time = 0;
    if (state === STATE.paused) return become(STATE.playing);
    become(STATE.buffering);
    setTimeout(() => {
      if (state === STATE.buffering) become(STATE.playing);
    }, 150);
  }
  const sound = () => post("infoDelivery", { muted, volume });

  const COMMANDS: Record<string, (...args: unknown[]) => void> = {
    playVideo: play,
    pauseVideo: () => (state === STATE.playing || state === STATE.buffering) && become(STATE.paused),
    stopVideo: () => become(STATE.unstarted),
    seekTo(to) {
      time = Number(to) || 0;
      post("infoDelivery", { currentTime: time });
    },
    mute() {
      muted = true;
      sound();
    },
    unMute() {
      muted = false;
      sound();
    },
    setVolume(to) {
      volume = Number(to);
      sound();
    },
    addEventListener: (event) => void asked.add(String(event)),
  };

  function greet() {
    if (!loaded || ready) return;
    post("initialDelivery", { ...about(), muted, volume });
    post("onReady", null);
    ready = true;
    for (const [event, info] of early) tell(event, info);
  }

  addEventListener("message", (e) => {
    if (e.source !== parent || !o.origin || e.origin !== o.origin || typeof e.data !== "string") return;
    let said: { event?: string; id?: unknown; func?: string; args?: unknown };
    try {
      said = JSON.parse(e.data);
    } catch {
      return;
    }
    if (said.event === "listening") {
      widget = said.id;
      greet();
    } else if (said.event === "command" && Object.hasOwn(COMMANDS, said.func ?? ""))
      COMMANDS[said.func as string]?.(...(Array.isArray(said.args) ? said.args : []));
  });
  setTimeout(() => {
    loaded = true;
    if (o.autoplay || o.error) play();
  }, 200);
}

/** The page in the frame: a picture that drifts while it "plays". */
export const embedded = (
  o: Playing,
): string => `<!DOCTYPE html><html lang="fr"><head><title>${esc(o.title)}</title>
<style>
html, body { height: 100%; margin: 0; overflow: hidden; background: #000; color: #fff; font: 16px system-ui }
img { width: 100%; height: 100%; object-fit: cover; animation: drift 24s ease-in-out infinite alternate paused }
.on img { animation-play-state: running }
@keyframes drift { from { transform: scale(1.05) } to { transform: scale(1.5) translate(-8%, 6%) } }
</style></head><body>
${o.error ? `<p>Vidéo non disponible (erreur ${o.error})</p>` : o.picture ? `<img src="${esc(o.picture)}" alt="">` : ""}
<script>(${perform})(${JSON.stringify(o).replaceAll("<", "\\u003c")})</script>
</body></html>`;
