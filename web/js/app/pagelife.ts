import { clearEPG } from "../../common/guide/keep";
import { hear, tell } from "../changes";
import { BOOT_OK_AFTER, bootOk } from "../lib/bootguard";
import { weekly } from "../lib/cachegc";
import { watchLogos } from "../lib/logotone";
import * as perf from "../lib/perf";
import { phoneBar } from "../page/phonebar";
import { log } from "../player";
import { FULL, LISTS_FULL, opt, S, save, setOpt } from "../store";
import { toast } from "../ui";
import { $ } from "../util";
import { catSheet } from "./categorysheet";
import { later } from "./ctx";
import { lowDevice } from "./look";
import { stopHere } from "./play";
import { st } from "./state";
import { player, V } from "./video";

/* What watches over the page from its first moment, whatever the start is waiting for. */

/** Lets the browser lay out the page under the start screen. It is called once there is something to show. */
export function layOut(): void {
  for (const id of ["#top", "#app"]) $(id)!.hidden = false;
}

/** The application is there. A later call finds nothing to remove. */
export function hideBoot(): void {
  layOut();
  for (const host of [globalThis.appx, globalThis.VynAndroid]) {
    try {
      host?.booted?.();
    } catch {}
  }
  const screen = $("#boot");
  screen?.classList.add("off");
  setTimeout(() => screen?.remove(), 600);
}

/** Where the user is, for a report of slow frames. */
function where(): string {
  const det = $("#det");
  const parts = [
    st.tab,
    st.grp !== "*" && " › catégorie",
    det && (det.classList.contains("on") || (det.dataset["id"] && !det.hidden)) && " › fiche",
    player.item && " (lecture)",
  ];
  return parts.filter(Boolean).join("");
}

/** A device whose menus really stutter gets lighter effects. */
function autoLite(): void {
  if (opt("autoLite") || opt("motion") === "full" || lowDevice()) return;
  const frame = perf.stats()["frame"];
  if (!frame || frame.n < 20 || frame.med <= 70) return;
  void setOpt("autoLite", 1);
  toast("Effets allégés automatiquement pour plus de fluidité (Réglages › Apparence)", "info");
}

const NO_ROOM: Readonly<Record<string, string>> = {
  [FULL]:
    "Stockage plein : vos changements ne peuvent plus être enregistrés. Libérez de la place sur cet appareil, ou videz le guide : il revient de lui-même.",
  [LISTS_FULL]:
    "Stockage plein : le guide ou des listes n'ont pas pu être enregistrés. Libérez de la place sur cet appareil, ou videz le guide : il revient de lui-même.",
};

function onQuota(why: string): void {
  log(`Enregistrement impossible : ${why || "base de données absente"}`);
  const full = NO_ROOM[why];
  if (full) toast(full, "err", { ms: 12_000, action: { label: "Vider le guide", fn: clearEPG } });
  else
    toast("Vos changements ne peuvent plus être enregistrés. Redémarrez l'application.", "err", {
      ms: 12_000,
    });
}

/** On a window as small as a phone, a PC has the phone's layout too. */
function phoneWindow(): void {
  // Phones give a larger window while the page is still too wide for them.
  const { documentElement: root } = document;
  const layout = phoneBar(() => [root.clientWidth, root.clientHeight]);
  layout();
  addEventListener("resize", layout);
}

/** Lists have other buttons on a phone that is held upright. */
function followRoom(): void {
  const isNarrow = () => document.body.classList.contains("narrow");
  let narrow = isNarrow();
  addEventListener("vyn:room", () => {
    if (narrow === isNarrow()) return;
    if (narrow) catSheet(false);
    narrow = !narrow;
    tell("view");
  });
}

/** Tells each minute of the clock as it begins. */
function tick(): void {
  setTimeout(
    () => {
      tell("minute");
      tick();
    },
    60_000 - (Date.now() % 60_000),
  );
}

/** Browsers ring what the page itself focuses, even after a touch. The class `touched` has the style sheet undo it. */
function followHand(): void {
  const { classList } = document.documentElement;
  addEventListener("pointerdown", (e) => classList.toggle("touched", e.pointerType === "touch"), true);
  addEventListener("keydown", (e) => /^(?:Tab|Arrow)/.test(e.key) && classList.remove("touched"), true);
}

export function init(): void {
  tick();
  setTimeout(hideBoot, 8000);
  setTimeout(bootOk, BOOT_OK_AFTER, localStorage);
  addEventListener("pagehide", () => bootOk(localStorage));
  document.addEventListener("scroll", () => (globalThis.__scrollAt = performance.now()), {
    capture: true,
    passive: true,
  });
  V.addEventListener("playing", () => {
    const ms = perf.done("zap");
    if (ms > 0) later.tel?.ev("zap", { ms });
    perf.done("vod");
  });
  perf.watchFrames();
  perf.setWhere(where);
  perf.imgObserve();
  watchLogos(document);
  setInterval(autoLite, 30_000);
  setTimeout(weekly, 60_000, S, save);
  hear("quota", onQuota);
  // Another tab has taken over: it has the connection to the provider now.
  hear("retired", stopHere);
  if (!globalThis.android) phoneWindow();
  followRoom();
  followHand();
}
