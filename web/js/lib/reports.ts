import type { CrashRecord, IncidentReport } from "../types/diagnosis";
import { locale } from "./locale";
import { DAY, HOUR } from "./units";

/*
 * Reports of what went wrong. Nobody is disturbed by them: they wait in the settings to be read, sent or deleted, and
 * those that are left alone go by themselves.
 */

/** Launches and time that a report outlives, and how many are kept. */
export const MAX_BOOTS = 3;
export const MAX_AGE = 7 * DAY;
export const MAX_N = 10;

/** The list with a new report at its head. It takes the place of one with its title from within the hour. */
export function add(
  list: readonly IncidentReport[] = [],
  { kind = "info", title = "", text = "" }: Partial<Pick<IncidentReport, "kind" | "title" | "text">>,
  now = Date.now(),
): IncidentReport[] {
  const report: IncidentReport = {
    id: `r${now.toString(36)}`,
    at: now,
    boots: 0,
    kind,
    title: (title || "Incident").slice(0, 120),
    text: text.slice(0, 20_000),
  };
  const others = list.filter((r) => r.title !== report.title || now - r.at >= HOUR);
  return [report, ...others].slice(0, MAX_N);
}

/** The list after one more launch. */
export const boot = (list: readonly IncidentReport[] = [], now = Date.now()): IncidentReport[] =>
  list
    .map((r) => ({ ...r, boots: (r.boots || 0) + 1 }))
    .filter((r) => r.boots <= MAX_BOOTS && now - r.at < MAX_AGE);

export const remove = (list: readonly IncidentReport[] = [], id: string): IncidentReport[] =>
  list.filter((r) => r.id !== id);

/** The report of an accidental end; nothing when there was none. */
export function fromCrash(
  crash: CrashRecord | null | undefined,
  version: string,
): Pick<IncidentReport, "kind" | "title" | "text"> | null {
  if (!crash?.at) return null;
  const { at, thread, msg } = crash;
  const when = new Date(at).toLocaleString(locale());
  const text = `Vyn TV ${version} – fermeture inattendue le ${when} (${thread || "?"})\n${msg || ""}`;
  return { kind: "crash", title: "Fermeture inattendue", text };
}

/** What tells one crash from another: its first lines, without the numbers that change each time. */
export const crashSig = (text: string): string =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(0, 3)
    .join(" | ")
    .replace(/\d{4,}/g, "#")
    .slice(0, 110);
