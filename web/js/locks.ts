import "./locks.css";
import { trueDate } from "../common/account/truetime";
import { agesFor } from "../common/people/ages";
import { addMinutes, countMinutes, minutesOf } from "../common/people/minutes";
import { permit } from "../common/people/permit";
import { isPaused } from "../common/playing/hostplayer";
import { catalogue } from "./catalogue";
import { hear, tell } from "./changes";
import { infoOf } from "./fiche";
import { inCurfew } from "./lib/curfew";
import { isAwaited } from "./lib/recrules";
import { MINUTE, SECOND } from "./lib/units";
import { onItsWay } from "./page/pressed";
import { playing } from "./playing";
import { forgotten, mayDo, pick } from "./profiles";
import { curProfile, opt, S } from "./store";
import type { CatalogItem } from "./types/catalog";
import type { EpisodeContext, Offered } from "./types/ctx";
import { closePop, dropAsked, lockShown, toast } from "./ui";
import { $, $$, html, ic, type Markup, make } from "./util";

/* What covers the page so that nothing behind it can be watched, and the limits of children's profiles. */

type Shell = Pick<Offered, "play" | "setEpCtx" | "stopAll">;

let shell: Shell;

// Covers

type Id = "alock" | "curfew" | "stime";

interface Cover {
  icon: string;
  title: string;
  text: Markup;
  buttons: { label: string; cls?: string; when?: unknown; run(): unknown }[];
}

/** What was on when the page was covered, and who watched it. */
let before: { c: CatalogItem; ep: EpisodeContext | null; who: string } | undefined;

/** An adult lets a child stay: what was cut goes on, as far as nothing else covers it. */
function goOn(): void {
  if (!before || lockShown()) return;
  const { c, ep, who } = before;
  before = undefined;
  if (who !== S.prof) return;
  shell.setEpCtx(ep);
  // The catalogue may have been loaded anew meanwhile.
  void shell.play(catalogue.get(c.id) ?? c);
}

/** Covers the page. Only `lift` takes it away: whatever else closes it, a key or a gesture, brings it back. */
function cover(id: Id, { icon, title, text, buttons }: Cover): void {
  if ($(`#${id}`)) return;
  const { cur, epCtx } = playing;
  if (!lockShown())
    before = cur && (playing.url() || playing.now()) ? { c: cur, ep: epCtx, who: S.prof } : undefined;
  shell.stopAll();
  closePop();
  dropAsked();
  for (const open of $$<HTMLDialogElement>("dialog[open]:not(.cover)")) open.close();
  const shown = buttons.filter((b) => !("when" in b) || b.when);
  const el = make<HTMLDialogElement>(html`<dialog id="${id}" class="cover" aria-labelledby="${id}T">
    <span class="i">${ic(icon, 44)}</span>
    <h2 id="${id}T">${title}</h2>
    <p>${text}</p>
    <footer>${shown.map(({ label, cls }, i) => html`<button type="button" class="btn ${cls}" data-i="${i}">${label}</button>`)}</footer>
  </dialog>`);
  el.addEventListener("click", (e) => {
    const i = (e.target as Element).closest<HTMLElement>("[data-i]")?.dataset["i"];
    if (i) void shown[Number(i)]!.run();
  });
  el.addEventListener("cancel", (e) => e.preventDefault());
  el.addEventListener("close", () => (el.id ? el.showModal() : el.remove()));
  // The code is asked for above it.
  $("#dAsk")!.before(el);
  el.showModal();
  tell("cover");
}

function lift(id: Id): void {
  const el = $<HTMLDialogElement>(`#${id}`);
  if (!el) return;
  el.id = "";
  el.close();
  tell("cover");
}

// At the start

/** The application's own lock. Settles once the code was given. */
const opened = (): Promise<void> =>
  new Promise((done) => {
    const ask = async () => {
      clearTimeout(soon);
      if (!(await mayDo("enter"))) return;
      lift("alock");
      done();
    };
    const soon = setTimeout(ask, 400);
    // The page starts what is planned: without the code nobody ends it before.
    const quit = isAwaited(S.sch) ? undefined : globalThis.appx?.quit;
    cover("alock", {
      icon: "lock",
      title: "Vyn TV est verrouillé",
      text: html`Entrez votre code PIN pour continuer.`,
      buttons: [
        { label: "Déverrouiller", cls: "pri", run: ask },
        { label: "Quitter", when: quit, run: () => quit?.() },
        { label: "Code oublié ?", cls: "gh", run: forgotten },
      ],
    });
  });

/** Lets the user in: first the lock, then who watches. */
export async function enter(): Promise<void> {
  if (opt("lockStart") && S.pin) await opened();
  if (opt("askProfile") && S.profiles.length > 1) await pick(true);
}

// Children

/** An adult lets a child stay up. */
const late = permit(() => S.prof);
/** A child whose time is over may still say that somebody else watches. */
let leaving = false;

interface Limit {
  holds(): boolean;
  face(): Cover;
}

const LIMITS: Record<"curfew" | "stime", Limit> = {
  curfew: {
    holds: () => opt("curfew") && !late.holds() && inCurfew(trueDate(), opt("curfewFrom"), opt("curfewTo")),
    face: () => ({
      icon: "moon",
      title: "C'est l'heure de dormir",
      text: html`La télévision est en pause jusqu'à ${opt("curfewTo")}.`,
      buttons: [
        {
          label: "Un adulte peut continuer (code PIN)",
          when: S.pin,
          async run() {
            if (!(await mayDo("stayUp"))) return;
            late.give(30 * MINUTE);
            check();
            goOn();
          },
        },
      ],
    }),
  },
  stime: {
    holds: () => !leaving && !minutesOf(S.prof),
    face: () => ({
      icon: "clock",
      title: "C'est fini pour aujourd'hui",
      text: html`Le temps de télévision de « ${curProfile().name} » est écoulé. À demain !`,
      buttons: [
        {
          label: "Un adulte accorde 30 minutes (code PIN)",
          cls: "pri",
          when: S.pin,
          async run() {
            if (!(await mayDo("moreMinutes"))) return;
            addMinutes(S.prof);
            goOn();
          },
        },
        {
          label: "Changer de profil",
          async run() {
            leaving = true;
            lift("stime");
            await pick();
            leaving = false;
            check();
          },
        },
      ],
    }),
  },
};

/** Covers the page while a limit holds for the one who watches, and only then. */
function check(): void {
  for (const [id, { holds, face }] of Object.entries(LIMITS) as [keyof typeof LIMITS, Limit][])
    if (curProfile().kids && holds()) cover(id, face());
    else lift(id);
}

const child = (): string | undefined => (curProfile().kids ? S.prof : undefined);
const plays = (): boolean => playing.now() && !isPaused();
const few = () => toast("Plus que 5 minutes de télévision aujourd'hui", "warn", { ms: 8000 });

const count = countMinutes({ child, plays, few });

/** Whoever pauses then is told again. */
function remind(): void {
  const id = child();
  if (id !== undefined && opt("kidsMin") && !plays() && minutesOf(id) === 5) few();
}

const ages = agesFor({
  info: infoOf,
  child: () => child() !== undefined,
  plays() {
    const { cur, epCtx } = playing;
    if (!cur || !playing.now()) return;
    const stop = () => {
      if (cur !== playing.cur) return;
      before = { c: cur, ep: epCtx, who: S.prof };
      shell.stopAll();
      // That asks for the code.
      goOn();
    };
    return { c: epCtx?.series ?? cur, stop };
  },
  async waits(answer, isOver) {
    await onItsWay(answer);
    return !isOver();
  },
  asks: (c, age) => mayDo("older", catalogue.name(c), age),
});

/**
 * True when a child may watch this now, and still wants to: it may take seconds to learn for whom a title is made. One
 * for older ones asks for the code.
 */
export async function kidsGate(c: CatalogItem, isOver?: () => boolean): Promise<boolean> {
  if (!curProfile().kids) return true;
  check();
  return !lockShown() && ages.mayWatch(c, isOver);
}

/** The same for a trailer that plays by itself: nobody is asked for a code. */
export const suits = ages.suits;

export function init(ctx: Shell): void {
  shell = ctx;
}

export function start(): void {
  check();
  setInterval(check, 20_000);
  hear(["profile", "option"], check);
  setInterval(count, 5 * SECOND);
  hear("minute", remind);
}
