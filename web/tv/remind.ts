import { forgetOld, LATE, lead, rings } from "../common/guide/reminders";
import { tellPlayer } from "../common/playing/hostplayer";
import { hear } from "../js/changes";
import { clock } from "../js/clock";
import { asShown, ready } from "../js/i18n";
import { guideFollower } from "../js/lib/epg";
import { minutesLeft } from "../js/lib/itemrules";
import { sameAiring } from "../js/lib/occur";
import { isShown } from "../js/lib/recrules";
import { asIs } from "../js/lib/translate";
import { MINUTE } from "../js/lib/units";
import { mine, unasked } from "../js/store";
import type { CatalogItem, ItemId } from "../js/types/catalog";
import type { GuideOffset, Programme } from "../js/types/guide";
import type { Reminder } from "../js/types/state";
import { sleep } from "../js/util";
import { hm } from "./cards";
import { C } from "./ctx";
import { D, eo, epgOf, nameOf, S, saveNow } from "./data";
import { say } from "./say";
import { choose, depth, handsOff, toast, whenIdle } from "./ui";

/* Reminders of programmes to come. Their starts are shown times here. */

/** The host's own alarm waits a little: the open application speaks first, and takes it back. */
const ALARM_AFTER = 45_000;

/** Has the host do something that may fail: what it shows comes on top of what the application does. */
async function ask(f: () => unknown): Promise<void> {
  try {
    await f();
  } catch {}
}

const reminderOf = (cid: ItemId, s: number): Reminder | undefined =>
  S.rem.find((r) => r.cid === cid && sameAiring(r.s, s));

export const hasReminder = (c: CatalogItem, s: number): boolean => !!reminderOf(c.id, s);

/** Sets the reminder of a programme, or takes it back. True when there is one now. */
export function toggleReminder(c: CatalogItem, { s, t }: Programme): boolean {
  const known = reminderOf(c.id, s);
  const r: Reminder = { id: `r${Date.now().toString(36)}`, cid: c.id, s, t, name: nameOf(c) };
  S.rem = known ? S.rem.filter((other) => other !== known) : [...S.rem, r];
  saveNow();
  C.syncSoon?.(2000);
  nativeSync();
  return !known;
}

/** The same, and tells the viewer. */
export function remindOf(c: CatalogItem, p: Programme): void {
  if (toggleReminder(c, p)) say(`Rappel : « ${p.t} » à ${hm(p.s)}`, "ok");
  else say("Rappel supprimé");
}

/** What the system shows of one, in the language. */
const notice = (id: string, body: string) => ({
  title: asShown("Rappel Vyn TV"),
  body: asShown(body),
  tag: `rem:${id}`,
});

/** Hands the alarms to the host, which shows them while the application is closed. */
export function nativeSync(): void {
  if (!mine()) return;
  const alarms = S.rem.flatMap(({ id, cid, s, t, name }) => {
    if (clock.due(s - lead())) return [];
    const on = nameOf(D.byId.get(cid)) || name;
    const body = `« ${asIs(t)} » à ${hm(s)}${on && ` sur ${asIs(on)}`}`;
    return { id, at: s - lead() + ALARM_AFTER, ...notice(id, body) };
  });
  void ask(() => globalThis.appx?.remSet?.(alarms));
}

const fired = new Set<string>();
/** The question that stands, and until when. */
let asked: { until: number; close: AbortController } | undefined;

function message({ s, t }: Reminder, c?: CatalogItem): string {
  const now = Date.now();
  const when = s > now ? `dans ${minutesLeft({ s: now, e: s, t }, now)} min` : "maintenant";
  return `« ${asIs(t)} » commence ${when}${c ? ` sur ${asIs(nameOf(c))}` : ""}`;
}

/** A note is left alone for so long, ms: the next one would take its place. */
const NOTE = 10_000;

/** Announces one programme. It waits for the answer when it asks, and else until the note was read. */
async function announce(r: Reminder): Promise<void> {
  const { appx } = globalThis;
  // The short list of a start has few channels.
  if (D.quick && !D.byId.has(r.cid)) await D.loadFull?.();
  const c = D.byId.get(r.cid);
  void ask(() => appx?.remDone?.(r.id));
  // Not for this viewer: the lock or the children's mode keeps the channel from him. Another may come in time.
  if (c && !D.full.includes(c)) return void fired.delete(r.id);
  const body = message(r, c);
  void ask(() => appx?.notify?.(notice(r.id, body)));

  // An OK that was meant for something else must not answer: it may also start a video.
  if (c && !C.isPlaying()) await Promise.race([whenIdle(1500), sleep(10_000)]);
  // Nobody sees what comes up behind the dark clock.
  C.wake();
  // Whoever watches sees nothing of the page. A reminder was asked for: it shows over a film, too.
  if (C.isPlaying()) {
    const there = !c || C.curId() === c.id;
    tellPlayer({
      note: true,
      // Over a picture, the Menu key opens its sound and size, and the Guide key what comes on that channel.
      msg: there ? body : `${body} · Retour, puis touche Guide pour y aller`,
      long: true,
    });
    return sleep(NOTE);
  }
  if (!c) {
    toast(body, "info", 8000);
    return sleep(NOTE);
  }
  if (depth() > 1 || !handsOff()) {
    toast(`${body} · Menu › Guide TV pour y aller`, "info", 10_000);
    return sleep(NOTE);
  }
  const entries = [
    { l: `Regarder ${asIs(nameOf(c))}`, icon: "play", v: true },
    { l: "Plus tard", icon: "x", v: false },
  ];
  const close = new AbortController();
  // One that had to wait for another's answer is asked for a moment all the same.
  asked = { until: Math.max(r.s + LATE, clock.look() + MINUTE), close };
  const yes = await choose("Rappel", entries, undefined, { text: body, signal: close.signal });
  asked = undefined;
  if (yes) C.playLive(c, [c]);
}

/** Those whose time has come: each waits for the answer to the one before. */
const waiting: string[] = [];
let announcing = false;

const check = unasked(async (): Promise<void> => {
  forgetOld((r) => r.s);
  for (const { id, s } of S.rem) {
    if (fired.has(id) || !rings(s)) continue;
    fired.add(id);
    waiting.push(id);
  }
  if (asked && clock.due(asked.until)) asked.close.abort();
  if (announcing) return;
  announcing = true;
  try {
    for (let id = waiting.shift(); id; id = waiting.shift()) {
      const r = S.rem.find((one) => one.id === id);
      // Meanwhile it may have been removed, or moved to later.
      if (r && clock.due(r.s - lead())) await announce(r);
    }
  } finally {
    announcing = false;
  }
});

/** The guide's offset that the reminders go by; nothing before there is a guide. */
let offset: GuideOffset | undefined;
const following = guideFollower();

/** Moves reminders along with their programmes. The account's other devices do the same by their own guide. */
function followGuide(): void {
  const now = eo();
  const before = offset ?? now;
  offset = now;
  if (before === now) return;
  const follow = following(before, now);
  S.rem = S.rem.map((r) =>
    follow(r, r.cid, r.s, (by) => {
      const c = D.byId.get(r.cid);
      const s = r.s + by(r.s);
      if (!c || s === r.s || s <= Date.now() || !isShown(epgOf(c, Number.POSITIVE_INFINITY), r.t, s))
        return r;
      fired.delete(r.id);
      return { ...r, s };
    }),
  );
  saveNow();
  nativeSync();
}

/** Announces programmes from now on. */
export function installReminders(): void {
  hear("guide", followGuide);
  setTimeout(check, 8000);
  setInterval(check, 20_000);
  // By then the account's other devices have sent theirs.
  setTimeout(nativeSync, 12_000);
  setInterval(nativeSync, 15 * MINUTE);
  hear("option", (k) => k === "remindLead" && nativeSync());
  hear("language", () => ready().then(nativeSync, nativeSync));
}
