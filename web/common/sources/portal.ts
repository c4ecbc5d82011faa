import * as Portal from "../../js/lib/stalker";
import type { HostResponse } from "../../js/types/host";

/** Asks a portal with the headers of a set-top box, which only the host may send. */
export const stkReq = async (url: string, headers: Record<string, string>): Promise<HostResponse> =>
  (await globalThis.appx?.stkReq?.(url, headers)) ?? {
    ok: false,
    status: 0,
    body: "",
    error: "disponible dans l'application",
  };

/** Offers the players the way to portal channels, whose addresses are asked for when they play. */
export function offerPortals(log?: (line: string) => void): void {
  globalThis.__stkResolve = (ref) => Portal.resolve(stkReq, ref);
  // The host's own player waits for an answer, whatever happens.
  globalThis.__stkAsk = async (id, ref) => {
    const url = await Portal.resolve(stkReq, ref).catch((e: Error) => {
      log?.(`Portail : ${e.message}`);
      return "";
    });
    await globalThis.appx?.stkDone?.(id, url)?.catch(() => {});
  };
}
