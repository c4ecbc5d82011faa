import type { Readable } from "node:stream";
import { httpMsg } from "../../../web/js/lib/refusals";
import { type Reached, unpacked } from "../../net";
import { head } from "../tx/intake";

/** The provider answers, but not with what was asked for. */
export class Refusal extends Error {
  constructor(readonly status: number) {
    super(httpMsg(status) || "le fournisseur envoie une page à la place du flux");
  }
}

/** What a provider sends, with its first bytes. An error page isn't a stream, whatever its status says. */
export async function opened(answer: Reached): Promise<{ body: Readable; start: Buffer }> {
  if (answer.status >= 400) {
    answer.body.destroy();
    throw new Refusal(answer.status);
  }
  const body = unpacked(answer);
  const start = await head(body);
  // Some servers put a byte order mark before it.
  if (/^(?:\xef\xbb\xbf)?\s*<(!doctype|html|head|body)/i.test(start.toString("latin1", 0, 200))) {
    body.destroy();
    throw new Refusal(0);
  }
  return { body, start };
}
