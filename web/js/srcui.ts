import "../css/sources.css";
import { parseInWorker } from "../common/sources/m3u.client";
import { catalogue } from "./catalogue";
import { hear, tell } from "./changes";
import { gButton } from "./cloud";
import { cloud } from "./devices";
import { daysLeft } from "./lib/account";
import { accountOf, goesOn } from "./lib/deleted";
import { count, s, shortDay } from "./lib/locale";
import { isPlaylist } from "./lib/m3u";
import { hasNoAccount, helpFor, type Refusal, refusalOf } from "./lib/refusals";
import {
  canReload,
  httpLink,
  lacking,
  lostLists,
  parseXtreamLink,
  readServer,
  removedTwin,
  srcLabel,
} from "./lib/sources";
import { normMac } from "./lib/stalker";
import { leavesAll } from "./lib/syncshared";
import { MINUTE } from "./lib/units";
import { asks, mayDo } from "./profiles";
import { qrCards } from "./qrcards";
import {
  boot,
  mine,
  newSrcId,
  opt,
  provenSource,
  S,
  save,
  saveInTurns,
  setOpts,
  trySource,
  whenFull,
} from "./store";
import type { Source, SourceKind } from "./types/catalog";
import type { Offered } from "./types/ctx";
import type { PhoneSource } from "./types/host";
import { ask, lockShown, openDlg, pop, toast } from "./ui";
import { $, $$, draw, dtFr, html, ic, insert, type Markup, sleep } from "./util";

/* The Sources dialog: the subscriptions of this device, and the form that adds or changes one. */

type Shell = Pick<
  Offered,
  | "applyRules"
  | "fail"
  | "importList"
  | "loadM3U"
  | "loadStalker"
  | "loadXtream"
  | "refreshEPG"
  | "refreshSource"
  | "removeSource"
  | "runWizard"
  | "srcToggled"
>;
type Pane = SourceKind | "phone";
type Fields = Pick<Source, "h" | "u" | "p" | "url">;

let shell: Shell;
/** The source in the form; none while it holds a new one. */
let editing: Source | undefined;
/** The source being loaded from the form, and the end of that load. */
let pending: Source | undefined;
let settled: Promise<unknown> = Promise.resolve();

const KINDS: Record<SourceKind, string> = { xt: "Xtream", m3u: "M3U", stk: "Portail MAG" };

const el = (id: string) => $(`#${id}`)!;
const field = (id: string) => $<HTMLInputElement>(`#${id}`)!;
const typed = (id: string): string => field(id).value.trim();
const dialog = () => $<HTMLDialogElement>("#dSrc")!;

// The form

function show(pane: Pane): void {
  for (const b of $$("[data-p]", el("srcSeg"))) b.ariaPressed = String(b.dataset["p"] === pane);
  for (const p of $$("[data-pane]", dialog())) p.hidden = p.dataset["pane"] !== pane;
  // The name belongs to every kind: it stands before the button of the one that is shown.
  const name = el("sn").closest("label")!;
  name.hidden = pane === "phone";
  $(`[data-pane="${pane}"] [type=submit]`, dialog())?.before(name);
  if (pane === "phone") void startPhone();
  else globalThis.appx?.phoneStop?.()?.catch(() => {});
}

function showPassword(on: boolean): void {
  field("xp").type = on ? "text" : "password";
  el("xpEye").ariaPressed = String(on);
}

/** Fills the form with a source to change, or empties it for a new one. */
function srcForm(source?: Source): void {
  editing = source;
  const { kind, h, u, p, url, name } = source ?? {};
  const values = {
    xh: h,
    xu: u,
    xp: kind === "xt" && p,
    m3u: kind === "m3u" && url,
    kh: kind === "stk" && url,
    km: kind === "stk" && p,
    sn: name,
  };
  for (const [id, value] of Object.entries(values)) field(id).value = value || "";
  showPassword(false);
  show(kind ?? "xt");
  draw(el("srcFT"), source ? `Modifier « ${srcLabel(source)} »` : "Ajouter une source");
  el("srcCancel").hidden = !source;
  el("srcSeg").hidden = !!source;
  say("");
}

function say(text: string, mood: "" | "busy" | "ok" | "err" = ""): void {
  draw(el("msg"), text);
  el("msg").className = mood;
  if (text) el("msg").scrollIntoView({ block: "nearest" });
}

/** The field that holds what a refusal is about. */
const FIELDS: Record<SourceKind, Record<"address" | "password", string>> = {
  xt: { address: "xh", password: "xp" },
  m3u: { address: "m3u", password: "m3u" },
  stk: { address: "kh", password: "km" },
};

/** An error that keeps the form from being sent. */
function refuse(text: string, id: string): void {
  say(text, "err");
  field(id).focus();
}

function sendXtream(): void {
  const server = readServer(field("xh").value);
  const u = typed("xu") || server.u;
  const p = typed("xp") || server.p;
  if (!server.h || !u)
    refuse(
      "Renseignez l'adresse du serveur (ex. http://exemple.com:8080) et l'identifiant.",
      server.h ? "xu" : "xh",
    );
  else if (!p) refuse("Renseignez le mot de passe.", "xp");
  else void submitSrc("xt", { h: server.h, u, p }, shell.loadXtream);
}

/** Whether the link is that of the list in the form, with another password at most: its favourites hang on its items. */
function staysList(url: string): boolean {
  return editing?.kind === "m3u" && goesOn(accountOf(editing), { ...editing, url }, S.srcs);
}

function sendPlaylist(): void {
  const text = typed("m3u");
  const url = httpLink(text, "domain");
  const account = !staysList(url) && parseXtreamLink(url);
  if (isPlaylist(text)) void importText(text);
  else if (editing && !editing.url && !text) void rename(editing);
  else if (!url) refuse("Collez un lien commençant par http:// ou https://", "m3u");
  else if (account) void submitSrc("xt", account, (source) => loadLink(source, url));
  else void submitSrc("m3u", { url }, shell.loadM3U);
}

/** Loads the account that a playlist's link names. Where only the list is open, the link is that of a list. */
async function loadLink(source: Source, url: string): Promise<void> {
  try {
    await shell.loadXtream(source);
  } catch (e) {
    if (!hasNoAccount(e)) throw e;
    const list = { kind: "m3u", url } as const;
    if (source !== editing) source.id = removedTwin(S.srcGone, S.srcs, list)?.id ?? source.id;
    Object.assign(source, list, { h: undefined, u: undefined, p: undefined });
    await shell.loadM3U(source);
  }
}

function sendPortal(): void {
  const url = httpLink(typed("kh"), "none");
  const p = normMac(field("km").value);
  if (!url) refuse("Collez l'adresse du portail (avec http://).", "kh");
  else if (!p) refuse("Adresse MAC invalide : format 00:1A:79:XX:XX:XX", "km");
  else if (globalThis.appx?.stkReq) void submitSrc("stk", { url, p }, shell.loadStalker);
  else say("Les portails MAG fonctionnent dans l'application (Windows, téléphone, TV).", "err");
}

/**
 * Whether an adult is wanted for what changes the subscriptions: passwords stand here, and whole subscriptions can go.
 * The dialog may have been left open.
 */
const isGuarded = (): boolean => S.srcs.length > 0 && asks("sources");

/** An imported list has no link to load again: only its name can change. */
async function rename(source: Source): Promise<void> {
  if (isGuarded() && !(await mayDo("sources"))) return;
  source.name = typed("sn");
  save();
  renderSrcs();
  srcForm();
}

// Adding and changing

function newSource(kind: SourceKind, fields: Fields): Source {
  const id = removedTwin(S.srcGone, S.srcs, { kind, ...fields, name: typed("sn") })?.id ?? newSrcId();
  return { id, kind, name: "", at: 0, on: true };
}

/** Loads what the form holds. A new source that can't be loaded leaves nothing behind. */
async function submitSrc(
  kind: SourceKind,
  fields: Fields,
  load: (source: Source) => Promise<unknown>,
): Promise<void> {
  if (pending || (isGuarded() && !(await mayDo("sources")))) return;
  // A phone may have sent another one meanwhile.
  if (pending) return;
  const known = editing;
  const source = known ?? newSource(kind, fields);
  trySource({ source, before: known && { ...known } });
  if (source.kind !== kind)
    Object.assign(source, { h: undefined, u: undefined, p: undefined, url: undefined });
  Object.assign(source, fields, { kind, name: typed("sn") });
  const first = !S.srcs.length;
  if (!known) S.srcs.push(source);
  setPending(source);
  renderSrcs();
  say("Connexion…", "busy");
  try {
    const done = load(source);
    settled = done.catch(() => {});
    await done;
  } catch (e) {
    if (!known) S.srcs = S.srcs.filter((other) => other !== source);
    // The form keeps what was typed. The source goes on with what worked, here and on the other devices.
    else Object.assign(source, provenSource(source));
    setPending(undefined);
    renderSrcs();
    shell.fail(el("msg"), e);
    say(el("msg").textContent ?? "", "err");
    repeat("err");
    const help = kind === "xt" && (e as Refusal).why === "denied" ? "password" : helpFor(e);
    if (help !== "retry" && dialog().open) field(FIELDS[kind][help]).focus();
    return;
  }
  setPending(undefined);
  srcForm();
  const items = renderSrcs().get(source.id) ?? { live: 0, film: 0, serie: 0 };
  leaveForm(source);
  // Deleted while it was being loaded.
  if (!S.srcs.includes(source)) return;
  // Only now: the next try after a mistyped password must find the same id.
  if (!known) S.srcGone = S.srcGone?.filter((gone) => gone.id !== source.id);
  // At once: its items are written soon, and are nobody's without it.
  void saveInTurns();
  const n = items.live + items.film + items.serie;
  say(`Source chargée : ${count(n)} élément${s(n)}.`, "ok");
  const wizard = !opt("wizardDone");
  // The welcome is over: there are the channels.
  if (first || wizard) dialog().close();
  repeat("ok");
  void shell.refreshEPG("force");
  shell.applyRules();
  if (wizard) shell.runWizard();
}

/** The form is empty, and may be that of another kind: its user goes on from what he has added. */
function leaveForm({ id }: Source): void {
  const at = document.activeElement;
  if (at === document.body || el("srcForm").contains(at))
    $(`[data-id="${id}"] [data-act="edit"]`, el("srcList"))?.focus({ preventScroll: true });
}

function setPending(source: Source | undefined): void {
  pending = source;
  if (!source) trySource();
  for (const b of $$<HTMLButtonElement>("button, input[type=file]", el("srcForm"))) b.disabled = !!source;
  tell("sources");
}

/** Whether the form is still loading a source: until that has worked, other devices are to hear nothing of it. */
export const isTrying = (source: Source): boolean => source === pending;

/** Repeats the message where it is seen when the dialog was closed during the load. */
function repeat(kind: "ok" | "err"): void {
  if (!dialog().open) toast(el("msg").textContent ?? "", kind, { ms: 8000 });
}

/** Adds a playlist from a file: picked in the dialog, or dropped on the window. */
export async function importFile(file: File): Promise<void> {
  if (!isPlaylist(await file.slice(0, 16_000).text())) {
    toast("Ce fichier n'est pas une liste M3U", "err");
    return;
  }
  await importText(file, file.name.replace(/\.[^.]*$/, ""));
}

/**
 * The list that lost its items and is to have those of a file again: favourites and names go by its id. None for a new
 * list, null when the user doesn't say which.
 */
async function lostAs(name: string): Promise<Source | undefined | null> {
  // The start's short list has a few sources only.
  if (boot.partial) await whenFull();
  const lost = lostLists(S.srcs, S.ch);
  const same = lost.find((s) => s.name === name);
  if (same || lost.length < 2) return same ?? lost[0];
  let chosen: Source | undefined | null = null;
  const entry = (label: string, source?: Source) => ({
    label,
    icon: "list",
    fn: () => void (chosen = source),
  });
  await pop([
    { hdr: "Quelle liste ce fichier remplit-il ?" },
    ...lost.map((s) => entry(srcLabel(s), s)),
    entry("Une nouvelle liste"),
  ]);
  return chosen;
}

/** Says that a playlist from a file has lost its items, and leads to where the file is added again. */
export async function tellLost(sources: readonly Source[] = S.srcs): Promise<void> {
  if (boot.partial) await whenFull();
  const [lost] = lostLists(sources, S.ch);
  if (!lost) return;
  const said =
    "Votre liste vient d'un fichier. Une sauvegarde ne la contient pas : ajoutez ce fichier à nouveau.";
  toast(said, "warn", { ms: 15_000, action: { label: "Ouvrir la source", fn: () => openSrc(lost) } });
}

async function importText(text: string | Blob, name = ""): Promise<void> {
  while (pending) await settled;
  if (!dialog().open && !(await openSrc())) return;
  // A list can take the place of a list only.
  if (editing && editing.kind !== "m3u") srcForm();
  const called = typed("sn") || name;
  if (!editing) {
    const lost = await lostAs(called);
    if (lost === null) return;
    if (lost) srcForm(lost);
  }
  show("m3u");
  field("sn").value = typed("sn") || called;
  await submitSrc("m3u", { url: "" }, async (source) => shell.importList(source, await parseInWorker(text)));
}

// The list

const STEPS = ["Abonnement", "Chargement", "C'est parti"];

function welcome(): Markup {
  return html`<ol class="steps">${STEPS.map(
    (step, i) =>
      html`<li ${i === Number(!!pending) && html`aria-current="step"`}><i>${i + 1}</i><span>${step}</span></li>`,
  )}</ol>
  <p>Entrez ci-dessous les informations reçues de votre fournisseur (compte Xtream, lien M3U ou portail MAG). Vyn TV ne fournit aucune chaîne : il lit votre abonnement.</p>
  ${
    cloud.configured() &&
    (!cloud.user() || cloud.expired()) &&
    html`<p class="cloud"><span>Déjà configuré sur un autre appareil ?</span>${gButton("welG", cloud.user() ? "Se reconnecter avec Google" : "Tout récupérer avec Google")}</p>`
  }`;
}

/** The subscription in one line, as its provider told it last. */
function subscription({ info }: Source): string {
  if (!info) return "";
  const left = daysLeft(info.exp, Date.now());
  const until = shortDay(new Date(info.exp));
  return [
    !info.status || info.status === "Active" ? "Actif" : info.status,
    info.exp && (left > 0 ? `expire dans ${left} j (${until})` : "expiré"),
    info.maxc && `${info.maxc} connexion${s(info.maxc)}`,
    info.trial && "essai",
  ]
    .filter(Boolean)
    .join(" · ");
}

function state(source: Source): Markup {
  const { at, ms = 0, err } = source;
  const warn = lacking(source);
  const slow = ms > 60_000 && ` · serveur lent (${Math.round(ms / 1000)} s)`;
  return html`${at > 0 && html`<p>Actualisé ${dtFr(at)}${slow}</p>`}${
    err && err.at > at
      ? html`<p class="bad">⚠ ${refusalOf(err) ? "Refusée" : "Injoignable"} depuis ${dtFr(err.at)} : ${err.msg}</p>`
      : warn &&
        html`<p class="warn">⚠ ${warn.msg} le ${dtFr(warn.at)}${warn.kept !== false && " (liste précédente gardée)"}</p>`
  }`;
}

function line(source: Source, n = { live: 0, film: 0, serie: 0 }): Markup {
  const label = srcLabel(source);
  const button = (act: string, icon: string, title: string) =>
    html`<button type="button" data-act="${act}" title="${title}" aria-label="${title} ${label}">${ic(icon, 17)}</button>`;
  return html`<li data-id="${source.id}" class="${source.on === false && "off"}">
    <input type="checkbox" role="switch" title="Activer / désactiver" aria-label="Activer ${label}" ${source.on !== false && html`checked`}>
    <h3><b translate="no">${label}</b><span>${KINDS[source.kind] ?? KINDS.m3u}</span></h3>
    <nav>
      ${canReload(source) && button("refresh", "refresh", "Actualiser")}
      ${button("edit", "edit", "Modifier")}
      ${button("delete", "trash", "Supprimer")}
    </nav>
    <div>
      ${!boot.partial && html`<p>${count(n.live)} chaîne${s(n.live)} · ${count(n.film)} film${s(n.film)} · ${count(n.serie)} série${s(n.serie)}</p>`}
      ${source.info && html`<p>${subscription(source)}</p>`}
      ${state(source)}
    </div>
  </li>`;
}

/** Draws the list. Answers with what it counted, for a catalogue is long. */
export function renderSrcs(): ReturnType<typeof catalogue.srcCounts> {
  // A first source that is still being tried is not one yet.
  const sources = S.srcs.filter((source) => source !== pending || source.at > 0);
  const list = el("srcList");
  el("srcT").textContent = sources.length ? "Sources" : "Bienvenue sur Vyn TV";
  dialog().classList.toggle("first", !sources.length);
  const counts = catalogue.srcCounts();
  draw(list, sources.length ? html`<ul>${sources.map((x) => line(x, counts.get(x.id)))}</ul>` : welcome());
  return counts;
}

async function remove(source: Source): Promise<void> {
  const label = srcLabel(source);
  const everywhere = !!cloud.user() && opt("syncSrcs") && leavesAll(source, S.srcs);
  const sure = await ask({
    title: "Supprimer la source",
    msg: everywhere
      ? `Retirer « ${label} » et toutes ses chaînes, films et séries de tous vos appareils ?
« Désactiver » ne vaut que pour celui-ci.`
      : `Retirer « ${label} » et toutes ses chaînes, films et séries de l'application ?`,
    ok: "Supprimer",
    danger: true,
  });
  if (!sure) return;
  await shell.removeSource(source);
  renderSrcs();
  if (!pending || pending === source) srcForm();
}

/** Brings what the user has on his other devices; then the welcome is over. */
async function fromAccount(): Promise<void> {
  if (!(await cloud.login())) return;
  renderSrcs();
  say("Récupération de vos sources…", "busy");
  await cloud.run();
  renderSrcs();
  const error = cloud.lastError();
  const none = !S.srcs.length && "Ce compte n'a pas encore de source : ajoutez la vôtre ici.";
  say(error || none || "", error ? "err" : "ok");
  if (S.ch.length) dialog().close();
}

async function onListClick(e: Event): Promise<void> {
  const button = (e.target as Element).closest<HTMLButtonElement>("button");
  if (button?.id === "welG") return fromAccount();
  const id = button?.closest<HTMLElement>("[data-id]")?.dataset["id"];
  const source = S.srcs.find((x) => x.id === id);
  if (!button || !source) return;
  const act = button.dataset["act"];
  // The dialog may have been left open.
  if (act !== "refresh" && !(await mayDo("sources"))) return;
  if (act === "delete") await remove(source);
  else if (act === "refresh") {
    button.disabled = true;
    await shell.refreshSource(true, source);
    renderSrcs();
  } else if (!pending) {
    srcForm(source);
    el("srcForm").scrollIntoView({ block: "nearest" });
    field("sn").focus();
  }
}

async function onSwitch(e: Event): Promise<void> {
  const box = e.target as HTMLInputElement;
  const row = box.closest<HTMLElement>("[data-id]");
  const source = S.srcs.find((x) => x.id === row?.dataset["id"]);
  if (!row || !source) return;
  const on = box.checked;
  if (isGuarded() && !(await mayDo("sources"))) {
    box.checked = !on;
    return;
  }
  source.on = on;
  save();
  row.classList.toggle("off", !source.on);
  void shell.srcToggled(source);
}

/**
 * Opens the dialog with an empty form, or with a source to change. A load under way stays in it. False when the one who
 * watches may not.
 */
export async function openSrc(source?: Source, at: "address" | "password" = "address"): Promise<boolean> {
  if (isGuarded() && !(await mayDo("sources"))) return false;
  if (!pending) srcForm(source);
  renderSrcs();
  openDlg(dialog());
  // On a phone a field with the focus brings up the keyboard.
  const first = !S.srcs.length && matchMedia("(hover: hover)").matches;
  if (source && !pending) field(FIELDS[source.kind][at]).focus();
  else (first ? field("xh") : el("srcT")).focus();
  if (boot.partial) void whenFull().then(renderSrcs);
  return true;
}

// From a phone

/** The host closes the phone's way after 30 minutes, for who closed the tab: while it is shown, it is asked for again. */
const RENEW = 20 * MINUTE;
let renewing: ReturnType<typeof setTimeout> | undefined;

async function startPhone(again = false): Promise<void> {
  const box = el("phoneQr");
  clearTimeout(renewing);
  renewing = setTimeout(() => void (!box.hidden && startPhone(true)), RENEW);
  if (!again) draw(box, html`<i class="spin"></i>`);
  let urls: string[] = [];
  let error = "";
  try {
    const answer = await globalThis.appx!.phoneStart!();
    urls = (answer.ok && answer.urls) || [];
    error = answer.error ?? "";
  } catch (e) {
    error = e instanceof Error ? e.message : "";
  }
  if (!urls.length) {
    draw(box, html`<p>Impossible de préparer la page : ${error || "aucun réseau local"}</p>`);
    return;
  }
  draw(
    box,
    await qrCards(
      urls.slice(0, 2),
      "Même Wi-Fi que ce PC · saisissez l'abonnement sur le téléphone, il arrive ici",
    ),
  );
}

async function onPhone(message: PhoneSource): Promise<void> {
  if (message.kind === "gclient") {
    void setOpts({ gClient: message.id, gSecret: message.secret });
    toast("Identifiant Google reçu du téléphone", "ok");
    if (dialog().open) renderSrcs();
    return;
  }
  if (message.kind === "text") return;
  // Nothing opens over the lock.
  while (lockShown()) await sleep(500);
  while (pending) await settled;
  if (!dialog().open && !(await openSrc())) return;
  srcForm();
  field("sn").value = message.name ?? "";
  toast("Source reçue du téléphone : connexion…", "ok");
  if (message.kind === "xt") {
    show("xt");
    field("xh").value = message.h;
    field("xu").value = message.u;
    field("xp").value = message.p;
    sendXtream();
  } else {
    show("m3u");
    field("m3u").value = message.url;
    sendPlaylist();
  }
}

// The page

const text = (id: string, label: string, ph: string, mode = "text") =>
  html`<label><span>${label}</span><input id="${id}" class="field" type="text" inputmode="${mode}" placeholder="${ph}" autocomplete="off" autocapitalize="off" spellcheck="false"></label>`;

const page = (phone: boolean): Markup => html`<dialog id="dSrc" class="tall" aria-labelledby="srcT">
  <header>
    <h2 id="srcT" tabindex="-1">Sources</h2>
    <button type="button" data-close title="Fermer" aria-label="Fermer">${ic("x", 20)}</button>
  </header>
  <div class="body">
    <div id="srcList"></div>
    <section id="srcForm" aria-labelledby="srcFT">
      <h3><span id="srcFT"></span><button type="button" id="srcCancel" class="btn gh">Annuler</button></h3>
      <div id="srcSeg" class="seg" role="group" aria-label="Type de source">
        <button type="button" data-p="xt">Xtream</button>
        <button type="button" data-p="m3u">Liste M3U</button>
        <button type="button" data-p="stk">Portail MAG</button>
        <button type="button" data-p="phone" id="srcPhoneB" ${!phone && html`hidden`}>Téléphone</button>
      </div>
      <form data-pane="xt" novalidate>
        ${text("xh", "Adresse du serveur", "http://exemple.com:8080", "url")}
        ${text("xu", "Identifiant", "")}
        <label><span>Mot de passe</span><span class="pw"><input id="xp" class="field" type="password" autocomplete="off"><button type="button" id="xpEye" title="Afficher le mot de passe" aria-label="Afficher le mot de passe" aria-pressed="false">${ic("eye", 18)}</button></span></label>
        <button type="submit" id="goX" class="btn pri">Se connecter</button>
      </form>
      <form data-pane="m3u" novalidate>
        <label><span>Lien de la liste</span><textarea id="m3u" class="field" rows="2" placeholder="http://…" inputmode="url" autocomplete="off" autocapitalize="off" spellcheck="false"></textarea></label>
        <label class="file"><input type="file" id="fM3u" class="sr" accept=".m3u,.m3u8,.txt"><span class="btn">${ic("folder", 17)}Choisir un fichier</span><span>${matchMedia("(hover: hover)").matches ? "ou déposez-le ici, ou collez son contenu" : "ou collez son contenu"}</span></label>
        <button type="submit" id="goM3u" class="btn pri">Charger la liste</button>
      </form>
      <form data-pane="stk" novalidate>
        ${text("kh", "Adresse du portail", "http://exemple.com:8080/c/", "url")}
        ${text("km", "Adresse MAC", "00:1A:79:XX:XX:XX")}
        <button type="submit" id="goK" class="btn pri">Se connecter</button>
      </form>
      <div data-pane="phone" id="phoneQr"></div>
      ${text("sn", "Nom (facultatif)", "ex. Salon")}
      <p id="msg" role="status"></p>
    </section>
  </div>
</dialog>`;

export function init(ctx: Shell): void {
  shell = ctx;
  insert($("#dAsk")!, "beforebegin", page(!!globalThis.appx?.phoneStart && !globalThis.android));
  const send = { xt: sendXtream, m3u: sendPlaylist, stk: sendPortal };
  for (const form of $$<HTMLFormElement>("form", dialog()))
    form.addEventListener("submit", (e) => {
      e.preventDefault();
      if (!pending) send[form.dataset["pane"] as SourceKind]();
    });
  el("srcSeg").addEventListener("click", (e) => {
    const kind = (e.target as HTMLElement).closest<HTMLElement>("[data-p]")?.dataset["p"];
    if (!kind) return;
    show(kind as Pane);
    say("");
  });
  el("srcList").addEventListener("click", onListClick);
  el("srcList").addEventListener("change", onSwitch);
  el("srcCancel").addEventListener("click", () => srcForm());
  el("xpEye").addEventListener("click", () => showPassword(field("xp").type === "password"));
  const link = field("m3u");
  link.addEventListener("keydown", (e) => {
    if (e.key !== "Enter" || e.isComposing) return;
    e.preventDefault();
    link.form!.requestSubmit();
  });
  // A whole playlist would keep a text field busy for seconds.
  link.addEventListener("paste", (e) => {
    const pasted = e.clipboardData?.getData("text/plain") ?? "";
    if (!isPlaylist(pasted)) return;
    e.preventDefault();
    void importText(pasted);
  });
  const file = field("fM3u");
  file.addEventListener("change", () => {
    const chosen = file.files?.[0];
    if (chosen) void importFile(chosen);
    file.value = "";
  });
  dialog().addEventListener("close", () => {
    // A load goes on, with its form.
    if (!dialog().open && !pending) show("xt");
  });
  hear("loadstep", ({ id, txt }) => {
    if (pending?.id === id) say(`Chargement : ${txt}`, "busy");
  });
  globalThis.appx?.onPhoneSrc?.((message) => mine() && void onPhone(message));
}
