import { shownFiles, wantCode } from "../common/recorder/names";
import { recordingAt } from "./lib/streams";
import { playing } from "./playing";
import { filesShut, lockActive, mayDo, mayFiles, unlock } from "./profiles";
import { boot } from "./store";
import type { Offered } from "./types/ctx";
import type { LibraryFile } from "./types/recording";
import { ask, closeDlgs, toast } from "./ui";
import { $$, dtFr, fmtBytes, hash, html, ic, type Markup, setText, update } from "./util";

/* The files of the recordings folder: what was recorded and downloaded. */

type Shell = Pick<Offered, "play">;

let shell: Shell;
let place: HTMLElement | undefined;
/** Files that are being converted. */
const converting = new Set<string>();

export function init(ctx: Shell): void {
  shell = ctx;
}

const isTs = (name: string): boolean => /\.ts$/i.test(name);
const title = (name: string): string => name.replace(/\.[^.]+$/, "");

function actions({ name }: LibraryFile): Markup {
  return html`<button type="button" class="btn" data-act="play">${ic("play", 15)}Lire</button>${
    isTs(name) &&
    globalThis.rec?.convert &&
    html`<button type="button" class="btn gh" data-act="mp4" title="Compatible partout, sans perte de qualité">${converting.has(name) ? "…" : "Convertir en MP4"}</button>`
  }<button type="button" class="rec-x" data-act="remove" title="Supprimer" aria-label="Supprimer">${ic("trash", 17)}</button>`;
}

/** The ending, where a recording and its copy in MP4 share a title. Its line has room for it: long titles are cut. */
function ending({ name }: LibraryFile, all: readonly LibraryFile[]): string {
  const own = title(name);
  const isShared = all.some((f) => f.name !== name && f.name.startsWith(own) && title(f.name) === own);
  return isShared ? ` · ${name.slice(own.length + 1).toUpperCase()}` : "";
}

const row = (file: LibraryFile): Markup => html`<li data-f="${file.name}">
  ${ic(file.live ? "rec" : "film", 18)}
  <div><b translate="no">${title(file.name)}</b><small></small></div>
  ${!file.live && actions(file)}
</li>`;

/** Files of a household whose code this page doesn't know: they aren't even named. */
const SHUT = html`<p class="note">Les enregistrements de cet appareil sont protégés par un code PIN.</p>
  <button type="button" class="btn" data-act="open">${ic("unlock", 15)}Déverrouiller</button>`;
/** What the closed lock keeps out of a list: files, or what is planned. */
export const LOCKED = html`<p class="note">Des enregistrements sont protégés par un code PIN.</p>
  <button type="button" class="btn" data-act="unlock">${ic("unlock", 15)}Déverrouiller</button>`;

const WAIT = html`<p class="note">Chargement…</p>`;

/** Takes away what an open lock has shown: a folder whose disk sleeps answers seconds later. */
function conceal(at: HTMLElement, isShut = false): void {
  const shown = $$("[data-f]", at).map(({ dataset }) => ({ name: dataset["f"]! }));
  if (shown.length && (isShut || shownFiles(shown).length < shown.length)) update(at, WAIT);
}

/** Draws the list into `at`, which is kept for what its buttons change. */
export async function render(at: HTMLElement | null | undefined): Promise<void> {
  const { rec } = globalThis;
  if (!at || !rec) return;
  if (at !== place) at.addEventListener("click", onPress);
  place = at;
  conceal(at);
  const asked = rec.library?.().catch(() => "away" as const);
  const isShut = await filesShut();
  conceal(at, isShut);
  const found = await asked;
  if (!at.isConnected) return;
  const all = found === "away" ? [] : (found ?? []);
  if (isShut && all.length) return update(at, SHUT);
  const files = shownFiles(all);
  // What the lock hides of them is known with the whole list.
  if (boot.partial && files.length < all.length) return update(at, WAIT);
  const isLess = wantCode(all, files);
  update(
    at,
    files.length || isLess
      ? html`${files.length > 0 && html`<ul class="rec-list">${files.map(row)}</ul>`}${isLess && LOCKED}`
      : html`<p class="note">${
          found === "away"
            ? "Le dossier des enregistrements est injoignable : vérifiez que son disque est branché."
            : "Aucun enregistrement dans le dossier."
        }</p>`,
  );
  // Written by themselves: they change while a file grows, and its neighbours' buttons shouldn't.
  for (const [i, note] of $$("small", at).entries()) {
    const file = files[i]!;
    const { size, at: when, live } = file;
    setText(note, `${fmtBytes(size)} – ${dtFr(when)}${ending(file, files)}${live ? " · en cours" : ""}`);
  }
}

const ACTS: Record<string, (name: string) => unknown> = {
  open: mayFiles,
  // It stands there until the folder has answered, and may be pressed again.
  unlock: () => !lockActive() || unlock(),

  async play(name) {
    const url = recordingAt(location.origin, name);
    const about = { logo: "", tvg: "", type: "film", group: "Enregistrements" } as const;
    const c = { id: `r${hash(name)}`, name: title(name), url, ...about };
    await shell.play(c);
    // Who isn't allowed it is still among the recordings.
    if (playing.cur === c) closeDlgs();
  },

  async mp4(name) {
    if (converting.has(name)) return;
    converting.add(name);
    void render(place);
    toast("Conversion en MP4 en cours…");
    const answer = await globalThis.rec
      ?.convert?.(name)
      .catch((e: Error) => ({ ok: false, error: e.message }));
    converting.delete(name);
    if (answer?.ok) toast("Converti en MP4 (le fichier d'origine est conservé)", "ok");
    else toast(`Conversion impossible${answer?.error ? ` : ${answer.error}` : ""}`, "err");
  },

  async remove(name) {
    const title = "Supprimer l'enregistrement";
    const remove = (forever?: boolean) => globalThis.rec?.remove?.(name, forever).catch(() => false);
    const sure = { ok: "Supprimer", danger: true };
    if (!(await ask({ title, msg: name, ...sure })) || !(await mayFiles()) || !(await mayDo("remove")))
      return;
    let done = await remove();
    const noBin = done === null;
    if (noBin) {
      const msg = `Ce disque n'a pas de corbeille : « ${name} » ne pourra pas être récupéré.`;
      if (!(await ask({ title: "Supprimer définitivement ?", msg, ...sure }))) return;
      done = await remove(true);
    }
    if (done) toast(noBin ? "Enregistrement supprimé" : "Placé dans la corbeille", "ok");
    else toast("Suppression impossible", "err");
  },
};

async function onPress(e: Event): Promise<void> {
  const button = (e.target as Element).closest<HTMLElement>("[data-act]");
  if (!button) return;
  const name = button.closest<HTMLElement>("[data-f]")?.dataset["f"] ?? "";
  await ACTS[button.dataset["act"]!]!(name);
  void render(place);
}
