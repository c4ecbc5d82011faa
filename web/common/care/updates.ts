import { together } from "../../js/lib/pending";
import { HOUR } from "../../js/lib/units";
import { holdUpdate } from "../../js/lib/updates";
import { markInstall } from "../../js/lib/updwatch";
import { opt, setOpt, unasked } from "../../js/store";
import type { HostResult } from "../../js/types/host";
import type { PreviousRelease, UpdateCheck } from "../../js/types/updates";
import { VERSION } from "../../js/version";
import { backupText } from "../sources";

/*
 * New versions, as every face of the program gets them. The host finds, fetches and checks them; nothing is installed
 * that it didn't find to be what was published.
 */

export const UPD = {
  /** What the host said last, also of a version that is held back. */
  last: undefined as UpdateCheck | undefined,
};

export const canUpdate = (): boolean => !!globalThis.appx?.updCheck && !!globalThis.appx.updDownload;

/** What a host that rejects would have answered. */
const failed = (e: unknown): HostResult => ({ ok: false, error: (e as Error | undefined)?.message });

let asking: Promise<UpdateCheck> | undefined;

async function askHost(): Promise<UpdateCheck> {
  const r: UpdateCheck = await globalThis.appx!.updCheck!(opt("updRepo")).catch(failed);
  asking = undefined;
  UPD.last = r;
  void setOpt("updAt", Date.now());
  return r;
}

/** Asks for the latest version. Whoever wants to know it meanwhile hears the same answer. */
export async function latest(): Promise<UpdateCheck | undefined> {
  if (!globalThis.appx?.updCheck) return UPD.last;
  asking ??= askHost();
  const r = await asking;
  return r?.newer && holdUpdate(r.latest) ? { ...r, newer: false, held: true } : r;
}

/** The version whose package is here. */
let got = "";
export const isHere = (version?: string): boolean => !!version && got === version;

type Package = UpdateCheck | PreviousRelease;

const once = together<HostResult>();

async function download({ dl = "", name = "", size = 0 }: Package, version: string): Promise<HostResult> {
  got = "";
  const r: HostResult = (await globalThis.appx?.updDownload?.(dl, name, size).catch(failed)) ?? { ok: false };
  got = r.ok ? version : "";
  return r;
}

/** Fetches a package, unless it is here. Whoever wants one that is on its way waits for the same. */
export const fetchPackage = async (from: Package, version = ""): Promise<HostResult> =>
  isHere(version) ? { ok: true } : once(version, () => download(from, version));

/** The release before the running one, where the host can go back to it. */
export const previous = async (): Promise<PreviousRelease> =>
  (await globalThis.appx?.updPrevious?.().catch(failed)) ?? { ok: false };

/** Installs what was fetched, with a backup of all settings before it. `back`: it is an older version. */
export async function install(version: string, back = false): Promise<HostResult & { perm?: boolean }> {
  const { appx } = globalThis;
  // An update is never held up by its backup.
  await backupText()
    .then((text) => appx?.backupWrite?.(text, back ? VERSION : version || "x"))
    .catch(() => {});
  const r = (await appx?.updInstall?.().catch(failed)) ?? { ok: false };
  if (r.ok && !back) markInstall(version, VERSION);
  return r;
}

/** Looks for new versions by itself: after `first` ms, then twice a day, unless the user wants none of it. */
export function lookAhead(first: number, look: () => unknown): void {
  if (!canUpdate()) return;
  const now = unasked(() => void (opt("updMode") !== "manual" && look()));
  setTimeout(now, first);
  setInterval(now, 12 * HOUR);
}
