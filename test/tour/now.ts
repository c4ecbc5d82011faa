/** The moment at which the tour takes place: an evening in Paris, ms since the epoch. */
export const NOW = Date.parse("2026-10-14T18:42:00Z");
export const ZONE = "Europe/Paris";

/** Time stands still in this process, but for its timers. */
export function stopClock(): void {
  const Real = Date;
  globalThis.Date = class extends Real {
    constructor(...from: [] | [number]) {
      if (from.length) super(...from);
      else super(NOW);
    }
    static override now = () => NOW;
  } as DateConstructor;
}
