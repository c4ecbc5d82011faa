/*
 * Takes files dropped on the window and hands the first one to the subtitle, playlist or guide
 * loader, chosen by the end of its name. While files hover, a cover shows what is accepted;
 * dropping or leaving the window removes it.
 */
import { importFile } from "../srcui";
import { loadFile as loadSub } from "../subs";
import { lockShown, toast } from "../ui";
import { count, html, make, s } from "../util";
import { loadEPG } from "./guide/run";
import { curUrl } from "./video";

/* Files dropped on the window. */

async function takeGuideFile(file: File): Promise<void> {
  try {
    const kept = await loadEPG(file);
    toast(`Guide chargé (${count(kept)} programme${s(kept)})`, "ok");
  } catch (e) {
    toast(`Guide illisible : ${e instanceof Error ? e.message : e}`, "err");
  }
}

/**
 * The first pattern that matches wins. Only the last extension counts, so `guide.xml.gz` is taken
 * as a guide through `.gz`.
 */
const FILES: [RegExp, (file: File) => unknown][] = [
  [
    /\.(srt|vtt|ass|ssa)$/i,
    (file) => (curUrl() ? loadSub(file) : toast("Lancez d'abord une lecture", "warn")),
  ],
  [/\.(m3u8?|txt)$/i, (file) => importFile(file)],
  [/\.(xml|gz)$/i, takeGuideFile],
];

/** Covers the page while a file is over it. */
let cover: HTMLElement | undefined;

function uncover(): void {
  cover?.remove();
  cover = undefined;
}

function onDrop(e: DragEvent): void {
  uncover();
  const file = hasFiles(e) && e.dataTransfer?.files[0];
  if (!file) return;
  // Comes before the lock check, or the browser would open the file itself when the lock is shown.
  e.preventDefault();
  if (lockShown()) return;
  const take = FILES.find(([ends]) => ends.test(file.name));
  if (take) take[1](file);
  else toast("Type de fichier non reconnu", "warn");
}

/** Something of the page itself is dragged: browsers call its pictures files too. */
let ours = false;

const hasFiles = (e: DragEvent): boolean => !ours && !!e.dataTransfer?.types.includes("Files");

export function init(): void {
  // Both listeners capture, so a handler in the page that stops the event can't leave the flag
  // wrong. A new press clears it too, in case no `dragend` came.
  addEventListener("dragstart", () => (ours = true), true);
  for (const end of ["dragend", "pointerdown"]) addEventListener(end, () => (ours = false), true);
  addEventListener("dragover", (e) => {
    if (!hasFiles(e)) return;
    // Without this the browser refuses the drop, so it must run on every `dragover`, even once the
    // cover is up.
    e.preventDefault();
    if (cover) return;
    cover = make(html`<div id="drop">Déposez un fichier M3U, un guide XML ou des sous-titres</div>`);
    document.body.append(cover);
  });
  addEventListener("dragleave", (e) => {
    // No related target means the pointer left the window, not just passed from one element to
    // another.
    if (!e.relatedTarget) uncover();
  });
  addEventListener("drop", onDrop);
}
