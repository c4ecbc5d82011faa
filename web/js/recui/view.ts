/*
 * Builds the recordings dialog at its first opening and redraws it from the running recordings,
 * the saved plans and rules, and what the host tells of its disk. Opening it fills the form,
 * renders the lists and asks the recorder for news. A click in the lists is turned by one listener
 * into an act and a row's id, and the dialog is drawn again once the act is done. Submitting the
 * form makes a wish, widened by the margin, for `addPlan`. Two variables outlive a render:
 * `strange` decides which recordings show their name, `given` keeps the exact moments behind the
 * date fields. The dialog has to be built before anything is rendered, because its elements are
 * looked up without a check for null.
 */
import { isNameHidden } from "../../common/people/named";
import { mayName, NAMELESS, shownFiles, shownWarnings, wantCode } from "../../common/recorder/names";
import { begunHere } from "../../common/recorder/running";
import { catalogue } from "../catalogue";
import { isLive } from "../lib/itemrules";
import { asIs } from "../lib/translate";
import { setHeir } from "../page/focus";
import { playing } from "../playing";
import "./recs.css";
import { localTime } from "../lib/localtime";
import { HOUR, MINUTE } from "../lib/units";
import { LOCKED, render as renderLibrary } from "../library";
import { filesShut, kids, lockActive, mayFiles, unlock } from "../profiles";
import { boot, opt, S, save, setOpt, whenFull } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { RecordingSchedule, Repeat, RunningRecording } from "../types/recording";
import { dlgHead, openDlg, toast } from "../ui";
import { $, draw, dtFr, fmtBytes, html, ic, insert, type Markup, setText, timeFr, update } from "../util";
import { chooseFolder } from "./folder";
import { isRec, pollRec, RECS, stopRec } from "./now";
import { addPlan, cancelPlan, removeRule } from "./plan";
import { baseName, recorder } from "./shell";

/* The dialog of the recordings: what runs, what is planned and what is there on the left, a form to plan on the right. */

const el = <E extends HTMLElement>(id: string): E => $<E>(`#${id}`)!;
/**
 * False as well before the first opening, when the element doesn't exist yet.
 */
export const isOpen = (): boolean => !!$<HTMLDialogElement>("#dRc")?.open;

// The lists

interface Entry {
  /**
   * What the act is called with: the item's id for a running recording, otherwise the id of the
   * plan or the rule.
   */
  id: string;
  icon: string;
  title: string;
  /** What may change every moment is written into the row by itself. */
  note?: string;
  /**
   * A key of `ACTS`.
   */
  act: string;
  button: string;
}

/**
 * The row carries the id and its button the act, where `onPress` looks for them. The small element
 * is there even without a note, because `renderLists` writes the progress into it.
 */
const entry = ({ id, icon, title, note, act, button }: Entry): Markup => html`<li data-id="${id}">
  ${ic(icon, 18)}
  <div><b translate="no">${title}</b><small>${note}</small></div>
  <button type="button" class="btn" data-act="${act}">${button}</button>
</li>`;

/** `isLess`: the code would show more of them. */
const list = (id: string, entries: Entry[], none: Markup, isLess = false): void =>
  update(
    el(id),
    entries.length || isLess
      ? html`${entries.length > 0 && html`<ul class="rec-list">${entries.map(entry)}</ul>`}${isLess && LOCKED}`
      : html`<p class="note">${none}</p>`,
  );

/**
 * Rounded, so 90 seconds read as 2 min. The floor of zero covers a clock that was put back after
 * the start.
 */
const minutes = (since: number): number => Math.max(0, Math.round((Date.now() - since) / MINUTE));

/**
 * The order of the cases matters: a download that waits says so instead of its percentage, and an
 * unknown total leaves before the division. Rounding down keeps 100 % for a complete file:
 * 1,500,000 of 4,000,000 bytes is 37.5, shown as 37 %.
 */
function progress({ dl, bytes, total = 0, start, waits }: RunningRecording): string {
  if (waits) return `${fmtBytes(bytes)} · attend une connexion libre`;
  if (!dl) return `${fmtBytes(bytes)} – ${minutes(start)} min`;
  if (!total) return `${fmtBytes(bytes)} · téléchargement`;
  return `${Math.floor((bytes / total) * 100)} % · ${fmtBytes(bytes)} / ${fmtBytes(total)} · téléchargement`;
}

/**
 * `add` tests against these keys too: the form's "none" isn't among them, so a single recording
 * gets no `rep`.
 */
const REPEATS: Record<Repeat, string> = {
  day: "tous les jours",
  wd: "du lundi au vendredi",
  week: "chaque semaine",
};

const when = ({ s, e, rule, rep }: RecordingSchedule): string =>
  [`${dtFr(s)} → ${timeFr(e)}`, rule && "série", rep && REPEATS[rep]].filter(Boolean).join(" · ");

/** Whoever doesn't know the code of the host's files reads no name of what this page didn't record. */
let strange = true;

function renderLists(): void {
  const running = [...RECS.values()].map((r) => ({
    ...r,
    icon: r.dl ? "download" : "rec",
    // It stays, so that an adult can stop it.
    title: mayName(r) && !(strange && !begunHere.has(r.id)) ? baseName(r.file) : NAMELESS,
    act: "stop",
  }));
  list(
    "rNow",
    running.filter((r) => !r.dl).map((r) => ({ ...r, button: "Arrêter" })),
    html`Aucun`,
  );
  list(
    "rDl",
    running.filter((r) => r.dl).map((r) => ({ ...r, button: "Annuler" })),
    html`Aucun en cours · menu d'un film › « Télécharger (hors connexion) ». Les films terminés sont dans la Bibliothèque ci-dessous.`,
  );
  for (const r of running) {
    // Ids may hold characters that mean something in a selector, hence the escape. The row exists
    // because both lists were just drawn from the same array, and they stand before the other
    // lists, so theirs is the first match.
    const row = $(`[data-id="${CSS.escape(r.id)}"]`, el("rLists"))!;
    setText($("small", row)!, progress(r));
    // The share that is done, for the style sheet: 1 GB of 4 gives 25%. Without a total it stays
    // at 0.
    row.style.setProperty("--x", r.total ? `${(r.bytes / r.total) * 100}%` : "0");
  }
  // A locked channel isn't named here either.
  const isOpen = ({ cid, name }: { cid: ItemId; name: string }) => {
    // A plan can outlast its channel in the catalogue. Then the name saved with it is all there is
    // to judge by.
    const c = catalogue.get(cid);
    return c ? !catalogue.hiddenByLock(c) : !isNameHidden(name);
  };
  // What has begun stands above.
  const plans = S.sch.filter((p) => !(p.on && isRec({ id: p.cid })));
  // The sort works on the copy that `filter` made, so the saved order stays. `plans` is kept apart
  // because `wantCode` needs the full list beside the shown one.
  const coming = plans.filter(isOpen).sort((a, b) => a.s - b.s);
  const rules = S.rules.filter(isOpen);
  list(
    "rSch",
    coming.map((p) => ({
      id: p.id,
      icon: "clock",
      title: [p.name, p.title].filter(Boolean).join(" "),
      note: when(p),
      act: "cancel",
      button: "Annuler",
    })),
    html`Aucun`,
    wantCode(plans, coming),
  );
  list(
    "rRul",
    rules.map(({ id, title, name }) => ({
      ...{ id, title, icon: "refresh", act: "unrule", button: "Supprimer" },
      note: `${asIs(name)} · toutes les diffusions`,
    })),
    html`Aucune : utilisez le bouton ${ic("layers", 14)} à côté d'un programme du guide.`,
    wantCode(S.rules, rules),
  );
}

/** What went wrong while nobody looked. */
function renderNews(): void {
  const news = shownWarnings(opt("recWarn"));
  el("rNews").hidden = !news.length;
  update(
    el("rNews"),
    html`<ul>${news.map(({ at, msg }) => html`<li><b>${msg}</b><small>${dtFr(at)}</small></li>`)}</ul><button type="button" class="btn gh" data-act="read">Compris</button>`,
  );
}

/**
 * Bytes counted for an hour of HD in the estimate: 50 GB free read as about 20 h.
 */
const HD_HOUR = 2_500_000_000;
/**
 * With fewer bytes free than this, the space is marked as an error.
 */
const LITTLE = 2_000_000_000;

/**
 * The assertions on the recorder and `show` rest on `renderPlace`, which hides the button where
 * the host has no `show` or no folder is known.
 */
async function openFolder(dir: string): Promise<void> {
  const { library, show } = recorder()!;
  if (!(await mayFiles())) return;
  const files = (await library?.().catch(() => [])) ?? [];
  // Nobody is asked for the code of what isn't locked.
  if (boot.partial && lockActive()) await whenFull();
  // The folder shows files that the list here holds back. If 8 of 10 may be shown, the lock has to
  // be opened first; if all 10 may, nobody is asked.
  if (shownFiles(files).length < files.length && !(await unlock())) return;
  // The host opens the folder that a path lies in.
  await show!(`${dir}/.`).catch(() => {});
}

async function renderPlace(): Promise<void> {
  const room = await recorder()
    ?.space?.()
    .catch(() => undefined);
  // The user's own folder comes before the host's. With neither, the label falls back to a fixed
  // text and the button to open it stays hidden.
  const dir = S.rdir || room?.dir;
  draw($("span", el("rDir"))!, `Dossier : ${dir || "Vidéos\\Vyn-IPTV"}`);
  // Any other player would open what lies there.
  el("rOpen").hidden = !dir || !recorder()?.show || kids();
  el<HTMLButtonElement>("rDir").disabled = kids();
  // Assigned, not added: each render replaces the handler, which then has the current folder.
  el("rOpen").onclick = () => void openFolder(dir!);
  // A negative number means that the free space isn't known, as in `whyNot`. The line then stays
  // as it was.
  if (!room || room.free < 0) return;
  const space = el("rSpace");
  draw(space, `Espace libre : ${fmtBytes(room.free)} (≈ ${Math.round(room.free / HD_HOUR)} h de HD)`);
  space.classList.toggle("err", room.free < LITTLE);
}

export function render(): void {
  renderNews();
  renderLists();
  void filesShut().then((isShut) => {
    // `strange` begins as true, so names are withheld until the first answer is there. The lists
    // are drawn a second time just when the answer differs from what they were drawn with.
    if (isShut === strange) return;
    strange = isShut;
    renderLists();
  });
  void renderLibrary(el("rLib"));
  void renderPlace();
}

const ACTS: Record<string, (id: string) => unknown> = {
  stop: stopRec,
  cancel: cancelPlan,
  unrule: removeRule,
  unlock,
  // Takes away what was on display and leaves the warnings that were held back. `includes`
  // compares by identity, so `shownWarnings` has to pass on the entries themselves.
  read() {
    const read = shownWarnings(opt("recWarn"));
    return setOpt(
      "recWarn",
      opt("recWarn").filter((one) => !read.includes(one)),
    );
  },
};

async function onPress(e: Event): Promise<void> {
  // The click may have hit something inside the button, so the search climbs from there. Beside a
  // button it finds nothing, and no act follows.
  const button = (e.target as Element).closest<HTMLElement>("[data-act]");
  const act = ACTS[button?.dataset["act"] ?? ""];
  // The library follows its own buttons.
  if (!act || el("rLib").contains(button)) return;
  // Awaited, so that the drawing below shows the result. "Compris" stands in no row and passes an
  // empty id, which `read` ignores.
  await act(button!.closest<HTMLElement>("[data-id]")?.dataset["id"] ?? "");
  render();
}

// The form

/** A moment as date fields have it. */
const field = (t: number): string => localTime(t).slice(0, 16);

/** What the form was opened with, by field. */
const given: Record<string, number> = {};

/**
 * The moment in a field. One that the user hasn't changed is what it was: in the night when clocks are put back, a field
 * can't tell two moments apart.
 */
function moment(id: string): number {
  const { value } = el<HTMLInputElement>(id);
  const t = given[id]!;
  // Fields hold whole minutes. A start of 20:15:42 shows as 20:15 and, left alone, comes back with
  // its 42 seconds; changed to 20:16, it is 20:16:00.
  return value === field(t) ? t : new Date(value).getTime();
}

/** The channels to choose from: the one that was asked for, and those that the user watches. */
function channels(c?: CatalogItem): CatalogItem[] {
  const own = [...S.fav, ...S.hist.map((h) => h.id)].map((id) => catalogue.get(id));
  // The set drops a channel that is both a favourite and in the history, and keeps the order. The
  // one asked for comes first, so the cut at 60 can't reach it.
  const all = new Set(
    [c, ...own].filter((x): x is CatalogItem => !!x && isLive(x) && !catalogue.hiddenByLock(x)),
  );
  return [...all].slice(0, 60);
}

function fill(c: CatalogItem | undefined, { s, e, title = "" }: Asked): void {
  // Without a programme the form proposes an hour that begins in five minutes: opened at 20:00, it
  // says 20:05 to 21:05.
  const start = s ?? Date.now() + 5 * MINUTE;
  const offered = channels(c);
  update(
    el("rCh"),
    html`${!c && html`<option value="">aucune</option>`}${offered.map((x) => html`<option translate="no" value="${x.id}">${catalogue.name(x)}</option>`)}`,
  );
  // Without a channel this selects the empty option, which is offered in that case alone and which
  // `add` turns down.
  el<HTMLSelectElement>("rCh").value = c?.id ?? "";
  el("rHint").hidden = !!c;
  const set = (id: string, value: string) => {
    el<HTMLInputElement>(id).value = value;
  };
  set("rTit", title);
  // Kept in full before the fields cut them to the minute, since `moment` compares with them
  // later.
  Object.assign(given, { rS: start, rE: e ?? start + HOUR });
  for (const [id, t] of Object.entries(given)) set(id, field(t));
  set("rPad", String(S.pad));
  set("rRep", "none");
}

async function add(): Promise<void> {
  const value = (id: string) => el<HTMLInputElement>(id).value;
  const c = catalogue.get(value("rCh"));
  if (!c) return toast("Choisissez d'abord une chaîne", "warn");
  // Taken from the store, not from the field: the field's change listener has already rounded and
  // limited it there.
  const pad = S.pad * MINUTE;
  const ps = moment("rS");
  // The margin widens both ends: 20:00 to 21:00 with 5 minutes becomes 19:55 to 21:05, while `ps`
  // still says 20:00.
  const [s, e] = [ps - pad, moment("rE") + pad];
  // Written as a negation so that an unreadable date, which gives NaN, is refused too. The start
  // may lie in the past, so a programme that is already on can be planned.
  if (!(e > s && e > Date.now())) return toast("Dates invalides", "err");
  const rep = value("rRep");
  const wish = {
    title: value("rTit").trim(),
    s,
    e,
    ps,
    after: pad,
    ...(rep in REPEATS && { rep: rep as Repeat }),
  };
  if (await addPlan(c, wish)) toast(`Enregistrement programmé${wish.rep ? " (récurrent)" : ""}`, "ok");
}

// The dialog

const section = (id: string, title: string): Markup =>
  html`<section aria-labelledby="${id}T"><h3 id="${id}T">${title}</h3><div id="${id}"></div></section>`;

/**
 * Called once, by `open`. The list listener sits on a container that stays while its rows are
 * redrawn, so new rows need none of their own.
 */
function build(): void {
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dRc" class="tall" aria-labelledby="rTitle">
      ${dlgHead("rTitle", "Enregistrements")}
      <div class="body">
        <div id="rLists">
          <div id="rNews" role="status"></div>
          ${section("rNow", "En cours")}${section("rDl", "Téléchargements")}${section("rSch", "Programmés")}${section("rRul", "Règles de série")}${section("rLib", "Bibliothèque")}
        </div>
        <form id="rForm">
          <h3>Programmer</h3>
          <label>Chaîne<select id="rCh" class="field"></select></label>
          <p id="rHint" class="note">Lancez une chaîne, ou utilisez ${ic("rec", 14)} à côté d'un programme du guide.</p>
          <label>Titre<input id="rTit" class="field" placeholder="Facultatif" autocomplete="off"></label>
          <label>Début<input id="rS" class="field" type="datetime-local" required></label>
          <label>Fin<input id="rE" class="field" type="datetime-local" required></label>
          <div class="pair">
            <label title="Minutes enregistrées avant et après">Marge (min)<input id="rPad" class="field" type="number" min="0" max="60"></label>
            <label>Répéter<select id="rRep" class="field">
              <option value="none">Une seule fois</option>
              <option value="day">Tous les jours</option>
              <option value="wd">Du lundi au vendredi</option>
              <option value="week">Chaque semaine</option>
            </select></label>
          </div>
          <button type="submit" class="btn pri">Programmer</button>
          <p class="note">Vyn TV doit être ouvert à cette heure-là.</p>
        </form>
      </div>
      <footer>
        <button type="button" id="rDir" class="btn gh">${ic("folder", 16)}<span></span></button>
        <button type="button" id="rOpen" class="rec-x" title="Ouvrir le dossier" aria-label="Ouvrir le dossier" hidden>${ic("ext", 17)}</button>
        <span id="rSpace"></span>
      </footer>
    </dialog>`,
  );
  el("rLists").addEventListener("click", onPress);
  el("rForm").addEventListener("submit", (e) => {
    e.preventDefault();
    void add();
  });
  el("rPad").addEventListener("change", () => {
    // Whole minutes from 0 to 60: 75 becomes 60, 2.5 becomes 3, and an empty field 0.
    S.pad = Math.max(0, Math.min(60, Math.round(Number(el<HTMLInputElement>("rPad").value)) || 0));
    save();
  });
  // Lets scripts put the focus on the title without making it a stop for the Tab key.
  el("rTitle").tabIndex = -1;
  // Once it has opened the lock, the next press is meant for nothing that stands there now.
  for (const id of ["rSch", "rRul", "rLib"])
    setHeir(el(id), ({ dataset }) => (dataset["act"] === "unlock" ? el("rTitle") : null));
  el("rDir").onclick = () => void chooseFolder().then(render);
}

/** What a programme of the guide gives to the form. */
interface Asked {
  s?: number | undefined;
  e?: number | undefined;
  title?: string | undefined;
}

export function open(c: CatalogItem | undefined, asked: Asked): void {
  if (!$("#dRc")) build();
  const { cur } = playing;
  fill(c ?? (cur && isLive(cur) ? cur : undefined), asked);
  render();
  // Whoever came to plan finds the form first, also where it stands below.
  el("dRc").classList.toggle("plan", !!c);
  openDlg("#dRc");
  // The timer may be up to 30 seconds away, so the recorder is asked now. While the dialog is
  // open, the looks follow every 2 seconds.
  void pollRec();
  // The dialog is kept between openings, and with it the place it was scrolled to.
  el("rLists").parentElement!.scrollTop = 0;
  // A programme only has to be confirmed.
  const first = c ? $("[type=submit]", el("rForm"))! : el("rTitle");
  // Without `preventScroll`, focusing the submit button could scroll the body away from the top
  // again.
  first.focus({ preventScroll: true });
}
