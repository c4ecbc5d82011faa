import { expiryWarning } from "../js/lib/account";
import { loadOnce } from "../js/util";
import { S, srcLabel } from "./data";
import { toast } from "./ui";

export { backupNow, backupRows, bkOk, exportM3U, installBackups, restore, takeBackup } from "./maint/backups";
export { explainCut } from "./maint/cut";

const tools = loadOnce(() => import("./maint/tools"));

/** "Rapport de santé", "D'où vient le problème ?" and "Repérer les chaînes mortes". */
export const selfTest = async (): Promise<void> => (await tools()).selfTest();
export const whereFrom = async (): Promise<void> => (await tools()).whereFrom();
export const deadScan = async (): Promise<void> => (await tools()).deadScan();
/** "Signaler un problème", and "Rapports": those that wait in `S.reports`. */
export const sessionReport = async (): Promise<void> => (await tools()).sessionReport();
export const reportList = async (): Promise<void> => (await tools()).reportList();
export const reportText = async (): Promise<string> => (await tools()).reportText();

/** Says which subscriptions have ended or end within a week. */
export function expiryWarn(): void {
  for (const src of S.srcs) {
    if (src.on === false || src.kind !== "xt") continue;
    const warning = expiryWarning(srcLabel(src), src.info?.exp, Date.now());
    if (warning) toast(warning.text, warning.kind, 8000);
  }
}
