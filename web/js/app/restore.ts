/*
 * Runs the dialog that gives back hidden categories, hidden items and what lies in the trash. Each
 * pane in `PANES` turns the stored state into entries that carry their own way back; `paint` draws
 * the open pane and keeps the entries it drew, so a click finds its entry by index. Giving an
 * entry back ends in `changed`, which commits, plans a sync and paints again. `init` has to put
 * the dialog into the page before `openMgr` can look for it.
 */
import type { Act } from "../../common/people/acts";
import { anyDeleted, DELETED, forgetDeleted } from "../../common/sources";
import { mayDo } from "../profiles";
import { boot, S, saveCh, whenFull } from "../store";
import type { CatalogItem, ItemType } from "../types/catalog";
import { ask, dlgHead, openDlg, toast } from "../ui";
import { $, count, draw, html, ic, insert, type Markup, make, nameLine, s } from "../util";
import { mount, type WindowedList } from "../vlist";
import { childSees, hiddenKeys, itemKey, lockedGroup } from "./catalog";
import { catLabel } from "./categories";
import { later } from "./ctx";
import { commit, name, st } from "./state";
import { clearTrash, keepHidden, keyOf, lostKeys, restore, setHiddenItems } from "./trash";

const TYPES: Record<ItemType, string> = { live: "Chaînes", film: "Films", serie: "Séries" };

interface Entry {
  name: string;
  about: string;
  /**
   * `onClick` calls `changed` right after it, so an entry needn't repaint by itself.
   */
  back(): void;
}

/** One list of the dialog. */
interface Pane {
  title: string;
  /**
   * Asked of every pane at each paint, for the number on its tab, while `entries` is built for the
   * open pane alone.
   */
  size(): number;
  none: string;
  button: string;
  entries(): Entry[];
  /** Its button gives every profile something back: a child needs an adult for that, as for deleting. */
  act?: Act;
  /** Stands above the entries. */
  head?(entries: Entry[]): Markup | false;
}

/** The name and type in a category's key. A name may hold bars too. */
function parts(key: string): { name: string; type: string } {
  // The first bar parts them: "live|FR| Sport" gives the type "live" and the name "FR| Sport". A
  // type that `TYPES` doesn't have gives an empty text.
  const bar = key.indexOf("|");
  return { name: key.slice(bar + 1), type: TYPES[key.slice(0, bar) as ItemType] ?? "" };
}

/** What is locked isn't named here either. The catalogue may not have it any more. */
function openItems(): (c: CatalogItem) => boolean {
  // Without an active lock everything passes. Otherwise the child's rule is made once here and
  // then asked for each item.
  if (!later.lockActive()) return () => true;
  const sees = later.kids() ? childSees() : () => true;
  return (c) => !lockedGroup(c.group) && sees(c);
}

/**
 * Goes through the catalogue, so a hidden key whose item is gone yields no entry. With no keys the
 * walk is spared.
 */
const hiddenItems = (): CatalogItem[] => {
  const keys = hiddenKeys();
  const isOpen = openItems();
  return keys.size ? S.ch.filter((c) => keys.has(itemKey(c)) && isOpen(c)) : [];
};

/**
 * Without a lock this is `S.hg` itself, not a copy: callers may read it but must not change it in
 * place.
 */
const hiddenGroups = (): string[] =>
  later.lockActive() ? S.hg.filter((key) => !lockedGroup(parts(key).name)) : S.hg;

/**
 * Gathers the trash by category. A Map keeps the order of insertion, so categories stand in the
 * order in which their first item lies in the trash.
 */
function trashEntries(): Entry[] {
  const sizes = new Map<string, number>();
  for (const c of st.tr.filter(openItems())) sizes.set(keyOf(c), (sizes.get(keyOf(c)) ?? 0) + 1);
  return [...sizes].map(([key, n]) => ({
    name: catLabel(parts(key).name, true),
    about: `${parts(key).type} – ${count(n)}`,
    back: () => restore((k) => k === key),
  }));
}

const PANES: Record<string, Pane> = {
  groups: {
    title: "Catégories masquées",
    size: () => hiddenGroups().length,
    none: "Aucune",
    button: "Afficher",
    entries: () =>
      hiddenGroups().map((key) => ({
        name: catLabel(parts(key).name, true),
        about: parts(key).type,
        // Removes by value and not by position, so it still hits the right category if the list
        // has changed since it was drawn.
        back: () => (S.hg = S.hg.filter((k) => k !== key)),
      })),
  },
  items: {
    title: "Éléments masqués",
    size: () => hiddenItems().length,
    none: "Aucun",
    button: "Afficher",
    entries: () =>
      hiddenItems().map((c) => ({
        name: name(c),
        about: `${TYPES[c.type || "live"]} – ${catLabel(c.group)}`,
        back: () => setHiddenItems([c], false),
      })),
    // Two independent parts: the note on lost keys, and a button for all of them that needs at
    // least two entries, since a single one has its own.
    head(entries) {
      const lost = lostKeys().length;
      return html`${
        lost > 0 &&
        html`<div class="mrow note"><div><b>${count(lost)} élément${s(lost)} masqué${s(lost)} d'une source qui n'est plus dans l'application</b><small>(ancien serveur)</small></div><button type="button" class="btn" data-a="clean">Nettoyer</button></div>`
      }${entries.length > 1 && html`<button type="button" class="btn all" data-a="show">${ic("eye", 16)}Tout réafficher</button>`}`;
    },
  },
  trash: {
    title: "Masqués et supprimés",
    // Counts items while the entries are categories: 30 deleted films of one category show as 30
    // on the tab, above a single row.
    size: () => st.tr.filter(openItems()).length,
    none: "Vide",
    button: "Restaurer",
    act: "bringBack",
    entries: trashEntries,
  },
};

/** The pane shown, and its entries as they were drawn. */
let open = "groups";
/**
 * The `data-i` of a row is an index into this array, so both have to be replaced together, as
 * `paint` does.
 */
let entries: Entry[] = [];
let windowed: WindowedList | undefined;
/** Some items were deleted for good. "Tout récupérer" lets their sources bring them again. */
let forGood = false;

const dialog = (): HTMLDialogElement => $<HTMLDialogElement>("#dMgr")!;
const body = (): HTMLElement => $(".body", dialog())!;

const rowHtml = (e: Entry, i: number): Markup =>
  html`<div class="c mrow"><div><b translate="no"><span class="nl">${nameLine(e.name)}</span></b><small>${e.about}</small></div><button type="button" class="btn" data-i="${i}">${
    PANES[open]!.button
  }</button></div>`;

function paint(): void {
  // Read before the body is drawn anew, to put the reader back at the same place after an entry
  // has gone.
  const top = body().scrollTop;
  draw(
    $("[role=tablist]", dialog())!,
    html`${Object.entries(PANES).map(
      ([id, p]) =>
        html`<button type="button" role="tab" data-t="${id}" aria-selected="${String(id === open)}" tabindex="${
          id === open ? 0 : -1
        }">${p.title} (${count(p.size())})</button>`,
    )}`,
  );
  $<HTMLButtonElement>("[data-a=empty]", dialog())!.disabled = !st.tr.length;
  // `forGood` counts too: with nothing left to list, "Tout restaurer" can still let the sources
  // bring deleted items again.
  const some = st.tr.length || S.hg.length || S.hidK.length || forGood;
  $<HTMLButtonElement>("[data-a=all]", dialog())!.disabled = !some;

  const pane = PANES[open]!;
  const el = body();
  entries = pane.entries();
  draw(
    el,
    html`${pane.head?.(entries)}${
      !entries.length &&
      html`<div class="empty">${ic(open === "trash" ? "trash" : "eye", 40)}<b>${pane.none}</b></div>`
    }<div id="vtop" hidden></div><div id="vbot" hidden></div>`,
  );
  el.classList.add("virt");
  // Rows are numbered within the whole list: in the part from 40 to 60, the third row gets 42, not
  // 2.
  const rows = (a: number, b: number) => html`${entries.slice(a, b).map((e, i) => rowHtml(e, a + i))}`;
  windowed = entries.length
    ? mount(el, {
        n: entries.length,
        grid: false,
        isSep: () => false,
        html: rows,
        probe: rowHtml({ name: "X", about: "X", back() {} }, 0),
      })
    : undefined;
  // Without a windowed list every row goes in at once; for an empty pane that adds nothing.
  if (windowed) windowed.scrollTo(top);
  else insert(el, "beforeend", rows(0, entries.length));
}

/**
 * The scroll goes to 0 before `paint`, which would otherwise carry the old pane's position over.
 * The focus comes last because the tabs are drawn anew.
 */
function show(pane: string): void {
  open = pane;
  body().scrollTop = 0;
  paint();
  $("[aria-selected=true]", dialog())!.focus();
}

/** After a change: the page behind follows, and the other devices of the account. */
function changed(): void {
  commit();
  later.Sync.soon(2500);
  paint();
}

/**
 * Run by `onClick` under the button's `data-a`. Its permission check covers entries alone, so
 * `all` and `empty` ask for themselves.
 */
const ACTIONS: Record<string, () => unknown> = {
  clean() {
    const lost = new Set(lostKeys());
    keepHidden(S.hidK.filter((key) => !lost.has(key)));
    const n = lost.size;
    toast(`${count(n)} élément${s(n)} masqué${s(n)} nettoyé${s(n)}`);
    paint();
  },
  show() {
    // Takes the list as shown, so what the lock conceals stays hidden.
    setHiddenItems(hiddenItems(), false);
    changed();
  },
  async all() {
    // An adult is needed if deleted items are at stake, not for hidden ones alone. A refusal
    // leaves before anything has changed.
    if ((st.tr.length || forGood) && !(await mayDo("bringBack"))) return;
    restore(() => true);
    S.hg = [];
    S.hidK = [];
    if (forGood) {
      saveCh({ [DELETED]: await forgetDeleted() });
      forGood = false;
      toast("Ce qui a été supprimé définitivement revient à la prochaine actualisation", "info");
    }
    changed();
  },
  async empty() {
    const n = st.tr.length;
    const msg = `Supprimer définitivement ${count(n)} élément${s(n)} ?`;
    if (!n || !(await ask({ title: "Vider la corbeille", msg, ok: "Vider", danger: true }))) return;
    if (!(await mayDo("remove"))) return;
    await clearTrash();
    // Keeps "Tout restaurer" enabled although the trash is now empty.
    forGood = true;
    changed();
  },
};

async function onClick(e: Event): Promise<void> {
  const button = (e.target as Element).closest<HTMLElement>("button");
  const { t, i, a } = button?.dataset ?? {};
  if (t) return show(t);
  // The index is still text here, so "0" is truthy and the first row passes.
  if (!i && !a) return;
  // Picked before the waits below, so a repaint meanwhile can't put another entry under this
  // index. For an action button the index is NaN and there is no entry.
  const entry = entries[Number(i)];
  const { act } = PANES[open]!;
  if (entry && act && !(await mayDo(act))) return;
  // The list read at the start would undo it.
  if (boot.partial) await whenFull();
  if (a) return void ACTIONS[a]!();
  entry?.back();
  changed();
}

function onKey(e: KeyboardEvent): void {
  const step = { ArrowRight: 1, ArrowLeft: -1 }[e.key];
  if (!step || !(e.target as Element).matches("[role=tab]")) return;
  const ids = Object.keys(PANES);
  // Adding the length keeps the sum from going negative: left from the first of three tabs is (0 -
  // 1 + 3) % 3 = 2, the last one.
  show(ids[(ids.indexOf(open) + step + ids.length) % ids.length]!);
}

/** Opens the dialog with all that is hidden or deleted, to get it back. */
export function openMgr(): void {
  // The dialog opens at once with what was last known, and is painted again only if the answer
  // differs.
  void anyDeleted().then((some) => {
    if (some === forGood) return;
    forGood = some;
    paint();
  });
  openDlg(dialog());
  // The trash comes first if it holds something. Hidden items open their pane only when no
  // category is hidden; with nothing at all, the categories are shown.
  show(st.tr.length ? "trash" : S.hg.length || !S.hidK.length ? "groups" : "items");
}

export function init(): void {
  const el = make<HTMLDialogElement>(html`<dialog id="dMgr" class="tall" aria-labelledby="mgrT">
    ${dlgHead("mgrT", "Restaurer")}
    <div class="seg" role="tablist" aria-labelledby="mgrT"></div>
    <div class="body" role="tabpanel"></div>
    <footer><button type="button" class="btn gh" data-a="empty">${ic("trash", 16)}Vider la corbeille</button><button type="button" class="btn" data-a="all">${ic(
      "refresh",
      16,
    )}Tout restaurer</button></footer>
  </dialog>`);
  $("#dAsk")!.before(el);
  // The listeners sit on the dialog, so they outlast each redraw of tabs and rows. Scrolling
  // doesn't bubble, hence the body has its own.
  el.addEventListener("click", onClick);
  el.addEventListener("keydown", onKey);
  body().addEventListener("scroll", () => windowed?.sync(), { passive: true });
}
