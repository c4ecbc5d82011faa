/*
 * Shows the viewers as a horizontal menu above a list of setting rows, both rebuilt from the
 * profile data at each refresh. The menus hand over only an index, which is looked up in
 * `profiles()` or in `rows`, so what is drawn must keep their order. Key actions go through `run`,
 * which redraws the page once they have ended.
 */
import { draw, html, ic, make } from "../../js/util";
import { C } from "../ctx";
import { opt } from "../data";
import {
  cur,
  kids,
  kidsSwitch,
  manageProfiles,
  newProfile,
  parentRows,
  person,
  profiles,
  switchTo,
} from "../profiles";
import { drawRows, type Row, rowsOf } from "../settingrows";
import { $, Menu } from "../ui";
import { Page } from "./base";

/** Who watches, one press away from anybody else, and what parents decide. */
export class Profiles extends Page {
  private rows: Row[] = [];
  private readonly people: Menu;
  private readonly list: Menu;

  constructor() {
    super("profiles", "Profils");
    this.el.append(make(html`<div class="pfs"></div>`), make(html`<div class="list pf-rows"></div>`));
    this.people = this.zone(
      "people",
      new Menu($(".pfs", this.el)!, {
        dir: "h",
        ok: (i) => this.run(() => this.choose(i)),
        menu: (i) => this.run(() => this.change(i)),
      }),
    );
    this.list = this.zone(
      "list",
      new Menu($(".pf-rows", this.el)!, { ok: (i) => this.run(() => this.rows[i]?.ok?.()) }),
    );
    const down = () => {
      // Coming down from the profiles starts at the first row, not where the list was last left.
      this.list.i = 0;
      return "list";
    };
    this.links = { people: { left: "rail", down }, list: { left: "rail", up: "people" } };
  }

  override entryZone(): string[] {
    return ["people", "list"];
  }
  override enter(): void {
    // Each entry begins at the current profile, wherever the selection stood before.
    this.people.i = profiles().findIndex((p) => p.id === cur().id);
    super.enter();
  }

  /** What is done here shows here, whatever else it concerns. */
  private async run(act: () => unknown): Promise<void> {
    await act();
    this.refresh();
  }

  private async choose(i: number): Promise<void> {
    const p = profiles()[i];
    // The tile for a new profile follows the last one, so its index finds nothing: with three
    // profiles they are 0 to 2, and 3 creates one. Home opens only if the switch succeeded.
    if (!p) await newProfile();
    else if (await switchTo(p.id)) C.go(C.home());
  }
  private change(i: number): unknown {
    const p = profiles()[i];
    // Nothing happens on the tile for a new profile, or in children's mode.
    return p && !kids() && manageProfiles(p);
  }

  override refresh(): void {
    const list = profiles();
    const now = cur().id;
    const add = html`<div class="it pf new"><div class="pf-av">${ic("plus", 64)}</div><b>Nouveau profil</b></div>`;
    draw(
      this.people.el,
      html`${list.map((p, i) => person(p, i, p.id === now ? "Actuel" : undefined))}${!kids() && add}`,
    );
    this.people.list()[list.findIndex((p) => p.id === now)]?.classList.add("cur");
    // A child only finds the switch where it leads out of its mode.
    this.rows = rowsOf([...parentRows(), (!kids() || opt("kidsMode")) && kidsSwitch()]) as Row[];
    drawRows(this.list.el, this.rows);
    this.people.draw();
    this.list.draw();
    this.el.classList.toggle("alone", !this.rows.length);
    this.sub(kids() ? "" : "OK : regarder · OK maintenu : modifier le profil");
  }
}
