/*
 * Takes orders from a remote panel through a table of named commands, each answered with a French
 * sentence, and hands out device facts, the current title, viewing and player events. Everything
 * hangs on initTelem, which stores the getter for what plays before it passes the callbacks to
 * startTelem; functions that read that getter must not run earlier. Reloading the page or the
 * lists is put off while a video plays. The readers of the settings serve both ways: they check
 * what comes in and filter what is told.
 */
import {
  called,
  deviceOf,
  messageOf,
  putOff,
  restartSoon,
  runCommand,
  startTelem,
} from "../common/care/makerpanel";
import { tel, telemEv } from "../common/care/telemetryqueue";
import { tellPlayer } from "../common/playing/hostplayer";
import { hear } from "../js/changes";
import { isLive } from "../js/lib/itemrules";
import { journalLines } from "../js/lib/journal";
import { redact } from "../js/lib/redact";
import type { OptionKey } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import type { PlayerEvent } from "../js/types/playback";
import type { DeviceTold, NowPlaying, Watching } from "../js/types/telemetry";
import { html } from "../js/util";
import { VERSION } from "../js/version";
import { C } from "./ctx";
import { D, lockHook, nameOf, nowOf, opt, refreshAll, setOpt, srcLabel, srcOf, titleOf } from "./data";
import type { Playing } from "./main/state";
import { reportText } from "./maint";
import { info as layer, toast, whenIdle } from "./ui";
import { lookForUpdate } from "./update";

/* What a television tells the maker's panel, and what the panel may have it do. */

let playing: () => Playing | null;
const isPlaying = (): boolean => !!playing();

// What may be set from afar

interface Setting {
  /** The value as it is stored; nothing for one that isn't allowed. */
  read(v: unknown): unknown;
  /** Behind the parental code, as in the settings. */
  code?: true;
  /** Applied by loading the page again. */
  reload?: true;
}

/**
 * Compares strictly and returns the entry itself, so the text "true" is refused where the list
 * holds the boolean. A listed false comes back as false, which callers must tell from undefined.
 */
const among =
  (...values: (string | boolean)[]) =>
  (v: unknown) =>
    values.find((x) => x === v);
/**
 * Takes numbers and numeric text, and returns the number: "90" gives 90. The empty text is turned
 * away because Number("") is 0, which is in the lists.
 */
const number =
  (...values: number[]) =>
  (v: unknown) =>
    values.find((x) => (typeof v === "string" || typeof v === "number") && v !== "" && x === Number(v));
const clock = (v: unknown) =>
  typeof v === "string" && /^(?:[01]\d|2[0-3]):[0-5]\d$/.test(v) ? v : undefined;

const SETTINGS = {
  tvSize: { read: among("xs", "s", "m", "l", "xl"), reload: true },
  prefQuality: { read: among("best", "fhd", "hd") },
  zapFast: { read: among("off", "auto", "on") },
  tvAnim: { read: among("auto", "lite"), reload: true },
  kidsMin: { read: number(0, 30, 60, 90, 120, 180), code: true },
  kidsAge: { read: number(0, 6, 10, 12, 16), code: true },
  curfew: { read: among(true, false), code: true },
  curfewFrom: { read: clock, code: true },
  curfewTo: { read: clock, code: true },
  imgRelay: { read: among("on", "off") },
} satisfies { [K in OptionKey]?: Setting };

type Key = keyof typeof SETTINGS;
const KEYS = Object.keys(SETTINGS) as Key[];

async function set(arg: unknown): Promise<string> {
  const { k, v } = (arg ?? {}) as { k?: unknown; v?: unknown };
  // Looked up in the list of own keys rather than in the object, so that an inherited name such as
  // __proto__ finds no setting.
  const key = KEYS.find((known) => known === k);
  const { read, code, reload }: Setting = key ? SETTINGS[key] : { read: () => undefined };
  const value = read(v);
  // Whoever has closed the lock here decides, not who asks from afar.
  const shut = code && lockHook.pin() && lockHook.active();
  // Compared with undefined, as 0 and false are values that may be stored.
  if (!key || value === undefined || shut) return "réglage refusé";
  await setOpt(key, value as never);
  if (key === "imgRelay") await globalThis.appx?.cfgSet?.({ imgRelay: value === "on" }).catch(() => {});
  toast("Réglage modifié à distance", "ok", 4000);
  const restart = () => location.reload();
  if (reload && putOff(isPlaying, restart)) return `${key} = ${value} (appliqué à la fin de la vidéo)`;
  // The panel hears of it first.
  if (reload) setTimeout(restart, 3000);
  return `${key} = ${value}`;
}

// What the panel may ask

const channelNamed = (query: string): CatalogItem | undefined =>
  D.full.find((c) => c.id === query) ??
  D.live.find((c) => nameOf(c) === query) ??
  called(D.live, nameOf, query);

async function reloadLists(): Promise<string> {
  const errors = await refreshAll();
  void C.loadGuide();
  return errors.length ? `listes rechargées, erreurs : ${errors.join(" ; ")}` : "listes et guide rechargés";
}

const stop = (): void => globalThis.android?.stop();

const COMMANDS: Readonly<Record<string, (arg: unknown) => string | Promise<string>>> = {
  async report() {
    telemEv("report", { title: "Rapport demandé depuis le panel", text: await reportText() });
    return "rapport envoyé";
  },
  async update() {
    const r = await lookForUpdate(true);
    if (!r?.ok) return "vérification impossible";
    return r.newer ? `version ${r.latest} proposée sur la TV` : `déjà à jour (${r.current})`;
  },
  clearcache: () =>
    putOff(isPlaying, reloadLists) ? "sera fait à la fin de la vidéo en cours" : reloadLists(),
  set,
  stop() {
    if (!isPlaying()) return "aucune vidéo en cours";
    stop();
    return "vidéo arrêtée";
  },
  async play(arg) {
    const query = String(arg ?? "").trim();
    if (!query) return "chaîne non indiquée";
    // Waits for the full load first, as the search goes through D.full and D.live.
    if (D.quick) await D.loadFull?.();
    const c = channelNamed(query);
    if (!c || !isLive(c)) return `chaîne introuvable : ${query}`;
    // The items of the channel's category are the list to zap through; a channel whose category
    // isn't found gets a list of itself alone.
    const group = D.groups.live.find(({ name }) => name === c.group);
    // The parental code and a child's limits still have their say.
    C.playLive(c, group?.items ?? [c]);
    return `lecture : ${nameOf(c)}`;
  },
  restart: () => restartSoon(() => isPlaying() && stop()),
  msg(arg) {
    const msg = messageOf(arg);
    if (isPlaying()) tellPlayer({ note: true, long: true, msg: `💬 ${msg}` });
    else void layer("Message de Vyn TV", html`<p>${msg}</p>`);
    return "message affiché";
  },
};

// What is told

let email = "";
let emailAt = 0;

/** The account's e-mail, as it was known last. */
function google(): string {
  // Asks at most every half hour and doesn't wait: the first call returns the empty text, a later
  // one the answer. The time is set before asking, so calls in between don't ask again, and after
  // a failure the old e-mail stays until the next half hour is over.
  if (Date.now() - emailAt > 30 * 60_000) {
    emailAt = Date.now();
    globalThis.gsync
      ?.status?.()
      .then((account) => {
        email = (account.signedIn && account.email) || "";
      })
      .catch(() => {});
  }
  return email;
}

function info(): DeviceTold {
  const told = deviceOf(globalThis.android?.env() ?? {}, google(), D.all.length);
  // Stored values go through the same readers: one outside its list is told as undefined, not as
  // it stands.
  const cfg = Object.fromEntries(KEYS.map((k) => [k, SETTINGS[k].read(opt(k))]));
  return { ...told, info: { ...told.info, cfg } };
}

function now(): NowPlaying | null {
  const p = playing();
  if (!p) return null;
  const { kind, c } = p;
  const live = kind === "live";
  // The logo's address is redacted before it is cut to 300 characters; cut first, it could end in
  // the middle of a secret that redact then misses.
  return {
    logo: redact(c.logo).slice(0, 300),
    kind,
    title: live ? nowOf(c)?.t || nameOf(c) : titleOf(c),
    ch: live ? nameOf(c) : "",
    state: "play",
    kbps: globalThis.__vynPlState?.kbps ?? 0,
  };
}

function described(p: Playing): Watching {
  const { c } = p;
  if (p.kind === "live") {
    const source = srcOf(c);
    return { kind: "live", title: nameOf(c), ch: nameOf(c), src: source ? srcLabel(source) : "" };
  }
  if (p.kind === "replay") return { kind: "rec", title: `${nameOf(c)} – ${p.p.t}` };
  if (p.kind !== "ep") return { kind: "film", title: titleOf(c) };
  // Without a matching season or episode the title stands alone; with them it ends like "– S1 E2".
  const ep = p.info.seasons[p.si]?.eps[p.ei];
  return { kind: "ep", title: titleOf(c) + (ep ? ` – S${ep.s} E${ep.n}` : "") };
}

function watch(p: Playing | null): void {
  if (!p) return tel()?.watchEnd();
  // Starts the player's figures afresh, so that now() tells 0 kbps until a new rate is written
  // there.
  globalThis.__vynPlState = { at: Date.now() };
  tel()?.watchStart(described(p));
}

function onPlayer(event: PlayerEvent): void {
  const told = tel();
  if (!told) return;
  if (event.t === "cut") {
    if (event.why === "restart") told.restart("relance au direct");
    else told.cut(event.why ?? "");
  } else if (event.t === "dead") {
    // A channel that the catalogue doesn't have is told by its id.
    const c = D.byId.get(event.id);
    const source = c && srcOf(c);
    told.ev("dead", { ch: c ? nameOf(c) : event.id, src: source ? srcLabel(source) : "" });
  } else if (event.t === "perf") {
    if ((event.k === "zap" || event.k === "vod") && event.ms > 0) told.ev("zap", { ms: event.ms });
  } else if (event.t === "q") told.qual(event);
}

/** Starts telling, once the first screen is shown. `current` says what plays. */
export function initTelem(current: () => Playing | null): void {
  playing = current;
  startTelem({
    kind: "tv",
    ver: globalThis.android?.env().version ?? VERSION,
    harmless: /abort|réseau|network|fetch/i,
    idle: () => whenIdle(2500),
    info,
    net: async () => (await globalThis.appx?.netInfo?.()) ?? null,
    now,
    logs: async (since) => journalLines((await globalThis.appx?.logRead?.()) ?? "", since),
    onCmd: (cmd, arg) => runCommand(COMMANDS, cmd, arg),
  });
  globalThis.__telemPl = onPlayer;
  // Back on screen, the viewing starts again with what plays now, since hiding the page ended it.
  hear(["playing", "shown"], () => watch(playing()));
  hear("hidden", () => watch(null));
}
