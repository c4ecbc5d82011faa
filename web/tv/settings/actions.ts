/*
 * Carries out the settings that take a dialog: it asks, stops without a change when the viewer
 * leaves, keeps the answer and mostly says so in a toast. Options go through `put`, `setOpt` or
 * `setOpts`; what lives in `S` is assigned and then written by `saveNow`. Where the host has a
 * part in it, success is told only after its answer. What other devices should learn is followed
 * by a call to sync.
 */
import { isShared } from "../../common/people/account";
import { tell } from "../../js/changes";
import { typedLinks } from "../../js/lib/epg";
import { maskUrl } from "../../js/lib/redact";
import { SNAP_KEY } from "../../js/lib/snapshot";
import { gestureAt, type Options, setOpts } from "../../js/store";
import type { SeriesMarks } from "../../js/types/series";
import { html } from "../../js/util";
import { C } from "../ctx";
import { epgUrls, opt, S, saveNow, setOpt } from "../data";
import { put } from "../settingrows";
import { syncForgetAll } from "../sync";
import { connect, disconnect, traktOn } from "../trakt";
import { agreed, type ChoiceItem, choose, confirm, type InputOptions, input, toast } from "../ui";

/* What OK does where there is more to it than another value. */

/** What the user typed, without the spaces around it; nothing when he left. */
async function typed(o: InputOptions): Promise<string | undefined> {
  // Undefined and "" are different answers: the first means that he left, the second that he
  // emptied the field. Most callers take "" as a wish to remove the value, so they compare with
  // undefined.
  return (await input(o))?.trim();
}

/** Asks before something of the viewer goes for good. */
const sure = (what: string, yes: string) =>
  confirm(what, isShared() ? "Ils disparaissent aussi de vos autres appareils." : "", yes, "Annuler", true);

// Playing

export async function followTeams(): Promise<void> {
  const text = await typed({
    label: "Vos équipes, séparées par des virgules",
    value: opt("sportTeams").join(", "),
    hint: "Ex. : Anderlecht, PSG, Belgique",
  });
  if (text === undefined) return;
  const names = text
    .split(",")
    .map((team) => team.trim())
    .filter(Boolean);
  // Two letters stand in too many titles.
  const teams = names.filter((team) => team.length > 2).slice(0, 12);
  // "PSG, OM" keeps PSG and drops OM without a word; "OM" alone gets this warning and leaves the
  // old list as it was. An empty field passes, and switches the alerts off with an empty list.
  if (names.length && !teams.length)
    return toast("Écrivez les noms d'équipes en entier : trois lettres au moins", "warn", 6000);
  put("sportTeams", teams);
  toast(
    teams.length ? "Vous serez prévenu quand un de leurs matchs commence" : "Alertes sport désactivées",
    "ok",
  );
}

/** The posters on the system's own screensaver, which is chosen in its settings. */
export async function systemSaver(): Promise<void> {
  C.pushSaver?.();
  const read = await agreed(
    "Économiseur d'écran",
    html`<p>Dans les réglages d'Android qui vont s'ouvrir, choisissez <b>« Vyn TV – affiches »</b> comme économiseur d'écran.</p>
      <p class="mu">Quand la TV reste inactive, vos affiches de films et de séries défilent en fondu, avec l'heure.</p>`,
    "Ouvrir les réglages",
  );
  // Where the host has no such method the chain ends before `catch`, and nothing happens.
  if (read) await globalThis.appx?.saverSettings?.().catch(() => {});
}

// Guide

/** The guides' addresses, without what opens an account. */
export const guideLinks = (): string => typedLinks(S.eu).map(maskUrl).join(" ");

export async function moreGuides(): Promise<void> {
  const label = "Liens des guides XMLTV, séparés par un espace (vide pour aucun)";
  // The field holds the whole addresses, unlike `guideLinks`: what comes back from it is stored as
  // it stands, and a masked address would replace the real one.
  const links = await typed({ label, type: "url", value: typedLinks(S.eu).join(" ") });
  if (links === undefined) return;
  S.eu = links;
  saveNow();
  // Those of the accounts take the place of one that is gone.
  if (epgUrls().length) void C.loadGuide(true);
}

// What was kept

export async function clearFavourites(): Promise<void> {
  if (!(await sure("Vider les favoris ?", "Vider"))) return;
  const [added, removed] = [opt("gFavAt"), opt("gFavDel")];
  // One time is taken for all of them, from every moment at which these favourites are known to
  // have been added or removed.
  const now = gestureAt(...S.fav.flatMap((id) => [added[id], removed[id]]));
  // This must come before `S.fav` is emptied, as it is built from it. With favourites c0 and c3
  // and an older removal of c9, the result holds all three: c9 with its old time, the others with
  // `now`.
  void setOpt("gFavDel", { ...removed, ...Object.fromEntries(S.fav.map((id) => [id, now])) });
  S.fav = [];
  saveNow();
  // Screens that list "fav" among what makes them old are drawn again.
  tell("fav");
  C.syncSoon?.(2000);
}

export async function clearHistory(): Promise<void> {
  if (!(await sure("Effacer l'historique et les reprises ?", "Effacer"))) return;
  S.sp = {} satisfies SeriesMarks;
  // The moment of clearing is kept as an option, beside the emptied marks.
  void setOpt("tvhAt", Date.now());
  syncForgetAll();
  saveNow();
  // The next start would show what was begun.
  localStorage.removeItem(SNAP_KEY);
  toast("Historique vidé", "ok");
  C.syncNow?.();
}

// Keys to other services

/** The user's own key to a service. It is never shown in a row. */
async function key(name: string, now: string, keep: (key: string) => void, gone: string): Promise<void> {
  const text = await typed({ label: `Clé API ${name} (vide pour aucune)`, type: "password", value: now });
  if (text === undefined) return;
  // `keep` knows where the key belongs: an option for OpenSubtitles, a field of `S` for TMDB. An
  // empty text is kept as well, which removes the key, and `gone` is then said.
  keep(text);
  saveNow();
  C.syncSoon?.(1500);
  toast(
    text ? `Clé ${name} enregistrée${isShared() ? " (aussi sur vos autres appareils)" : ""}` : gone,
    "ok",
  );
}

/** The user's own application at Trakt. */
export async function traktApp(): Promise<void> {
  const id = await typed({ label: "Trakt : Client ID", value: opt("traktId") });
  if (id === undefined) return;
  const secret = { label: "Trakt : Client Secret", type: "password", value: opt("traktSecret") } as const;
  const traktSecret = await typed(secret);
  if (traktSecret === undefined) return;
  // Both are kept together, after the second answer: who leaves at the secret still has the old
  // pair.
  void setOpts({ traktId: id, traktSecret });
  saveNow();
}

export async function traktAccount(): Promise<void> {
  if (!traktOn()) return connect();
  const text = "Déconnecter votre compte Trakt de cette TV ?";
  if (await confirm("Trakt", text, "Déconnecter", "Annuler", true)) disconnect();
}

export const subtitleKey = (): Promise<void> =>
  key("OpenSubtitles", opt("osKey"), (v) => void setOpt("osKey", v), "Clé retirée");

/**
 * The key is only assigned here; `saveNow` in `key` writes it.
 */
export const tmdbKey = (): Promise<void> => key("TMDB", S.tmdb, (v) => void (S.tmdb = v), "Clé TMDB retirée");

// Network

/** Says whether the host took what it has to do with. */
async function tellHost(values: Partial<Options>, done: string): Promise<void> {
  // `setOpts` gives a reason when the values were refused and nothing otherwise, so it has to be
  // awaited before success is told.
  const why = await setOpts(values);
  if (why) toast(`Échec : ${why}`, "err", 6000);
  else toast(done, "ok");
}

/**
 * `as const` keeps each value as a literal, and `satisfies` has the compiler check it against the
 * option. The default stands first because `nameIn` falls back to it.
 */
export const UAS = [
  { v: "chrome", l: "Navigateur (par défaut)" },
  { v: "vlc", l: "VLC" },
  { v: "kodi", l: "Kodi" },
  { v: "smarters", l: "IPTV Smarters" },
  { v: "okhttp", l: "Application Android (okhttp)" },
  { v: "custom", l: "Personnalisé…" },
] as const satisfies readonly ChoiceItem<Options["ua"]>[];

export const PROXIES = [
  { v: "system", l: "Celui du système" },
  { v: "direct", l: "Aucun (connexion directe)" },
  { v: "custom", l: "Proxy personnalisé…" },
] as const satisfies readonly ChoiceItem<Options["proxyMode"]>[];

/**
 * "vlc" gives "VLC"; a value that the table lacks gives the name of its first row. The table must
 * therefore not be empty.
 */
export const nameIn = (table: readonly ChoiceItem[], v: unknown): string =>
  (table.find((c) => c.v === v) ?? table[0]!).l;

/** As whom this television asks providers. */
export async function userAgent(): Promise<void> {
  const ua = await choose<Options["ua"]>("User-Agent", UAS, opt("ua"));
  if (!ua) return;
  const more: Partial<Options> = {};
  if (ua === "custom") {
    const text = await typed({ label: "User-Agent personnalisé", value: opt("uaCustom") });
    if (text === undefined) return;
    Object.assign(more, { uaCustom: text });
  }
  // The choice and its text go to the host in one call. Who leaves the text field has changed
  // nothing, not even the choice.
  await tellHost({ ...more, ua }, "Appliqué aux prochaines connexions");
}

export async function proxy(): Promise<void> {
  const proxyMode = await choose<Options["proxyMode"]>("Proxy", PROXIES, opt("proxyMode"));
  if (!proxyMode) return;
  const more: Partial<Options> = {};
  if (proxyMode === "custom") {
    const text = await typed({
      label: "Adresse du proxy (http://hôte:port ou socks5://hôte:port)",
      type: "url",
      value: opt("proxyHost"),
    });
    // An empty address stops here too, since a custom proxy needs one. `userAgent` differs: it
    // keeps an empty text.
    if (!text) return;
    Object.assign(more, { proxyHost: text });
  }
  await tellHost({ ...more, proxyMode }, "Proxy appliqué");
}

// Application

/** Where diagnostics go, and the key that is asked for there. */
export async function panel(): Promise<void> {
  const label = "Adresse de Vyn TV PANEL (vide pour aucune)";
  const panelUrl = await typed({ label, type: "url", value: opt("panelUrl") });
  if (panelUrl === undefined) return;
  // Without an address no key is asked for, and the old one is emptied along with it. Leaving at
  // the key keeps both as they were.
  const panelKey = panelUrl
    ? await typed({ label: "Clé de Vyn TV PANEL", type: "password", value: opt("panelKey") })
    : "";
  if (panelKey !== undefined) void setOpts({ panelUrl, panelKey });
}

export async function clearImages(): Promise<void> {
  try {
    // A host without `imgClear` throws here as well, so that case is told as a failure too.
    // `imgAt` is set only once the clearing is done.
    await globalThis.appx!.imgClear!();
    void setOpt("imgAt", Date.now());
    toast("Cache des images vidé", "ok");
  } catch (e) {
    toast(`Échec : ${(e as Error).message}`, "err", 6000);
  }
}
