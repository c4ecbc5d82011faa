import { mayCopy, onNewCode } from "../../common/care/copies";
import { backupText, claimIds } from "../../common/sources";
import { asShown } from "../../js/i18n";
import { type Backup, readBackup } from "../../js/lib/backup";
import { labelOf, nameOf, newestFirst } from "../../js/lib/copies";
import { televisionState } from "../../js/lib/faces";
import { exportable, toM3U } from "../../js/lib/favm3u";
import { comingOcc } from "../../js/lib/occur";
import { maskUrl } from "../../js/lib/redact";
import { asIs } from "../../js/lib/translate";
import { DAY, HOUR } from "../../js/lib/units";
import { importData } from "../../js/store";
import type { RecordingSchedule } from "../../js/types/recording";
import { count, dtFr, s, saveText } from "../../js/util";
import { inCalm } from "../calm";
import { D, favs, opt, S, saveNow, setOpt } from "../data";
import { mayDo, mayFiles, mayOpen } from "../profiles";
import { recOk } from "../rec";
import type { Table } from "../settingrows";
import { endOffer, revive } from "../sync";
import { choose, confirm, toast } from "../ui";

/** Backups offered, the newest first. */
const OFFERED = 15;

/** The host keeps backups of this television. */
export const bkOk = (): boolean => !!(globalThis.appx?.backupWrite && globalThis.appx.backupList);

const why = (e: unknown): string => (e as Error | undefined)?.message ?? String(e);

/** Has the host keep a backup. `quiet`: nobody asked for it. */
export async function backupNow(quiet = false): Promise<boolean> {
  if (!bkOk()) return false;
  // It would take the place of the day's good one.
  if (!S.srcs.length) {
    if (!quiet) toast("Rien à sauvegarder : ajoutez d'abord une source", "info");
    return false;
  }
  // A television that has forgotten its code would take it from the day's copy too, and so from the recordings.
  if (!quiet && !(await mayFiles())) return false;
  try {
    const answer = await globalThis.appx!.backupWrite!(await backupText());
    if (answer?.ok === false) throw new Error(answer.error);
    void setOpt("bkAt", Date.now());
    saveNow();
    if (!quiet) toast("Sauvegarde enregistrée sur la TV", "ok");
    return true;
  } catch (e) {
    if (!quiet) toast(`Sauvegarde impossible : ${why(e)}`, "err");
    return false;
  }
}

/** Leaves the recordings to come that a backup has to the host. What that has planned already stays as it is. */
async function planAgain(plans: readonly RecordingSchedule[]): Promise<void> {
  const now = Date.now();
  for (const { id, on, ...plan } of recOk() ? plans : []) {
    const next = plan.rep && plan.e <= now ? { ...plan, ...comingOcc(plan, plan.rep, now) } : plan;
    if (!on && next.e > now) await globalThis.rec!.schedAdd!(next).catch(() => {});
  }
}

/**
 * Puts a backup in place of what this television remembers, and starts anew. Its own options stay for what the file
 * leaves open, but for the profiles and the marks of what stands here: what the file lacks isn't removed elsewhere.
 */
export async function takeBackup({ settings, deleted, cited }: Backup, said: string): Promise<void> {
  endOffer();
  // What is here is told of by its ids, which a part of the catalogue doesn't know.
  if (D.quick) await D.loadFull?.();
  const { gProfiles, gProf, gProfEd, shared, gDated, gHidAt, gShwAt, gLm, gLi, ...own } = S.o;
  const before = { ...S };
  await importData(settings, { ...own, gProf: settings["prof"] }, televisionState);
  // A new television isn't asked any more whether it is to become another one: that would replace what has come.
  void setOpt("boxAsked", 1);
  const { sch } = S;
  revive(before);
  await claimIds(before.srcs, deleted, cited);
  await planAgain(sch);
  toast(said, "ok");
  setTimeout(() => location.reload(), 1200);
}

/** Brings one of the television's backups back. */
export async function restore(): Promise<void> {
  const { backupList, backupRead } = globalThis.appx ?? {};
  if (!bkOk() || !(await mayDo("restore"))) return;
  const list = await backupList!().catch(() => null);
  if (!list) return toast("Le dossier des sauvegardes est injoignable", "err");
  if (!list.length) return toast("Aucune sauvegarde sur cette TV", "info");
  const sizes = new Map(list.map((entry) => [nameOf(entry), entry.size as number | undefined]));
  const name = await choose(
    "Restaurer une sauvegarde",
    newestFirst([...sizes.keys()])
      .slice(0, OFFERED)
      .map((name) => {
        const size = sizes.get(name);
        const d = size === undefined ? "" : `${count(Math.max(1, Math.round(size / 1024)))} Ko`;
        return { l: labelOf(name), d, icon: "download", v: name };
      }),
  );
  const text =
    "Réglages, sources, favoris et reprises de la sauvegarde remplacent ceux de cette TV. L'application redémarre.";
  if (!name) return;
  const question = `Restaurer « ${asIs(asShown(labelOf(name)))} » ?`;
  if (!(await confirm(question, text, "Restaurer", "Annuler", true))) return;
  try {
    const copy = readBackup((await backupRead!(name)) ?? "");
    if (!copy) throw new Error("fichier non reconnu");
    if (!(await mayOpen(copy))) return;
    await takeBackup(copy, "Sauvegarde restaurée : redémarrage…");
  } catch (e) {
    toast(`Restauration impossible : ${why(e)}`, "err");
  }
}

/** Writes channels as a playlist, for another player or as a memory of their names. */
export async function exportM3U(): Promise<void> {
  if (!globalThis.appx?.saveText) return toast("Indisponible sur cet appareil", "warn");
  const which = await choose("Exporter en M3U", [
    { l: "Mes chaînes favorites", icon: "star", v: "favoris" },
    { l: "Toutes les chaînes", icon: "tv", v: "chaines" },
  ]);
  if (!which) return;
  // The short list of a start is a part of them.
  if (D.quick) await D.loadFull?.();
  const items = exportable(which === "favoris" ? favs("live") : D.live);
  if (!items.length) return toast("Rien à exporter", "warn");
  const links = await choose(
    "Liens de lecture",
    [
      { l: "Avec identifiants", icon: "eye", v: "open" },
      { l: "Sans identifiants", icon: "eyeoff", v: "masked" },
    ],
    undefined,
    {
      text: "Avec vos identifiants, la liste fonctionne directement dans un autre lecteur. Ne la partagez pas.",
    },
  );
  if (!links) return;
  try {
    const n = items.length;
    const text = toM3U(items, links === "open" ? undefined : maskUrl);
    const where = await saveText(`vyn-tv-${which}.m3u`, text, "audio/x-mpegurl");
    if (where !== "") toast(`${n} chaîne${s(n)} exportée${s(n)}${where ? ` · ${where}` : ""}`, "ok", 6000);
  } catch (e) {
    toast(`Export impossible : ${why(e)}`, "err");
  }
}

// A large state takes a moment to write.
const backupSoon = inCalm(5000, () => backupNow(true));

/** Makes today's backup, also in the place of an earlier one. */
async function renew(): Promise<void> {
  if (await mayCopy(opt("bkAt"))) await backupSoon();
}

async function daily(): Promise<void> {
  const last = opt("bkAt");
  if (!bkOk() || Math.abs(Date.now() - last) <= DAY) return;
  await renew();
}

/** Has a backup made each day without being asked for. */
export function installBackups(): void {
  setTimeout(daily, 120_000);
  setInterval(daily, HOUR);
  onNewCode(renew);
}

/** What can be done with all that this television remembers. */
export const backupRows = (): Table => {
  const last = opt("bkAt");
  if (!bkOk()) return [];
  return [
    {
      l: "Sauvegarder maintenant",
      d: `Automatique chaque jour${last ? ` · dernière : ${dtFr(last)}` : ""}`,
      icon: "upload",
      ok: () => backupNow(),
    },
    {
      l: "Restaurer une sauvegarde",
      d: "Réglages, sources, favoris et reprises",
      icon: "download",
      ok: restore,
    },
  ];
};
