import { summarize } from "../../js/lib/cuts";
import { type AskedSource, type Diagnosis, diagnose } from "../../js/lib/diagnose";
import { stats } from "../../js/lib/perf";
import { canReload, srcLabel } from "../../js/lib/sources";
import { xtCheck, xtInfo } from "../../js/lib/xtream";
import { S, save } from "../../js/store";
import type { Source } from "../../js/types/catalog";
import { account, ask } from "../sources";
import { failedLately } from "./cuts";

const PATIENCE = 15_000;

/** How a subscription stands now. A playlist tells nothing of itself, but its server answers or doesn't. */
async function look(source: Source, trial: boolean): Promise<AskedSource> {
  const about = (): AskedSource => ({ name: srcLabel(source), info: source.info });
  const from = performance.now();
  try {
    if (source.kind !== "xt") {
      if (!canReload(source) || !source.url) return about();
      await ask(source.url, async () => {}, { ms: PATIENCE });
      return { ...about(), there: true };
    }
    const answer = await account(source, { ms: PATIENCE });
    const ms = Math.round(performance.now() - from);
    xtInfo(source, answer, Date.now(), trial);
    xtCheck(answer);
    return { ...about(), ms };
  } catch (err) {
    return { ...about(), err };
  }
}

export interface Around {
  /** Connections to providers that this device holds. */
  ours: number;
  safe: boolean;
  /** Whether an account is noted to be a trial. */
  trial: boolean;
  hwOff?: boolean;
}

/** Cuts of a week. Those of one channel or two say nothing of the network. */
function cuts(): number {
  const { total, chans } = summarize(S.fl);
  return chans.length > 2 ? total : 0;
}

/** Asks every subscription at once, and says where a problem comes from. */
export async function findFault({ trial, ...around }: Around): Promise<Diagnosis> {
  const on = S.srcs.filter((s) => s.on !== false);
  const srcs = await Promise.all(on.map((s) => look(s, trial)));
  save();
  const { stall, frame } = stats();
  return diagnose({
    ...around,
    srcs,
    failed: failedLately(),
    online: navigator.onLine,
    stalls: Math.max(stall?.n ?? 0, cuts()),
    frameMed: frame && frame.n >= 10 ? frame.med : 0,
  });
}
