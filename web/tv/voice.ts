import type { HostEvents, HostOps } from "../js/types/host";
import { html } from "../js/util";
import { $, ic, Layer, popLayer, pushLayer, toast } from "./ui";

export { actorQuery, cleanSpoken, genreQuery, spokenKind, spokenNames } from "../js/lib/spoken";

export type VoiceResult = ReturnType<HostOps["voice:listen"]>;

const CANCELLED: VoiceResult = { ok: false, error: "annulée" };

/** Shown while the host listens. */
let bubble: Layer | undefined;

/** Has the host recognise one phrase, while the user sees what it hears. Back stops it. */
export async function listen(): Promise<VoiceResult> {
  const { appx } = globalThis;
  if (!appx?.voice) return { ok: false, error: "recherche vocale indisponible sur cet appareil" };
  if (bubble) return CANCELLED;

  const layer = new Layer(
    "dlg vbub",
    html`<div class="box">
      <div class="vm"><i class="vr"></i>${ic("mic", 64)}</div>
      <h2>Je vous écoute…</h2>
      <p>Dites une chaîne, un film ou une série · Retour pour arrêter</p>
      <p class="vpart"></p>
    </div>`,
  );
  let stopped = false;
  const stop = () => {
    stopped = true;
    appx.voiceStop?.().catch(() => {});
    return true;
  };
  layer.onBack = stop;
  // A key that closes every layer must not leave the microphone on.
  layer.hidden = () => void (bubble && stop());
  bubble = layer;
  pushLayer(layer);

  const answer: VoiceResult | null = await appx
    .voice()
    .catch((e: Error) => ({ ok: false, error: e.message }));
  bubble = undefined;
  popLayer(layer);
  // A phrase that was recognised just before the stop still counts.
  return answer && (answer.ok || !stopped) ? answer : CANCELLED;
}

/** Says why nothing was recognised. False when the user wanted it so, and nothing is to say. */
export function voiceErr(result?: VoiceResult | null): boolean {
  if (!result || result.ok || /annul/i.test(result.error ?? "")) return false;
  toast(`Recherche vocale : ${result.error || "réessayez"}`, "warn", 6000);
  return true;
}

type State = HostEvents["voice:state"];

const STATES: Partial<Record<string, (el: HTMLElement, t: State["t"]) => void>> = {
  ready: (el) => {
    $("h2", el)!.textContent = "Parlez maintenant…";
  },
  partial: (el, t) => {
    if (t) $(".vpart", el)!.textContent = `« ${t} »`;
  },
  wait: (el) => {
    $("h2", el)!.textContent = "Recherche…";
    $(".vm", el)!.classList.add("wait");
  },
  level: (el, t) => $(".vm", el)!.style.setProperty("--lv", `${Math.min(10, Number(t) || 0) / 10}`),
};

globalThis.appx?.onVoiceState?.((state: State | null) => {
  if (bubble && state) STATES[state.s]?.(bubble.el, state.t);
});
