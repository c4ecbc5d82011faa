import { tell } from "../changes";
import { type Backup, restoredState } from "../lib/backup";
import { type Bag, same } from "../lib/objects";
import { isCopied } from "./copy";
import { DEF_OPT, type Options, ROWS, type State } from "./options";
import { mine } from "./page";
import { encPw, resting, saveNow, setOpts } from "./persist";
import { posChanged } from "./records";
import { decPw } from "./secrets";
import { build, S } from "./state";

/**
 * The backup of this device: all that it remembers but the catalogue and the sign-ins. Passwords are wrapped, and
 * so of use on this device only, unless `clear` asks for them as typed: for what the user takes elsewhere. What is made
 * for the host to keep says so (`kept`), wherever the file goes. `more` is what the lists add: see `Backup`.
 */
export function exportData(clear = false, more?: Omit<Backup, "settings" | "kept">): string {
  const settings = resting(clear ? (p) => decPw(p) || p : encPw);
  delete settings.cloud;
  delete (settings.o as Record<string, unknown>).trakt;
  return JSON.stringify({ v: 3, at: Date.now(), ...(!clear && { kept: 1 }), ...more, settings }, null, 1);
}

/** The options that a file holds, and what later versions make of them: not those that it leaves open. */
function saidBy(settings: Bag, o: Bag): Bag {
  const own = Object(settings["o"]);
  return Object.fromEntries(
    Object.entries(o).filter(([k, v]) => Object.hasOwn(own, k) || !same(v, (DEF_OPT as Bag)[k])),
  );
}

type Form = (state: State) => State;

function read(settings: Bag, form: Form = (state) => state): Bag {
  try {
    return form(build(settings)) as unknown as Bag;
  } catch {
    throw new Error("fichier invalide");
  }
}

/** Makes the state hold these fields and no others. */
function put(state: object): void {
  for (const k of Object.keys(S)) if (!(k in state)) Reflect.deleteProperty(S, k);
  Object.assign(S, state);
}

const ALL = ["profile", "sources", "fav", "lists", "hide", "history", "catalogue"] as const;

/**
 * Puts what a backup remembers in place of what this device does, all of it. When it fails, nothing was changed, and the
 * reason is a sentence for the user.
 * `under` are the options for what the file leaves open: the defaults, unless others are given. `form` makes the state
 * of whatever face one of this face.
 */
export async function importData(settings: Bag, under?: object, form?: Form): Promise<void> {
  const before = { ...S };
  const state = read(settings, form);
  const o = state["o"] as Bag;
  const said = { ...state, o: under ? saidBy(settings, o) : o };
  const restored = restoredState(said, before as unknown as Bag, { ...under });
  // Where recordings are already, the library finds them.
  put({ ...restored, ch: before.ch, rdir: before.rdir || state["rdir"] });
  // A large household has room in the database alone.
  if (!saveNow() && !(mine() && (await isCopied()))) {
    put(before);
    saveNow();
    throw new Error("le stockage de cet appareil est plein");
  }
  posChanged();
  for (const change of ALL) tell(change);
  const options = Object.entries(S.o).filter(([k]) => Object.hasOwn(ROWS, k));
  void setOpts(Object.fromEntries(options) as Partial<Options>);
}
