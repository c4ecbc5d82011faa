import { readJson } from "../../../web/js/lib/json";
import { isFull } from "../../../web/js/lib/refusals";
import { accountAt, isUsedUp, mayHaveMore, xtBase } from "../../../web/js/lib/xtream";
import type { AccountAnswer } from "../../../web/js/types/ctx";
import { unpacked, whole, within } from "../../net";
import type { Host } from "../../room";
import { Refusal } from "./refusal";

const PATIENCE = 5000;

/** What the provider says of the account behind a stream. Nothing where it can't be asked. */
async function told(host: Host, url: string, signal: AbortSignal): Promise<AccountAnswer | undefined> {
  const account = accountAt(url);
  if (!account) return;
  try {
    const answer = await host.ask(xtBase(account), { signal: within(signal, PATIENCE) });
    const text = await whole(unpacked(answer), 1 << 20);
    return readJson(text.toString()) as AccountAnswer;
  } catch {
    return;
  }
}

/** The provider says that there are connections to spare: nobody took that of a stream which broke off. */
export const hasRoom = async (host: Host, url: string, signal: AbortSignal): Promise<boolean> =>
  mayHaveMore(await told(host, url, signal));

/** A stream failed because its account has no connection left. */
export async function lacksConnection(
  e: unknown,
  host: Host,
  url: string,
  signal: AbortSignal,
): Promise<boolean> {
  if (!(e instanceof Refusal)) return false;
  return isFull(e.status) || (isFull(e.status, true) && isUsedUp(await told(host, url, signal)));
}
