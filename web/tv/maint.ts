import { expiryWarning } from "../js/lib/account";
import { S, srcLabel } from "./data";
import { toast } from "./ui";

export { backupNow, backupRows, bkOk, exportM3U, installBackups, restore, takeBackup } from "./maint/backups";

/** Says which subscriptions have ended or end within a week. */
export function expiryWarn(): void {
  for (const src of S.srcs) {
    if (src.on === false || src.kind !== "xt") continue;
    const warning = expiryWarning(srcLabel(src), src.info?.exp, Date.now());
    if (warning) toast(warning.text, warning.kind, 8000);
  }
}
