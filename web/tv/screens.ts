import { breathe } from "../js/pacing";
import type { Change } from "../js/types/changes";
import { loadOnce } from "../js/util";
import { accountStart } from "./account";
import { follow } from "./followed";
import { Home } from "./home";
import type { Page } from "./pages/base";
import { Live } from "./pages/live";
import { prepareLogos } from "./pages/logos";
import { recOk } from "./rec";
import type { TipId } from "./tips";

/** A main screen, as the rail, the keys and the start-up know it. */
export interface ScreenRecord {
  id: string;
  label: string;
  icon: IconName;
  /** Builds it, the first time that it is shown. What is heavy is loaded only then. */
  make(): Page | Promise<Page>;
  /** What makes it old. The screen in front is then drawn again, any other when it is next shown. */
  old: readonly Change[];
  /** False where the device lacks what it needs. */
  when?(): boolean;
  /** A child needs the parental PIN, and no start goes back to it. */
  pin?: true;
  /** Drawn before it is asked for, in a quiet moment after the start. */
  ahead?: true;
  /** Told to who enters it for the first time. */
  tip?: TipId;
  /** It shows what is on: drawn anew each time that it is shown. */
  lively?: true;
  /** Runs after the first picture, once the whole catalogue is there. Heavy work waits for `calm`. */
  start?(): unknown;
}

/** A module that was read: building its screen is another piece of work. */
async function ready<M>(module: Promise<M>): Promise<M> {
  const found = await module;
  await breathe();
  return found;
}

/** What every list of items shows. */
const ITEMS: readonly Change[] = ["catalogue", "profile", "fav", "history", "look"];

/** Films and series are one class, loaded with the first of them. */
const vod = loadOnce(() => import("./pages/vod"));
const titles = (id: "film" | "serie", label: string, icon: IconName): ScreenRecord => ({
  id,
  label,
  icon,
  make: async () => new (await ready(vod())).Vod(id),
  old: [...ITEMS, "view"],
  ahead: true,
  tip: "vod",
});

/**
 * The screens in the order of the rail, which is: search, home, live, film, serie, guide, fav, rec, account, profiles,
 * settings. A new one is a row here, and brings its style sheet itself.
 */
const SCREENS: readonly ScreenRecord[] = [
  {
    id: "search",
    label: "Rechercher",
    icon: "search",
    make: async () => new (await ready(import("./pages/search"))).Search(),
    old: [...ITEMS, "guide"],
    ahead: true,
  },
  {
    id: "home",
    label: "Accueil",
    icon: "home",
    make: () => new Home(),
    old: [...ITEMS, "lists", "home", "guide", "sources"],
    lively: true,
    start: follow,
  },
  {
    id: "live",
    label: "Direct",
    icon: "tv",
    make: () => new Live(),
    old: [...ITEMS, "guide", "recording"],
    ahead: true,
    tip: "live",
    start: prepareLogos,
  },
  titles("film", "Films", "film"),
  titles("serie", "Séries", "series"),
  {
    id: "guide",
    label: "Guide TV",
    icon: "cal",
    make: async () => new (await ready(import("./pages/guide"))).GuidePage(),
    old: [...ITEMS, "guide"],
    ahead: true,
    lively: true,
  },
  {
    id: "fav",
    label: "Favoris",
    icon: "star",
    make: async () => new (await ready(import("./pages/favs"))).Favs(),
    old: [...ITEMS, "lists", "guide"],
    ahead: true,
    lively: true,
  },
  {
    id: "rec",
    label: "Enregistrements",
    icon: "rec",
    make: async () => new (await ready(import("./pages/recs"))).Recs(),
    old: ["catalogue", "recorder"],
    when: recOk,
  },
  {
    id: "account",
    label: "Compte",
    icon: "user",
    make: async () => new (await ready(import("./pages/account"))).AccountPage(),
    old: ["account", "profile", "home"],
    when: () => !!globalThis.gsync,
    start: accountStart,
    lively: true,
  },
  {
    id: "profiles",
    label: "Profils",
    icon: "users",
    make: async () => new (await ready(import("./pages/profiles"))).Profiles(),
    old: ["profile", "home"],
    lively: true,
  },
  {
    id: "settings",
    label: "Réglages",
    icon: "gear",
    make: async () => new (await ready(import("./settings/screen"))).Settings(),
    old: ["catalogue", "sources", "profile", "guide", "fav", "account", "reports"],
    ahead: true,
    pin: true,
  },
];

/** Those that this device can have. */
export const screens = (): ScreenRecord[] => SCREENS.filter((s) => s.when?.() !== false);
