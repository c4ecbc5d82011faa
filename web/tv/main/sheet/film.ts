/*
 * Opens the sheet of a film and decides what its buttons play. A title may come in several
 * versions, held in `_alts`: the sheet resumes the one watched last, starts its own title from
 * zero, and offers the choice among all. The buttons are worked out anew at each refresh, while
 * the provider's facts and the row of other titles arrive on their own, later.
 */
import type { CatalogItem } from "../../../js/types/catalog";
import { fmtT, html } from "../../../js/util";
import { C } from "../../ctx";
import { badges, getPos, groupNamed, progress, titleOf, vodInfo } from "../../data";
import { $, choose, type RowSpec, Rows } from "../../ui";
import { startOf } from "../play";
import { moreRow } from "./also";
import { Sheet } from "./frame";

async function versions(c: CatalogItem): Promise<void> {
  const all = [c, ...(c._alts ?? [])];
  const items = all.map((v) => ({
    l: v.name,
    own: true as const,
    d: [groupNamed(v), ...badges(v)].join(" · "),
    icon: v === c ? "star" : "film",
    v,
  }));
  const chosen = await choose(`Versions de « ${titleOf(c)} »`, items, c);
  if (chosen) C.playVod(chosen, startOf(chosen.url));
}

class FilmSheet extends Sheet {
  private readonly more: Rows<RowSpec<CatalogItem>>;

  constructor(c: CatalogItem) {
    super(c, c.type === "serie" ? "Série" : "Film", "", html`<div class="more"></div>`);
    this.more = this.zone("m", new Rows($(".more", this.el)!));
    // Only the way up is set here. The way down is added by `moreRow`, once the row holds
    // something to select.
    this.links = { m: { up: "b" } };
  }

  override open(): void {
    super.open();
    void moreRow(this, this.more);
  }

  override refresh(): void {
    const { c } = this;
    // It may have been begun in another version, or in several: the last one watched counts.
    const [begun = c] = [c, ...(c._alts ?? [])]
      .filter((v) => startOf(v.url))
      .sort((a, b) => getPos(b.url!)!.at - getPos(a.url!)!.at);
    // Versions left at no position are filtered out first. If two were begun, the one with the
    // larger `at` wins; if none was, `begun` is `c`, `at` is 0 and plain playback is offered.
    const at = startOf(begun.url);
    const n = c._alts?.length ?? 0;
    this.show(
      at
        ? [
            {
              l: `Reprendre à ${fmtT(at)}`,
              icon: "play",
              pri: true,
              v: () => C.playVod(begun, startOf(begun.url)),
            },
            { l: "Depuis le début", icon: "rewind", v: () => C.playVod(c, 0) },
          ]
        : [{ l: "Lecture", icon: "play", pri: true, v: () => C.playVod(c, 0) }],
      n ? [{ l: `Versions (${n + 1})`, icon: "layers", v: () => versions(c) }] : [],
    );
    this.begun(progress(begun.url ?? ""));
  }

  protected async fill(): Promise<void> {
    // Without an answer an empty record is told, so that the plot and the cast are still looked
    // for elsewhere.
    const info = await vodInfo(this.c);
    if (this.el.isConnected) await this.tell(info ?? {});
  }
}

export const filmDetails = (c: CatalogItem): void => new FilmSheet(c).open();
