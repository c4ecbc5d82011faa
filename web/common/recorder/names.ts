import { boot } from "../../js/store";
import type { RecorderWarning, RunningRecording } from "../../js/types/recording";
import { catalogue } from "../catalogue";
import { hiddenNames, isNameHidden, naming } from "../people/named";

/* What the recorder names, as far as the one who watches may read it. */

/** What stands in place of a name that the closed lock hides. */
export const NAMELESS = "Contenu protégé";

/** A file without its folder. */
const bare = (file: string): string => file.replace(/^.*[\\/]/, "");

/** Tells whether what is being recorded or downloaded may be named. Where the page doesn't know it, its file tells. */
export function mayName({ id, file }: Pick<RunningRecording, "id" | "file">): boolean {
  const c = catalogue.get(id);
  return c ? !catalogue.lock.hides(c) : !isNameHidden(bare(file));
}

/** Without the files that the closed lock hides. */
export function shownFiles<F extends { name: string }>(files: readonly F[]): F[] {
  const hidden = hiddenNames(files.map(({ name }) => name));
  return files.filter(({ name }) => !hidden.has(name));
}

/** The same for what went wrong. */
export function shownWarnings(warnings: readonly RecorderWarning[]): RecorderWarning[] {
  const names = naming(warnings.map(({ msg }) => msg));
  return warnings.filter(({ msg, cid }) => {
    const c = cid && catalogue.get(cid);
    return !(c && catalogue.lock.hides(c)) && !names(msg);
  });
}

/**
 * Whether the code would show more of these files or plans than `shown`: a child has none to give, and before the whole
 * list is there nobody can tell.
 */
export const wantCode = (all: readonly unknown[], shown: readonly unknown[]): boolean =>
  shown.length < all.length && !boot.partial && !catalogue.lock.child();
