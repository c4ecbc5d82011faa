import * as Account from "../account";
import { dupSig, dupSources, srcAddr } from "../lib/dupsrc";
import { maybeBlocked } from "../lib/refusals";
import { forget, srcLabel } from "../lib/sources";
import { breathe, inSlices, nextPicture } from "../slices";
import { place } from "../sources";
import * as SrcUi from "../srcui";
import { boot, newSrcId, opt, S, save, saveCh, setOpt, srcOf, whenFull } from "../store";
import type { CatalogItem, ItemId, ItemType, Source } from "../types/catalog";
import { ask, toast } from "../ui";
import { ctx, provide } from "./ctx";
import { installLoaders } from "./loaders";
import { installRefresh } from "./refresh";
import { chChanged, setCatalogue, st, touch, tType } from "./state";

declare module "./ctx" {
  interface Core {
    loadSrc(source: Source): Promise<void>;
    /** Puts a source's new items in the place of the old ones. False when the source was removed meanwhile. */
    mergeSource(source: Source, list: CatalogItem[]): Promise<boolean>;
    /** Asks what to do about accounts that were added more than once. */
    checkDupSources(): Promise<void>;
  }
}

const idOf = (c: CatalogItem): string => c.s || "a";
const message = (e: unknown): string => (e instanceof Error ? e.message : String(e));

function loadSrc(source: Source): Promise<void> {
  if (source.kind === "xt") return ctx.loadXtream(source);
  return source.kind === "stk" ? ctx.loadStalker(source) : ctx.loadM3U(source);
}

// The catalogue

async function mergeSource(source: Source, list: CatalogItem[]): Promise<boolean> {
  let byId = new Map<ItemId, CatalogItem>();
  const placed = await place(source, list, {
    whole: whenFull,
    get trash() {
      return st.tr;
    },
    set trash(items) {
      st.tr = items;
    },
    async ready(items) {
      const names = S.grenK;
      byId = new Map();
      await inSlices(items, (c) => byId.set(c.id, c));
      await ctx.indexAhead(items);
      return S.grenK === names;
    },
    accept: () => S.srcs.includes(source),
    put: (items) => setCatalogue(items, byId),
  });
  if (!placed) return false;
  stayPut();
  await changed();
  return true;
}

/** Leaves the user where he is, with what he has ticked, as far as it is still there. */
function stayPut(): void {
  const { types } = ctx.ensureIdx();
  const isThere = (group: string) => !!types.get(group)?.has(tType());
  for (const id of st.selC) if (!st.byId.has(id)) st.selC.delete(id);
  for (const group of st.selG) if (!isThere(group)) st.selG.delete(group);
  if (st.tab !== "fav" && !/^[*@]/.test(st.grp) && !isThere(st.grp)) st.grp = "*";
}

/** What follows every change of the catalogue's items. */
async function changed(): Promise<void> {
  saveCh();
  save();
  // Drawing a long catalogue at once would stop the page: its parts are made ready in turns of their own.
  await ctx.epgLogos().catch(console.error);
  for (const step of [ctx.groups, ctx.list, ctx.warmRows, ctx.renderGroups, ctx.render]) {
    await (step === ctx.render ? nextPicture() : breathe());
    // On its own: a view that fails doesn't make it a failed load.
    queueMicrotask(step);
  }
  await breathe();
}

async function removeSource(source: Source): Promise<void> {
  if (boot.partial) await whenFull();
  if (!S.srcs.includes(source)) return;
  S.srcs = S.srcs.filter((other) => other !== source);
  S.ch = S.ch.filter((c) => idOf(c) !== source.id);
  S.srcGone = forget(S.srcGone, source);
  ctx.srcUp(source);
  if (source.h && S.eu) {
    const guide = `${source.h}/xmltv.php`;
    const links = S.eu.split(/[\s,;]+/).filter((link) => link && !link.startsWith(guide));
    S.eu = links.join("\n");
  }
  chChanged();
  touch();
  stayPut();
  await changed();
}

async function srcToggled(source: Source): Promise<void> {
  const redraw = () => {
    chChanged();
    touch();
    ctx.render();
  };
  redraw();
  void ctx.epgLogos();
  ctx.Sync?.soon(2500);
  const label = `« ${srcLabel(source)} »`;
  if (source.on === false)
    return toast(`${label} désactivée : ses chaînes, films et séries sont masqués`, "ok");
  toast(`${label} activée : ses chaînes, films et séries sont de retour`, "ok");
  if (boot.partial) await whenFull();
  if (S.ch.some((c) => idOf(c) === source.id)) return;
  await ctx.refreshSource(false, source);
  redraw();
}

function srcCounts(): Map<string, Record<ItemType, number>> {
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

async function checkDupSources(): Promise<void> {
  for (const group of dupSources(S.srcs)) {
    const sig = dupSig(group);
    if (opt("dupOk").includes(sig)) continue;
    if (boot.partial) await whenFull();
    const liked = ctx.favAll();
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
      chChanged();
      touch();
      ctx.render();
      toast("Doublon désactivé (Sources)", "ok");
    } else void setOpt("dupOk", [...opt("dupOk"), sig]);
    save();
  }
}

// The account's other devices

const sharedHooks: typeof ctx.sharedHooks = {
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

provide({
  loadSrc,
  mergeSource,
  removeSource,
  srcToggled,
  srcCounts,
  srcLabel,
  checkDupSources,
  sharedHooks,
  xtOf(c) {
    const source = srcOf(c);
    return source?.kind === "xt" ? source : undefined;
  },
  xid: (c) => String(c.x ?? /^(?:[^:]*:)?x(\d+)$/.exec(c.id)?.[1] ?? ""),
  fail(el, error) {
    const advice = " Le serveur bloque peut-être l'application : téléchargez le fichier et importez-le.";
    el.textContent = `Échec : ${message(error)}.${maybeBlocked(error) ? advice : ""}`;
  },
  openSrc: SrcUi.openSrc,
  renderSrcs: SrcUi.renderSrcs,
  importFile: SrcUi.importFile,
  account: () => void Account.open(),
});

/** Everything about sources: their dialogs, the way to portal channels, and what loads them again by itself. */
export function installSources(): void {
  SrcUi.init(ctx);
  Account.init(ctx);
  installLoaders();
  installRefresh();
}
