/** What the guard needs of a storage. */
export interface BootStorage {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
}

/** Launches of the last 15 minutes that stopped within their first minute, and whether this one plays safe. */
export interface BootState {
  fails: number;
  safe: boolean;
}

/** Where the times of launches wait that nothing has confirmed yet, and for how long one counts, ms. */
export const BOOT_KEY = "vynBoot";
export const BOOT_WINDOW = 15 * 60_000;

/** A launch that lives this long counts as successful, ms. */
export const BOOT_OK_AFTER = 60_000;

function write(st: BootStorage, times: number[]): void {
  try {
    st.setItem(BOOT_KEY, JSON.stringify(times));
  } catch {
    // A full storage: this device never enters safe mode.
  }
}

function read(st: BootStorage): number[] {
  try {
    const times: unknown = JSON.parse(st.getItem(BOOT_KEY) ?? "[]");
    return Array.isArray(times) ? times : [];
  } catch {
    return [];
  }
}

/** Notes this launch as pending. Call it once, as early as the start-up can. */
export function bootStart(st: BootStorage, now = Date.now()): BootState {
  const pending = read(st).filter((t) => now - t < BOOT_WINDOW);
  write(st, [...pending, now].slice(-10));
  return { fails: pending.length, safe: pending.length >= 3 };
}

/** Confirms every pending launch: after `BOOT_OK_AFTER`, and whenever the page is left. */
export const bootOk = (st: BootStorage): void => write(st, []);
