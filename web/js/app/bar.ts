/*
 * Drives the controls around the lists: switching tabs, the category sheet of a phone, the menu of
 * further actions, guide programmes for the search, dropped files, first tips and voice input.
 * installBar attaches the lasting listeners, while the provide call at the end puts functions on
 * the shared ctx for other modules to call. State is shared through st, ctx and classes on the
 * body. What changes in the module itself is the animation timer and the hits last drawn, which
 * clicks look up by index.
 */
import { searchGuide } from "../lib/epg";
import { opt, S, setOpt } from "../store";
import type { MenuItem, TabId } from "../types/ctx";
import type { ChannelProgramme } from "../types/guide";
import { lockShown, pop, toast } from "../ui";
import { $, draw, html, ic, initials, insert, type Markup, make, timeFr } from "../util";
import { ctx, provide } from "./ctx";
import { name, st } from "./state";
import { showView } from "./tabs";

/**
 * Merged into Core so that callers find ctx.renderQProg typed; the function itself gets there
 * through provide at the end.
 */
declare module "./ctx" {
  interface Core {
    /** Draws the programmes that the search finds in the guide, or hides them. */
    renderQProg(): void;
  }
}

// Tabs

let animation: ReturnType<typeof setTimeout> | undefined;

function animate(): void {
  const views = [$("#chs")!, $("#home")!];
  for (const el of views) el.classList.remove("tabin");
  // A timer left from a switch less than 700 ms ago would take the class off in the middle of the
  // new animation.
  clearTimeout(animation);
  // Two frames start it anew without a forced layout.
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      for (const el of views) el.classList.add("tabin");
    }),
  );
  animation = setTimeout(() => {
    for (const el of views) el.classList.remove("tabin");
  }, 700);
}

interface Way {
  /** The player shows the tab of its channel: nothing is remembered, stopped or animated. */
  silent?: boolean;
  /** The text being searched goes along. */
  keepSearch?: boolean;
}

/**
 * Ignores the current tab and tabs that are off. Tab, category, search text and body classes are
 * all settled before showView runs, so the view meets the new state.
 */
export function switchTab(tab: TabId, { silent = false, keepSearch = false }: Way = {}): void {
  if (tab === st.tab || !ctx.tabOn(tab)) return;
  st.tab = tab;
  const last = st.tgrp[tab] ?? "*";
  // A remembered category is taken up again only if it starts with "F:" or the index still knows
  // it. One that has gone from the catalogue falls back to "*".
  st.grp = last.startsWith("F:") || ctx.ensureIdx().types.has(last) ? last : "*";
  if (!keepSearch) {
    st.q = "";
    $<HTMLInputElement>("#q")!.value = "";
    hideQProg();
  }
  const { classList } = document.body;
  classList.remove("det");
  if (!silent) {
    void setOpt("lastTab", tab);
    const covers = tab === "film" || tab === "serie" || tab === "home";
    // Playback goes on when the video is in picture-in-picture, since it doesn't need the page's
    // own player area.
    if (covers && ctx.curUrl() && !document.pictureInPictureElement) {
      ctx.stopPlayer();
      classList.remove("pl");
    }
  }
  showView();
  if (!silent) animate();
}

// The categories of a phone

function catSheet(on = !document.body.classList.contains("gsheet")): void {
  const groups = $("#groups")!;
  // Looks for the header itself, so it is made on first use and again if the content of #groups
  // was replaced. Its close listener is attached along with it, once for each header.
  if (!$("#gsh")) {
    insert(
      groups,
      "afterbegin",
      html`<div id="gsh"><b>Catégories</b><button type="button" id="gshX" title="Fermer" aria-label="Fermer">${ic("x", 18)}</button></div>`,
    );
    $("#gshX")!.addEventListener("click", () => catSheet(false));
  }
  // Read before the class changes, as hiding the sheet may move the focus. Closing then gives the
  // focus to #lCat only if it was inside, and takes it from nowhere else.
  const inside = groups.contains(document.activeElement);
  document.body.classList.toggle("gsheet", on);
  if (on) {
    const open = $(".g.on", groups);
    open?.scrollIntoView({ block: "center" });
    open?.focus({ preventScroll: true });
  } else if (inside) $("#lCat")?.focus({ preventScroll: true });
}

// More actions

function onMore(this: HTMLElement): void {
  // Makes an entry that clicks a button already on the page, so the action stays defined in one
  // place. An absent button gives an empty array, which spreads into no entry.
  const press = (id: string, label: string, icon: string): MenuItem[] => {
    const button = $(`#${id}`);
    return button ? [{ label, icon, fn: () => button.click() }] : [];
  };
  const { report } = ctx;
  pop(
    [
      ...press("bEdit", st.edit ? "Terminer l'édition" : "Éditer les catégories et chaînes", "edit"),
      ...press("bRec", $("#bRecL")?.textContent || "Enregistrements", "rec"),
      { label: "Mon abonnement", icon: "shield", fn: () => ctx.account() },
      ...press("bPal", "Recherche globale et commandes (Ctrl + K)", "cmd"),
      ...(report
        ? [{ sep: true as const }, { label: "Signaler un problème", icon: "warn", fn: () => report() }]
        : []),
    ],
    { anchor: this },
  );
}

// What the guide has for the search

const DAY = 86_400_000;
const WEEKDAY = new Intl.DateTimeFormat("fr-BE", { weekday: "long" });

function when(t: number): string {
  // Days are counted from today's local midnight: a start at 01:00 tomorrow is 25 hours after it,
  // floor(25 / 24) = 1, hence "Demain". From 2 on, or below 0, the array has no entry and the
  // weekday is used.
  const day = Math.floor((t - new Date().setHours(0, 0, 0, 0)) / DAY);
  return `${["Aujourd'hui", "Demain"][day] ?? WEEKDAY.format(t)} ${timeFr(t)}`;
}

/**
 * The data-i of each button is an index into this array, so it must change together with the row.
 */
let found: ChannelProgramme[] = [];

const qprog = (): HTMLElement | null => $("#qprog");

function hideQProg(): void {
  found = [];
  const box = qprog();
  if (!box) return;
  box.hidden = true;
  $(".hscroll", box)!.replaceChildren();
}

function renderQProg(): void {
  const shown = st.tab !== "home" && st.tab !== "radio";
  // Hits are compared with the real clock, while the guide's own time is that minus the offset.
  // With an offset of one hour, a hit shown at 20:30 has its reminder under 19:30.
  const off = ctx.eo();
  // The channels come from a generator, so ctx.visible is asked only for those that the search
  // really takes.
  found = shown
    ? searchGuide(lazily(ctx.ensureIdx().live, ctx.visible), st.q, {
        listOf: ctx.rawEpg,
        now: Date.now() - off,
        off,
        max: 14,
        enough: 300,
        once: true,
      })
    : [];
  if (!found.length) {
    hideQProg();
    return;
  }
  if (!qprog()) {
    insert(
      $("#chs")!,
      "beforebegin",
      html`<section id="qprog" aria-label="Au programme"><h3>${ic("cal", 15)}Au programme</h3><div class="hscroll"></div></section>`,
    );
    // Attached once, to the section: later searches redraw only the row inside it.
    qprog()!.addEventListener("click", onQProg);
  }
  const box = qprog()!;
  const row = $(".hscroll", box)!;
  draw(row, html`${found.map((hit, i) => programme(hit, i, off))}`);
  row.scrollLeft = 0;
  box.hidden = false;
}

function programme({ c, p }: ChannelProgramme, i: number, off: number): Markup {
  const on = p.s <= Date.now();
  const bell = !on && ctx.toggleReminder;
  // Must use the same channel and start as the toggle in onQProg, or the bell would not show a
  // reminder that was set.
  const set = !!bell && !!ctx.hasRem?.(c, p.s - off);
  return html`<button type="button" class="hc" data-i="${i}" title="${p.t}">
    <span class="lg ${!c.logo && "noimg"}">${ctx.logoImg(c.logo)}<span class="ini">${initials(name(c))}</span></span>
    <span class="t"><b>${p.t}</b><small>${on ? "En ce moment" : when(p.s)} · ${name(c)}</small></span>
    ${bell && html`<i class="${set && "on"}" title="Me rappeler">${ic("bell", 15)}</i>`}
  </button>`;
}

function* lazily<T>(list: readonly T[], test: (item: T) => boolean): Generator<T> {
  for (const item of list) if (test(item)) yield item;
}

function onQProg(e: Event): void {
  const i = (e.target as Element).closest<HTMLElement>("[data-i]")?.dataset["i"];
  const hit = found[Number(i)];
  // A click beside the buttons leaves i undefined. The first hit passes, because "0" is a
  // non-empty string.
  if (!i || !hit) return;
  const { c, p } = hit;
  // The time is judged anew at the click: a programme drawn as upcoming may have started since,
  // and then it plays.
  if (p.s <= Date.now()) void ctx.play(c);
  else if (ctx.toggleReminder) {
    ctx.toggleReminder(c, p.s - ctx.eo(), p.t);
    renderQProg();
  } else ctx.openGuide(c);
}

// Files dropped on the window

async function takeGuideFile(file: File): Promise<void> {
  try {
    const kept = await ctx.loadEPG(file);
    toast(`Guide chargé (${kept.toLocaleString("fr-BE")} programmes)`, "ok");
  } catch (e) {
    toast(`Guide illisible : ${e instanceof Error ? e.message : e}`, "err");
  }
}

/**
 * The first pattern that fits the end of the name decides, whatever its case: guide.xml.gz is
 * taken by its .gz.
 */
const FILES: [RegExp, (file: File) => unknown][] = [
  [
    /\.(srt|vtt|ass|ssa)$/i,
    (file) => (ctx.curUrl() ? ctx.loadSub(file) : toast("Lancez d'abord une lecture", "warn")),
  ],
  [/\.(m3u8?|txt)$/i, (file) => ctx.importFile(file)],
  [/\.(xml|gz)$/i, takeGuideFile],
];

function onDrop(e: DragEvent): void {
  document.body.classList.remove("dropping");
  const file = e.dataTransfer?.files[0];
  if (!file) return;
  // Comes before the lock test, so that a file dropped on the lock screen is ignored instead of
  // being opened by the browser in place of the page.
  e.preventDefault();
  if (lockShown()) return;
  const take = FILES.find(([ends]) => ends.test(file.name));
  if (take) take[1](file);
  else toast("Type de fichier non reconnu", "warn");
}

const hasFiles = (e: DragEvent): boolean => !!e.dataTransfer?.types.includes("Files");

function watchDrops(): void {
  addEventListener("dragover", (e) => {
    if (!hasFiles(e)) return;
    e.preventDefault();
    document.body.classList.add("dropping");
  });
  addEventListener("dragleave", (e) => {
    // This event also bubbles up when the pointer passes from one element to another;
    // relatedTarget is null when it leaves the window.
    if (!e.relatedTarget) document.body.classList.remove("dropping");
  });
  addEventListener("drop", onDrop);
}

// First steps

interface Tip {
  icon: string;
  title: string;
  text: string;
  /** Absent as long as what it tells of is. */
  on?(): unknown;
}

const TIPS: Tip[] = [
  {
    icon: "search",
    title: "Rechercher partout",
    text: "Ctrl + K (ou la loupe) : chaînes, films, séries et émissions du guide, au même endroit.",
    // Asked when the tips open, not when the module loads, as ctx may get its functions later.
    on: () => ctx.openPalette,
  },
  {
    icon: "star",
    title: "Vos chaînes",
    text: "L'étoile d'une chaîne la met dans « Vos chaînes ». Clic droit sur n'importe quoi : toutes les actions possibles.",
  },
  {
    icon: "back",
    title: "Chaîne précédente",
    text: "Pendant le direct, la touche Retour arrière (ou L) revient à la chaîne d'avant ; son nom s'affiche aussi sous la vidéo.",
  },
  {
    icon: "info",
    title: "Besoin d'aide ?",
    text: "Réglages › Aide répond aux questions courantes. « Réglages recommandés » remet les bons réglages en un clic.",
    on: () => ctx.openSettings,
  },
];

/** Shows the first tips, once on each device and when nothing else goes on. */
export function tipsOnce(): void {
  // These cases end it without another try. Playback or an open dialog only puts it off for a
  // minute, after which everything is tested again.
  if (navigator.webdriver || opt("tipsDone") || !S.ch.length || globalThis.android) return;
  if (ctx.curUrl() || $("dialog[open]")) {
    setTimeout(tipsOnce, 60_000);
    return;
  }
  const tips = TIPS.filter((t) => !t.on || t.on());
  const box = make(html`<div id="tips" role="dialog" aria-label="Astuces"></div>`);
  let at = 0;
  const paint = () => {
    const { icon, title, text } = tips[at]!;
    draw(
      box,
      html`<span class="i">${ic(icon, 20)}</span><div><b>${title}</b><p>${text}</p>
        <footer><small>${at + 1} / ${tips.length}</small><button type="button" class="btn gh">Passer</button><button type="button" class="btn pri">${at + 1 < tips.length ? "Suivant" : "Compris"}</button></footer></div>`,
    );
  };
  box.addEventListener("click", (e) => {
    const button = (e.target as Element).closest("button");
    if (!button) return;
    // With four tips, the main button takes at to 1, 2 and 3, then to 4, which fails the test and
    // ends the tips. "Passer" lacks the class and ends them at once.
    if (button.classList.contains("pri") && ++at < tips.length) {
      paint();
      $(".pri", box)!.focus();
      return;
    }
    // Stored at the end and not at the first display, so tips cut short by closing the page come
    // back.
    void setOpt("tipsDone", Date.now());
    box.classList.remove("on");
    setTimeout(() => box.remove(), 300);
  });
  paint();
  document.body.append(box);
  requestAnimationFrame(() => box.classList.add("on"));
}

// Searching by voice

async function onMic(): Promise<void> {
  // A rejection becomes an answer with an error, so both kinds of failure meet the same test,
  // where a cancelled one stays silent. The assertions rely on addMic making the button only where
  // voice exists.
  const answer = await globalThis.appx!.voice!().catch((e: Error) => ({ text: "", error: e.message }));
  if (answer?.text) {
    const field = $<HTMLInputElement>("#q")!;
    field.value = answer.text;
    // Setting a value by script fires no event, so the field's listeners would miss the text.
    field.dispatchEvent(new Event("input", { bubbles: true }));
  } else if (answer?.error && !/annul/i.test(answer.error))
    toast(`Recherche vocale : ${answer.error}`, "warn");
}

/** Phones and tablets that can listen have a button for it beside the search. */
export function addMic(): void {
  const { android, appx } = globalThis;
  if (!android || android.tv || !appx?.voice || $("#qMic")) return;
  insert(
    $("#qk")!,
    "afterend",
    html`<button type="button" id="qMic" title="Recherche vocale" aria-label="Recherche vocale">${ic("mic", 17)}</button>`,
  );
  $("#sq")!.classList.add("voice");
  $("#qMic")!.addEventListener("click", onMic);
}

/**
 * Meant to run once, with #bMorePc already in the page; another call would double the listeners.
 */
export function installBar(): void {
  $("#bMorePc")!.addEventListener("click", onMore);
  addEventListener(
    "keydown",
    (e) => {
      // Works in the capture phase and stops the event, so one Escape closes the sheet and nothing
      // else. An open popup or dialog has precedence and receives the key.
      if (e.key !== "Escape" || !document.body.classList.contains("gsheet") || $(".pop, dialog[open]"))
        return;
      e.preventDefault();
      e.stopImmediatePropagation();
      catSheet(false);
    },
    true,
  );
  watchDrops();
}

// Runs on import, without waiting for installBar. A switch through setTab clears the search, as it
// passes no keepSearch.
provide({ setTab: (tab, silent) => switchTab(tab, { silent }), catSheet, renderQProg });
