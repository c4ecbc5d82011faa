/*
 * Builds the rows of the sources table and carries out what is chosen in them. A source's row
 * opens a menu whose entries hold functions, and the chosen one runs once the menu has answered.
 * Those functions change the Source object in place or go through the data module. Results of a
 * reload are worded by the helpers of the form module, and a refused password leads back to the
 * account form.
 */
import { tell } from "../../js/changes";
import { type Cell, summary } from "../../js/lib/account";
import { s, shortDay } from "../../js/lib/locale";
import { type Help, helpFor } from "../../js/lib/refusals";
import { canReload, lostText, sourceId } from "../../js/lib/sources";
import { leavesAll } from "../../js/lib/syncshared";
import type { ItemType, Source, SourceKind } from "../../js/types/catalog";
import { count, dtFr, html } from "../../js/util";
import { signedIn } from "../account";
import { asked, here } from "../calm";
import { C } from "../ctx";
import {
  accountCheck,
  D,
  opt,
  refreshAll,
  refreshSource,
  removeSource,
  S,
  saveNow,
  srcLabel,
  toggleSource,
} from "../data";
import { elsewhere } from "../pages/shared";
import { forAdults } from "../profiles";
import type { Row, Table } from "../settingrows";
import { busy, type ChoiceItem, choose, confirm, info, input, toast } from "../ui";
import { addFlow, reason, sayLoaded, sourceForm } from "./sources";
import { ways } from "./ways";

/** The form of an account, at what a refusal was about. */
export const mend = ({ id, h, u, p, name }: Source, help?: Help): void =>
  sourceForm("xt", { id, h, u, p, name }, help);

/**
 * `stays` is taken before the waiting layer opens, to tell afterwards whether the user is still
 * where he started. If he is, a failure gets a window to read; otherwise a toast that interrupts
 * nothing.
 */
async function refresh(src: Source): Promise<void> {
  const stays = here();
  const wait = busy("Actualisation…");
  try {
    await refreshSource(src, wait.set);
    wait.done();
    sayLoaded([src], "Source actualisée");
  } catch (e) {
    wait.done();
    if (!stays()) return toast(`« ${srcLabel(src)} » indisponible : ${(e as Error).message}`, "err", 6000);
    await info("Actualisation impossible", html`<p>${reason(e)}</p>`);
    // Only Xtream accounts come back to a form, since mend builds that kind alone. It opens after
    // the message was closed, with the password selected.
    if (src.kind === "xt" && helpFor(e) === "password") mend(src, "password");
  }
}

async function toggle(src: Source, label: string): Promise<void> {
  toggleSource(src);
  // Read after toggleSource, which has changed src by then. A source without an `on` value counts
  // as enabled.
  const on = src.on !== false;
  toast(
    on ? `« ${label} » activée` : `« ${label} » désactivée : ses chaînes, films et séries sont masqués`,
    "ok",
  );
  // Items of this source that are already in D.all only need to be shown again. A load follows
  // only when a source was switched on and has none there.
  if (!on || D.all.some((c) => sourceId(c) === src.id)) return;
  const wait = busy("Chargement…");
  try {
    await refreshSource(src, wait.set);
  } catch {
    // The source stays on and is loaded with the next refresh.
  }
  // Stands after the catch so that the waiting layer goes away on failure too.
  wait.done();
}

async function rename(src: Source): Promise<void> {
  const name = await input({ label: "Nom de la source", value: src.name });
  // null means the question was given up. An empty text is an answer and is saved as an empty
  // name.
  if (name === null) return;
  src.name = name.trim();
  saveNow();
  // Comes after the change, because listeners redraw from src.name and would otherwise show the
  // old one.
  tell("sources");
}

/**
 * The warning about all devices needs three things at once: a signed-in user, synced sources, and
 * leavesAll agreeing for this source. Otherwise the text speaks of this application only.
 */
async function remove(src: Source, label: string): Promise<void> {
  const yes = await confirm(
    `Supprimer « ${label} » ?`,
    signedIn() && opt("syncSrcs") && leavesAll(src, S.srcs)
      ? "Ses chaînes, films et séries seront retirés de tous vos appareils. « Désactiver » ne vaut que pour celui-ci."
      : "Ses chaînes, films et séries seront retirés de l'application.",
    "Supprimer",
    "Annuler",
    true,
  );
  if (yes) await removeSource(src);
}

/** What can be done with one source. */
async function sourceMenu(src: Source): Promise<void> {
  const label = srcLabel(src);
  // Each value is a function, so nothing runs while the menu is being built or moved through.
  const items: ChoiceItem<() => unknown>[] = [
    ...(canReload(src) ? [{ l: "Actualiser", icon: "refresh", v: () => refresh(src) }] : []),
    src.on === false
      ? { l: "Activer", icon: "eye", v: () => toggle(src, label) }
      : { l: "Désactiver", icon: "eyeoff", v: () => toggle(src, label) },
    { l: "Renommer", icon: "edit", v: () => rename(src) },
  ];
  // Of the other kinds the address is all there is: who has a new one adds it as a source.
  if (src.kind === "xt")
    items.push({
      l: "Modifier les identifiants",
      icon: "user",
      // mend passes the id along, which makes connect treat the entry as an edit and never as a
      // first account.
      v: () => mend(src),
    });
  items.push({ l: "Supprimer", icon: "trash", danger: true, v: () => remove(src, label) });
  // The inner await gives the chosen function, the outer one waits for its work. A menu left
  // without a choice gives nothing to call.
  await (await choose(label, items, undefined, { own: true }))?.();
}

/** How many items a source has. */
const sizeOf = ({ id }: Source): Record<ItemType, number> =>
  D.counts.get(id) ?? { live: 0, film: 0, serie: 0 };

const row = (title: string, { t, d, cls }: Cell) =>
  html`<p>${title} : <b class="${cls}">${t}</b> <span class="mu">${d}</span></p>`;

/** How every subscription stands, as its provider tells it now. */
export async function accounts(): Promise<void> {
  const on = S.srcs.filter((s) => s.on !== false);
  if (!on.length) return info("Mon abonnement", html`<p>${elsewhere()}</p>`);
  // Promise.all keeps the order of `on`, so checks[i] below belongs to the source at the same
  // index.
  const checks = await asked("Vérification de vos abonnements…", () =>
    Promise.all(on.map((s) => accountCheck(s))),
  );
  // Without an answer there is nothing to show, and no window opens.
  if (!checks) return;
  await info(
    "Mon abonnement",
    html`${on.map((src, i) => {
      const a = summary(src.info, Date.now(), checks[i]);
      const has = sizeOf(src);
      return html`<div class="acct">
        <h3><span translate="no">${srcLabel(src)}</span> · <span class="${a.state.cls}">${a.state.t}</span></h3>
        ${row("Expiration", a.exp)}${row("Connexions", a.conn)}${row("Serveur", a.srv)}
        <p class="mu">${count(has.live)} chaîne${s(has.live)} · ${count(has.film)} film${s(has.film)} · ${count(has.serie)} série${s(has.serie)}</p>
      </div>`;
    })}`,
  );
}

/** Loads every enabled source again. */
async function refreshSources(): Promise<void> {
  const stays = here();
  const wait = busy("Actualisation…");
  // Failures come back as a list of texts, so the sources that did load can still be reported
  // beside them.
  const errors = await refreshAll(wait.set);
  wait.done();
  // Keeps the enabled sources whose last load is no older than their last error: at 2000 with an
  // error at 1000 counts as loaded, at 1000 with an error at 2000 doesn't. Without an error the
  // limit is 0.
  const loaded = S.srcs.filter(({ on, at, err }) => on !== false && at >= (err?.at ?? 0));
  const lost = loaded.map(lostText).filter(Boolean);
  // sayLoaded works out the lost lists itself; `lost` is needed only for the window, where they
  // follow the errors.
  if (!errors.length) sayLoaded(loaded, "Sources actualisées");
  else if (stays()) await info("Actualisation", html`${[...errors, ...lost].map((e) => html`<p>${e}</p>`)}`);
  else toast(errors[0]!, "err", 6000);
  // Runs after failures as well and isn't awaited, so the guide doesn't hold up the end of the
  // refresh.
  void C.loadGuide();
}

const KINDS: Record<SourceKind, string> = { xt: "Xtream", m3u: "M3U", stk: "Portail MAG" };

function sourceRow(src: Source): Row {
  const { kind, info, at } = src;
  const off = src.on === false;
  const { live, film, serie } = sizeOf(src);
  const n = live + film + serie;
  // Facts that don't apply are falsy and filtered out, so the separators stay right. A source with
  // `at` 0 shows no update date, for example "M3U · 0 éléments".
  const facts = [
    KINDS[kind],
    `${count(n)} élément${s(n)}`,
    info?.exp && `expire le ${shortDay(new Date(info.exp))}`,
    off && html`<b>désactivée</b>`,
    at && `mise à jour ${dtFr(at)}`,
  ].filter(Boolean);
  return {
    l: srcLabel(src),
    own: true,
    d: html`${facts.map((fact, i) => html`${i > 0 && " · "}${fact}`)}`,
    icon: off ? "eyeoff" : "tv",
    words: "abonnement : changer, renommer, désactiver, supprimer, mot de passe",
    ok: () => sourceMenu(src),
  };
}

/** The subscriptions, and the ways to add one. */
export const sourceRows = (): Table => (S.srcs.length ? forAdults(rows(), "sources") : rows());

/**
 * Without sources, the two entries that start with S.srcs.length yield 0 in place of a row, and
 * only the ways to add one remain.
 */
const rows = (): Table => [
  ...S.srcs.map(sourceRow),
  S.srcs.length && {
    l: "Mon abonnement",
    d: "Expiration, connexions utilisées, serveur joignable",
    icon: "shield",
    ok: accounts,
  },
  ...ways().map(({ kind, l, d }) => ({
    ...{ l, d, icon: kind === "phone" ? kind : "plus" },
    // addFlow tells the phone window from the forms by this kind.
    ok: () => addFlow(kind),
  })),
  S.srcs.length && {
    l: "Tout actualiser",
    d: "Recharge chaînes, films et séries",
    icon: "refresh",
    ok: refreshSources,
  },
];
