import "./locks.css";
import { trueDate } from "../common/account/truetime";
import { permit } from "../common/people/permit";
import { isPaused } from "../common/playing/hostplayer";
import { hasKey } from "../common/titles/tmdb";
import { getJson } from "../common/titles/webservices";
import { catalogue } from "./catalogue";
import { hear, tell } from "./changes";
import { inCurfew } from "./lib/curfew";
import { isLive } from "./lib/itemrules";
import { addMinute, minutesLeft, moreMinutes, titleAge } from "./lib/kids";
import { isAwaited } from "./lib/recrules";
import { MINUTE } from "./lib/units";
import { onItsWay } from "./page/pressed";
import { playing } from "./playing";
import { forgotten, mayDo, pick } from "./profiles";
import { curProfile, opt, S, setOpt } from "./store";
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

const day = () => ({ kidsMin: opt("kidsMin"), st: opt("st"), stBonus: opt("stBonus") });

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
    holds: () => !leaving && !minutesLeft(day(), S.prof, trueDate()),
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
            void setOpt("stBonus", moreMinutes(day(), S.prof, trueDate()));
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

/** Counts a minute of television, and says when few are left. */
function count(): void {
  const { id, kids } = curProfile();
  if (!kids || !opt("kidsMin")) return;
  if (playing.now() && !isPaused()) void setOpt("st", addMinute(opt("st"), id, trueDate()));
  if (minutesLeft(day(), id, trueDate()) === 5)
    toast("Plus que 5 minutes de télévision aujourd'hui", "warn", { ms: 8000 });
}

/** The minimum age of a title, null when it has none. Nothing while nobody answers: that says nothing of the title. */
async function ageOf(c: CatalogItem): Promise<number | null | undefined> {
  const ages = opt("ageC");
  const known = { ages, get: catalogue.get, name: catalogue.name };
  const age = await titleAge(c, known, getJson, S.tmdb).catch(() => undefined);
  if (age !== undefined && !Object.hasOwn(ages, c.id)) void setOpt("ageC", { ...opt("ageC"), [c.id]: age });
  return age;
}

const hasAge = (c: CatalogItem): boolean => !!opt("kidsAge") && !isLive(c) && hasKey();

/** Without network every title may begin, and it plays on as soon as there is one again. */
async function askAgain(): Promise<void> {
  const { cur, epCtx } = playing;
  const c = epCtx?.series ?? cur;
  if (!cur || !c || !curProfile().kids || !playing.now()) return;
  if (!hasAge(c) || Object.hasOwn(opt("ageC"), c.id)) return;
  const age = await ageOf(c);
  if ((age ?? 0) <= opt("kidsAge") || cur !== playing.cur) return;
  before = { c: cur, ep: epCtx, who: S.prof };
  shell.stopAll();
  // That asks for the code.
  goOn();
}

/**
 * True when a child may watch this now, and still wants to: it may take seconds to learn for whom a title is made. One
 * for older ones asks for the code.
 */
export async function kidsGate(c: CatalogItem, isOver?: () => boolean): Promise<boolean> {
  if (!curProfile().kids) return true;
  check();
  if (lockShown()) return false;
  if (!hasAge(c)) return true;
  const age = await onItsWay(ageOf(c));
  if (isOver?.()) return false;
  return (age ?? 0) <= opt("kidsAge") || mayDo("older", catalogue.name(c), age!);
}

export function init(ctx: Shell): void {
  shell = ctx;
}

export function start(): void {
  check();
  setInterval(check, 20_000);
  hear(["profile", "option"], check);
  hear("minute", count);
  hear("minute", askAgain);
}
