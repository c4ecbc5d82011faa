import { canStartOver, type Move, minutesLeft, moveFav } from "../lib/itemrules";
import { opt, S, save } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { MenuItem, MenuPlace } from "../types/ctx";
import { ask, pageZoom, pop, toast } from "../ui";
import { $, $$, draw, html, insert, timeFr } from "../util";
import { ctx, provide } from "./ctx";
import { elapsed, gridMode, progress } from "./rows";
import { commit, isLive, name, st } from "./state";

declare module "./ctx" {
  interface Core {
    /** Brings the programmes shown in the list up to date, in place. */
    updNow(): void;
    /** Moves the mark of what is playing. */
    markSel(): void;
    /** True once the user agrees to a deletion, or wishes not to be asked. */
    confirmDel(msg: string, ok?: string): Promise<boolean>;
    /** A channel plays; a film or series opens its sheet. */
    openItem(c: CatalogItem): void;
    isLater?(c: CatalogItem): boolean;
    isQueued?(c: CatalogItem): boolean;
    toggleQueue?(c: CatalogItem): void;
    addToMultiview?(c: CatalogItem): void;
  }
}

const chs = (): HTMLElement => $("#chs")!;
const rowOf = (target: EventTarget | null): HTMLElement | null =>
  (target as Element).closest<HTMLElement>(".c[data-id]");
const itemOf = (row: HTMLElement | null): CatalogItem | undefined => st.byId.get(row?.dataset["id"] ?? "");

function openItem(c: CatalogItem): void {
  if (!isLive(c) && ctx.openDet) ctx.openDet(c);
  else void ctx.play(c);
}

async function confirmDel(msg: string, ok = "Supprimer"): Promise<boolean> {
  return !opt("confirmDel") || !!(await ask({ title: "Confirmation", msg, ok, danger: true }));
}

async function rename(c: CatalogItem): Promise<void> {
  const answer = (await ask({ title: "Renommer", value: name(c), ok: "Renommer" }))?.trim();
  if (!answer) return;
  S.ren[c.id] = answer;
  commit();
  ctx.Sync?.soon(2500);
}

async function remove(c: CatalogItem): Promise<void> {
  if (!(await confirmDel(`Supprimer « ${name(c)} » ?`))) return;
  await ctx.delChs([c.id]);
  commit();
}

// Clicks and keys in the list

function tick(row: HTMLElement, c: CatalogItem, on: boolean): void {
  if (on) st.selC.add(c.id);
  else st.selC.delete(c.id);
  row.classList.toggle("chk", on);
  $<HTMLInputElement>(".ck", row)!.checked = on;
  ctx.bar();
}

const BUTTONS: Record<string, (c: CatalogItem, button: Element) => void> = {
  m: (c, anchor) => itemMenu(c, { anchor }),
  f: (c, anchor) => ctx.toggleFav(c.id, anchor),
  r: rename,
  d: remove,
};

function onClick(e: MouseEvent): void {
  const row = rowOf(e.target);
  const c = itemOf(row);
  if (!row || !c) return;
  const target = e.target as Element;
  const button = target.closest<HTMLElement>("[data-a]");
  if (target.matches(".ck")) tick(row, c, (target as HTMLInputElement).checked);
  else if (button) BUTTONS[button.dataset["a"]!]?.(c, button);
  else if (st.edit) tick(row, c, !st.selC.has(c.id));
  else openItem(c);
}

/** The row or poster that an arrow key leads to. */
function neighbour(row: HTMLElement, key: string): HTMLElement | null {
  const across = key === "ArrowLeft" || key === "ArrowRight";
  if (across && !gridMode()) return null;
  const side = key === "ArrowDown" || key === "ArrowRight" ? "nextElementSibling" : "previousElementSibling";
  const fits = (el: HTMLElement) =>
    el.classList.contains("c") && (across || !gridMode() || el.offsetLeft === row.offsetLeft);
  let el = row[side] as HTMLElement | null;
  while (el && !fits(el)) el = el[side] as HTMLElement | null;
  return el;
}

function onKey(e: KeyboardEvent): void {
  const row = e.target as HTMLElement;
  if (e.defaultPrevented || !row.matches(".c[data-id]") || e.ctrlKey || e.altKey || e.metaKey) return;
  // Living-room mode has made a click of Enter already; while digits are typed, it ends the number.
  if (e.key === "Enter" && !ctx.typingNumber()) {
    e.preventDefault();
    row.click();
  } else if (e.key.startsWith("Arrow") && (gridMode() || !ctx.curUrl())) {
    // With a channel on, the arrows zap.
    const to = neighbour(row, e.key);
    if (!to) return;
    e.preventDefault();
    e.stopPropagation();
    to.focus();
  }
}

// The card of a channel under the pointer

let card: HTMLElement | undefined;
let cardFor = "";
let cardTimer: ReturnType<typeof setTimeout> | undefined;
const CARD_WIDTH = 300;

function hideCard(): void {
  clearTimeout(cardTimer);
  cardFor = "";
  card?.classList.remove("on");
}

function showCard(row: HTMLElement): void {
  const c = itemOf(row);
  if (!c || !isLive(c) || !row.isConnected) return;
  const now = ctx.nowOf(c);
  const next = now ? ctx.nextOf(c) : ctx.nextUp(c);
  if (!now && !next) return;
  if (!card) {
    card = Object.assign(document.createElement("div"), { id: "hov", ariaHidden: "true" });
    document.body.append(card);
  }
  const share = now && Math.max(0, Math.min(100, ((Date.now() - now.s) / (now.e - now.s)) * 100)).toFixed(1);
  draw(
    card,
    html`<b>${name(c)}</b>${
      now &&
      html`<div class="hn">${now.t}</div><div class="mu">${timeFr(now.s)} – ${timeFr(now.e)} · encore ${minutesLeft(now)} min</div><div class="hb"><i style="width:${share}%"></i></div>`
    }${next && html`<div class="hx">${now ? "Ensuite" : "À suivre"} ${timeFr(next.s)} · ${next.t}</div>`}`,
  );
  const z = pageZoom();
  const box = row.getBoundingClientRect();
  const right = box.right / z + 10;
  const x = right + CARD_WIDTH > innerWidth / z - 8 ? Math.max(8, box.left / z - 10 - CARD_WIDTH) : right;
  const y = Math.max(8, Math.min(box.top / z, innerHeight / z - Math.max(140, card.offsetHeight + 8)));
  card.style.left = `${x}px`;
  card.style.top = `${y}px`;
  card.classList.add("on");
}

function onMove(e: MouseEvent): void {
  const row = rowOf(e.target);
  if (!row || row.dataset["id"] === cardFor) return;
  hideCard();
  if (!opt("hoverPrev") || globalThis.android || matchMedia("(hover: none)").matches) return;
  cardFor = row.dataset["id"]!;
  cardTimer = setTimeout(showCard, 650, row);
}

// What the clock changes

function updNow(): void {
  if (st.tab === "film" || st.tab === "serie" || st.tab === "home") return;
  for (const row of $$(".c[data-id]", chs())) {
    const c = itemOf(row);
    if (!c || !isLive(c)) continue;
    const now = ctx.nowOf(c);
    const line = $("small", row)!;
    const text = ctx.subOf(c, now);
    if (line.textContent !== text) line.textContent = text;
    const bar = $(".bar", row);
    if (bar && now) $("i", bar)!.style.width = `${elapsed(now)}%`;
    else if (bar) bar.remove();
    else if (now) insert($(".t", row)!, "beforeend", progress(now));
  }
}

function markSel(): void {
  for (const row of $$(".c.sel", chs())) row.classList.remove("sel");
  if (st.cur) $(`[data-id="${CSS.escape(st.cur.id)}"]`, chs())?.classList.add("sel");
}

// The item menu

function moveEntries(c: CatalogItem): MenuItem[] {
  if (st.tab !== "fav" || S.sort !== "o") return [];
  const shown = st.curList.map((x) => x.id);
  const move = (to: Move) => () => {
    S.fav = moveFav(S.fav, shown, c.id, to) ?? S.fav;
    save();
    ctx.Sync?.soon(2500);
    commit();
  };
  const entry = (label: string, icon: string, to: Move) =>
    moveFav(S.fav, shown, c.id, to) ? [{ label, icon, fn: move(to) }] : [];
  return [
    ...entry("Monter", "sort", "up"),
    ...entry("En premier", "sort", "first"),
    ...entry("Descendre", "down", "down"),
    ...entry("En dernier", "down", "last"),
  ];
}

function versionMenu(c: CatalogItem, versions: readonly CatalogItem[], place: MenuPlace): void {
  pop(
    versions.map((v) => ({
      label: name(v) + (v.id === c.id ? "  ✓" : ""),
      icon: "play",
      fn: () => void ctx.play(v),
    })),
    place,
  );
}

function liveEntries(c: CatalogItem, place: MenuPlace): (MenuItem | false | undefined)[] {
  const now = ctx.nowOf(c);
  const versions = ctx.versions(c);
  const { toggleRec, openPlan, addToMultiview } = ctx;
  const records = !!globalThis.rec;
  return [
    records &&
      toggleRec && {
        label: ctx.isRec?.(c) ? "Arrêter l'enregistrement" : "Enregistrer",
        icon: ctx.isRec?.(c) ? "stop" : "rec",
        fn: () => toggleRec(c),
      },
    records && openPlan && { label: "Programmer un enregistrement…", icon: "clock", fn: () => openPlan(c) },
    versions.length > 1 && {
      label: `Choisir la version (${versions.length})`,
      icon: "layers",
      fn: () => versionMenu(c, versions, place),
    },
    canStartOver(c, now) && {
      label: `Regarder depuis le début · ${now.t}`,
      icon: "rewind",
      fn: () => ctx.replay(c, now.s - ctx.eo(), now.e - ctx.eo(), now.t),
    },
    { label: "Guide des programmes", icon: "cal", fn: () => ctx.openGuide(c) },
    { label: "Associer au guide…", icon: "link", fn: () => ctx.epgAssoc(c, place) },
    addToMultiview && { label: "Mettre en multi-vue", icon: "layout", fn: () => addToMultiview(c) },
  ];
}

function titleEntries(c: CatalogItem): (MenuItem | false | undefined)[] {
  const { download, laterToggle, toggleQueue } = ctx;
  return [
    c.type === "film" &&
      !!c.url &&
      ctx.canDl?.() &&
      download && {
        label: "Télécharger (hors connexion)",
        icon: "download",
        fn: () => download(c.id, c.url!, name(c)),
      },
    laterToggle && {
      label: ctx.isLater?.(c) ? "Retirer de « À voir plus tard »" : "À voir plus tard",
      icon: "clock",
      fn: () => laterToggle(c),
    },
    toggleQueue && {
      label: ctx.isQueued?.(c) ? "Retirer de la soirée" : "Ajouter à la soirée",
      icon: "list",
      fn: () => toggleQueue(c),
    },
  ];
}

function addressEntries(url: string): (MenuItem | undefined)[] {
  const { extOpen } = ctx;
  return [
    globalThis.ext && extOpen && { label: "Ouvrir dans VLC", icon: "ext", fn: () => extOpen(url) },
    {
      label: "Copier le lien du flux",
      icon: "copy",
      fn: () =>
        void navigator.clipboard?.writeText(url).then(
          () => toast("Lien copié", "ok"),
          () => {},
        ),
    },
  ];
}

function hide(c: CatalogItem): void {
  ctx.setHiddenItems([c], true);
  commit();
  toast(`« ${name(c)} » masqué(e) sur tous vos appareils · Éditer › Restaurer pour le réafficher`, "ok");
}

/** Everything that can be done with an item, the same wherever it is shown. `first` comes from the place. */
function itemMenu(c: CatalogItem, place: MenuPlace, first: MenuItem[] = []): void {
  const live = isLive(c);
  const now = live ? ctx.nowOf(c) : null;
  const next = live ? (now ? ctx.nextOf(c) : ctx.nextUp(c)) : null;
  const isFav = ctx.favAll().has(c.id);
  const items: (MenuItem | false | undefined)[] = [
    ...first,
    first.length > 0 && { sep: true },
    !!now && { hdr: `En cours : ${now.t} · encore ${minutesLeft(now)} min` },
    !!next && { hdr: `${now ? "Ensuite" : "À suivre"} ${timeFr(next.s)} · ${next.t}` },
    { label: live || !ctx.openDet ? "Lire" : "Ouvrir la fiche", icon: "play", fn: () => openItem(c) },
    {
      label: isFav ? "Retirer des favoris" : "Ajouter aux favoris",
      icon: "star",
      fn: () => ctx.toggleFav(c.id),
    },
    ...moveEntries(c),
    S.lists.length > 0 &&
      !isFav && { label: "Ajouter à une liste…", icon: "list", fn: () => ctx.favMenu(c.id, place) },
    ...(live ? liveEntries(c, place) : titleEntries(c)),
    ...(c.url ? addressEntries(c.url) : []),
    { sep: true },
    { label: "Renommer…", icon: "edit", fn: () => rename(c) },
    Object.hasOwn(S.ren, c.id) && {
      label: "Rétablir le nom d'origine",
      icon: "refresh",
      fn() {
        delete S.ren[c.id];
        commit();
        ctx.Sync?.soon(2500);
      },
    },
    { label: "Masquer", icon: "eyeoff", fn: () => hide(c) },
    { label: "Supprimer", icon: "trash", cls: "dg2", fn: () => remove(c) },
  ];
  pop(
    items.filter((i): i is MenuItem => !!i),
    place,
  );
}

export function installItems(): void {
  const el = chs();
  el.addEventListener("click", onClick);
  el.addEventListener("keydown", onKey);
  el.addEventListener("contextmenu", (e) => {
    const c = itemOf(rowOf(e.target));
    if (!c) return;
    e.preventDefault();
    hideCard();
    itemMenu(c, e.button === 2 ? { x: e.clientX, y: e.clientY } : { anchor: rowOf(e.target)! });
  });
  el.addEventListener("mousemove", onMove, { passive: true });
  el.addEventListener("mouseleave", hideCard);
  el.addEventListener("scroll", hideCard, { passive: true });
  addEventListener("pointerdown", hideCard, { capture: true, passive: true });
  setInterval(updNow, 30_000);
}

provide({ itemMenu, updNow, markSel, confirmDel, openItem });
