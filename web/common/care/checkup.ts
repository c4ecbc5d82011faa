import { capsLines } from "../../js/lib/capslines";
import { locale } from "../../js/lib/locale";
import { srcLabel } from "../../js/lib/sources";
import { S } from "../../js/store";
import type { CheckLine } from "../../js/types/diagnosis";
import { count, s } from "../../js/util";
import { srcCheck } from "../sources";

/* What a device needs, checked one thing after the other. */

type Answer = CheckLine | readonly CheckLine[] | undefined;
/** A question of the self-test. Nothing comes back where there is nothing to ask. */
type Question = () => Answer | Promise<Answer>;

export const line = (ok: unknown, name: string, detail: string): CheckLine => ({
  ok: ok === null ? null : !!ok,
  name,
  detail,
});

/** What differs between the faces. */
interface Face {
  /** What only this one asks, or in its own words: before the rest, and after. */
  first: readonly Question[];
  last: readonly Question[];
  /** What the storage of its page is called. */
  storage: string;
  /** Whether an account is noted to be a trial. */
  trial: boolean;
  /** How many entries it shows; without it, all count. */
  shown?: number;
  /** How many channels have programmes, and what is said when none has. */
  guide: [n: number, empty: string];
}

/** Asks one thing after the other. Whoever reads no further ends it. */
export async function* checkup(face: Face): AsyncGenerator<CheckLine> {
  for (const ask of face.first) yield* [(await ask()) ?? []].flat();
  yield storage(face.storage);
  for (const source of S.srcs.filter((one) => one.on !== false)) {
    const [ok, detail] = await srcCheck(source, face.trial);
    yield line(ok, `Source « ${srcLabel(source)} »`, detail);
  }
  if (!S.srcs.length) yield line(false, "Sources", "aucune : ajoutez votre abonnement");
  const n = face.shown ?? S.ch.length;
  const all = `${count(n)} élément${s(n)}`;
  yield line(n, "Catalogue", face.shown === undefined ? all : `${count(n)} élément${s(n)} affiché${s(n)}`);
  const [guide, empty] = face.guide;
  yield line(
    guide,
    "Guide des programmes",
    guide ? `${count(guide)} chaîne${s(guide)} avec programme` : empty,
  );
  for (const ask of face.last) yield* [(await ask()) ?? []].flat();
}

// What several ask, each in its place

/** The engine that shows the pages of an Android device. `version`: as far as its host tells it. */
export function engine(version = ""): CheckLine {
  const modern = CSS.supports("color", "color-mix(in srgb, red, blue)");
  const state = modern ? "à jour" : "ancien : mettez à jour « Android System WebView » dans le Play Store";
  const detail = version ? `version ${version} · ${state}` : state;
  return line(modern, "Moteur d'affichage (Android System WebView)", detail);
}

export const caps = async (): Promise<CheckLine[]> =>
  capsLines(await globalThis.appx?.caps?.().catch(() => undefined));

function storage(name: string): CheckLine {
  try {
    localStorage.setItem("__t", "1");
    localStorage.removeItem("__t");
    return line(true, name, "écriture possible");
  } catch {
    return line(false, name, "plein ou bloqué");
  }
}

const GB = 1e9;

/** Room for recordings. `unknown` and `lost`: what is said when nobody can tell, and when its folder can't be reached. */
export async function space(name: string, unknown: string, lost?: string): Promise<CheckLine | undefined> {
  const ask = globalThis.rec?.space?.();
  if (!ask) return;
  const free = await ask.then((r) => r.free).catch(() => undefined);
  if (free === undefined) return lost ? line(false, name, lost) : undefined;
  return line(free > GB, name, free < 0 ? unknown : `${Math.round(free / GB)} Go libres`);
}

export const ACCOUNT = "Compte Google";

/** An account that is signed in. `at`: when it was last synchronised. */
export function account(email = "", error = "", at = 0): CheckLine {
  if (error) return line(false, ACCOUNT, `erreur : ${error}`);
  const time = at && new Date(at).toLocaleTimeString(locale(), { hour: "2-digit", minute: "2-digit" });
  const who = email || "compte Google";
  return line(true, ACCOUNT, time ? `connecté · ${who} · dernière synchro ${time}` : `connecté · ${who}`);
}
