import { hear } from "../../js/changes";
import { opt, S, setOpts } from "../../js/store";
import type { Profile } from "../../js/types/state";
import { passTrakt } from "../account/trakt";
import { passLikes } from "../titles/recs";

/*
 * Another device has removed the profile that is used here. Whoever uses it hears of it, and keeps it until he changes
 * to another one: then he is asked whether it stays, as a new one.
 */

export const KEEP = {
  title: ({ name }: Profile) => `Garder le profil « ${name} » ?`,
  text: "Il a été supprimé sur un autre appareil. Si vous le gardez, il devient un nouveau profil, avec ses favoris et son historique.",
  no: "Supprimer",
  yes: "Garder",
};

/** Has it said once, when it is known. `removed` is the profile in use, when it was. */
export function hearRemoved(removed: () => Profile | undefined, say: (text: string) => void): void {
  let said = "";
  hear("profile", () => {
    const p = removed();
    const what = p ? `${p.id} ${p.del}` : "";
    if (p && what !== said)
      say(
        `Le profil « ${p.name} » a été supprimé sur un autre appareil. Vous pourrez le garder quand vous changerez de profil.`,
      );
    said = what;
  });
}

/** Leaves to a profile what this device notes of another one by its id, apart from its records. */
export function passOn(from: string, to: string): void {
  const renamed = <T>(map: Readonly<Record<string, T>>): Record<string, T> =>
    Object.fromEntries(Object.entries(map).map(([id, v]) => [id === from ? to : id, v]));
  if (S.recap) S.recap = renamed(S.recap);
  // A child has no other day of television by that.
  const st = Object.entries(opt("st")).map(([day, minutes]) => [day, renamed(minutes)]);
  const stBonus = Object.entries(opt("stBonus")).map(([k, n]) => [
    k.slice(10) === from ? k.slice(0, 10) + to : k,
    n,
  ]);
  void setOpts({ st: Object.fromEntries(st), stBonus: Object.fromEntries(stBonus) });
  passLikes(from, to);
  passTrakt(from, to);
}
