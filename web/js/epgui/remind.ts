import { hear } from "../changes";
import { shownTime } from "../lib/epg";
import { sameAiring } from "../lib/occur";
import { boot, opt, S, save } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { CatalogSlice, GuideSlice, PlaySlice, ShellSlice } from "../types/ctx";
import type { Reminder } from "../types/state";
import { toast } from "../ui";
import { timeFr } from "../util";

/* Reminders of programmes to come. They are kept in guide time, so that they move with the guide's offset. */

export type Shell = ShellSlice & CatalogSlice & GuideSlice & PlaySlice;

const MINUTE = 60_000;
const CHECK = 20_000;
/** A programme that began longer ago isn't announced any more. */
const LATE = 10 * MINUTE;
/** The host's own alarm waits a little: the open application speaks first, and takes it back. */
const ALARM_AFTER = 45_000;

let shell: Shell;

const lead = (): number => opt("remindLead") || 5;
const shownAt = (r: Reminder): number => shownTime(r.s, shell.eo());
const find = (c: CatalogItem, s: number): Reminder | undefined =>
  S.rem.find((r) => r.cid === c.id && sameAiring(r.s, s));

export const hasRem = (c: CatalogItem, s: number): boolean => !!find(c, s);

/** Sets the reminder of a programme, or takes it back. `s` is guide time. */
export function toggleReminder(c: CatalogItem, s: number, t: string): void {
  const known = find(c, s);
  if (known) {
    S.rem = S.rem.filter((r) => r !== known);
    toast("Rappel supprimé");
  } else if (shownTime(s, shell.eo()) < Date.now()) return toast("Ce programme a déjà commencé", "warn");
  else {
    S.rem = [...S.rem, { id: `r${Date.now().toString(36)}`, cid: c.id, s, t, name: shell.name(c) }];
    toast(`Rappel : « ${t} » (${lead()} min avant)`, "ok");
    // A browser asks the user for this only once, and best after a press.
    if (globalThis.Notification?.permission === "default") void Notification.requestPermission();
  }
  save();
  nativeSync();
}

const message = (r: Reminder): string => `${r.t} sur ${r.name} à ${timeFr(shownAt(r))}`;

function fire(r: Reminder): void {
  const body = message(r);
  globalThis.appx?.notify?.({ title: "Programme bientôt", body, tag: `play:${r.cid}` }).catch(() => {});
  const watch = () => {
    const c = shell.byId.get(r.cid);
    if (c) void shell.play(c);
  };
  const say = () => toast(body, "bell", { ms: 20_000, action: { label: "Regarder", fn: watch } });
  if (!document.hidden) return say();
  // Its time would run out before anybody saw it.
  const back = () => Date.now() <= shownAt(r) + LATE && !secret(r) && say();
  document.addEventListener("visibilitychange", back, { once: true });
}

/**
 * The channel is kept from the one who watches, or may be: the short list of a start doesn't know them all. He is told
 * nothing of it, unless it opens in time.
 */
function secret({ cid }: Reminder): boolean {
  const c = shell.byId.get(cid);
  return c ? shell.hiddenByLock(c) : boot.partial;
}

/** Announces what begins soon, and forgets what has begun. */
export function checkReminders(): void {
  const now = Date.now();
  const left = S.rem.filter((r) => now <= shownAt(r) + LATE);
  const isDue = (r: Reminder) => !r.f && now >= shownAt(r) - lead() * MINUTE;
  const ringing = opt("remindOn") ? left.filter(isDue) : [];
  // The host's alarm would also name what is kept secret.
  for (const r of ringing) globalThis.appx?.remDone?.(r.id).catch(() => {});
  const due = ringing.filter((r) => !secret(r));
  for (const r of due) {
    r.f = 1;
    fire(r);
  }
  if (!due.length && left.length === S.rem.length) return;
  S.rem = left;
  save();
}

/** Hands the alarms to a phone, which shows them while the application is closed. */
export function nativeSync(): void {
  if (!globalThis.android) return;
  const alarms = S.rem.flatMap((r) => {
    const at = shownAt(r) - lead() * MINUTE;
    if (at <= Date.now()) return [];
    return {
      id: r.id,
      at: at + ALARM_AFTER,
      title: "Programme bientôt",
      body: message(r),
      tag: `play:${r.cid}`,
    };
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
}
