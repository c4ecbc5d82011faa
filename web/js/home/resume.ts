import { type Begun, begun, begunOf, goOn } from "../../common/home/begun";
import { catalogue } from "../catalogue";
import { resumeFrom, seen } from "../lib/resume";
import { DAY } from "../lib/units";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { ResumePoint } from "../types/playback";
import { fmtT } from "../util";

/* What was begun, in the words of this face. */

const MOST = 14;
const MOST_AGE = 90 * DAY;
/** So long after the end of an episode, the next one is proposed. */
const NEXT_AGE = 21 * DAY;

/** The addresses under which these titles were begun, in whatever version. */
export const addressesOf = (ids: readonly ItemId[]): string[] => begunOf(begun(), ids).map(({ url }) => url);

/** The episode's name without that of its series, which stands above it. */
function episodeName(c: CatalogItem, { m }: ResumePoint): string {
  // A television tells its place in the series.
  if (m?.s && m.e) return `S${m.s}E${m.e}`;
  const name = m?.n ?? "";
  return /(?:^|\s)(S\d+\s?E\d+.*)$/i.exec(name)?.[1] ?? name.replace(catalogue.name(c), "").trim();
}

/** Where it was left, right after the episode's number: what follows may not fit. */
function placed(name: string, { t }: ResumePoint): string {
  const at = `Reprendre à ${fmtT(t)}`;
  const [code = ""] = /^S\d+\s?E\d+/i.exec(name) ?? [];
  return code ? `${code} · ${at}${name.slice(code.length)}` : [at, name].filter(Boolean).join(" · ");
}

/** The line under its name. */
export function subOf({ it, id, p }: Begun): string {
  const name = id ? episodeName(it, p) : "";
  return id && seen.pc(p) ? ["Épisode suivant", name].filter(Boolean).join(" · après ") : placed(name, p);
}

/** What to go on with, the latest first: films and episodes that were begun, and series whose next episode waits. */
export function resumable(): Begun[] {
  const now = Date.now();
  return goOn(
    begun(),
    MOST,
    ({ p, at }) => resumeFrom(p) > 0 && (!at || now - at < MOST_AGE),
    ({ id, p, at }) => !!id && seen.pc(p) && now - at < NEXT_AGE,
  );
}
