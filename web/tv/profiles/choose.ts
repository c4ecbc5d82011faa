import { isShared } from "../../common/people/account";
import { greetBy } from "../../common/people/greeted";
import { KEEP } from "../../common/people/removed";
import { canGo, cutName, newProfile as made, shownName } from "../../js/lib/profile";
import { gestureAt } from "../../js/store";
import type { Profile } from "../../js/types/state";
import { $, html, sleep } from "../../js/util";
import { freeMoment } from "../calm";
import {
  ask,
  type ChoiceItem,
  choose,
  confirm,
  depth,
  input,
  Layer,
  Menu,
  pushLayer,
  Screen,
  setBase,
  toast,
} from "../ui";
import { avatarName, choiceOf, person, pickAvatar } from "./avatar";
import { kids, mayDo, pinSet, relock } from "./lock";
import {
  changeProfile,
  cur,
  curId,
  dropProfile,
  follow,
  keepRemoved,
  profiles,
  removed,
  setProfiles,
} from "./who";

/* Changing the profile, and the profiles. */

/** A name as typed, not too long, and no sign of it cut in half. */
const named = (text: string | null): string => cutName(text, 30);

let switched: (() => void) | undefined;

/** Has `f` called after each change of the profile. There is one such listener: the account's other devices. */
export function onSwitch(f: () => void): void {
  switched = f;
}

/** Asks for the codes that the present profile, and then the next one, want. */
async function mayEnter(p: Profile): Promise<boolean> {
  if (p.id !== curId() && kids() && !(await mayDo("leaveChild"))) return false;
  return !p.lock || mayDo("lockedProfile", p.name);
}

/** Whoever leaves a profile that another device has removed says whether it stays. Back loses nothing. */
async function leave(): Promise<void> {
  const gone = removed();
  if (gone && !(await confirm(KEEP.title(gone), KEEP.text, KEEP.no, KEEP.yes, true))) keepRemoved();
}

function enter(p: Profile): void {
  // It may be the one that he has just kept, as on another device before.
  if (p.id !== curId()) follow(p.id);
  relock();
  toast(`Profil : ${shownName(p)}`, "ok");
  switched?.();
}

/** Follows another profile, once its codes were given. */
export async function switchTo(id: string): Promise<boolean> {
  const p = profiles().find((other) => other.id === id);
  if (id === curId()) return true;
  if (!p || !(await mayEnter(p))) return false;
  await leave();
  enter(p);
  return true;
}

/** Follows a child's profile that the account has brought, until somebody gives the code. */
export async function beginWith(child: Profile): Promise<void> {
  if (kids()) return;
  // Nobody can be asked now whether it stays.
  keepRemoved();
  const adult = curId();
  const list = profiles();
  const isKnown = list.some((p) => p.id === child.id);
  setProfiles(isKnown ? list.map((p) => (p.id === child.id ? child : p)) : [...list, child]);
  if (child.id === adult) return relock();
  enter(child);
  await freeMoment();
  if (curId() === child.id) await switchTo(adult);
}

// Who watches?

/** Shows the profiles side by side, over the whole screen, until one of them may enter. Back takes the last one. */
async function whoWatches(): Promise<Profile | undefined> {
  const list = profiles();
  // A large family stands in two lines of the same length.
  const many = list.length > 6;
  const layer = new Layer(
    `pf-who ${many ? "many" : ""}`,
    html`<h1>Qui regarde ?</h1>
      <div class="pfs" style="--line:${many ? Math.ceil(list.length / 2) : list.length}">${list.map((p, i) => person(p, i))}</div>
      <p>← → pour choisir · OK pour entrer</p>`,
  );
  const chosen = await ask<Profile>(layer, (end) => {
    const take = async (p = cur()) => void ((await mayEnter(p)) && end(p));
    const menu = layer.zone("list", new Menu($(".pfs", layer.el)!, { dir: "h", ok: (i) => take(list[i]) }));
    layer.onBack = () => {
      void take();
      return true;
    };
    pushLayer(layer);
    menu.i = list.findIndex((p) => p.id === cur().id);
    layer.focus("list");
  });
  // It leaves in its own time, before anything else is drawn.
  await sleep(220);
  return chosen;
}

/**
 * The start of the evening. The profile that was followed last is as locked as any other: whoever switches the
 * television on gives its code, or takes another one.
 */
async function atStart(): Promise<boolean> {
  // No screen stands yet.
  if (!depth()) setBase(new Screen($("#view")!));
  let p: Profile | undefined;
  // A key that closes every window doesn't answer.
  while (!p) p = await whoWatches();
  if (p.id !== curId()) {
    await leave();
    enter(p);
  }
  return true;
}

/** Children leave the profiles as they are. Where there is nobody else, one is to become an adult's again. */
export const mayManage = (): boolean => !kids() || profiles().every((p) => p.kids);

/** Has the user choose who watches. */
export async function pickProfile(start = false): Promise<boolean> {
  const list = profiles();
  if (start && list.length > 1) return atStart();
  const more: ChoiceItem<() => unknown>[] = [];
  if (!start && !kids()) more.push({ l: "Nouveau profil…", icon: "plus", v: newProfile });
  if (!start && mayManage()) more.push({ l: "Gérer les profils…", icon: "users", v: manageProfiles });
  const people = list.map((p) => ({
    ...choiceOf(p),
    d: p.kids ? "Profil enfant" : "",
    v: () => switchTo(p.id),
  }));
  const now = people[list.findIndex((p) => p.id === cur().id)];
  const title = start ? "Qui regarde ?" : "Changer de profil";
  const done = await choose<() => unknown>(title, [...people, ...more], now?.v);
  return !!(await done?.());
}

// The profiles themselves

/** Makes a profile. It is followed at once when the user likes. */
export async function newProfile(): Promise<boolean> {
  const name = named(await input({ label: "Nom du profil" }));
  if (!name) return false;
  const child = await choose("Type de profil", [
    { l: "Adulte", icon: "user", v: false },
    {
      l: "Enfant",
      d: "Contenu adulte et catégories verrouillées toujours cachés, couvre-feu possible",
      icon: "star",
      v: true,
    },
  ]);
  if (child === undefined) return false;
  if (child && !pinSet())
    toast(
      "Conseil : définissez un code PIN (Réglages › Profils et contrôle parental) pour protéger le profil enfant",
      "info",
      7000,
    );
  const list = profiles();
  const p = made(name, child, list.length, gestureAt());
  setProfiles([...list, p], p.id);
  if (await confirm(`Passer sur « ${name} » maintenant ?`, "", "Oui", "Non")) await switchTo(p.id);
  return true;
}

async function rename(p: Profile): Promise<void> {
  const name = named(await input({ label: "Nouveau nom", value: p.name }));
  if (!name) return;
  changeProfile(p, { name });
  greetBy(profiles()[0], p);
}

function toggleLock(p: Profile): void {
  if (!pinSet()) return toast(NO_PIN, "warn");
  changeProfile(p, { lock: !p.lock });
  toast(p.lock ? "Profil déverrouillé" : "Profil verrouillé", "ok");
}

async function remove(p: Profile): Promise<void> {
  const yes = await confirm(
    `Supprimer « ${p.name} » ?`,
    `Ses favoris et reprises sont effacés${isShared() ? ", aussi sur les autres appareils de votre compte" : ""}.`,
    "Supprimer",
    "Annuler",
    true,
  );
  if (yes) dropProfile(p.id);
}

const NO_PIN = "Créez d'abord un code PIN (Réglages › Mode Enfants)";

/** What can be done with one profile. Its code was given. */
async function manage(p: Profile): Promise<void> {
  const { kids: child, lock } = p;
  const acts: ChoiceItem<() => unknown>[] = [
    { l: "Renommer", icon: "edit", v: () => rename(p) },
    { l: "Avatar", d: avatarName(p), icon: "user", v: () => pickAvatar(p.id) },
    {
      l: child ? "Passer en profil adulte" : "Passer en profil enfant",
      icon: "star",
      v: () => changeProfile(p, child ? { kids: false } : { kids: true, lock: false }),
    },
  ];
  if (!child)
    acts.push({
      l: lock ? "Ne plus verrouiller ce profil" : "Verrouiller ce profil (code PIN)",
      d: pinSet() ? "Le code PIN est demandé pour passer sur ce profil" : NO_PIN,
      icon: lock ? "unlock" : "lock",
      v: () => toggleLock(p),
    });
  if (canGo(profiles(), p) && p.id !== "p0" && p.id !== cur().id)
    acts.push({ l: "Supprimer ce profil", icon: "trash", danger: true, v: () => remove(p) });
  await (await choose(p.name, acts, undefined, { own: true }))?.();
}

/** Changes or removes profiles: `one`, or the one that the user chooses. */
export async function manageProfiles(one?: Profile): Promise<void> {
  if (!(await mayDo("profiles"))) return;
  const p =
    one ??
    (await choose(
      "Gérer les profils",
      profiles().map((p) => ({
        ...choiceOf(p),
        d: `${p.kids ? "Enfant" : "Adulte"}${p.id === cur().id ? " · actuel" : ""}`,
        v: p,
      })),
    ));
  if (p) await manage(p);
}
