import { tell } from "../changes";
import { dupSig, dupSources, srcAddr } from "../lib/dupsrc";
import { forget, mergeSteps, srcLabel } from "../lib/sources";
import { inSlices, inTurns } from "../slices";
import { boot, newSrcId, opt, S, save, saveCh, setOpt, whenFull } from "../store";
import type { CatalogItem, ItemId, ItemType, Source } from "../types/catalog";
import type { SharedHooks } from "../types/ctx";
import { ask, toast } from "../ui";
import { indexAhead } from "./catalog";
import { provider } from "./ctx";
import { favAll } from "./favs";
import { epgLogos } from "./guide/keep";
import { setCatalogue, st } from "./state";

const idOf = (c: CatalogItem): string => c.s || "a";
const message = (e: unknown): string => (e instanceof Error ? e.message : String(e));

export function loadSrc(source: Source): Promise<void> {
  if (source.kind === "xt") return provider.loadXtream(source);
  return source.kind === "stk" ? provider.loadStalker(source) : provider.loadM3U(source);
}

// The catalogue

/** Puts a source's new items in the place of the old ones. False when the source was removed meanwhile. */
export async function mergeSource(source: Source, list: CatalogItem[]): Promise<boolean> {
  if (boot.partial) await whenFull();
  while (S.srcs.includes(source)) {
    const before = S.ch;
    const names = S.grenK;
    const deleted = new Set(st.tr.map((c) => c.id));
    const fresh = deleted.size ? list.filter((c) => !deleted.has(c.id)) : list;
    const items = await inTurns(mergeSteps(before, fresh, source.id, Date.now()));
    const byId = new Map<ItemId, CatalogItem>();
    await inSlices(items, (c) => byId.set(c.id, c));
    const index = await indexAhead(items);
    // Those without one come with a logo at once.
    if (index) await epgLogos(index).catch(console.error);
    // Something was deleted, restored or renamed while this went on: it would be undone.
    if (S.ch !== before || S.grenK !== names || !S.srcs.includes(source)) continue;

    st.selG.clear();
    st.selC.clear();
    st.grp = "*";
    setCatalogue(items, byId);
    saveCh();
    save();
    return true;
  }
  return false;
}

export async function removeSource(source: Source): Promise<void> {
  if (boot.partial) await whenFull();
  if (!S.srcs.includes(source)) return;
  S.srcs = S.srcs.filter((other) => other !== source);
  S.srcGone = forget(S.srcGone, source);
  if (source.h && S.eu) {
    const guide = `${source.h}/xmltv.php`;
    const links = S.eu.split(/[\s,;]+/).filter((link) => link && !link.startsWith(guide));
    S.eu = links.join("\n");
  }
  setCatalogue(S.ch.filter((c) => idOf(c) !== source.id));
  tell("sources");
  saveCh();
  save();
}

/** How many items of each type every source has. */
export function srcCounts(): Map<string, Record<ItemType, number>> {
  const counts = new Map<string, Record<ItemType, number>>();
  for (const c of S.ch) {
    const id = idOf(c);
    let n = counts.get(id);
    if (!n) counts.set(id, (n = { live: 0, film: 0, serie: 0 }));
    n[c.type ?? "live"]++;
  }
  return counts;
}

// The same account twice

/** Asks what to do about accounts that were added more than once. */
export async function checkDupSources(): Promise<void> {
  for (const group of dupSources(S.srcs)) {
    const sig = dupSig(group);
    if (opt("dupOk").includes(sig)) continue;
    if (boot.partial) await whenFull();
    const liked = favAll();
    const favourites = new Map<string, number>();
    for (const c of S.ch) if (liked.has(c.id)) favourites.set(idOf(c), (favourites.get(idOf(c)) ?? 0) + 1);
    const score = (s: Source) => (favourites.get(s.id) ?? 0) * 1e13 + s.at;
    const best = group.reduce((a, b) => (score(b) > score(a) ? b : a));
    const keep = srcAddr(best);
    const one = await ask({
      title: "Abonnement ajouté deux fois",
      msg: `Le même abonnement est présent ${group.length} fois : ${group.map(srcAddr).join(", ")}.
Cela double les téléchargements et peut occuper la connexion de l'abonnement.

Garder seulement ${keep} (vos favoris sont conservés) ? Les autres sont désactivées, pas supprimées.`,
      ok: `Garder ${keep}`,
      cancel: "Garder les deux",
    });
    if (one) {
      for (const s of group) if (s !== best) s.on = false;
      tell("catalogue");
      toast("Doublon désactivé (Sources)", "ok");
    } else void setOpt("dupOk", [...opt("dupOk"), sig]);
    save();
  }
}

// The account's other devices

export const sharedHooks: SharedHooks = {
  async addSrc(fields, secret) {
    const id = S.srcs.some((s) => s.id === "a") ? newSrcId() : "a";
    const source: Source = { name: "", ...fields, ...(secret && { p: secret }), id, at: 0, on: true };
    S.srcs.push(source);
    save();
    try {
      await loadSrc(source);
    } catch (e) {
      if (opt("syncMsgs"))
        toast(
          `« ${srcLabel(source)} » ajoutée depuis votre compte, mais indisponible : ${message(e)}`,
          "warn",
        );
    }
  },
  removeSrc: removeSource,
  async updateSrc(source, fields, secret) {
    Object.assign(source, fields, secret && { p: secret });
    save();
    // The next refresh tells why it failed.
    await loadSrc(source).catch(() => {});
  },
};

/** Says why a list couldn't be loaded, and what may help. */
export function fail(el: Element, error: unknown): void {
  el.textContent = `Échec : ${message(error)}. Le serveur bloque peut-être l'application : téléchargez le fichier et importez-le.`;
}
