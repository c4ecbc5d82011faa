import { randomUUID } from "node:crypto";
import { within } from "../../net";
import type { Host } from "../../room";
import { webUrl } from "../../room";

const PATIENCE = 15_000;

/**
 * Addresses of portal channels, which only a page can ask for. They expire, so each connection wants a new one; with
 * the pages closed the last one may still work.
 */
export function makePortal(host: Host) {
  const waiting = new Map<string, (url: string) => void>();
  const last = new Map<string, string>();

  return {
    done: (id: string, url: string): void => waiting.get(id)?.(url),
    async resolve(ref: string, signal: AbortSignal): Promise<string> {
      if (webUrl(ref)) return ref;
      // One that is over already has no end to wait for.
      signal.throwIfAborted();
      const id = randomUUID();
      const url = await new Promise<string>((done) => {
        waiting.set(id, done);
        const none = () => done("");
        within(signal, PATIENCE).addEventListener("abort", none);
        if (!host.emit("stk:ask", { id, ref })) none();
      });
      waiting.delete(id);
      if (webUrl(url)) last.set(ref, url);
      const known = last.get(ref);
      if (!known)
        throw new Error("cette chaîne vient d'un portail : gardez Vyn TV ouvert pour l'enregistrer");
      return known;
    },
  };
}
