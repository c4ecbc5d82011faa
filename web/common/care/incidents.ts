import { tell } from "../../js/changes";
import { redact } from "../../js/lib/redact";
import { add, boot, crashSig, fromCrash, remove } from "../../js/lib/reports";
import { mine, S, save } from "../../js/store";
import type { IncidentReport } from "../../js/types/diagnosis";
import { naming } from "../people/named";
import { telemEv } from "./telemetryqueue";

/* The incident reports of this device, for every face of the program. */

function keep(reports: IncidentReport[]): void {
  S.reports = reports;
  save();
  tell("reports");
}

export const addReport = (report: Parameters<typeof add>[1]): void => keep(add(S.reports, report));

/** Removes one report, or all of them. */
export const dropReport = (id?: string): void => keep(id === undefined ? [] : remove(S.reports, id));

/**
 * Looks once a launch whether the last one ended by accident. A report of that waits in the settings, with what
 * `about` tells of the device; reports that nobody wanted go meanwhile.
 */
export async function crashNotice(version: string, about: () => Promise<string>): Promise<void> {
  // Another tab may be the one that keeps what is taken here.
  if (!mine()) return;
  keep(boot(S.reports));
  const crash = await globalThis.appx?.crashTake?.().catch(() => null);
  if (!crash) return;
  // Errors cite the addresses that they were about.
  crash.msg = redact(crash.msg);
  const report = fromCrash(crash, version);
  if (!report) return;
  const more = await about().catch(() => "");
  if (more) report.text += `\n\n${more}`;
  addReport(report);
  const { thread, msg } = crash;
  telemEv("crash", {
    title: thread ? `${report.title} (${thread})` : report.title,
    sig: crashSig(msg || thread || ""),
    text: report.text.slice(0, 6000),
  });
}

/**
 * The last lines of the host's journal, without those that name what the closed lock hides. Some players name user and
 * password by a letter, which `redact` doesn't know.
 */
export async function journal(most: number): Promise<string[]> {
  const text = await globalThis.appx?.logRead?.().catch(() => "");
  const lines = (text ?? "").split("\n").filter(Boolean).slice(-most);
  const names = naming(lines);
  return lines.filter((line) => !names(line)).map((line) => line.replace(/\b([up])=[^&\s]+/gi, "$1=…"));
}
