import { eo, findProgrammes } from "../../common/guide/programmes";
import { drawNow, hear, tell } from "../changes";
import { guideTime } from "../lib/epg";
import { midnight } from "../lib/guidegrid";
import { dayName } from "../lib/locale";
import { breathe, inTurns } from "../pacing";
import { pictures } from "../pictures";
import { S } from "../store";
import type { ChannelProgramme, GuideOffset } from "../types/guide";
import { $, draw, html, ic, initials, insert, type Markup, timeFr } from "../util";
import { ensureIdx, visibles } from "./catalog";
import { later } from "./ctx";
import { listReady } from "./list";
import { setTab } from "./nav";
import { play } from "./play";
import { name, st } from "./state";
import { gridMode, listing } from "./tabs";

/* The search field, and what it finds in the guide. */

const field = (): HTMLInputElement => $<HTMLInputElement>("#q")!;

let searching: ReturnType<typeof setTimeout> | undefined;

/** How long the typing must rest: a phone's keyboard must never lag, nor a huge list. */
function pause(): number {
  const many = S.ch.length > 20_000;
  if (globalThis.android) return many ? 380 : 250;
  return many ? 120 : 70;
}

/** Something was typed that wasn't looked up yet. */
let typed = false;

function search(): void {
  typed = false;
  // What is found begins at the top, wherever the list stood.
  $("#chs")!.scrollTop = 0;
  if (listing()) tell("view");
  else if (st.q.trim()) setTab("live", false, true);
  else return;
  searching = setTimeout(renderQProg, 90);
}

function when(t: number): string {
  const now = Date.now();
  const near = ["Aujourd'hui", "Demain"].find((_, i) => midnight(t) === midnight(now, i));
  return `${near ?? dayName(t)} ${timeFr(t)}`;
}

let found: ChannelProgramme[] = [];

const qprog = (): HTMLElement | null => $("#qprog");

/** Each drawing outdates the one under way. */
let drawing = 0;

function hideQProg(): void {
  drawing++;
  found = [];
  st.found = 0;
  const box = qprog();
  if (!box) return;
  box.hidden = true;
  box.replaceChildren();
}

/** Draws the programmes that the search finds in the guide, or hides them. */
export async function renderQProg(): Promise<void> {
  const mine = ++drawing;
  const shown = !!listing() && st.tab !== "radio";
  const off = eo();
  const ways = { shown: visibles(), max: 14, enough: 300, once: true };
  const hits = shown ? await inTurns(findProgrammes(ensureIdx().live, st.q, ways), breathe) : [];
  if (mine !== drawing) return;
  found = hits;
  if (st.found !== found.length) {
    st.found = found.length;
    // An empty list says what there is instead.
    if (!st.curList.length) tell("view");
  }
  if (!found.length) {
    hideQProg();
    return;
  }
  if (!qprog()) {
    insert($("#chs")!, "beforebegin", html`<section id="qprog" aria-label="Au programme"></section>`);
    qprog()!.addEventListener("click", onQProg);
  }
  const box = qprog()!;
  // Beside the player there is room for lines only.
  draw(
    box,
    html`<h3>${ic("cal", 15)}Au programme</h3>
      <div class="${gridMode() ? "hscroll" : "lines"}">${found.map((hit, i) => programme(hit, i, off))}</div>`,
  );
  box.hidden = false;
}

function programme({ c, p }: ChannelProgramme, i: number, off: GuideOffset): Markup {
  const on = p.s <= Date.now();
  const set = !on && later.hasRem(c, guideTime(p.s, off));
  return html`<button type="button" class="hc" data-i="${i}" title="${p.t}">
    <span class="lg ${!c.logo && "noimg"}">${pictures.logo(c.logo)}<span translate="no" class="ini">${initials(name(c))}</span></span>
    <span class="t"><b translate="no">${p.t}</b><small>${on ? "En ce moment" : when(p.s)} · <span translate="no">${name(c)}</span></small></span>
    ${!on && html`<i class="${set && "on"}" title="Me rappeler">${ic("bell", 15)}</i>`}
  </button>`;
}

function onQProg(e: Event): void {
  const i = (e.target as Element).closest<HTMLElement>("[data-i]")?.dataset["i"];
  const hit = found[Number(i)];
  if (!i || !hit) return;
  const { c, p } = hit;
  if (p.s <= Date.now()) void play(c);
  else {
    later.toggleReminder(c, guideTime(p.s, eo()), p.t);
    renderQProg();
  }
}

/**
 * Does something with what was found, once what is typed was looked up and drawn: unless the user has gone on. False when
 * there is nothing to do.
 */
function withFound(act: () => boolean): boolean {
  const text = st.q;
  if (typed) {
    clearTimeout(searching);
    search();
  }
  const go = () => {
    drawNow();
    return act();
  };
  const ready = listing() && listReady();
  // The next key may come at once.
  if (!ready) return go();
  void ready.then(() => {
    if (st.q === text && document.activeElement === field()) go();
  });
  return true;
}

/** From the field to the first thing that it found. What is called so comes before programmes that are. */
function toResults(): boolean {
  const first = (listing() && $(".c[data-id]", $("#chs")!)) ?? $("#qprog:not([hidden]) .hc");
  first?.focus();
  return !!first;
}

/** Where the list has nothing, the whole catalogue may. */
function searchOn(): boolean {
  if (!st.q.trim() || st.curList.length) return false;
  later.openPalette(st.q.trim());
  return true;
}

export function init(): void {
  field().addEventListener("input", () => {
    st.q = field().value;
    typed = true;
    clearTimeout(searching);
    searching = setTimeout(search, pause());
  });
  field().addEventListener("keydown", (e) => {
    if (e.isComposing) return;
    if (e.key === "Enter") withFound(searchOn);
    else if (e.key === "ArrowDown" && withFound(toResults)) e.preventDefault();
  });
  // Another tab begins without a search.
  hear("view", () => st.q || hideQProg());
}
