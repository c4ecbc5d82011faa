import "../../css/tv/pages.css";
import { draw, html, type Markup } from "../../js/util";
import { emptyIll } from "../cards";
import { C } from "../ctx";
import { D } from "../data";
import { $, $$, isTop, type Menu, Screen, whenIdle } from "../ui";

/**
 * A main screen: a heading, its zones and the left rail. While `dirty` it shows data that may be old: it is drawn
 * again when the user enters it, not when he passes by.
 */
export class Page extends Screen {
  readonly id: string;
  dirty = false;
  drawn = false;
  /** When it was left, in minutes as `timesTold` counts them. */
  minute = 0;

  constructor(id: string, title = "") {
    const el = document.createElement("section");
    el.className = "page";
    el.id = `pg-${id}`;
    if (title) draw(el, html`<header class="ph"><h1>${title}</h1><span class="sub"></span></header>`);
    super(el);
    this.id = id;
  }

  /** Each minute, and when the user is back: programmes and progress have moved on. */
  tick?(): unknown;

  /** Another screen takes its place. */
  left?(): void;

  attach(rail: Menu): void {
    this.zone("rail", rail);
    this.links["rail"] = { right: () => this.entryZone() };
  }

  /** The zones by which the screen is entered, the best first. */
  entryZone(): string[] {
    const names = [this.lastZone, this.entry, ...Object.keys(this.z)];
    return [...new Set(names)].filter((name) => name && name !== "rail");
  }

  /** Gives back the memory of its pictures, until it is next drawn. */
  release(): void {
    for (const img of $$<HTMLImageElement>("img[src]", this.el)) {
      img.dataset["src"] = img.getAttribute("src")!;
      img.removeAttribute("src");
    }
    this.dirty = true;
  }

  /** Draws it anew. What it says of an empty catalogue must not be seen once there is one: that counts for nothing. */
  renew(): void {
    this.dirty = false;
    this.drawn = D.all.length > 0;
    // Cards that look as before aren't drawn anew.
    for (const img of $$<HTMLImageElement>("img[data-src]", this.el)) {
      img.src = img.dataset["src"]!;
      delete img.dataset["src"];
    }
    this.refresh();
  }

  enter(): void {
    if (this.dirty) this.renew();
    const name = this.entryZone().find((zone) => this.z[zone]?.can());
    if (name) this.focus(name);
  }

  override onFocus(name: string): void {
    const rail = name === "rail";
    document.body.classList.toggle("railon", rail);
    if (rail) return;
    this.lastZone = name;
    if (!this.dirty) return;
    // The selection is seen to move first.
    this.dirty = false;
    setTimeout(() => {
      this.renew();
      if (isTop(this) && !this.z[this.cur]?.can())
        this.focus(this.entryZone().find((zone) => this.z[zone]?.can()) ?? "rail");
    });
  }

  /** To the rail, from there home, and from home out. */
  override back(): boolean {
    if (this.cur !== "rail") return this.focus("rail");
    if (this.id === C.home()) return false;
    C.go(C.home(), false);
    return true;
  }

  sub(text = ""): void {
    const el = $(".ph > .sub", this.el);
    if (el) el.textContent = text;
  }

  /** The notice of a screen, or of a category, that has nothing to show. */
  emptyShow(on: boolean, icon = "", title = "", text: Markup | string = ""): void {
    let el = $(":scope > .pempty", this.el);
    if (!el) {
      if (!on) return;
      el = document.createElement("div");
      el.className = "pempty";
      this.el.append(el);
    }
    el.hidden = !on;
    if (on) draw(el, emptyIll(icon, title, text));
  }

  override refresh(): void {}
}

/** A screen with rows of cards that tell what is on. */
export abstract class OnAir extends Page {
  override async tick(): Promise<void> {
    // Not under the fingers of a user who steps through the rows.
    await whenIdle(800);
    if (isTop(this) && !C.isPlaying()) this.refresh();
  }
}

/** A screen with a column of categories, `cats`, beside what the selected one holds, which is its `entry`. */
export abstract class Columns extends Page {
  private settling?: ReturnType<typeof setTimeout>;

  /** Shows the selected category, on the item `keep` when it has it. */
  protected abstract pick(keep?: string): void;

  /** The selection moved on: the category follows after `ms`, or not at all without. */
  protected pickSoon(ms?: number): void {
    clearTimeout(this.settling);
    if (ms !== undefined) this.settling = setTimeout(() => this.pick(), ms);
  }

  /** Who leaves the categories before they have settled finds what the one he chose holds. */
  private settle(): void {
    this.pickSoon();
    this.pick();
  }
  protected linkColumns(): void {
    const right = () => {
      // What is still shown may be empty, and couldn't be entered.
      this.settle();
      return this.entry;
    };
    this.links = { cats: { left: "rail", right }, [this.entry]: { left: "cats" } };
  }
  override focus(name: string): boolean {
    if (name === this.entry) this.settle();
    return super.focus(name);
  }
}
