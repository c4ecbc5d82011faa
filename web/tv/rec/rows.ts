/*
 * Turns the recorder's state and the saved options into the rows of the recordings list, each
 * carrying its texts and what OK does on it. `recRows` builds them anew from `REC` and the options
 * at each call, and `recRow` draws one. Rows hold no state of their own: actions that delete
 * something ask first, then change an option or call the host, and refresh. What the lock hides is
 * left out, shown without its name, or replaced by one row that leads to the code.
 */
import { isNameHidden } from "../../common/people/named";
import { mayName, NAMELESS, shownFiles, shownWarnings, wantCode } from "../../common/recorder/names";
import { begunHere } from "../../common/recorder/running";
import { dayMonth, dayName, decimal } from "../../js/lib/locale";
import { goesWith } from "../../js/lib/recrules";
import { asIs } from "../../js/lib/translate";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type {
  LibraryFile,
  RecorderWarning,
  RecordingRule,
  RecordingSchedule,
  RunningRecording,
} from "../../js/types/recording";
import { html, ic, type Markup } from "../../js/util";
import { hm } from "../cards";
import { C } from "../ctx";
import { D, hiddenByLock, nameOf, opt, setOpt, zapFrom } from "../data";
import { KEYS } from "../press";
import { mayDo, mayFiles, unlock } from "../profiles";
import { choose, confirm, toast } from "../ui";
import { baseName, coming, REC, recRefresh, stopRec } from "./now";
import { mayUndo, recPlan, unschedule } from "./plan";

/** A line of the list of recordings. `id` stays the same while the list changes. */
export interface RecRow {
  /**
   * The part before the first colon is the kind, which `recRow` turns into a class: `sch:12` gives
   * `rec-sch`, and `new`, without a colon, gives `rec-new`.
   */
  id: string;
  icon: string;
  title: string;
  /** Its title is a name, which nobody translates. */
  own?: boolean;
  text: string;
  tag?: string;
  ok(): unknown;
  /** The Menu key, or OK held; without it they do what OK does. */
  menu?(): unknown;
}

const channel = (id: ItemId): CatalogItem | undefined => D.byId.get(id);
/** A locked channel isn't named here either. */
const isOpen = ({ cid, name }: { cid: ItemId; name: string }): boolean => {
  // A channel that has left the catalogue can't be checked against the lock, so the name saved
  // with the plan or rule decides.
  const c = channel(cid);
  return c ? !hiddenByLock(c) : !isNameHidden(name);
};
/** It stays in the list, so that an adult can stop it. */
function nameOfRunning(r: Pick<RunningRecording, "id" | "file">): string {
  const c = channel(r.id);
  // While `REC.shut` holds, only a recording in `begunHere` keeps its name, and only if `mayName`
  // allows it too.
  if (!mayName(r) || (REC.shut && !begunHere.has(r.id))) return NAMELESS;
  return c ? nameOf(c) : baseName(r.file);
}

/** Sizes as the makers of disks count them. */
const size = (bytes: number): string =>
  bytes >= 1e9 ? `${decimal(bytes / 1e9)} Go` : `${Math.max(1, Math.round(bytes / 1e6))} Mo`;

const day = (t: number): string => `${dayName(t)} ${dayMonth(t)}`;

/** What the recorder said, until it was read. Most of it is about a recording that is there. */
function said(warning: RecorderWarning): RecRow {
  const { at, msg, failed } = warning;
  const when = `${day(at)} · ${hm(at)}`;
  return {
    id: `${failed ? "warn" : "said"}:${at}`,
    icon: "warn",
    title: msg,
    text: when,
    tag: failed ? "Échec" : "À lire",
    async ok() {
      const about = failed ? "Un enregistrement a échoué" : "Enregistrements";
      if (!(await confirm(about, `${when} · ${msg}`, "Retirer de la liste", "Garder"))) return;
      // The options are read again after the question, so a warning that came meanwhile is kept.
      // The match is by object, not by content: an equal copy would stay in the list.
      const others = opt("recWarn").filter((w) => w !== warning);
      void setOpt("recWarn", others);
      await recRefresh();
    },
  };
}

function running(r: RunningRecording): RecRow {
  const { id, start, bytes, waits } = r;
  // Rounded, and never below one: 20 seconds in shows 1 min, 90 seconds shows 2.
  const minutes = Math.max(1, Math.round((Date.now() - start) / 60_000));
  const title = nameOfRunning(r);
  return {
    id: `on:${id}`,
    icon: "rec",
    title,
    own: title !== NAMELESS,
    text: waits ? "Attend une connexion libre" : `En cours depuis ${minutes} min · ${size(bytes)}`,
    tag: "● REC",
    ok: () => KEYS.recording.ok(id),
  };
}

export async function recordingMenu(id: ItemId): Promise<void> {
  const known = channel(id);
  // A locked channel is treated as an unknown one: the menu keeps a general title and offers no
  // live picture, but still lets the recording be stopped.
  const c = known && !hiddenByLock(known) ? known : undefined;
  const act = await choose(c ? asIs(nameOf(c)) : "Enregistrement", [
    { l: "Arrêter l'enregistrement", icon: "stop", v: "stop", danger: true },
    c ? { l: "Regarder la chaîne en direct", icon: "play", v: "play" } : { l: "Annuler", icon: "x", v: "" },
  ]);
  if (act === "play") return C.playLive(c, c && zapFrom(c, [c]));
  if (act !== "stop") return;
  if (await stopRec(id)) toast("Enregistrement arrêté", "ok");
}

function planned(plan: RecordingSchedule): RecRow {
  const { id, name, title: t, s, e, rule } = plan;
  // With a programme title both are shown, as in `TF1 – Le film`; a plan without one shows `name`
  // alone.
  const title = t ? `${name} – ${t}` : name;
  return {
    id: `sch:${id}`,
    icon: "clock",
    title,
    own: true,
    text: `${day(s)} · ${hm(s)} → ${hm(e)}${rule ? " · série" : ""}`,
    tag: "Programmé",
    async ok() {
      const yes = "Annuler l'enregistrement";
      const sure = confirm("Annuler cet enregistrement ?", `${asIs(title)} · ${hm(s)}`, yes, "Garder", true);
      if (await sure) await unschedule(plan);
    },
  };
}

const ruled = ({ id, title, name, by }: RecordingRule): RecRow => ({
  id: `rule:${id}`,
  icon: "refresh",
  title,
  own: true,
  text: `${asIs(name)} · toutes les diffusions`,
  tag: "Série",
  async ok() {
    const about = `${asIs(title)} · ${asIs(name)}`;
    const yes = "Supprimer la règle";
    if (!(await confirm("Ne plus enregistrer cette émission ?", about, yes, "Garder", true))) return;
    // Asked before anything changes, so a refusal leaves both the rule and its plans in place.
    if (!(await mayUndo({ by }))) return;
    const others = opt("recRules").filter((r) => r.id !== id);
    void setOpt("recRules", others);
    // Plans already made from the rule don't go with it, so each that matches is deleted at the
    // host in turn. A failed deletion is swallowed to let the rest go on.
    for (const plan of REC.sched)
      if (goesWith(plan, { id, by })) await globalThis.rec?.schedDel?.(plan.id).catch(() => {});
    await recRefresh(true);
  },
});

function kept({ name, size: bytes, at }: LibraryFile): RecRow {
  const title = baseName(name);
  async function drop(): Promise<void> {
    if (!(await confirm("Supprimer cet enregistrement ?", name, "Supprimer", "Annuler", true))) return;
    if (!(await mayFiles()) || !(await mayDo("remove"))) return;
    // A true value means deleted, `null` that the disk has no bin and nothing is gone yet, and
    // anything else a failure. A call that rejects counts as `false`; a host without `remove`
    // gives `undefined`, which ends in the error message too.
    let gone = await globalThis.rec?.remove?.(name).catch(() => false);
    if (gone === null) {
      const text = `Ce disque n'a pas de corbeille : « ${name} » ne pourra pas être récupéré.`;
      if (!(await confirm("Supprimer définitivement ?", text, "Supprimer", "Annuler", true))) return;
      gone = await globalThis.rec?.remove?.(name, true).catch(() => false);
    }
    await recRefresh(true);
    if (gone) toast("Enregistrement supprimé");
    else toast("Suppression impossible", "err");
  }
  return {
    id: `lib:${name}`,
    icon: "film",
    title,
    own: true,
    text: `${dayMonth(at)} ${hm(at)} · ${size(bytes)}`,
    async ok() {
      const act = await choose(asIs(title), [
        ...(globalThis.rec?.open ? [{ l: "Regarder", icon: "play", v: "play" }] : []),
        { l: "Supprimer", icon: "trash", danger: true, v: "drop" },
      ]);
      if (act === "play") return C.playFile(name, title);
      if (act) await drop();
    },
    menu: drop,
  };
}

const AWAY: RecRow = {
  id: "warn:away",
  icon: "warn",
  title: "Dossier des enregistrements injoignable",
  text: "Vérifiez que son disque est branché, puis appuyez sur OK",
  ok: () => recRefresh(true),
};

/** Files of a household whose code isn't known here: they aren't even named. */
const SHUT: RecRow = {
  id: "lib:",
  icon: "lock",
  title: "Enregistrements protégés",
  text: "Appuyez sur OK pour entrer le code PIN",
  ok: async () => (await mayFiles()) && recRefresh(true),
};

/** The files. What the lock hides has one row behind them, also where that is `more` than files. */
function library(more: boolean): RecRow[] {
  const files = REC.lib.filter((f) => !f.live);
  // While shut, this one row stands for all files, however many, and `more` adds no second. With
  // no files there is nothing to protect, and `more` alone can still bring the row.
  if (REC.shut && files.length) return [SHUT];
  const shown = shownFiles(files);
  return [...shown.map(kept), ...(more || wantCode(files, shown) ? [{ ...SHUT, ok: unlock }] : [])];
}

/** The list of recordings: how to plan one, what went wrong, what runs, what is planned, and the files. */
export function recRows(): RecRow[] {
  const [plans, rules] = [coming(), opt("recRules")];
  // Both the full and the open lists are kept: comparing them tells `library` whether the lock
  // hides a plan or rule, and so whether its row is needed.
  const [openPlans, openRules] = [plans.filter(isOpen), rules.filter(isOpen)];
  return [
    {
      id: "new",
      icon: "plus",
      title: "Programmer un enregistrement",
      text: "Choisir la chaîne, le jour, l'heure et la durée",
      ok: () => recPlan(),
    },
    ...shownWarnings(opt("recWarn")).map(said),
    ...[...REC.on.values()].map(running),
    ...openPlans.map(planned),
    ...openRules.map(ruled),
    ...(REC.away ? [AWAY] : []),
    ...library(wantCode([...plans, ...rules], [...openPlans, ...openRules])),
  ];
}

/**
 * `own` keeps the title from being translated, and a row without a `tag` gets no `em`.
 */
export const recRow = ({ id, icon, title, own, text, tag }: RecRow): Markup => html`<div class="ch rec-${
  id.split(":")[0]
}">
  ${ic(icon, 40)}<div class="tx"><b ${own && html`translate="no"`}>${title}</b><small>${text}</small></div>${tag && html`<em>${tag}</em>`}
</div>`;
