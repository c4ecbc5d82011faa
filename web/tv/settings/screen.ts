import "../../css/tv/settings.css";
import { hear } from "../../js/changes";
import { asRead } from "../../js/i18n";
import { findRows, searchable } from "../../js/lib/findrows";
import { nextPicture } from "../../js/pacing";
import { setOpts } from "../../js/store";
import { html, make } from "../../js/util";
import { C } from "../ctx";
import { opt, saveNow } from "../data";
import { Page } from "../pages";
import { drawRows, type Heading, type Row, rowsOf } from "../settingrows";
import { $, $$, confirm, ic, input, isTop, Menu, toast } from "../ui";
import { RECO } from "./playing";
import { type Section, sections } from "./table";
import { SYNONYMS } from "./words";

const FIND = { id: "find", l: "Rechercher un réglage", icon: "search", color: "#8f98ad" };

/** An option that was changed from what most people do best with. */
const isOwn = ({ k }: Row): boolean => !!k && k in RECO && opt(k) !== RECO[k as keyof typeof RECO];

const isRow = (row: Row | Heading): row is Row => !("h" in row);

/** A text without the marks in it. */
const plain = (text: Row["d"]): string => String(text ?? "").replace(/<[^>]*>/g, "");

const folded = new Map<string, string>();
/** A text in the form in which it is searched. Most rows say the same each time. */
function fold(text: string): string {
  let known = folded.get(text);
  if (known === undefined) folded.set(text, (known = searchable(text)));
  return known;
}

/** Every setting, with the text in which it is looked for. */
const everyRow = () =>
  sections().flatMap((section) =>
    rowsOf(section.rows())
      .filter(isRow)
      .map((row) => ({
        row,
        text: fold([...asRead(row.l, plain(row.d), section.l), row.words].join(" ")),
      })),
  );

/** Sections on the left, and the rows of the selected one beside them. */
export class Settings extends Page {
  /** The section shown, and what is looked for. */
  private sec = sections()[0]!.id;
  private q = "";
  /** While the user types, what he may look for is put together. */
  private ready?: ReturnType<typeof everyRow> | undefined;
  /** Sections of which the user wants to see everything. */
  private readonly all = new Set<string>();
  private rows: Row[] = [];
  private readonly tiles: (typeof FIND | Section)[];
  private readonly secs: Menu;
  private readonly opts: Menu;

  constructor() {
    super("settings", "Réglages");
    this.tiles = [FIND, ...sections()];
    this.el.append(
      make(html`<div class="cols set-cols">
        <div class="list set-secs">${this.tiles.map(
          ({ l, icon, color }) =>
            html`<div class="it" style="--c:${color}"><i class="set-ic">${ic(icon, 28)}</i><b>${l}</b></div>`,
        )}</div>
        <div class="list set-rows"></div>
      </div>`),
    );
    this.secs = this.zone(
      "secs",
      new Menu($(".set-secs", this.el)!, {
        move: (i) => this.show(this.tiles[i]!.id),
        ok: (i) => (this.tiles[i] === FIND && !this.q ? void this.ask() : void this.focus("opts")),
      }),
    );
    this.opts = this.zone("opts", new Menu($(".set-rows", this.el)!, { ok: (i) => void this.run(i) }));
    this.links = { secs: { left: "rail", right: "opts" }, opts: { left: "secs" } };
    this.secs.i = this.tiles.findIndex(({ id }) => id === this.sec);
    // The player changes some, and so may other devices.
    hear("option", () => {
      this.dirty = true;
      requestAnimationFrame(() => this.dirty && isTop(this) && !C.isPlaying() && this.renew());
    });
  }

  override entryZone(): string[] {
    return ["secs"];
  }

  override refresh(): void {
    this.show(this.sec, true);
  }

  /** Shows a section; with `keep` on the row that was selected, wherever it stands now. */
  show(id: string, keep = false): void {
    const on = this.rows[this.opts.i];
    // Only where it has moved: this has the page laid out at once.
    if (!keep && this.opts.el.classList.contains("ft")) this.opts.el.scrollTop = 0;
    this.sec = id;
    const rows = id === FIND.id ? this.found() : this.rowsOf(id);
    this.rows = rows.filter(isRow);
    drawRows(this.opts.el, rows, (row) => isOwn(row) && "mod");
    const same = keep ? this.rows.findIndex(({ k, l }) => (k ? k === on?.k : l === on?.l)) : 0;
    if (same >= 0) this.opts.i = same;
    this.opts.draw();
    for (const [i, el] of $$(".it", this.secs.el).entries())
      el.classList.toggle("cur", this.tiles[i]!.id === id);
  }

  /** What most people need, and what was changed; all the rest is a row further. */
  private rowsOf(id: string): (Row | Heading)[] {
    const every = rowsOf(
      sections()
        .find((section) => section.id === id)!
        .rows(),
    );
    const few = every.filter((row) => !isRow(row) || !row.adv || isOwn(row));
    // One more row takes no more room than the way to it.
    const open = this.all.has(id) || !few.some(isRow) || few.length === every.length - 1;
    const shown = open ? every : few;
    const rows = shown.filter((row, i) => isRow(row) || (shown[i + 1] && isRow(shown[i + 1]!)));
    const more = every.length - shown.length;
    if (id === "play" && this.changed())
      rows.unshift({
        l: "Réglages recommandés",
        d: "Les réglages marqués d'un point diffèrent des valeurs conseillées : OK pour tout remettre",
        icon: "refresh",
        ok: () => this.recommended(),
      });
    if (more)
      rows.push({
        l: "Plus de réglages",
        d: `${more} réglages avancés`,
        icon: "sliders",
        ok: () => void this.all.add(id),
      });
    return rows;
  }

  private changed(): boolean {
    return Object.keys(RECO).some((k) => isOwn({ l: "", k: k as keyof typeof RECO }));
  }
  private async recommended(): Promise<void> {
    const yes = await confirm(
      "Réglages recommandés",
      "Lecture, affichage et animations reviennent aux valeurs conseillées. Sources, favoris, thème et couleurs ne changent pas.",
      "Appliquer",
      "Annuler",
      true,
    );
    if (!yes) return;
    void setOpts(RECO);
    saveNow();
    toast("Réglages recommandés appliqués", "ok");
  }

  /** What OK did shows at once. */
  private async run(i: number): Promise<void> {
    const row = this.rows[i];
    if (!row?.ok) return;
    const { q } = this;
    await row.ok();
    // What was found is there already.
    if (q !== this.q) return;
    this.dirty = false;
    this.refresh();
  }

  // Looking for a setting

  private found(): Row[] {
    const { q } = this;
    const field: Row = {
      l: q ? `Recherche : « ${q} »` : FIND.l,
      d: q ? "OK pour changer de mot" : "Ex. « 4K », « son », « guide », « code », « mise à jour »",
      icon: "search",
      ok: () => this.ask(),
    };
    if (!q) return [field];
    const all = this.ready ?? everyRow();
    const found = findRows(all, q, SYNONYMS);
    const names = found.map(({ row }) => ({ row, text: fold(asRead(row.l).join(" ")) }));
    // First those that are called so, then what most people need.
    const ranked = [...findRows(names, q, {}), ...found.filter(({ row }) => !row.adv), ...found];
    const hits = [...new Set(ranked.map(({ row }) => row))];
    // What only tells something comes last.
    hits.sort((a, b) => Number(!a.ok) - Number(!b.ok));
    const none = { l: "Aucun réglage trouvé", d: "Essayez un autre mot", icon: "info" };
    return [field, ...(hits.length ? hits : [none])];
  }

  private async ask(): Promise<void> {
    const typing = input({ label: FIND.l, value: this.q, type: "search" });
    await nextPicture();
    this.ready = everyRow();
    const typed = await typing;
    if (typed !== null) this.find(typed.trim());
    this.ready = undefined;
  }
  private find(q: string): void {
    this.q = q;
    this.show(FIND.id);
    this.secs.i = 0;
    this.secs.draw();
    // On what was found.
    if (this.rows[1]?.ok) this.opts.i = 1;
    this.focus("opts");
  }
}
