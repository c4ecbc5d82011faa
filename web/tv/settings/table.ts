/*
 * Describes the settings menu as data: a fixed list of sections, and for each a function that
 * builds its rows from the state of the moment. sections() picks those that suit the device; the
 * rows come into being when a section's rows() is called, so texts, counts and conditional rows
 * are as fresh as that call. A row with `k` is tied to the option of that name, one with `ok` runs
 * an action that mostly lives in another module. Conditions are written as `test && row`, which
 * leaves a falsy entry in the table where a row doesn't apply.
 */
import { canUpdate, UPD } from "../../common/care/updates";
import { keyRefused } from "../../common/titles/tmdb";
import { shownName } from "../../js/lib/profile";
import type { ItemType } from "../../js/types/catalog";
import { count, dtFr, s } from "../../js/util";
import { VERSION } from "../../js/version";
import { accountRows, signedIn } from "../account";
import { hiddenCount, hiddenItemCount, manageCats, manageHiddenItems, showAll, TYPES } from "../cats";
import { C } from "../ctx";
import { connLimit, D, epgUrls, lockHook, opt, S, setOpt, shownItems } from "../data";
import { backupRows, deadScan, exportM3U, reportList, selfTest, sessionReport, whereFrom } from "../maint";
import { cur, forAdults, kids, kidsRows, newProfile, parentRows, pickProfile, profiles } from "../profiles";
import { numbers, type Table } from "../settingrows";
import { importList, traktOn } from "../trakt";
import { lookForUpdate, pickMode, updateMode, whatsNew } from "../update";
import {
  clearFavourites,
  clearHistory,
  clearImages,
  guideLinks,
  moreGuides,
  nameIn,
  PROXIES,
  panel,
  proxy,
  subtitleKey,
  tmdbKey,
  traktAccount,
  traktApp,
  UAS,
  userAgent,
} from "./actions";
import { looks } from "./looks";
import { phone } from "./phone";
import { playing } from "./playing";
import { phoneReady } from "./sources";
import { sourceRows } from "./srcmenu";

/**
 * One entry of the settings menu, with what is needed to show it before its rows exist. `l` is the
 * visible label, whereas `id` stays the same whatever the label says.
 */
export interface Section {
  id: string;
  l: string;
  icon: IconName;
  color: string;
  /**
   * A function and not a ready list, since the rows quote options, counts and dates. A table kept
   * from an earlier call goes on showing the old values.
   */
  rows(): Table;
  /** False where the device lacks what it is about. */
  when?(): boolean;
}

// People

function people(): Table {
  // Taken once, for the number and for its plural ending.
  const n = profiles().length;
  return [
    {
      l: `Profil actuel : ${shownName(cur())}`,
      d: `${cur().kids ? "Profil enfant · " : ""}${n} profil${s(n)} · OK pour changer`,
      icon: "user",
      // The arrow drops whatever the row's caller passes, so pickProfile() runs without arguments.
      // newProfile below is handed over as it is and would receive them.
      ok: () => pickProfile(),
    },
    {
      l: "Mon mois",
      d: "Ce que ce profil a regardé ce mois-ci (et le mois dernier)",
      icon: "chart",
      // monthShow is looked up on C when the row is chosen, not when the table is built, so it may
      // be put there later.
      ok: () => C.monthShow(),
    },
    {
      l: "Mon année sur Vyn TV",
      d: "Heures regardées, chaînes, films et séries préférés de ce profil",
      icon: "chart",
      ok: () => C.recapShow(),
    },
    !kids() && {
      l: "Nouveau profil",
      d: "Favoris, listes, reprises et récentes séparés (adulte ou enfant)",
      icon: "plus",
      ok: newProfile,
    },
    ...parentRows(),
  ];
}

// Guide

/** Minutes as hours, with their sign. */
const shift = (minutes: number): string => {
  // Dividing by 6, rounding and dividing by 10 gives hours with one decimal: 90 minutes become 15,
  // then 1.5, shown as "+1.5 h"; -60 become "-1 h". Less than 3 minutes either way comes out as "0
  // h".
  const hours = Math.round(minutes / 6) / 10;
  // A negative number brings its own sign and zero takes none, so a plus is added for positive
  // ones alone.
  return `${hours > 0 ? "+" : ""}${hours} h`;
};

/**
 * Sums up the last comparison of the guide with the provider's programme. An unsure result wins
 * over any offset, which is then not shown. With `sure` true, `off` 60 and `bad` 2, the text ends
 * in "décalage corrigé : +1 h · 2 chaînes recalées"; with `off` and `bad` at 0 it ends in "heures
 * exactes".
 */
function checked(): string {
  const check = opt("epgSync");
  if (!check) return "Automatique après chaque mise à jour du guide · OK pour vérifier maintenant";
  const { at, sure, off, bad } = check;
  const found = !sure
    ? "pas assez de programmes communs"
    : off
      ? `décalage corrigé : ${shift(off)}`
      : "heures exactes";
  return `Vérifié ${dtFr(at)} · ${found}${bad ? ` · ${bad} chaîne${s(bad)} recalée${s(bad)}` : ""}`;
}

/**
 * The choices of epgOffset are hours while shift() takes minutes, hence the factor 60: -2 is
 * passed as -120 and reads "-2 h". The value 0 means automatic, so it has its own wording instead
 * of an offset.
 */
function guide(): Table {
  // Already in minutes, unlike epgOffset. It appears in brackets after "Automatique", and the
  // brackets go when it is 0.
  const auto = opt("epgAuto");
  return [
    {
      l: "Mettre à jour le guide",
      d: S.elast ? `Dernière mise à jour : ${dtFr(S.elast)}` : "Jamais chargé",
      icon: "refresh",
      ok: () => C.loadGuide(true),
    },
    {
      l: "Guides XMLTV supplémentaires (plusieurs liens séparés par un espace)",
      d: guideLinks() || (epgUrls().length ? "Aucun (le guide du compte Xtream est utilisé)" : "Aucun"),
      icon: "link",
      adv: true,
      ok: moreGuides,
    },
    {
      l: "Synchroniser le guide avec mon fournisseur",
      d: checked(),
      icon: "refresh",
      ok: () => C.syncGuide(true),
    },
    {
      k: "epgOffset",
      l: "Décalage horaire du guide",
      icon: "clock",
      of: numbers("epgOffset", [0, -3, -2, -1, 1, 2, 3], (n) =>
        n
          ? { l: shift(n * 60), d: "Choisi à la main", now: `${shift(n * 60)} (choisi à la main)` }
          : {
              l: "Automatique (recommandé)",
              d: "Vérifié avec le programme de votre fournisseur",
              now: `Automatique${auto ? ` (${shift(auto)})` : ""}`,
            },
      ),
    },
  ];
}

// What is listed, and what is kept

const EVERY = Object.keys(TYPES) as ItemType[];
/**
 * The plural nouns that the category rows carry in `words`, beside a label that uses the wording
 * of TYPES. The Record type makes the compiler ask for an entry here when an ItemType is added.
 */
const THINGS: Record<ItemType, string> = { live: "chaînes", film: "films", serie: "séries" };

/**
 * Says how many categories of a type are hidden. With 3 hidden out of 40 it gives "3 masquées sur
 * 40 · OK pour gérer"; with none hidden it gives the total and invites to hide some.
 */
function categories(type: ItemType): string {
  const hidden = hiddenCount(type);
  const all = D.groupsAll[type].length;
  return hidden
    ? `${hidden} masquée${s(hidden)} sur ${all} · OK pour gérer`
    : `${all} catégorie${s(all)}, aucune masquée · OK pour en masquer`;
}

/**
 * Several rows come and go with the state: the adult switch goes once a PIN is set, the row that
 * shows everything again needs a hidden category, the Trakt import needs a connected account, and
 * the TMDB key passes through forAdults(). Positions in the table are therefore not stable.
 */
function content(): Table {
  // Counts what shownItems() returns for the favourites and not the length of S.fav, so the number
  // in the row that empties them can be smaller than the stored list.
  const favs = shownItems(S.fav).length;
  const hidden = hiddenItemCount();
  return [
    // With a PIN, the lock decides.
    !lockHook.pin() && {
      k: "tvAdult",
      l: "Afficher les catégories adultes",
      icon: "lock",
      d: "Masquées par défaut",
    },
    ...EVERY.map((type) => ({
      l: `Catégories – ${TYPES[type]}`,
      d: categories(type),
      icon: "layers",
      words: THINGS[type],
      // `type` belongs to this turn of map(), so each of these rows opens the categories of its
      // own kind.
      ok: () => manageCats(type),
    })),
    EVERY.some(hiddenCount) && {
      l: "Réafficher toutes les catégories masquées",
      icon: "eye",
      // Acts on all kinds together, although a single hidden category in one of them is enough to
      // make the row appear.
      ok: () => showAll(EVERY),
    },
    {
      l: "Éléments masqués",
      d: hidden
        ? `${hidden} chaîne${s(hidden)}, film${s(hidden)} ou série${s(hidden)} masqué${s(hidden)} · OK pour réafficher`
        : "Aucun · pour masquer : OK maintenu sur une chaîne, un film ou une série",
      icon: "eyeoff",
      ok: manageHiddenItems,
    },
    {
      l: "Trakt : application (Client ID et Secret)",
      d: opt("traktId") ? "Renseignée" : "Gratuite : trakt.tv › Settings › Your API Apps",
      icon: "user",
      adv: true,
      ok: traktApp,
    },
    {
      l: "Compte Trakt",
      d: traktOn() ? "Connecté · vos films et épisodes vus y sont ajoutés" : "Non connecté",
      icon: "link",
      ok: traktAccount,
    },
    traktOn() && {
      l: "Importer ma liste « à voir » de Trakt",
      d: "Dans « À voir plus tard » (aussi automatiquement)",
      icon: "list",
      adv: true,
      ok: () => importList(true),
    },
    {
      l: "Clé API OpenSubtitles (facultative)",
      d: opt("osKey")
        ? "Enregistrée · « Sous-titres en ligne » dans le lecteur"
        : "Aucune · clé gratuite sur opensubtitles.com",
      icon: "subs",
      adv: true,
      ok: subtitleKey,
    },
    // The ages of titles are known by it.
    ...forAdults([
      {
        l: "Clé API TMDB (facultative)",
        d: keyRefused()
          ? "Refusée par TMDB : vérifiez-la"
          : S.tmdb
            ? "Enregistrée · résumés et affiches de TMDB en priorité"
            : "Aucune · les résumés viennent d'iTunes, Wikipédia et TVMaze",
        icon: "film",
        adv: true,
        ok: tmdbKey,
      },
    ]),
    {
      l: "Vider les favoris",
      d: `${count(favs)} favori${s(favs)}`,
      icon: "trash",
      ok: clearFavourites,
    },
    { l: "Effacer l'historique et les reprises", icon: "trash", ok: clearHistory },
  ];
}

// Device

function network(): Table {
  // Read at each call, as the device's bridge is absent in a plain browser. There `appx?.cfgSet`
  // is undefined, and the rows for User-Agent, proxy and export drop out instead of offering what
  // can't be done.
  const { appx } = globalThis;
  // Both are names of choices. What the user typed himself is stored apart, in uaCustom and
  // proxyHost.
  const [ua, mode] = [opt("ua"), opt("proxyMode")];
  // Adds the user's own value when the choice is "custom" and something was typed. For any other
  // choice the callers pass an empty `text`, so a value left over from an earlier custom choice
  // isn't shown as if it were in use.
  const named = (text: string, own: string) => (text && own ? ` · ${own}` : "");
  return [
    appx?.cfgSet && {
      l: "Identification auprès du fournisseur (User-Agent)",
      d: `${nameIn(UAS, ua)}${named(ua === "custom" ? ua : "", opt("uaCustom"))} · à changer si le fournisseur refuse la connexion`,
      icon: "vcard",
      adv: true,
      ok: userAgent,
    },
    appx?.cfgSet && {
      l: "Proxy",
      d: `${nameIn(PROXIES, mode)}${named(mode === "custom" ? mode : "", opt("proxyHost"))}`,
      icon: "globe",
      adv: true,
      ok: proxy,
    },
    {
      k: "maxConn",
      l: "Connexions simultanées autorisées",
      d: `${opt("maxConn") || `Automatique (${connLimit() || "inconnue"})`} · aperçu, multi-écran et enregistrements en tiennent compte`,
      icon: "zap",
      adv: true,
      of: numbers("maxConn", [0, 1, 2, 3, 4, 5], (n) =>
        n ? { l: `${n} connexion${s(n)}` } : { l: "Automatique", d: "Celle annoncée par votre fournisseur" },
      ),
    },
    appx?.saveText && {
      l: "Exporter en M3U",
      d: "Favoris ou toutes les chaînes, dans Téléchargements/Vyn TV",
      icon: "list",
      adv: true,
      ok: exportM3U,
    },
    {
      l: "Repérer les chaînes mortes",
      d: "Teste vos favoris ou toutes les chaînes et masque celles qui ne répondent plus",
      icon: "pulse",
      ok: deadScan,
    },
    {
      l: "Rapport de santé",
      d: "Boîtier, réseau, sources, chaînes en panne, fluidité… avec des conseils simples",
      icon: "pulse",
      ok: selfTest,
    },
  ];
}

/**
 * Spread into application() where canUpdate() allows it, so these rows have no section of their
 * own.
 */
function updates(): Table {
  const [at, skipped] = [opt("updAt"), opt("updSkip")];
  // Before a first result `last` may be missing; the empty object then leaves `latest` undefined
  // and its part of the text away.
  const { latest } = UPD.last ?? {};
  const mode = updateMode();
  return [
    {
      l: "Rechercher une mise à jour",
      d: `Dernière vérification : ${at ? dtFr(at) : "jamais"}${latest ? ` · dernière version : ${latest}` : ""}`,
      icon: "refresh",
      ok: () => lookForUpdate(),
    },
    {
      k: "updBeta",
      l: "Canal bêta",
      d: "Recevoir aussi les versions d'essai, avant tout le monde",
      icon: "download",
      adv: true,
    },
    { l: `Mises à jour : ${mode.l}`, d: mode.d, icon: "download", ok: pickMode },
    skipped && {
      l: `Ne plus ignorer la version ${skipped}`,
      icon: "eye",
      // An empty string means that no version is skipped, so this row is missing from the next
      // table that is built. `void` discards the result of setOpt(), and the handler returns
      // nothing.
      ok: () => void setOpt("updSkip", ""),
    },
  ];
}

/**
 * Puts together what the device says of itself, the help with problems, the backups and the
 * updates. Outside Android env() isn't there: version and model are undefined, and filter(Boolean)
 * leaves an empty description instead of "undefined".
 */
function application(): Table {
  // The list of reports may not exist yet, which counts as none. The number decides the label, the
  // description and the icon of the row together.
  const waiting = S.reports?.length ?? 0;
  const { appx, android } = globalThis;
  const { version, model } = android?.env() ?? {};
  return [
    { l: "Vyn TV", d: [version && `Version ${version}`, model].filter(Boolean).join(" · "), icon: "info" },
    {
      l: "Nouveautés de cette version",
      d: `Ce qui a changé dans la ${VERSION}`,
      icon: "sparkles",
      ok: whatsNew,
    },
    {
      l: "D'où vient le problème ?",
      d: "Abonnement, réseau ou boîtier : la réponse en clair",
      icon: "shield",
      ok: whereFrom,
    },
    {
      l: "Rapport de santé",
      d: "Boîtier, réseau, sources, chaînes en panne, fluidité… avec des conseils",
      icon: "pulse",
      ok: selfTest,
    },
    {
      l: `Rapports${waiting ? ` (${waiting})` : ""}`,
      d: waiting
        ? "Fermeture inattendue ou coupures répétées · OK pour voir, envoyer ou supprimer"
        : "Aucun · rangés ici sans vous déranger, effacés seuls après 3 démarrages",
      icon: waiting ? "warn" : "check",
      ok: reportList,
    },
    {
      k: "telemetry",
      l: "Envoyer des diagnostics à Vyn TV PANEL",
      d: opt("panelUrl")
        ? "Appareil, connexion, lecture, coupures et plantages, pour résoudre les problèmes à distance (jamais vos identifiants)"
        : "Rien n'est envoyé tant qu'aucune adresse n'est réglée",
      icon: "pulse",
    },
    {
      l: "Adresse de Vyn TV PANEL",
      d: opt("panelUrl") || "Aucune : rien n'est envoyé",
      icon: "globe",
      adv: true,
      ok: panel,
    },
    {
      l: "Signaler un problème",
      d: signedIn()
        ? "Rapport envoyé tout seul sur votre PC et votre téléphone (compte Google) · aussi lisible par QR code"
        : "Rapport lisible par QR code",
      icon: "warn",
      ok: sessionReport,
    },
    ...backupRows(),
    ...(canUpdate() ? updates() : []),
    appx?.imgClear && { l: "Vider le cache des images", icon: "trash", ok: clearImages },
    { l: "Recharger l'interface", icon: "refresh", ok: () => location.reload() },
  ];
}

/**
 * The order here is the order in which sections() returns them. The row functions are stored and
 * not called, so loading this module builds no table.
 */
const SECTIONS: readonly Section[] = [
  { id: "src", l: "Sources", icon: "db", color: "#4d9bff", rows: sourceRows },
  { id: "kids", l: "Mode Enfants", icon: "star", color: "#ffc83d", rows: kidsRows },
  {
    ...{ id: "acct", l: "Compte Google", icon: "user", color: "#3ecf8e", rows: accountRows },
    // The `!!` matters: sections() removes a section when `when` gives exactly false. A bare
    // undefined from a missing gsync would count like a section without a condition, and it would
    // stay.
    when: () => !!globalThis.gsync,
  },
  { id: "par", l: "Profils et contrôle parental", icon: "shield", color: "#ff5d5d", rows: people },
  { id: "look", l: "Apparence", icon: "palette", color: "#a77bff", rows: looks },
  // An unseen sign tells it from the button, which is another word in English.
  { id: "play", l: "Lecture\u2060", icon: "play", color: "#ff8a3d", rows: playing },
  { id: "epg", l: "Guide TV", icon: "cal", color: "#22d3ee", rows: guide },
  { id: "view", l: "Contenu", icon: "eye", color: "#ff5fa2", rows: content },
  { id: "net", l: "Réseau", icon: "globe", color: "#4dd0e1", rows: network },
  { id: "phone", l: "Téléphone", icon: "phone", color: "#7cd67c", rows: phone, when: phoneReady },
  { id: "about", l: "Application", icon: "info", color: "#c0c6d4", rows: application },
];

/** The sections that this device can have, in their order. */
export const sections = (): Section[] => SECTIONS.filter((s) => s.when?.() !== false);
