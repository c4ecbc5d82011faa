/*
 * Builds the trailer that plays behind a title sheet, marks the sheet while it runs, and stops it
 * when bedtime comes. The player itself lives in the common code, which keeps the current one in
 * `behind`.
 */
import { telemEv } from "../../common/care/telemetryqueue";
import { BgTrailer, behind, trailersPlay } from "../../common/titles/behind";
import { hear } from "../../js/changes";
import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { titleOf } from "../data";
import { tip } from "../tips";
import { $, type Layer } from "../ui";
import { ownTrailersOf } from "./find";

/** The trailer of a sheet that is about to open; null where trailers don't play by themselves. */
export function bgTrailer(sheet: Layer, c: CatalogItem): BgTrailer | null {
  if (!trailersPlay() || globalThis.__vynSafe) return null;
  return new BgTrailer({
    box: $(".dtv", sheet.el)!,
    earliest: 0,
    patience: 10_000,
    moved: 0.15,
    volume: 100,
    find: () => ownTrailersOf(c),
    changed(on) {
      sheet.el.classList.toggle("tron", on);
      sheet.refresh?.();
      // The tip is dropped if the trailer has ended within these 2500 ms, as its advice about Back
      // would no longer fit.
      if (on) tip("trailer", () => !behind?.on, 2500);
    },
    tell: (res, { found, ms }) => telemEv("trailer", { res, t: titleOf(c).slice(0, 80), n: found, ms }),
  });
}

/** Before anything plays. */
export const stopTrailers = (): void => behind?.stop();
hear("minute", () => C.barred() && stopTrailers());
