import { opt, S, save, setOpt } from "../store";
import type { TabId } from "../types/ctx";
import { pageZoom, toast, warnBar } from "../ui";
import { $, $$ } from "../util";
import { switchTab } from "./bar";
import { ctx, provide } from "./ctx";
import { st } from "./state";

declare module "./ctx" {
  interface Core {
    cycleAspect(): void;
    /** Turns the volume by a share of the whole, and shows it. */
    volStep(delta: number): void;
    openGrid?(): void;
  }
}

// Where each list was left

const places = new Map<string, number>();
const view = (): string => [st.tab, st.grp, st.q].join("|");

function scrollBack(): void {
  const chs = $("#chs")!;
  const top = places.get(view()) ?? 0;
  const go = () => chs.scrollTo({ top, behavior: "instant" });
  if (top) ctx.wholeList();
  go();
  // The rows down there may only be drawn now.
  if (top) requestAnimationFrame(go);
}

// Buttons

function toggleEdit(): void {
  st.edit = !st.edit;
  st.selG.clear();
  st.selC.clear();
  ctx.render();
}

function toggleGroups(): void {
  if (document.body.classList.contains("narrow")) {
    ctx.catSheet();
    return;
  }
  S.w1 = S.w1 > 20 ? 0 : 250;
  ctx.applyAll();
  save();
}

const BUTTONS: Record<string, (button: HTMLElement) => void> = {
  bEdit: toggleEdit,
  bSort: (anchor) => ctx.sortMenu(anchor),
  bGrp: toggleGroups,
  bSrc: () => ctx.openSrc(),
  bSet: () => ctx.openSettings?.(),
  bPal: () => ctx.openPalette?.(""),
  bGrid: () => ctx.openGrid?.(),
};

// Columns

const WIDEST = 700;

function resizer(bar: HTMLElement): void {
  const column = bar.dataset["s"] === "1" ? "w1" : "w2";
  const widen = (to: number) => {
    S[column] = Math.round(Math.max(0, Math.min(WIDEST, to)));
    bar.ariaValueNow = String(S[column]);
    ctx.applyAll();
  };
  bar.tabIndex = 0;
  bar.ariaValueNow = String(S[column]);
  bar.ariaValueMax = String(WIDEST);
  bar.addEventListener("pointerdown", (e) => {
    if (e.button) return;
    e.preventDefault();
    const from = S[column];
    bar.setPointerCapture(e.pointerId);
    bar.classList.add("drag");
    bar.onpointermove = (move) => widen(from + (move.clientX - e.clientX) / pageZoom());
    bar.onlostpointercapture = () => {
      bar.onpointermove = bar.onlostpointercapture = null;
      bar.classList.remove("drag");
      save();
    };
  });
  bar.addEventListener("keydown", (e) => {
    const step = { ArrowLeft: -20, ArrowRight: 20 }[e.key];
    if (!step) return;
    e.preventDefault();
    e.stopPropagation();
    widen(S[column] + step);
    save();
  });
}

// The search

let searching: ReturnType<typeof setTimeout> | undefined;

/** How long the typing must rest: a phone's keyboard must never lag, nor a huge list. */
function pause(): number {
  const many = S.ch.length > 20_000;
  if (globalThis.android) return many ? 380 : 250;
  return many ? 120 : 70;
}

function search(): void {
  // What is found begins at the top, wherever the list stood.
  $("#chs")!.scrollTop = 0;
  if (st.tab !== "home") ctx.renderChs();
  else if (st.q.trim()) switchTab("live", { keepSearch: true });
  else return;
  searching = setTimeout(ctx.renderQProg, 90);
}

function installSearch(): void {
  const field = $<HTMLInputElement>("#q")!;
  field.addEventListener("input", () => {
    st.q = field.value;
    clearTimeout(searching);
    searching = setTimeout(search, pause());
  });
  field.addEventListener("keydown", (e) => {
    if (e.key === "Enter" && st.q.trim() && !st.curList.length) ctx.openPalette?.(st.q.trim());
  });
}

// Picture and sound

const ASPECTS = { fit: "ajusté", fill: "rempli", stretch: "étiré", zoom: "zoom" };

function cycleAspect(): void {
  const all = Object.keys(ASPECTS) as (keyof typeof ASPECTS)[];
  const next = all[(all.indexOf(opt("aspect") as keyof typeof ASPECTS) + 1) % all.length]!;
  void setOpt("aspect", next);
  toast(`Format : ${ASPECTS[next]}`);
}

function volStep(delta: number): void {
  const { V } = ctx;
  V.volume = Math.max(0, Math.min(1, Math.round((V.volume + delta) * 100) / 100));
  if (delta > 0) V.muted = false;
  const silent = V.muted || !V.volume;
  warnBar(`${silent ? "🔇" : "🔊"}  Volume ${Math.round(V.volume * 100)} %`);
}

export function installNav(): void {
  const chs = $("#chs")!;
  chs.addEventListener("scroll", () => places.set(view(), chs.scrollTop), { passive: true });
  $("#tabs")!.addEventListener("click", (e) => {
    const tab = (e.target as Element).closest<HTMLElement>("[data-t]")?.dataset["t"];
    if (tab) ctx.setTab(tab as TabId);
  });
  $("#tabs")!.addEventListener("keydown", (e) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[e.key];
    const tabs = $$("#tabs [data-t]");
    const at = tabs.indexOf(e.target as HTMLElement);
    if (!step || at < 0) return;
    e.preventDefault();
    // The player listens to these keys too.
    e.stopPropagation();
    tabs.at((at + step) % tabs.length)!.focus();
  });
  for (const [id, press] of Object.entries(BUTTONS)) {
    const button = $(`#${id}`);
    button?.addEventListener("click", () => press(button));
  }
  document.addEventListener("click", (e) => {
    (e.target as Element).closest("[data-close]")?.closest("dialog")?.close();
  });
  for (const bar of $$(".sp")) resizer(bar);
  installSearch();
}

provide({ scrollBack, cycleAspect, volStep });
