import { isShared } from "../../common/people/account";
import { greetBy } from "../../common/people/greeted";
import { hearRemoved, KEEP, passOn } from "../../common/people/removed";
import { hear, tell } from "../changes";
import { sync } from "../devices";
import {
  anew,
  canGo,
  cutName,
  dropGone,
  forgetGone,
  newProfile,
  removedOf,
  SHORT_NAME,
  shownName,
  UNNAMED,
} from "../lib/profile";
import { asIs } from "../lib/translate";
import { curProfile, gestureAt, opt, S, save, saveNow, setOpt, switchProfile } from "../store";
import type { Offered } from "../types/ctx";
import type { Profile } from "../types/state";
import { ask, closeDlgs, dlgHead, dropNotices, lockShown, openDlg, toast } from "../ui";
import { $, draw, html, ic, insert, type Markup } from "../util";
import { avatar, avatarMenu } from "./avatar";
import { mayDo } from "./pin";

/* Who watches: going from one profile to another, and what can be done with them. */

export type Shell = Pick<Offered, "stopAll">;

let shell: Shell;

const dialog = (): HTMLDialogElement => $<HTMLDialogElement>("#dProf")!;
const byId = (id?: string): Profile | undefined => S.profiles.find((p) => p.id === id);

/** After a change of the profiles: all that shows them follows. */
function changed(): void {
  save();
  tell("profile");
}

const known = (): Profile[] => [...S.profiles, ...(S.profGone ?? [])];

/** The profile in use, when another device has removed it. */
const removed = (): Profile | undefined => removedOf(known(), S.prof);

/** Leaves the records in use to a new profile, in the place of the one that was removed. */
function keepRemoved(): void {
  const p = removed();
  if (!p) return;
  const next = anew(p, known());
  if (!S.profiles.includes(next)) S.profiles = [...S.profiles, next];
  S.prof = next.id;
  // What he did there comes with the next exchange.
  delete S.pd[next.id];
  passOn(p.id, next.id);
  dropGone(S);
  sync.soon(1500);
}

/** Gives a profile another id, with all that hangs on it. */
export function moveProfile(from: string, to: string): void {
  byId(from)!.id = to;
  if (S.prof === from) S.prof = to;
  passOn(from, to);
  changed();
}

/** Goes to another profile. False when its code, or that of the child who leaves, wasn't given. */
export async function switchTo(id: string): Promise<boolean> {
  const from = curProfile();
  const to = byId(id);
  if (!to || to === from) return !!to;
  if (from.kids && !to.kids) {
    if (!(await mayDo("leaveChild"))) return false;
  } else if (to.lock && !(await mayDo("lockedProfile", to.name))) return false;
  const gone = removed();
  const { title, text: msg, no: ok, yes: cancel } = KEEP;
  // A question that is closed loses nothing.
  const drops = gone && (await ask({ title: title(gone), msg, ok, cancel, danger: true }));
  // Where a film was left belongs to who watched it.
  shell.stopAll();
  if (!drops) keepRemoved();
  // It may be the one that he has kept on another device.
  if (S.prof === id) changed();
  else if (!switchProfile(id)) return false;
  // What the one before had open or was told may name what is locked now.
  closeDlgs();
  dropNotices();
  toast(`Profil : ${shownName(to)}`, "ok");
  return true;
}

/** Goes to a child's profile that the account has brought. Whoever gives the code is back at once, and misses nothing. */
export async function beginWith(child: Profile): Promise<void> {
  if (curProfile().kids) return;
  // Nobody can be asked now whether it stays.
  keepRemoved();
  const { id } = curProfile();
  const known = byId(child.id);
  if (known) Object.assign(known, child);
  else S.profiles = [...S.profiles, child];
  if (!switchProfile(child.id)) return changed();
  // The finger that opens this device may be the child's: it stands for no code that has just come.
  if (opt("bioPin")) void setOpt("bioPin", false);
  if (await mayDo("leaveChild")) switchProfile(id);
  else shell.stopAll();
}

// Making and changing them

const named = (answer: string | null): string => cutName(answer, SHORT_NAME);

const yes = async (title: string, msg: string, ok: string, danger = false): Promise<boolean> =>
  !!(await ask({ title, msg, ok, cancel: "Non", danger }));

export async function addProfile(): Promise<Profile | null> {
  if (!(await mayDo("newProfile"))) return null;
  const name = named(await ask({ title: "Nouveau profil", value: "", ok: "Créer", ph: "Prénom" }));
  if (!name) return null;
  const about = "Un profil enfant masque les catégories verrouillées et ne peut pas les déverrouiller.";
  const kids = !!S.pin && (await yes("Profil enfant ?", about, "Oui, enfant"));
  const p = newProfile(name, kids, S.profiles.length, gestureAt());
  S.profiles = [...S.profiles, p];
  S.pd[p.id] = { fav: [], lists: [], pos: {}, hist: [], hg: [], lastId: null };
  changed();
  sync.soon(1500);
  toast(`Profil « ${name} » créé`, "ok");
  return p;
}

/** Changes how a profile is called; the first one is also greeted by that name. */
export async function renameMe(p = curProfile()): Promise<void> {
  const main = p === S.profiles[0];
  const answer = await ask({
    title: "Changer mon pseudo",
    ...(main && {
      msg: `Affiché sur le profil et à l'accueil (« Bonsoir … »)${isShared() ? ", sur tous vos appareils" : ""}.`,
    }),
    value: (main && opt("greetName")) || p.name,
    ok: "Enregistrer",
  });
  const name = named(answer);
  if (!name) return;
  p.name = name;
  if (main) void setOpt("greetName", cutName(answer, 30));
  changed();
  sync.soon(1500);
  toast("Pseudo enregistré", "ok");
}

/** Name, avatar, and whose it is: one question after the other. */
async function edit(p: Profile): Promise<void> {
  if (!(await mayDo("profiles"))) return;
  const name = named(await ask({ title: "Renommer le profil", value: p.name, ok: "Enregistrer" }));
  if (name) {
    const before = { ...p };
    p.name = name;
    greetBy(S.profiles[0], before);
    changed();
  }
  // What covers the page has closed the question: a child would answer the next ones.
  if (lockShown()) return;
  const anchor = $(`[data-id="${CSS.escape(p.id)}"]`, dialog());
  await avatarMenu(p, anchor ? { anchor } : undefined);
  if (lockShown()) return;
  // Each asks for a change: a question that is closed leaves all as it is.
  // Nobody becomes a child's without a code, and the first one never does here, but a television may have done so.
  if (p.kids || (S.pin && p.id !== "p0")) {
    // The answer is to what was asked, whatever other devices say meanwhile.
    const kids = !p.kids;
    const change = p.kids
      ? yes(
          "Profil adulte ?",
          `« ${p.name} » est un profil enfant. En faire un profil adulte ?`,
          "Oui, adulte",
          // Only with a code can he be made a child's again here.
          !S.pin,
        )
      : yes("Profil enfant ?", `Définir « ${p.name} » comme profil enfant ?`, "Oui");
    if (await change) Object.assign(p, { kids, kidsAt: gestureAt(p.kidsAt) });
  }
  if (S.pin && !p.kids) {
    const lock = !p.lock;
    const change = p.lock
      ? yes(
          "Déverrouiller ce profil ?",
          `Ne plus demander le code pour passer sur « ${p.name} » ?`,
          "Oui, déverrouiller",
        )
      : yes(
          "Verrouiller ce profil ?",
          `Demander le code PIN pour passer sur « ${p.name} » ?`,
          "Oui, verrouiller",
        );
    if (await change) p.lock = lock;
  } else p.lock = false;
  changed();
}

async function remove(p: Profile): Promise<void> {
  if (p === curProfile()) return toast("Changez de profil avant de supprimer celui-ci", "warn");
  if (!(await mayDo("profiles"))) return;
  const msg = `Ses favoris et son historique seront effacés${isShared() ? ", aussi de vos autres appareils" : ""}.`;
  if (!(await ask({ title: "Supprimer le profil", msg, ok: "Supprimer", danger: true }))) return;
  p.del = gestureAt(p.back);
  dropGone(S);
  // Who shares nothing yet says nothing of the profiles that an account will bring.
  if (!S.hidAt) forgetGone(S);
  saveNow();
  tell("profile");
}

// The dialog

/** It asks who watches: there is nothing else to do in it. */
let choosing = false;

function tile(p: Profile): Markup {
  const here = p === curProfile();
  const about = p.kids ? html`<small class="kid">Enfant</small>` : here && html`<small>Actuel</small>`;
  const tools = [
    html`<button type="button" data-edit title="Modifier" aria-label="Modifier ${asIs(p.name)}">${ic("edit", 16)}</button>`,
    canGo(S.profiles, p) &&
      html`<button type="button" data-del title="Supprimer" aria-label="Supprimer ${p.name}">${ic("trash", 16)}</button>`,
  ];
  return html`<li data-id="${p.id}" class="${here && "on"}">
    <button type="button" class="go" ${here && html`aria-current="true"`}>${avatar(p)}${!choosing && p.lock && html`<span class="lk" title="Verrouillé">${ic("lock", 15)}</span>`}<b ${p.name !== UNNAMED && html`translate="no"`}>${p.name}</b>${!choosing && about}</button>
    ${!choosing && html`<span class="tools">${tools}</span>`}
  </li>`;
}

const ADD = html`<li><button type="button" class="go" data-add><span class="pav new">${ic("plus", 30)}</span><b>Nouveau profil</b></button></li>`;
const NOTE = html`<p class="note">Chaque profil a ses propres favoris, son historique et ses reprises de lecture. Un profil « Enfant » n'affiche jamais les catégories verrouillées.</p>`;

/** So many in a row that no row is left with one alone. */
const inRow = (n: number): number => Math.ceil(n / Math.ceil(n / 5));

function render(): void {
  $("#profT")!.textContent = choosing ? "Qui regarde ?" : "Profils";
  dialog().classList.toggle("who", choosing);
  const row = choosing ? inRow(S.profiles.length) : 4;
  draw(
    $("#profB")!,
    html`<ul style="--row:${row}">${S.profiles.map(tile)}${!choosing && ADD}</ul>${!choosing && NOTE}`,
  );
}

async function onClick(e: Event): Promise<void> {
  const button = (e.target as Element).closest<HTMLElement>("li button");
  const p = byId(button?.closest<HTMLElement>("[data-id]")?.dataset["id"]);
  if (!button) return;
  if ("add" in button.dataset) await addProfile();
  else if (!p) return;
  else if ("edit" in button.dataset) await edit(p);
  else if ("del" in button.dataset) await remove(p);
  else if (await (barred ? letIn(p) : switchTo(p.id))) dialog().close();
}

export function open(): void {
  choosing = false;
  render();
  openDlg(dialog());
}

// At the start

/** Whoever left his locked profile open hasn't let the next one in: it is to be chosen too. */
let barred = false;

async function letIn(p: Profile): Promise<boolean> {
  const ok = p === curProfile() ? await mayDo("lockedProfile", p.name) : await switchTo(p.id);
  barred &&= !ok;
  return ok;
}

/** Asks who watches, and settles once somebody was chosen or the question was left. `first`: at the start. */
export async function pick(first = false): Promise<void> {
  barred = first && !!S.pin && !!curProfile().lock;
  choosing = true;
  render();
  const el = dialog();
  do {
    openDlg(el);
    tell("cover");
    $(".on .go", el)?.focus();
    await new Promise((done) => el.addEventListener("close", done, { once: true }));
  } while (barred);
  choosing = false;
  render();
  tell("cover");
}

export function init(ctx: Shell): void {
  shell = ctx;
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dProf" aria-labelledby="profT">${dlgHead("profT")}<div class="body" id="profB"></div></dialog>`,
  );
  dialog().addEventListener("click", onClick);
  hear("profile", () => dialog().open && render());
  hearRemoved(removed, (text) => toast(text, "warn", { ms: 15_000 }));
}
