import { readJson } from "../../../web/js/lib/json";
import { isFull } from "../../../web/js/lib/refusals";
import { accountAt, isUsedUp, xtBase } from "../../../web/js/lib/xtream";
import type { AccountAnswer } from "../../../web/js/types/ctx";
import { unpacked, whole, within } from "../../net";
import type { Host } from "../../room";
import { Refusal } from "./refusal";

const PATIENCE = 5000;

/** The provider says that the account behind a stream has no connection left. Where it can't be asked, one is taken to be free. */
async function isTaken(host: Host, url: string, signal: AbortSignal): Promise<boolean> {
  const account = accountAt(url);
  if (!account) return false;
  try {
    const answer = await host.ask(xtBase(account), { signal: within(signal, PATIENCE) });
    const text = await whole(unpacked(answer), 1 << 20);
    return isUsedUp(readJson(text.toString()) as AccountAnswer);
  } catch {
    return false;
  }
}

/** A stream failed because its account has no connection left. */
export async function lacksConnection(
  e: unknown,
  host: Host,
  url: string,
  signal: AbortSignal,
): Promise<boolean> {
  if (!(e instanceof Refusal)) return false;
  return isFull(e.status) || (isFull(e.status, true) && (await isTaken(host, url, signal)));
}
