import { keepCopies, mayCopy, onNewCode } from "../common/care/copies";
import { dateFavs } from "../common/marks/favourites";
import { backupText, claimIds } from "../common/sources";
import { parseInWorker } from "../common/sources/m3u.client";
import { catalogue } from "./catalogue";
import { tell } from "./changes";
import { openBackup } from "./lib/backup";
import { isKept, labelOf } from "./lib/copies";
import { encrypt } from "./lib/crypt";
import { pcState } from "./lib/faces";
import { exportable, matchFavs, toM3U } from "./lib/favm3u";
import { isLive } from "./lib/itemrules";
import { maskUrl } from "./lib/redact";
import { HOUR } from "./lib/units";
import { playing } from "./playing";
import { kids, mayDo, mayFiles, mayOpen } from "./profiles";
import { tellLost } from "./srcui";
import { boot, importData, opt, S, save, whenFull } from "./store";
import { revive } from "./sync";
import type { CatalogItem } from "./types/catalog";
import type { MenuItem, Offered } from "./types/ctx";
import { ask, pop, toast } from "./ui";
import { chooseFile, count, s, saveText } from "./util";

/* What the user takes elsewhere and brings back: all that the device remembers, or favourites alone. */

type Shell = Pick<Offered, "applyGren" | "chChanged" | "migrateHg" | "refreshSource" | "stopAll" | "unlock">;

let shell: Shell;

const JSON_TYPE = "application/json";
const WORD_MIN = 6;

/** After what was done, where the file went when the host tells it. */
const done = (what: string, where?: string): void => toast([what, where].filter(Boolean).join(" · "), "ok");

// Out

/** Hands a backup to the user, and says no more than is known of it. */
async function hand(name: string, text: string, what: string): Promise<void> {
  const where = await saveText(name, text, JSON_TYPE);
  if (where) done(what, where);
  else if (where === undefined) toast("Téléchargement de la sauvegarde lancé");
}

export const exportAll = async (): Promise<void> =>
  hand("vyn-tv-sauvegarde.json", await backupText(true), "Sauvegarde exportée");

export async function exportSealed(): Promise<void> {
  const word = await ask({
    title: "Mot de passe de la sauvegarde",
    msg: "Il sera demandé à l'importation. Il n'est conservé nulle part : en cas d'oubli, la sauvegarde est perdue.",
    value: "",
    secret: "word",
    ok: "Chiffrer",
  });
  if (word === null) return;
  if (word.length < WORD_MIN) return toast("Mot de passe trop court (6 caractères minimum)", "warn");
  const text = await encrypt(await backupText(true), word);
  await hand("vyn-tv-sauvegarde-chiffree.json", text, "Sauvegarde chiffrée exportée");
}

// In

const askWord = (): Promise<string | null> =>
  ask({
    title: "Sauvegarde chiffrée",
    msg: "Entrez le mot de passe choisi à l'exportation.",
    value: "",
    secret: "word",
    ok: "Déchiffrer",
  });

/** Has recordings go where a backup says. On another computer there may be no such place. */
async function useFolder(dir: string): Promise<void> {
  const { rec } = globalThis;
  if (!rec || (await rec.use?.(dir).catch(() => false))) return;
  S.rdir = "";
  save();
  const said =
    "Le dossier des enregistrements de la sauvegarde est inutilisable ici : ils iront dans le dossier habituel";
  toast(said, "warn", { ms: 9000 });
}

/** Puts a backup in place of what this device remembers: all of it, or nothing. `kept` by the host: it has its code. */
export async function importFile(file?: Blob, kept = false): Promise<void> {
  if (!file || !(await mayDo("restore"))) return;
  const { rdir } = S;
  let gone = false;
  try {
    const backup = await openBackup(await file.text(), askWord);
    if (!backup) return;
    const { settings, deleted, cited } = backup;
    gone = Object.keys(Object(deleted)).length > 0;
    if ((kept || isKept(backup)) && !(await mayOpen(backup))) return;
    shell.stopAll();
    if (boot.partial) await whenFull();
    const before = { ...S };
    // What the host keeps was made by this face.
    await importData(settings, undefined, kept ? undefined : pcState);
    keepCopies();
    revive(before);
    await claimIds(before.srcs, deleted, cited);
  } catch (e) {
    return toast(`Import impossible : ${(e as Error).message}`, "err");
  }
  // The catalogue stays, under the names and marks that came.
  shell.applyGren();
  shell.migrateHg();
  shell.chChanged();
  // A new device has nothing to show meanwhile.
  const bare = !S.ch.length && S.srcs.length > 0;
  // The trash itself is no part of a backup.
  if (bare && gone)
    toast("Sauvegarde importée. Ce que vous aviez supprimé reste supprimé.", "ok", { ms: 6000 });
  else if (bare) toast("Sauvegarde importée", "ok");
  else
    toast("Sauvegarde importée – actualisez les sources pour recharger les chaînes", "ok", {
      ms: 6000,
      action: { label: "Actualiser", fn: () => void shell.refreshSource(true) },
    });
  // Of many notices the first ones give way: what isn't as it was is told last.
  if (S.rdir !== rdir) await useFolder(S.rdir);
  if (bare) void shell.refreshSource(true);
  else void tellLost();
}

export const importChosen = async (): Promise<void> => importFile(await chooseFile(".json"));

async function restore(name: string): Promise<void> {
  const msg = `${labelOf(name)}. Vos réglages, sources, favoris et reprises reviennent à ce moment-là.`;
  if (!(await ask({ title: "Restaurer cette sauvegarde ?", msg, ok: "Restaurer" }))) return;
  const text = await globalThis.appx?.backupRead?.(name).catch(() => null);
  if (!text) return toast("Sauvegarde illisible", "err");
  await importFile(new File([text], name, { type: JSON_TYPE }), true);
}

/** The copies hold addresses with the password in clear: their folder is for adults. */
export const canOpenFolder = (): boolean => !!globalThis.appx?.backupOpen && !kids();
export async function openFolder(): Promise<void> {
  if (await mayFiles()) void globalThis.appx!.backupOpen!();
}

/** Offers the backups that the host keeps by itself. */
export async function restoreAuto(): Promise<void> {
  const { appx } = globalThis;
  const list = appx?.backupList ? await appx.backupList().catch(() => null) : [];
  if (!list) return toast("Le dossier des sauvegardes est injoignable", "err");
  if (!list.length) return toast("Aucune sauvegarde automatique pour l'instant", "info");
  await pop([
    { hdr: "Restaurer une sauvegarde" },
    ...list.slice(0, 15).map(({ name, size }) => ({
      label: `${labelOf(name)} · ${Math.max(1, Math.round(size / 1e6))} Mo`,
      icon: "refresh",
      fn: () => void restore(name),
    })),
    ...(canOpenFolder()
      ? [{ label: "Ouvrir le dossier des sauvegardes", icon: "folder", fn: () => void openFolder() }]
      : []),
  ]);
}

// Favourites and channels, for other players

async function exportM3U(all: () => readonly CatalogItem[], file: string): Promise<void> {
  // The short list of a start is a part of them.
  if (boot.partial) await whenFull();
  const items = exportable(all());
  if (!items.length) return toast("Rien à exporter ici", "warn");
  if (items.some(catalogue.hiddenByLock) && !(await shell.unlock())) return;
  let clear: boolean | undefined;
  await pop([
    { hdr: "Liens de lecture" },
    {
      hdr: "Avec vos identifiants, la liste fonctionne directement dans un autre lecteur (VLC, Kodi…). Sans, elle sert seulement de sauvegarde des noms.",
    },
    { hdr: "Ne partagez pas une liste avec identifiants." },
    { label: "Avec identifiants", icon: "eye", fn: () => (clear = true) },
    { label: "Sans identifiants", icon: "eyeoff", fn: () => (clear = false) },
  ]);
  if (clear === undefined) return;
  const n = items.length;
  const text = toM3U(items, clear ? undefined : maskUrl);
  const where = await saveText(`vyn-tv-${file}.m3u`, text, "audio/x-mpegurl");
  if (where !== "") done(`${count(n)} élément${s(n)} exporté${s(n)}`, where);
}

export async function exportFavs(): Promise<void> {
  const entry = (label: string, icon: string, file: string, items: () => CatalogItem[]): MenuItem => ({
    label,
    icon,
    fn: () => void exportM3U(items, file),
  });
  await pop([
    { hdr: "Exporter en M3U" },
    entry("Mes favoris", "star", "favoris", () => {
      const ids = catalogue.favAll();
      return S.ch.filter((c) => ids.has(c.id));
    }),
    ...S.lists.map((l) =>
      entry(`Liste « ${l.name} »`, "list", l.name.replace(/[^\p{L}\p{M}\p{N}_-]+/gu, "-"), () =>
        l.ids.flatMap((id) => catalogue.get(id) ?? []),
      ),
    ),
    entry("Toutes les chaînes en direct", "tv", "chaines", () => S.ch.filter(isLive)),
    entry("Tout (chaînes, films, séries)", "film", "tout", () => S.ch.filter((c) => c.type !== "serie")),
  ]);
}

/** Adds the entries of a playlist that the catalogue has to the main favourites. */
export async function importFavs(): Promise<void> {
  const file = await chooseFile(".m3u,.m3u8,text/plain");
  if (!file) return;
  const entries = await parseInWorker(file).catch(() => null);
  if (!entries) return toast("Liste illisible", "err");
  if (boot.partial) await whenFull();
  const { ids, miss } = matchFavs(entries, S.ch);
  const known = new Set(S.fav);
  const added = ids.filter((id) => !known.has(id));
  S.fav = [...S.fav, ...added];
  const date = dateFavs(S.favAt, S.favDel);
  S.favAt = { ...S.favAt, ...Object.fromEntries(added.map((id) => [id, date(id)])) };
  save();
  tell("fav");
  const there = ids.length - added.length;
  const others = there ? ` · ${there} déjà là` : "";
  const lost = miss.length ? ` · ${miss.length} introuvable${s(miss.length)}` : "";
  toast(
    `${added.length} favori${s(added.length)} ajouté${s(added.length)}${others}${lost}`,
    ids.length ? "ok" : "warn",
  );
}

// Every day

const DAY = "vyn_bk";

/** Hands the host the day's copy, in place of an earlier one only when it is to be made `anew`. */
async function copy(anew: boolean): Promise<void> {
  const today = new Date().toISOString().slice(0, 10);
  try {
    const last = localStorage.getItem(DAY);
    if ((last === today && !anew) || !(await mayCopy(last))) return;
    // Some hosts answer nothing when it went well.
    const answer = await globalThis.appx!.backupWrite!(await backupText());
    if (answer?.ok !== false) localStorage.setItem(DAY, today);
  } catch {}
}

/** Has the host keep a backup each day, when nothing plays. What fails is tried again within the hour. */
export async function autoBackup(): Promise<void> {
  if (globalThis.appx?.backupWrite && opt("backupAuto") && !playing.now()) await copy(false);
}

/** Makes today's copy anew. Where the user wants none, there is nothing to renew. */
async function renew(): Promise<void> {
  const list = await globalThis.appx?.backupList?.().catch(() => []);
  if (list?.length) await copy(true);
}

export function init(ctx: Shell): void {
  shell = ctx;
}

export function start(): void {
  setInterval(autoBackup, HOUR);
  onNewCode(renew);
}
