import { tell, timesTold } from "../../js/changes";
import { isFull } from "../../js/lib/conns";
import { sourceId } from "../../js/lib/sources";
import { opt, S, setOpt } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { HostEvents } from "../../js/types/host";
import type { Picture } from "../../js/types/playback";
import type { RecorderWarning, RunningRecording } from "../../js/types/recording";
import { sleep } from "../../js/util";
import { catalogue } from "../catalogue";
import { mayName, NAMELESS, shownWarnings } from "./names";
import { begunHere, forget, recordedWith, running } from "./running";

/*
 * How a recording that begins now gets its stream. Many accounts allow one connection, so what is watched and what is
 * recorded share it: the host hands a running recording back to the player.
 */

declare global {
  /** How long a second stream is tried, ms, for who can't wait. */
  var __dualMs: number | undefined;
}

/**
 * How a recording goes with what is watched: beside it ("free"), beside it as a trial, with the viewer on the recorded
 * channel and its one stream ("share" when he is there already, else "watch"), or alone ("bg").
 */
export type Mode = "free" | "try" | "share" | "watch" | "bg";

/** Whether the provider lets this device have two streams. Nothing while nobody knows. */
export const dualOk = (c?: CatalogItem): boolean | undefined => opt("dualOk")[sourceId(c ?? {})];

/** What a face knows of what is watched, and how it speaks with the viewer. */
export interface Face {
  /** `instead`: what the viewer may want to watch now. */
  say(text: string, kind: "ok" | "warn" | "err" | "", ms: number, instead?: CatalogItem): void;
  /** Says that both streams pass. */
  both: string;
  /** The live channel that is watched. */
  watched(): CatalogItem | null | undefined;
  /** What a channel's subscription allows; 0 when nobody knows. */
  limit(c: CatalogItem): number;
  /** Connections that this device has to it, recordings too; 0 when nothing is watched that has one. */
  held(c: CatalogItem): number;
  /** How that picture does which is watched beside the channel's recording, if there is one. */
  picture(c: CatalogItem): Picture | undefined;
  /** Asks whether a recording gives way to another one. */
  mayReplace(question: string, yes: string): Promise<boolean>;
  /** Ends a recording, and what shows it: whoever watched it would go on with its channel, and so take the connection. */
  stop(id: ItemId): Promise<boolean>;
  /** Whether this page lacks the code of the host's files. */
  filesShut(): Promise<boolean>;
  /** Asks the host what runs. */
  look(): Promise<unknown>;
  /** There is no second stream. `most`: the limit, where that says so. */
  choose(c: CatalogItem, most: number): Promise<Mode | undefined>;
  /** A trial showed that the recording gets no stream, and ended it. Answers whether the user was asked how to go on. */
  refused(c: CatalogItem): Promise<boolean>;
}

/** Complaints kept for the list of recordings. */
const KEPT = 10;
/** A second stream shows within this time whether the provider lets it pass. */
const TRIAL = 18_000;
/** Channels whose second stream is being tried. What the user stops himself proves nothing. */
const trials = new Map<ItemId, object>();
/** Recordings that a trial ends: it says itself what came of them. */
const quiet = new Set<ItemId>();
/** Sources that gave a second stream nothing, while nobody could tell why: the next time the user is asked. */
const refused = new Set<string>();

/** Whether the trial says how this recording ended, or the host has said it. */
export const isSaid = ({ id, told }: HostEvents["rec:end"]): boolean => quiet.delete(id) || !!told;

type About = Partial<Pick<RecorderWarning, "cid" | "failed">>;

/**
 * The channel of what a host complains of. It names what was planned by its title alone, and the rest as its file, which
 * may begin like a film.
 */
function channelIn(msg: string): ItemId | undefined {
  const names = (title = "") => !!title && msg.includes(`« ${title} »`);
  const titleOf = (file: string) => /([^\\/]+) \d{4}-\d\d-\d\d \d\dh\d\d/.exec(file)?.[1];
  return (
    S.sch.find(({ title }) => names(title))?.cid ??
    [...running.values()].find(({ file }) => names(titleOf(file)))?.id
  );
}

export function streams(face: Face) {
  /** Asks which of two recordings has the only connection. False when the one that runs keeps it. */
  async function replaces(c: CatalogItem, running: RunningRecording): Promise<boolean> {
    const { id, file } = running;
    const before = catalogue.get(id);
    const own = before ? catalogue.name(before) : file.replace(/^.*[\\/]/, "");
    const name = mayName(running) ? own : NAMELESS;
    const question = `« ${name} » est en cours d'enregistrement : un seul flux à la fois`;
    const yes = `Arrêter « ${name} » et enregistrer « ${catalogue.name(c)} »`;
    return (await face.mayReplace(question, yes)) && face.stop(id);
  }

  /** How a recording gets its stream; nothing when the user rather has none. */
  async function modeFor(c: CatalogItem): Promise<Mode | undefined> {
    const shares = () => face.watched()?.id === c.id && !!globalThis.rec?.relay;
    // Another recording may have the connection of a picture that was cut off.
    if (shares() && face.picture(c) !== "cut") return "share";
    const most = face.limit(c);
    const both = dualOk(c);
    const others = recordedWith(c);
    if (isFull(others.length, most, both) && !(await replaces(c, others[0]!))) return undefined;
    if (shares()) return "share";
    const held = face.held(c);
    if (!held || both || most > held) return "free";
    if (both === undefined && !refused.has(sourceId(c))) {
      if (face.watched()) return "try";
      // A film has its next minutes already, and would pass any trial.
      if (!most) return "free";
    }
    return face.choose(c, most);
  }

  /** A recording has begun beside what is watched. Learns whether the provider lets this device have two streams. */
  async function tryBoth(c: CatalogItem): Promise<void> {
    const { id } = c;
    const [trial, since] = [{}, timesTold("playing")];
    trials.set(id, trial);
    const text = "Enregistrement lancé · on vérifie si votre fournisseur accepte 2 flux depuis cet appareil…";
    face.say(text, "", 6000);
    await sleep(globalThis.__dualMs ?? TRIAL);
    if (trials.get(id) !== trial) return;
    await face.look();
    if (trials.get(id) !== trial) return;
    trials.delete(id);
    const picture = face.picture(c);
    if (!picture) return;
    // Where the older of two streams is cut off, the recording has a little of it again and again.
    const { bytes = 0, lacks } = running.get(id) ?? {};
    const records = bytes > 0 && !lacks;
    const both = records && picture === "plays";
    // Another title may still be loading. With neither stream it is the network.
    const isSure = timesTold("playing") === since && picture !== "open" && (records || picture !== "cut");
    if (isSure) void setOpt("dualOk", { ...opt("dualOk"), [sourceId(c)]: both });
    const cut =
      "Votre fournisseur n'accepte qu'un flux à la fois : l'enregistrement continue, la lecture a été coupée";
    if (isSure && both) face.say(face.both, "ok", 7000);
    else if (isSure && records) face.say(cut, "warn", 10_000, c);
    if (records) return;
    if (running.has(id)) quiet.add(id);
    await globalThis.rec?.stop?.(id).catch(() => quiet.delete(id));
    forget(id);
    if (!(await face.refused(c))) refused.add(sourceId(c));
  }

  /** Ends what the user doesn't want any longer. False when the host refuses. */
  async function end(id: ItemId): Promise<boolean> {
    trials.delete(id);
    try {
      await globalThis.rec!.stop!(id);
      return true;
    } catch (e) {
      face.say(`Échec : ${(e as Error).message}`, "err", 6000);
      return false;
    }
  }

  /**
   * Says what went wrong, with a recording of the channel `cid`. It may be at night: the list of recordings keeps it until
   * it was read. `failed`: nothing was recorded.
   */
  function complain(msg: string, { cid = channelIn(msg), failed }: About = {}): void {
    const warning = { at: Date.now(), msg, ...(cid && { cid }), ...(failed && { failed }) };
    void setOpt("recWarn", [warning, ...opt("recWarn")].slice(0, KEPT));
    if (shownWarnings([warning]).length) face.say(msg, "err", 8000);
    else if (failed) face.say("Un enregistrement a échoué", "err", 8000);
    tell("recorder");
  }

  /** The host complains. It may be of what other pages record, whose files are protected here. */
  async function warned({ msg, failed }: HostEvents["rec:warn"]): Promise<void> {
    const id = channelIn(msg);
    if ((id && begunHere.has(id)) || !(await face.filesShut())) complain(msg, { cid: id, failed });
  }

  return { modeFor, tryBoth, end, complain, warned };
}
