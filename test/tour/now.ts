/** The moment at which the tour takes place: an evening in Paris, ms since the epoch. */
export const NOW = Date.parse("2026-10-14T18:42:00Z");
export const ZONE = "Europe/Paris";

/** Time stands still, but for the timers. It runs in the house, and in each page before its own scripts. */
export function stopDate(date: number): void {
  const Real = Date;
  globalThis.Date = class extends Real {
    constructor(...from: [] | [number]) {
      if (from.length) super(...from);
      else super(date);
    }
    static override now = () => date;
  } as DateConstructor;
}
