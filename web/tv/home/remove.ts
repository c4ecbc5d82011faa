import { among } from "../../common/home/offer";
import { isShared } from "../../common/people/account";
import { epPlace } from "../../js/lib/fiche";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { type ContinueEntry, nameOf, S } from "../data";
import { pickMany } from "../pick";
import { forgetHist, forgetTitles } from "../sync";
import { choose, toast } from "../ui";

/* Taking things out of the home, on every device of the account. */

/** What can be taken out: titles that were begun, and channels watched lately. */
interface Kind<T> {
  title: string;
  /** What becomes of it. */
  about(): string;
  nameOf(item: T): string;
  sub?(item: T): string;
  forget(items: readonly T[]): void;
  /** Said instead when some of them stay where they are. */
  stay?(items: readonly T[]): string | false;
}

/** Its season and number, when they are known. */
export const episode = ({ ep }: ContinueEntry): string => epPlace(ep);

export const BEGUN: Kind<ContinueEntry> = {
  title: "Reprendre",
  about: () => `La reprise est oubliée${isShared() ? " (aussi sur vos autres appareils)" : ""}`,
  nameOf: ({ c }) => nameOf(c),
  sub: episode,
  forget: (items) => forgetTitles(items.map(({ c }) => c)),
};

const isOf = (channels: readonly CatalogItem[]): ((id: ItemId) => boolean) =>
  among(channels.map((c) => c.id));

export const WATCHED: Kind<CatalogItem> = {
  title: "Regardées récemment",
  about: () => `La chaîne quitte les récentes${isShared() ? " (aussi sur vos autres appareils)" : ""}`,
  nameOf,
  forget: (items) => forgetHist((S.tvh ?? []).filter(isOf(items))),
  stay: (items) => S.fav.some(isOf(items)) && "Vos chaînes favorites restent à l'accueil",
};

function remove<T>(kind: Kind<T>, items: readonly T[]): void {
  kind.forget(items);
  const stay = kind.stay?.(items);
  if (stay) return toast(stay, "info");
  const [first] = items;
  const what = items.length > 1 ? `${items.length} éléments retirés` : `« ${kind.nameOf(first!)} » retiré`;
  toast(`${what} de l'accueil`, "ok");
}

async function removeSome<T>(kind: Kind<T>, all: readonly T[], first: T): Promise<void> {
  const at = all.indexOf(first);
  const ticked = await pickMany({
    title: `Retirer de l'accueil – ${kind.title}`,
    text: `OK sur un élément : le cocher ou le décocher.${isShared() ? " Les éléments retirés disparaissent aussi de vos autres appareils." : ""}`,
    icon: "trash",
    items: all,
    label: kind.nameOf,
    own: true,
    sub: kind.sub,
    selected: [at],
    at,
    okLabel: "Retirer",
    least: "Cochez d'abord les éléments à retirer",
    on: "À retirer",
  });
  if (ticked)
    remove(
      kind,
      all.filter((_, i) => ticked.has(i)),
    );
}

/** The menu of a card that can be taken out, alone or with others of its row. `more`: its own menu. */
export async function removeMenu<T>(
  kind: Kind<T>,
  item: T,
  all: readonly T[],
  more: () => unknown,
): Promise<void> {
  const act = await choose<() => unknown>(
    kind.nameOf(item),
    [
      { l: "Retirer de l'accueil", d: kind.about(), icon: "x", danger: true, v: () => remove(kind, [item]) },
      {
        l: "Retirer plusieurs…",
        d: "Cocher les éléments à retirer, ou tout sélectionner",
        icon: "check",
        v: () => removeSome(kind, all, item),
      },
      { l: "Plus d'options…", icon: "more", v: more },
    ],
    undefined,
    { own: true },
  );
  await act?.();
}
