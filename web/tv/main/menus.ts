import { canStartOver } from "../../js/lib/itemrules";
import { inLater, toggleLater } from "../../js/lib/later";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { hm, menuHead } from "../cards";
import { C } from "../ctx";
import {
  D,
  epgCandidates,
  epgMapOf,
  favs,
  groupLabel,
  isFav,
  liveUrls,
  nameOf,
  nowOf,
  opt,
  S,
  save,
  setEpgMap,
  setOpt,
  titleOf,
  toggleFav,
} from "../data";
import { listMenu } from "../lists";
import { type ChoiceItem, choose, input, toast } from "../ui";
import { favMove, renameItem } from "./items";

declare module "../ctx" {
  interface TvCtx {
    /** What can be done with a channel, or with a film or series. `after` runs when the item looks different now. */
    liveMenu(c: CatalogItem, after?: () => void): Promise<void>;
    vodMenu(c: CatalogItem, after?: () => void): Promise<void>;

    /* Entries of features that may be missing. */
    catMenu?(type: string, category: { id: string; name: string; items: CatalogItem[] }): void;
    hideItem?(c: CatalogItem): unknown;
    /** Programmes of one channel. */
    guide?(c: CatalogItem): void;
    /** Tells the user when a followed programme starts. */
    sportTick?(): void;
    recToggle?(c: CatalogItem, askLength: boolean): Promise<unknown>;
    recPlan?(c: CatalogItem): void;
    inMulti?(id: string): boolean;
    multiCount?(): number;
    multiToggle?(c: CatalogItem): unknown;
    multiOpen?(): void;
    multiClear?(): void;
    inQueue?(id: string): boolean;
    queueToggle?(c: CatalogItem): void;
  }
}

/** A choice and what it does. */
type Entry = ChoiceItem<() => unknown>;

const kept = (entries: readonly (Entry | false | null | undefined | "")[]): Entry[] =>
  entries.filter((e): e is Entry => !!e);

function favourite(c: CatalogItem, after?: () => void): Entry {
  return {
    l: isFav(c.id) ? "Retirer des favoris" : "Ajouter aux favoris",
    icon: "star",
    v: () => {
      toast(toggleFav(c.id) ? "Ajouté aux favoris" : "Retiré des favoris", "ok");
      after?.();
      C.changedSoon?.();
    },
  };
}

const lists = (c: CatalogItem, after?: () => void): Entry => ({
  l: "Mes listes…",
  d: "Ajouter à une liste ou en créer une",
  icon: "list",
  v: async () => {
    await listMenu(c);
    after?.();
  },
});

const rename = (c: CatalogItem, after?: () => void): Entry => ({
  l: "Renommer…",
  d: Object.hasOwn(S.ren, c.id) ? `Nom d'origine : ${c.name}` : "Sur tous vos appareils",
  icon: "edit",
  v: async () => {
    await renameItem(c);
    after?.();
  },
});

const hide = (c: CatalogItem, l: string, after?: () => void): Entry | undefined =>
  C.hideItem && {
    l,
    d: "Sur tous vos appareils · réversible",
    icon: "eyeoff",
    v: async () => {
      await C.hideItem?.(c);
      after?.();
    },
  };

const external = (url: string): Entry | undefined => {
  const { ext } = globalThis;
  // A portal's reference means nothing to another player.
  if (!ext || url.startsWith("stalker:")) return;
  return {
    l: "Ouvrir dans un autre lecteur",
    icon: "ext",
    v: async () => {
      try {
        if (!(await ext(url))) return toast("Aucun autre lecteur installé (VLC, MX Player…)", "warn");
        // Two players would need two connections.
        C.previewStop(true);
      } catch {
        toast("Ce flux ne peut pas s'ouvrir dans un autre lecteur", "warn");
      }
    },
  };
};

function follow({ t }: Programme): Entry {
  const followed = opt("progFav");
  const on = followed.includes(t);
  return {
    l: on ? `Ne plus suivre « ${t} »` : `Suivre « ${t} »`,
    d: "Prévenu à chaque diffusion, sur toutes vos chaînes",
    icon: "bell",
    v: () => {
      const others = followed.filter((title) => title !== t);
      setOpt("progFav", on ? others : [t, ...others].slice(0, 30));
      C.syncSoon?.(1500);
      toast(
        on ? `Vous ne suivez plus « ${t} »` : `Vous serez prévenu à chaque diffusion de « ${t} »`,
        "ok",
        4000,
      );
    },
  };
}

async function version(c: CatalogItem, others: readonly CatalogItem[]): Promise<void> {
  const chosen = await choose(
    `Version de « ${nameOf(c)} »`,
    [c, ...others].map((v) => ({
      l: v.name,
      d: groupLabel(v.group),
      icon: v === c ? "check" : "play",
      v,
    })),
  );
  if (chosen) C.playLive(chosen, [chosen]);
}

/** Ties a channel to a channel of the guide by hand. */
async function associate(c: CatalogItem): Promise<void> {
  if (!Object.keys(D.E).length) return toast("Chargez d'abord le guide (Réglages › Guide TV)", "warn");
  const text = (await input({ label: "Nom de la chaîne dans le guide", value: nameOf(c) }))?.trim();
  if (!text) return;
  const found = epgCandidates(text);
  if (!found.length) return toast(`Aucune chaîne du guide ne correspond à « ${text} »`, "warn");
  const linked = epgMapOf(c);
  const items: ChoiceItem<string>[] = found.map(({ key, label, now }) => ({
    l: label,
    d: now,
    icon: key === linked ? "check" : "cal",
    v: key,
  }));
  if (linked) items.push({ l: "Retirer l'association", icon: "x", v: "" });
  const key = await choose(`Guide pour « ${nameOf(c)} »`, items);
  if (key === undefined) return;
  const complete = setEpgMap(c, key);
  toast(key ? "Programme associé" : "Association retirée", "ok");
  C.changed();
  void complete.then(() => C.changedSoon?.());
}

function recorder(c: CatalogItem): Entry[] {
  const { recToggle, recPlan } = C;
  if (!recToggle) return [];
  const on = globalThis.__andRecOn?.(c.id);
  return kept([
    {
      l: on ? "Arrêter l'enregistrement" : "Enregistrer maintenant",
      icon: on ? "stop" : "rec",
      v: async () => {
        await recToggle(c, true);
        C.changed();
      },
    },
    recPlan && {
      l: "Programmer un enregistrement",
      d: "jour, heure et durée",
      icon: "clock",
      v: () => recPlan(c),
    },
  ]);
}

function multiview(c: CatalogItem): Entry[] {
  if (!C.multiToggle) return [];
  const n = C.multiCount?.() ?? 0;
  return kept([
    {
      l: C.inMulti?.(c.id) ? "Retirer du multi-écran" : "Ajouter au multi-écran",
      d: "2 à 4 chaînes en même temps",
      icon: "layout",
      v: () => C.multiToggle?.(c),
    },
    n > 1 && { l: `Ouvrir le multi-écran (${n})`, icon: "grid", v: () => C.multiOpen?.() },
    n > 1 && { l: "Vider le multi-écran", icon: "x", v: () => C.multiClear?.() },
  ]);
}

async function liveMenu(c: CatalogItem, after?: () => void): Promise<void> {
  const p = nowOf(c);
  const others = c._dups ?? [];
  const entries = kept([
    { l: "Regarder", icon: "play", v: () => C.playLive(c, [c]) },
    C.sportTick && p?.t && follow(p),
    canStartOver(c, p) && {
      l: "Regarder depuis le début",
      d: `${p.t} · commencé à ${hm(p.s)}`,
      icon: "rewind",
      v: () => C.playReplay(c, p),
    },
    others.length > 0 && {
      l: `Choisir la version (${others.length + 1})`,
      d: "HD, FHD, 4K ou autre abonnement",
      icon: "layers",
      v: () => version(c, others),
    },
    favourite(c, after),
    isFav(c.id) &&
      favs("live").length > 1 && {
        l: "Déplacer dans mes favoris…",
        d: "Changer l'ordre des chaînes favorites",
        icon: "sort",
        v: async () => {
          await favMove(c);
          after?.();
        },
      },
    lists(c, after),
    C.guide && {
      l: c.arch ? "Programme TV et replay" : "Programme TV de la chaîne",
      d: c.arch ? "Revoir les émissions des derniers jours" : "",
      icon: "cal",
      v: () => C.guide?.(c),
    },
    {
      l: "Associer au guide…",
      d: epgMapOf(c) ? "Association choisie à la main" : "Si le programme affiché est absent ou faux",
      icon: "link",
      v: () => associate(c),
    },
    ...recorder(c),
    external(liveUrls(c)[0]),
    ...multiview(c),
    rename(c, after),
    hide(c, "Masquer cette chaîne", after),
  ]);
  await (await choose(nameOf(c), entries))?.();
}

async function vodMenu(c: CatalogItem, after?: () => void): Promise<void> {
  const later = inLater(S, c.id);
  const { head, sub } = menuHead(c);
  const entries = kept([
    { l: "Voir la fiche", icon: "info", v: () => C.details(c) },
    favourite(c, after),
    lists(c, after),
    {
      l: later ? "Retirer de « À voir plus tard »" : "À voir plus tard",
      d: "Liste synchronisée sur tous vos appareils",
      icon: "clock",
      v: () => {
        const added = toggleLater(S, c.id);
        save();
        toast(added ? "Ajouté à « À voir plus tard »" : "Retiré de « À voir plus tard »", "ok");
        C.changed();
        after?.();
      },
    },
    C.queueToggle && {
      l: C.inQueue?.(c.id) ? "Retirer de « Ma soirée »" : "Ajouter à « Ma soirée »",
      d: "Films à enchaîner ce soir",
      icon: "list",
      v: () => {
        C.queueToggle?.(c);
        after?.();
      },
    },
    c.type !== "serie" && external(c.url ?? ""),
    rename(c, after),
    hide(c, c.type === "serie" ? "Masquer cette série" : "Masquer ce film", after),
  ]);
  await (await choose(titleOf(c), entries, undefined, { head, sub }))?.();
}

export function installMenus(): void {
  Object.assign(C, { liveMenu, vodMenu });
}
