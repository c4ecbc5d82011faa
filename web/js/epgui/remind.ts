import { eo } from "../../common/guide/programmes";
import { forgetOld, lead, rings } from "../../common/guide/reminders";
import { catalogue } from "../catalogue";
import { hear, tell } from "../changes";
import { clock } from "../clock";
import { asShown, ready } from "../i18n";
import { shownTime } from "../lib/epg";
import { sameAiring } from "../lib/occur";
import { asIs } from "../lib/translate";
import { MINUTE } from "../lib/units";
import { boot, opt, S, save, setOpt, unasked } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { Offered } from "../types/ctx";
import type { Reminder } from "../types/state";
import { toast } from "../ui";
import { timeFr } from "../util";

/* Reminders of programmes to come. They are kept in guide time, so that they move with the guide's offset. */

export type Shell = Pick<Offered, "play">;

const CHECK = 20_000;
/** The host's own alarm waits a little: the open application speaks first, and takes it back. */
const ALARM_AFTER = 45_000;

let shell: Shell;

const shownAt = (r: Reminder): number => shownTime(r.s, eo());
/** The guide may have moved since: it was announced for another hour then. */
const isTold = (r: Reminder): boolean => r.f === 1 || (!!r.f && sameAiring(r.f, shownAt(r)));
const find = (c: CatalogItem, s: number): Reminder | undefined =>
  S.rem.find((r) => r.cid === c.id && sameAiring(r.s, s));

export const hasRem = (c: CatalogItem, s: number): boolean => !!find(c, s);

function promise(t: string): void {
  if (opt("remindOn")) return toast(`Rappel : « ${t} » (${lead() / MINUTE} min avant)`, "ok");
  const fn = () => {
    void setOpt("remindOn", true);
    promise(t);
  };
  toast("Les rappels sont désactivés sur cet appareil", "warn", {
    ms: 8000,
    action: { label: "Activer", fn },
  });
}

/** Sets the reminder of a programme, or takes it back. `s` is guide time. */
export function toggleReminder(c: CatalogItem, s: number, t: string): void {
  const known = find(c, s);
  if (known) {
    S.rem = S.rem.filter((r) => r !== known);
    toast("Rappel supprimé");
  } else if (shownTime(s, eo()) < Date.now()) return toast("Ce programme a déjà commencé", "warn");
  else {
    S.rem = [...S.rem, { id: `r${Date.now().toString(36)}`, cid: c.id, s, t, name: catalogue.name(c) }];
    promise(t);
    // A browser asks the user for this only once, and best after a press.
    if (globalThis.Notification?.permission === "default") void Notification.requestPermission();
  }
  save();
  tell("reminders");
  nativeSync();
}

const message = (r: Reminder): string => `${asIs(r.t)} sur ${asIs(r.name)} à ${timeFr(shownAt(r))}`;

/** What the system shows of it, in the language. */
const notice = (r: Reminder) => ({
  title: asShown("Programme bientôt"),
  body: asShown(message(r)),
  tag: `play:${r.cid}`,
});

function fire(r: Reminder): void {
  globalThis.appx?.notify?.(notice(r)).catch(() => {});
  const watch = () => {
    const c = catalogue.get(r.cid);
    if (c) void shell.play(c);
  };
  const say = () => toast(message(r), "bell", { ms: 20_000, action: { label: "Regarder", fn: watch } });
  if (!document.hidden) return say();
  // Its time would run out before anybody saw it.
  const back = () => rings(shownAt(r)) && !secret(r) && say();
  document.addEventListener("visibilitychange", back, { once: true });
}

/**
 * The channel is kept from the one who watches, or may be: the short list of a start doesn't know them all. He is told
 * nothing of it, unless it opens in time.
 */
function secret({ cid }: Reminder): boolean {
  const c = catalogue.get(cid);
  return c ? catalogue.hiddenByLock(c) : boot.partial;
}

/** Announces what begins soon, and forgets what began long ago. */
export const checkReminders = unasked((): void => {
  forgetOld(shownAt);
  const ringing = opt("remindOn") ? S.rem.filter((r) => !isTold(r) && rings(shownAt(r))) : [];
  // The host's alarm would also name what is kept secret.
  for (const r of ringing) globalThis.appx?.remDone?.(r.id).catch(() => {});
  const due = ringing.filter((r) => !secret(r));
  for (const r of due) {
    r.f = shownAt(r);
    fire(r);
  }
  if (due.length) save();
});

/** Hands the alarms to a phone, which shows them while the application is closed. */
export function nativeSync(): void {
  if (!globalThis.android) return;
  const alarms = S.rem.flatMap((r) => {
    const at = shownAt(r) - lead();
    if (clock.due(at)) return [];
    return { id: r.id, at: at + ALARM_AFTER, ...notice(r) };
  });
  globalThis.appx?.remSet?.(alarms).catch(() => {});
}

export function followReminders(ctx: Shell): void {
  shell = ctx;
  setTimeout(checkReminders, 4000);
  setInterval(checkReminders, CHECK);
  // By then other devices have sent theirs.
  setTimeout(nativeSync, 12_000);
  setInterval(nativeSync, 15 * MINUTE);
  hear("option", (k) => k === "remindLead" && nativeSync());
  hear("language", () => ready().then(nativeSync, nativeSync));
}
