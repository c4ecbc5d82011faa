import type { CaptionTrack } from "../../types/host";
import { hold } from "../objects";

/** The captions that the trailers' player is told to show: a track, or its translation. */
export interface CaptionChoice {
  languageCode: string;
  translationLanguage?: { languageCode: string; languageName: string };
}

const FRENCH = { languageCode: "fr", languageName: "Français" };
const isFrench = ({ lc }: CaptionTrack): boolean => /^fr/i.test(lc);

/** French captions for a video with these tracks; null when it needs none, or has none. */
export function ccChoose(tracks?: readonly CaptionTrack[] | null): CaptionChoice | null {
  const known = (tracks ?? []).filter((t) => t.lc);
  // What a machine wrote down is in the language that is spoken.
  if (known.some((t) => t.asr && isFrench(t))) return null;
  const french = known.find(isFrench);
  if (french) return { languageCode: french.lc };
  const best = known.find((t) => !t.asr) ?? known[0];
  return best ? { languageCode: best.lc, translationLanguage: FRENCH } : null;
}

const MOST = 200;
/** Undefined where the tracks can't be had. */
type Answer = CaptionChoice | null | undefined;
const asked = new Map<string, Promise<Answer>>();

/** The same for a video, whose tracks the host knows how to find. Each is asked for once. */
export async function ccTrackFor(id: string): Promise<Answer> {
  const { ytcc } = globalThis;
  if (!id || !ytcc) return undefined;
  let choice = asked.get(id);
  if (!choice) {
    choice = ytcc(id).then(
      (tracks) => ccChoose(Array.isArray(tracks) ? tracks : []),
      () => undefined,
    );
    hold(asked, id, choice, MOST);
  }
  return choice;
}
