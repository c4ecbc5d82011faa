/*
 * Tells the maker's panel about this device and carries out what the panel asks. `start` keeps the
 * shell, reads the system facts on a PC, then hands `startTelem` the callbacks for device,
 * network, playback, logs and commands. Separately, change events lead to `watch`, which turns
 * playback into start and end notes on the telemetry queue. `shown` is the common source for
 * playback: the live state, the watch notes and the commands all ask it, so the page's player and
 * the host's count alike. The commands use `shell`, so `start` must set it before any of them can
 * run.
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
import { nowOf } from "../common/guide/programmes";
import { catalogue } from "./catalogue";
import { hear } from "./changes";
import { cloud } from "./devices";
import type { Shell } from "./diagnosis";
import { isLive } from "./lib/itemrules";
import { isSep } from "./lib/names";
import { redact } from "./lib/redact";
import { srcLabel } from "./lib/sources";
import { getLog } from "./player";
import { playing } from "./playing";
import { reportText } from "./report";
import { S, srcOf } from "./store";
import type { CatalogItem } from "./types/catalog";
import type { DeviceTold, NetTold, NowPlaying } from "./types/telemetry";
import { ask, toast } from "./ui";
import { VERSION } from "./version";

/* What a PC, a phone or a tablet tells the maker's panel, and what the panel may have it do. */

let shell: Shell;

// What is told

let system: Awaited<ReturnType<NonNullable<NonNullable<typeof appx>["sysInfo"]>>> | undefined;

/**
 * Without an Android host the facts come from `system`, and stay empty or fall back on the
 * browser's when it is undefined. Memory is turned from bytes into whole gibibytes, so 17179869184
 * gives "16 Go", while 0 gives an empty text. Screen sides are CSS pixels times the pixel ratio:
 * 1536 at 1.25 is told as 1920.
 */
function info(): DeviceTold {
  const google = cloud.email();
  const { android } = globalThis;
  if (android) return deviceOf(android.env(), google, S.ch.length);
  const { brand = "", model = "", host = "", os = "", ram = 0, cpu = "", gpu = "" } = system ?? {};
  const pixels = (side: number) => Math.round(side * devicePixelRatio);
  return {
    brand,
    model: model || host,
    os: os || navigator.platform,
    google,
    info: {
      mem: ram ? `${Math.round(ram / 2 ** 30)} Go` : "",
      cpu,
      gpu,
      screen: `${pixels(screen.width)}×${pixels(screen.height)}`,
      lists: S.ch.length,
    },
  };
}

const KINDS: Record<string, NetTold["type"]> = { ethernet: "eth", wifi: "wifi", cellular: "cell" };

/**
 * The host's own answer comes first. Otherwise the browser's connection is read, whose downlink is
 * in megabits per second: 2.5 becomes 2500. A missing speed becomes 0, an unlisted type "other",
 * and a browser without this interface gives null.
 */
async function net(): Promise<NetTold | null> {
  const told = await globalThis.appx?.netInfo?.();
  if (told) return told;
  const { connection } = navigator as { connection?: { type?: string; downlink?: number } };
  if (!connection) return null;
  return {
    type: KINDS[connection.type ?? ""] ?? "other",
    down: Math.round((connection.downlink ?? 0) * 1000),
  };
}

/** What plays, in the page or in the host's own player. */
const shown = (): CatalogItem | null => (globalThis.__andPlaying || playing.player.item ? playing.cur : null);

/**
 * For a channel, the title is the current programme, or the channel's name when the guide has
 * none. The logo is redacted before it is cut to 300 characters, so that redaction sees the whole
 * address.
 */
function now(): NowPlaying | null {
  const c = shown();
  if (!c) return null;
  const live = isLive(c);
  const name = catalogue.name(c);
  return {
    logo: redact(c.logo).slice(0, 300),
    kind: live ? "live" : c.group === "Série" ? "ep" : "film",
    title: (live && nowOf(c)?.t) || name,
    ch: live ? name : "",
    kbps: (globalThis.__andPlaying ? globalThis.__vynPlState?.kbps : playing.player.kbps()) ?? 0,
  };
}

let watched: CatalogItem | null = null;

/** Notes what is watched, when that is another title than before, or nothing. */
function watch(c: CatalogItem | null): void {
  // Change events also come while the same title goes on. Comparing ids keeps them from starting
  // it again, and two absences count as equal too.
  if (c?.id === watched?.id) return;
  watched = c;
  if (!c) return tel()?.watchEnd();
  const source = srcOf(c);
  const live = isLive(c);
  const title = catalogue.name(c);
  tel()?.watchStart({
    kind: live ? "live" : playing.epCtx ? "ep" : "film",
    title,
    ch: live ? title : "",
    src: source ? srcLabel(source) : "",
  });
}

// What the panel may ask

/** The channel that a name means, among those that the one who watches may see. */
function channelNamed(query: string): CatalogItem | undefined {
  // A locked exact match isn't returned: the search goes on among the channels that pass the
  // filter below.
  const exact = catalogue.get(query);
  if (exact && !catalogue.hiddenByLock(exact)) return exact;
  const live = catalogue
    .list("live")
    .filter((c) => !isSep(c) && catalogue.visible(c) && !catalogue.hiddenByLock(c));
  return called(live, catalogue.name, query);
}

/**
 * Each failure is swallowed by itself, so the guide is still refreshed when the sources can't be.
 */
async function refreshAll(): Promise<void> {
  await shell.refreshSource().catch(() => {});
  await shell.refreshEPG("sync").catch(() => {});
}

function stop(): void {
  if (globalThis.__andPlaying) globalThis.android?.stop();
  else shell.stopPlayer();
}

const isPlaying = (): boolean => !!shown();

/**
 * Each handler returns the sentence that tells how the command went. Arguments are of unknown
 * type, so the handlers that take one convert or check it first.
 */
const COMMANDS: Readonly<Record<string, (arg: unknown) => string | Promise<string>>> = {
  async report() {
    const text = await reportText("demandé depuis Vyn TV PANEL");
    telemEv("report", { title: "Rapport demandé depuis le panel", text });
    return "rapport envoyé";
  },
  async update() {
    const r = await (await import("./update")).lookForUpdate(true);
    if (!r?.ok) return "vérification impossible";
    return r.newer ? `version ${r.latest} proposée` : `déjà à jour (${r.current})`;
  },
  async clearcache() {
    // When `putOff` takes the work on, the answer goes out at once; otherwise it waits for the
    // reload.
    if (putOff(isPlaying, refreshAll)) return "sera fait à la fin de la vidéo en cours";
    await refreshAll();
    return "listes et guide rechargés";
  },
  stop() {
    if (!isPlaying()) return "aucune vidéo en cours";
    stop();
    return "vidéo arrêtée";
  },
  play(arg) {
    const query = String(arg ?? "");
    const c = channelNamed(query);
    if (!c) return `chaîne introuvable : ${query}`;
    // The parental code and a child's limits still have their say.
    void shell.play(c);
    return `lecture : ${catalogue.name(c)}`;
  },
  restart: () => restartSoon(() => isPlaying() && stop()),
  // One setting can be changed from afar, and only with the texts "on" and "off": a boolean `true`
  // is refused.
  async set(arg) {
    const { k, v } = (arg ?? {}) as { k?: unknown; v?: unknown };
    if (k !== "imgRelay" || (v !== "on" && v !== "off")) return "action inconnue";
    try {
      // Where the host or its setter is missing, this throws, and the catch below turns that into
      // an answer.
      await globalThis.appx!.cfgSet!({ imgRelay: v === "on" });
      return `imgRelay = ${v}`;
    } catch {
      return "réglage impossible";
    }
  },
  msg(arg) {
    const msg = messageOf(arg);
    // A message goes where it can be seen without stopping a video: over the host's player, as a
    // toast over the page's, or as a dialog when nothing plays. The dialog isn't awaited, so the
    // answer doesn't depend on somebody closing it.
    if (globalThis.__andPlaying && globalThis.VynAndroid?.playerState)
      globalThis.VynAndroid.playerState(JSON.stringify({ note: true, long: true, msg: `💬 ${msg}` }));
    else if (isPlaying()) toast(msg, "info", { ms: 15_000 });
    else void ask({ title: "Message de Vyn TV", msg, info: true });
    return "message affiché";
  },
};

/** Starts telling, after the first picture. */
export async function start(ctx: Shell): Promise<void> {
  shell = ctx;
  const { android, appx } = globalThis;
  // Awaited before `startTelem`, so that `info` has the facts from its first call. A failure
  // leaves `system` undefined, which `info` copes with.
  if (!android) system = await appx?.sysInfo?.().catch(() => undefined);
  hear(["playing", "shown"], () => watch(shown()));
  hear("hidden", () => watch(null));
  startTelem({
    kind: !android ? "pc" : (android.env().sw ?? 0) >= 600 ? "tablet" : "phone",
    ver: VERSION,
    harmless: /abort|réseau|network|fetch|connexion/i,
    info,
    net,
    now,
    // An entry written exactly at `since` is included. Filtering and renaming are done in one
    // pass.
    logs: async (since) => getLog().flatMap(({ t, m }) => (t >= since ? { at: t, t: m } : [])),
    onCmd: (cmd, arg) => runCommand(COMMANDS, cmd, arg),
  });
}
