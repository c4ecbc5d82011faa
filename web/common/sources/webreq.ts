import type { HostResponse } from "../../js/types/host";

/** A request with headers that a page may not set, where the host can make it. It never rejects: status 0 is no answer. */
export async function webReq(
  method: string,
  url: string,
  headers: Record<string, string> = {},
  body?: string,
): Promise<HostResponse> {
  try {
    const host = globalThis.appx?.webReq;
    if (host) return await host({ method, url, headers, body });
    const answer = await fetch(url, { method, headers, body });
    return { ok: answer.ok, status: answer.status, body: await answer.text() };
  } catch (e) {
    return { ok: false, status: 0, body: "", error: (e as Error).message };
  }
}
