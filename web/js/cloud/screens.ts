/*
 * Draws the account pane of the settings and builds the dialog that invites people to sign in.
 * settings() hands over the element, paint() fills it from the list of parts that fits whether
 * somebody is signed in, and news of the account, an option or the profile calls paint() again.
 * Clicks and changes are caught on the pane itself: data-do picks an entry of ACTS, data-on names
 * an option, data-name marks the greeting field. The element is kept in the module, so the pane
 * given last is the one that follows.
 */
import { trueNow } from "../../common/account/truetime";
import { hear } from "../changes";
import { sync } from "../devices";
import { apply } from "../i18n";
import { asksSignIn } from "../lib/google";
import { DAY, MINUTE } from "../lib/units";
import { mayDo } from "../profiles";
import { type Options, opt, S, setOpt } from "../store";
import type { DeviceKind } from "../types/sync";
import { ask, openDlg, toast } from "../ui";
import { $, draw, dtFr, html, ic, initials, insert, type Markup, update } from "../util";
import {
  configured,
  displayName,
  email,
  enterClient,
  lastError,
  lastSync,
  login,
  logout,
  photo,
  run,
  status,
  user,
} from "./account";
import { gButton } from "./button";
import { needsGrant, onDevice } from "./device";
import { versions } from "./versions";

/* The account in the settings, and the invitation to have one. */

// The invitation

function invitation(): HTMLDialogElement {
  // Built at the first call and found again by its id afterwards, so its handlers are bound once
  // and the ids inside it stay unique.
  const known = $<HTMLDialogElement>("#dGoogle");
  if (known) return known;
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dGoogle" aria-labelledby="googleT">
      <header><h2 id="googleT">Retrouvez tout, partout</h2><button type="button" data-close title="Fermer" aria-label="Fermer">${ic("x", 20)}</button></header>
      <div class="body">
        <p>Connectez-vous avec votre compte Google : vos films, séries et chaînes reprennent exactement là où vous vous êtes arrêté, sur votre PC, votre téléphone, votre tablette et votre TV.</p>
        <p class="note">Reprises, chaînes récentes, favoris, listes et sources sont enregistrés dans votre propre Google Drive, dans un dossier caché réservé à Vyn TV. Rien n'est envoyé ailleurs. Sur un nouvel appareil, il suffit de se connecter : vos sources y viennent d'elles-mêmes.</p>
      </div>
      <footer><button type="button" class="btn gh" data-do="never">Ne plus demander</button><button type="button" class="btn" data-close>Plus tard</button>${gButton("googleIn")}</footer>
    </dialog>`,
  );
  const dialog = $<HTMLDialogElement>("#dGoogle")!;
  $("#googleIn")!.onclick = () => {
    dialog.close();
    void login();
  };
  // Stores the same option that the signed-out pane shows the other way round, so the choice can
  // be undone there.
  $('[data-do="never"]', dialog)!.onclick = () => {
    void setOpt("gNever", true);
    dialog.close();
    toast("Vous pourrez vous connecter avec le bouton Profil, en haut", "info");
  };
  return dialog;
}

/**
 * The focus comes after opening, because a button inside a closed dialog can't take it.
 */
export function invite(): void {
  openDlg(invitation());
  $("#googleIn")!.focus();
}

// The settings

type Act = (button: HTMLElement) => unknown;

/**
 * Keyed by the data-do of the pressed button. onClick() awaits what an entry returns before it
 * draws again, so an entry with work to wait for has to return its promise.
 */
const ACTS: Readonly<Record<string, Act>> = {
  in: login,
  client: enterClient,
  sync: () => run(true),
  versions,
  out: logout,
  profiles: () => import("../profiles").then((profiles) => profiles.open()),
  avatar: (anchor) => import("../profiles").then((profiles) => profiles.avatarMenu(undefined, { anchor })),
  async pull() {
    const sure = await ask({
      title: "Tout récupérer depuis mon compte",
      msg: "Sources, réglages, listes, favoris, éléments masqués et rappels : la version de votre compte Google remplace celle de cet appareil quand elles diffèrent.",
      ok: "Récupérer",
    });
    // Both the confirmation and the permission come before anything is forgotten; a refusal of
    // either leaves this device as it was.
    if (!sure || !(await mayDo("takeAll"))) return;
    // The marks must go before the exchange starts: run() would otherwise still find them and
    // weigh this device's state with them.
    sync.forgetLocalMarks();
    await run(true);
  },
};

const button = (act: string, label: string, icon?: IconName, cls = ""): Markup =>
  html`<button type="button" class="btn ${cls}" data-do="${act}">${icon && ic(icon, 16)}${label}</button>`;

/**
 * The date of the last exchange stands here only beside a failure; when all is well state() shows
 * it, so it never appears twice. With no exchange yet (0) neither shows a date. Without a photo
 * the first initial of the name, else of the address, else "?" takes its place.
 */
function who(): Markup {
  const face = photo();
  const at = lastSync();
  const failed = lastError() || unfinished();
  return html`<button type="button" class="pav" data-do="avatar" title="Changer mon avatar" aria-label="Changer mon avatar">${
    face
      ? html`<img src="${face}" alt="" referrerpolicy="no-referrer">`
      : initials(displayName() || email() || "?").slice(0, 1)
  }</button>
  <div><b translate="no">${email() || "Compte Google"}</b><small>Synchronisation automatique : au démarrage, toutes les minutes, au retour dans l'application et après chaque changement${
    failed && at > 0 && ` · dernière : ${dtFr(at)}`
  }</small></div>`;
}

/** What the user left out at his sign-in. */
const unfinished = (): string | false =>
  onDevice()
    ? needsGrant() && "Google demande une nouvelle autorisation : reconnectez-vous."
    : !!S.cloud?.noDrive &&
      "Autorisation Google Drive manquante : reconnectez-vous et laissez cochée la case « données de configuration de l'application ».";

/**
 * An error of the last exchange goes before a missing authorisation. If the message asks for a new
 * sign-in, a browser gets that button here, whereas a device gets none, since the "acts" part
 * offers it while needsGrant() holds. Other errors get a retry.
 */
function state(): Markup {
  const why = lastError() || unfinished();
  const at = lastSync();
  if (!why)
    return html`${at > 0 && html`<p class="cloud-ok">${ic("check", 16)}Synchronisé · dernière fois ${dtFr(at)}</p>`}`;
  const help = asksSignIn(why)
    ? !onDevice() && button("in", "Se reconnecter", "refresh", "pri")
    : button("sync", "Réessayer", "refresh");
  return html`<div class="cloud-err" role="alert">${ic("warn", 20)}<div><b>La synchronisation ne fonctionne pas sur cet appareil</b><p>${why}</p></div>${help}</div>`;
}

/**
 * The field's limit of 24 characters is repeated in onChange(), which cuts the trimmed value
 * again; change both together.
 */
function called(): Markup {
  const name = displayName();
  return html`<div class="set-row set-wide"><div><b>Nom affiché à l'accueil</b><small>« Bonsoir … » : vide = prénom du compte Google${name && ` (${name})`}</small></div>
    <input type="text" class="field" data-name maxlength="24" placeholder="${name || "ex. Vyn"}" value="${opt("greetName")}" aria-label="Nom affiché à l'accueil" autocomplete="off" spellcheck="false"></div>
  <div class="cloud-acts">${button("avatar", "Changer mon avatar", "user")}${button("profiles", "Profils…", "users")}</div>`;
}

/**
 * The names of the options that are boolean: other keys become never, which vanishes from the
 * union. So a text option in SWITCHES doesn't compile.
 */
type Switch = {
  [K in keyof Options]: Options[K] extends boolean ? K : never;
}[keyof Options];

/** What travels, and whether turning it on calls for an exchange. */
const SWITCHES: readonly [k: Switch, label: string, syncs?: true][] = [
  ["syncSrcs", "Synchroniser mes sources (mots de passe chiffrés)", true],
  ["syncMsgs", "Messages du compte (« regardée sur un autre appareil », « source ajoutée / retirée »)"],
  ["syncSet", "Synchroniser aussi mes réglages (langue audio, sous-titres, sauts, guide…)", true],
  ["syncLook", "Même apparence sur mes PC et téléphones (thème, couleurs, police, arrondis)", true],
];

const toggle = (k: string, label: string, on: boolean): Markup =>
  html`<label class="set-row"><div><b>${label}</b></div><input type="checkbox" role="switch" data-on="${k}" ${on && html`checked`}></label>`;

/**
 * The empty key serves a device that told no kind; devices() falls back to the monitor as well for
 * a kind that isn't listed.
 */
const ICONS: Record<DeviceKind | "", IconName> = { tv: "tv", pc: "monitor", phone: "phone", "": "monitor" };

/** How long ago a device took part. */
export function since(at: number, now = trueNow()): string {
  // Rounded, not cut: 90 seconds give 2 and read "il y a 2 min", 80 seconds give 1 and read "à
  // l'instant". A time slightly in the future is negative and reads "à l'instant" too. Further on,
  // 90 minutes become 2 h and 36 hours become 2 j.
  const minutes = Math.round((now - at) / MINUTE);
  if (minutes < 2) return "à l'instant";
  if (minutes < 60) return `il y a ${minutes} min`;
  const hours = Math.round(minutes / 60);
  return minutes < 24 * 60 ? `il y a ${hours} h` : `il y a ${Math.round(minutes / 60 / 24)} j`;
}

function devices(): Markup {
  // The latest to take part comes first. One silent for more than three days stays in the list and
  // is merely marked as old.
  const all = Object.entries(opt("seen")).sort(([, a], [, b]) => b.at - a.at);
  const old = (at: number) => trueNow() - at > 3 * DAY;
  return html`${
    all.length > 0 &&
    html`<h5>Appareils synchronisés</h5><ul>${all.map(
      ([id, { name, kind, at }]) =>
        html`<li class="${old(at) && "old"}">${ic(ICONS[kind] ?? "monitor", 16)}<span><span translate="no">${name || "Appareil"}</span>${id === opt("devId") && " (cet appareil)"}</span><small>${since(at)}</small></li>`,
    )}</ul>`
  }`;
}

/** Each part is drawn alone, so that what the user holds stays. */
type Part = [name: string, draw: () => Markup];

/**
 * The names serve twice: as the class of each part's box, and joined as the key by which paint()
 * tells this list from SIGNED_OUT. The two joined keys must differ, or signing in would keep the
 * wrong boxes.
 */
const SIGNED_IN: readonly Part[] = [
  ["who", who],
  ["state", state],
  ["name", called],
  ["set", () => html`${SWITCHES.map(([k, label]) => toggle(k, label, opt(k)))}`],
  ["devs", devices],
  [
    "acts",
    () =>
      html`${needsGrant() && gButton("gaRe", "Se reconnecter avec Google")}${button("sync", "Synchroniser maintenant", "refresh")}${button("pull", "Tout récupérer depuis mon compte", "download")}${button("versions", "Versions précédentes…", "clock")}${button("out", "Se déconnecter", undefined, "gh")}`,
  ],
];

const missing = (): string =>
  onDevice()
    ? "Google Play services est absent de cet appareil : connexion impossible."
    : "Identifiant client Google manquant (voir ci-dessous).";

/**
 * Where sign-in isn't configured a warning replaces the Google button. The button to enter the
 * client identifier joins it only in a browser, and only while setAdv is off.
 */
const SIGNED_OUT: readonly Part[] = [
  [
    "why",
    () =>
      html`<p>Connectez-vous avec votre compte Google : films, séries et chaînes reprennent là où vous vous êtes arrêté, sur tous vos appareils. Les données sont rangées dans un dossier caché de votre Google Drive, réservé à Vyn TV. Vos sources, réglages, listes, catégories masquées et rappels suivent aussi : sur un nouvel appareil, il suffit de se connecter.</p>
      ${configured() ? gButton("gaIn") : html`<p class="cloud-warn">${ic("warn", 16)}${missing()}</p>${!onDevice() && !opt("setAdv") && button("client", "Saisir l'identifiant")}`}`,
  ],
  ["set", () => toggle("gNever", "Proposer la connexion au démarrage", !opt("gNever"))],
];

let at: HTMLElement | undefined;

function paint(): void {
  // The listener at the end of the module is never removed, so this also runs before settings()
  // was called and after the pane has left the page.
  if (!at?.isConnected) return;
  const parts = user() ? SIGNED_IN : SIGNED_OUT;
  const names = parts.map(([name]) => name).join(" ");
  // The boxes are made anew only when the list changes, as from "who state name set devs acts" to
  // "why set" at sign-out. Otherwise they stay and just their contents are updated.
  if (at.dataset["parts"] !== names) {
    at.dataset["parts"] = names;
    draw(at, html`${parts.map(([name]) => html`<div class="cloud-part cloud-${name}"></div>`)}`);
  }
  parts.forEach(([, markup], i) => {
    // Found by position: the pane's direct children must be exactly the boxes, in the order of the
    // list.
    update(at!.children[i]!, markup());
  });
  apply(at);
}

async function onClick(e: Event): Promise<void> {
  const pressed = (e.target as Element).closest<HTMLButtonElement>("button");
  if (!pressed) return;
  // A Google button without a data-do is known by its class and means signing in. Another button
  // without one gives "", which has no entry, so nothing runs.
  const act = pressed.dataset["do"] ?? (pressed.classList.contains("gbtn") ? "in" : "");
  pressed.disabled = act === "sync";
  try {
    await ACTS[act]?.(pressed);
  } finally {
    // Runs after a failure too, so a failed exchange doesn't leave its button disabled.
    pressed.disabled = false;
    paint();
  }
}

async function onChange({ target }: Event): Promise<void> {
  const input = target as HTMLInputElement;
  if ("name" in input.dataset) {
    const name = input.value.trim().slice(0, 24);
    void setOpt("greetName", name);
    sync.soon(1500);
    toast(name ? `L'accueil vous dira « … ${name} »` : "Prénom du compte Google utilisé", "ok");
    return;
  }
  const k = input.dataset["on"] as Switch | undefined;
  if (!k) return;
  // Read before the wait below, during which a repaint could touch the box.
  const { checked } = input;
  if (k === "syncSet" && !(await mayDo("syncSettings"))) {
    // The browser has already flipped the box, so a refusal has to flip it back. Permission is
    // asked for turning it off as well as on.
    input.checked = !checked;
    return;
  }
  // gNever is shown reversed: ticking "Proposer la connexion" stores false.
  void setOpt(k, k === "gNever" ? !checked : checked);
  if (checked && SWITCHES.some(([key, , syncs]) => key === k && syncs)) void run();
}

/** Draws the account into the settings, where it follows what happens. */
export function settings(el: HTMLElement): void {
  // The element must already be in the page, or paint() returns at once. Dropping the key forces
  // new boxes even if the same element is handed over again, and handlers set as properties
  // replace the former ones instead of piling up.
  at = el;
  el.classList.add("cloud-pane");
  delete el.dataset["parts"];
  paint();
  el.onclick = (e) => void onClick(e);
  el.onchange = onChange;
  if (onDevice()) void status();
}

hear(["account", "option", "profile"], paint);
