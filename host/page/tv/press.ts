import * as lists from "./lists";
import { hush, position, say, side } from "./osd";
import {
  announces,
  channels,
  hasButtons,
  hideBar,
  move,
  offersSkip,
  onLine,
  press,
  record,
  rest,
  selectButtons,
  selectLine,
  showBar,
} from "./screen";
import { player } from "./stage";
import {
  afterIntro,
  again,
  close,
  dial,
  digit,
  finish,
  hangUp,
  type Phase,
  pauseOrPlay,
  phaseOf,
  type Title,
  title,
  toPrevious,
  zap,
} from "./title";

/*
 * What the remote control does while a title is open. OK does the obvious next thing, and no arrow throws away what
 * the viewer holds: a pause, a button, a place in a list.
 */

type Act = (t: Title, repeat: number) => unknown;
type Keys = Record<string, Act>;
/** What the keys meet: how the title does, or what lies over it. */
type Scene = Phase | "intro" | "credits" | "buttons" | "list";

const sceneOf = (t: Title): Scene =>
  side.list
    ? "list"
    : hasButtons()
      ? "buttons"
      : announces()
        ? "credits"
        : offersSkip()
          ? "intro"
          : phaseOf(t);

const programme: Act = ({ item }) => lists.programme(item);

/** Held, a jump grows. */
const jump =
  (dir: 1 | -1, far = 0): Act =>
  ({ asked }, repeat) => {
    const n = far || repeat;
    const step = (asked.skip || 10) * (n > 24 ? 12 : n > 8 ? 4 : 1);
    player.step(dir * step);
    selectLine();
    position();
  };

/** The same for every title. */
const ANY: Partial<Record<Scene, Keys>> = {
  waits: { ok: again },
  error: { ok: again, play: again },
  asks: { ok: pauseOrPlay },
  intro: { ok: (t) => player.seek(afterIntro(t)) },
  credits: { ok: finish },
  list: {
    up: () => side.step(-1),
    down: () => side.step(1),
    pgup: () => side.page(-1),
    pgdn: () => side.page(1),
    ok: () => side.choose(),
    play: () => side.choose(),
    menu: () => side.close(),
  },
};

/** What a key does. A scene that doesn't name it leaves it as it is while the title plays; a list has all keys. */
const KEYS: Record<"channel" | "film", Partial<Record<Scene, Keys>>> = {
  /** A radio too: it is a channel without a picture. */
  channel: {
    ...ANY,
    plays: {
      ok: () => showBar("used", 0),
      play: pauseOrPlay,
      up: (t) => zap(t, 1),
      down: (t) => zap(t, -1),
      pgup: (t) => zap(t, 1),
      pgdn: (t) => zap(t, -1),
      left: channels,
      right: programme,
      guide: programme,
      green: programme,
      rec: record,
      red: record,
      menu: ({ asked }) => lists.looks(asked),
      long: ({ asked }) => lists.looks(asked),
      voice: hear,
    },
    paused: { ok: pauseOrPlay },
    buttons: { ok: press, left: () => move(-1), right: () => move(1), up: rest, down: rest },
  },
  film: {
    ...ANY,
    plays: {
      ok(t) {
        pauseOrPlay(t);
        showBar("used", -1);
      },
      play: pauseOrPlay,
      up: () => showBar("used", -1),
      down: selectButtons,
      left: jump(-1),
      right: jump(1),
      pgdn: jump(-1, 99),
      pgup: jump(1, 99),
      menu: lists.languages,
      long: lists.languages,
      voice: hear,
    },
    buttons: {
      ok: (t) => (onLine() ? pauseOrPlay(t) : press()),
      left: (t, repeat) => (onLine() ? jump(-1)(t, repeat) : move(-1)),
      right: (t, repeat) => (onLine() ? jump(1)(t, repeat) : move(1)),
    },
  },
};

/** The page does what was said, and may close the player for it. */
async function hear(): Promise<void> {
  const listen = globalThis.appx?.voice;
  if (!listen) return;
  say("Je vous écoute…", 8000);
  const heard = await listen();
  hush();
  if (heard.ok && heard.text) globalThis.__voiceZap(heard.text, true);
  else if (heard.error) say(`Recherche vocale : ${heard.error}`);
}

/** These act once, however long they are held. */
const ONCE = /^(ok|play|menu|voice|long|guide|green|rec|red|d\d)$/;

export function key(name: string, repeat: number): void {
  const t = title;
  if (!t || (repeat && ONCE.test(name))) return;
  const scenes = KEYS[t.item.live ? "channel" : "film"];
  const scene = sceneOf(t);
  const figure = /^d(\d)$/.exec(name)?.[1];
  if (figure && t.item.live && scene !== "list") return digit(t, figure);
  if (t.digits && name === "ok") return dial(t);
  (scenes[scene]?.[name] ?? (scene === "list" ? undefined : scenes.plays?.[name]))?.(t, repeat);
  if (!side.list) return;
  // A list takes the place of the bar, and of a number.
  hideBar();
  if (t.digits) hangUp(t);
}

/** The episode goes on to its own end. */
function refuse(t: Title): void {
  t.refused = true;
  hideBar();
}

/** `long`: held, which always leaves. */
export function back(long: boolean): void {
  const t = title;
  if (!t) return;
  if (long) close();
  else if (side.list) side.back();
  else if (t.digits) hangUp(t);
  else if (hasButtons()) hideBar();
  else if (announces()) refuse(t);
  else if (!(t.asked.backPrev && toPrevious(t))) close(true);
}
