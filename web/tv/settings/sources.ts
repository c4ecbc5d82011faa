import { asShown } from "../../js/i18n";
import { type Help, helpFor, isAccount, type Refusal } from "../../js/lib/refusals";
import { lostText, readServer, sourceId } from "../../js/lib/sources";
import { asIs } from "../../js/lib/translate";
import type { Source, SourceKind } from "../../js/types/catalog";
import type { PhoneSource } from "../../js/types/host";
import { count, draw, html, type Markup, qrCode, s, sleep } from "../../js/util";
import { freeMoment, here } from "../calm";
import { C } from "../ctx";
import { addSource, opt, S, type SourceEntry, setOpt, srcLabel } from "../data";
import { asks, mayDo } from "../profiles";
import { $, busy, info, input, isTop, Layer, Menu, popLayer, pushLayer, toast, top } from "../ui";

/** What a person types of a source whose kind was chosen before. */
export type SourceForm = Omit<SourceEntry, "kind">;

interface Field {
  k: Exclude<keyof SourceForm, "id">;
  label: string;
  type?: "url" | "password";
  hint?: string;
}

interface Form {
  title: string;
  ok: string;
  /** What the waiting layer says first. */
  wait: string;
  fields: Field[];
}

const SERVER = "http://exemple.tv:8080";

const FORMS: Record<SourceKind, Form> = {
  xt: {
    title: "Compte Xtream",
    ok: "Se connecter",
    wait: "Connexion au serveur…",
    fields: [
      { k: "h", label: "Adresse du serveur", type: "url", hint: `ex. ${SERVER}` },
      { k: "u", label: "Identifiant" },
      { k: "p", label: "Mot de passe", type: "password" },
      { k: "name", label: "Nom (facultatif)", hint: "ex. Mon abonnement" },
    ],
  },
  stk: {
    title: "Portail MAG (Stalker)",
    ok: "Se connecter",
    wait: "Connexion au portail…",
    fields: [
      { k: "url", label: "Adresse du portail", type: "url", hint: `ex. ${SERVER}/c/` },
      { k: "mac", label: "Adresse MAC", hint: "00:1A:79:XX:XX:XX" },
      { k: "name", label: "Nom (facultatif)", hint: "ex. Mon portail" },
    ],
  },
  m3u: {
    title: "Liste M3U",
    ok: "Charger la liste",
    wait: "Chargement de la liste…",
    fields: [
      { k: "url", label: "Lien de la liste M3U", type: "url", hint: "http://…" },
      { k: "name", label: "Nom (facultatif)", hint: "ex. Ma liste" },
    ],
  },
};

/** True when this device can take what is typed on a phone. */
export const phoneReady = (): boolean => !!globalThis.appx?.remote?.info;

export function addFlow(kind: string): void {
  if (kind === "phone") void phoneSetup();
  else if (Object.hasOwn(FORMS, kind)) sourceForm(kind as SourceKind);
}

/** Where the form opens after a refusal. */
const PLACES: Record<Help, readonly Field["k"][]> = {
  password: ["p", "mac"],
  address: ["h", "url"],
  retry: [],
};

/**
 * The form of a source, one line a field. What was typed is still there after a failed connection, and what may `help`
 * is selected.
 */
export function sourceForm(kind: SourceKind, prefill: SourceForm = {}, help?: Help): void {
  const { title, ok, fields } = FORMS[kind];
  const v: SourceForm = { ...prefill };
  const layer = new Layer(
    "dlg",
    html`<div class="box wide">
      <header><div><h2>${title}</h2></div></header>
      <div class="list form"></div>
      ${
        phoneReady() &&
        html`<p class="tip">Plus simple : touche Retour, puis « Depuis mon téléphone » pour tout taper sur votre téléphone.</p>`
      }
    </div>`,
  );
  const list = $(".form", layer.el)!;

  const shown = ({ k, type, hint }: Field) => {
    const text = v[k] ?? "";
    return type === "password" ? "•".repeat(Math.min(text.length, 12)) : text || hint;
  };
  const lines = () =>
    draw(
      list,
      html`${fields.map(
        (f) =>
          html`<div class="it ${!v[f.k] && "void"}"><span><small>${f.label}</small><b>${shown(f) || "OK pour saisir"}</b></span></div>`,
      )}
      <div class="it go"><span><b>${ok}</b></span></div>`,
    );
  const missing = () => fields.findIndex((f) => f.k !== "name" && !v[f.k]);

  let first: ReturnType<typeof setTimeout> | undefined;
  function at(i: number): void {
    menu.i = i;
    menu.draw();
  }

  async function ask(i: number): Promise<void> {
    clearTimeout(first);
    const f = fields[i]!;
    const text = await input({
      label: f.label,
      value: v[f.k] ?? "",
      type: f.type ?? "text",
      hint: f.hint ?? "",
    });
    if (text === null || !layer.el.isConnected) return;
    v[f.k] = text.trim();
    if (f.k === "h") {
      const account = readServer(text);
      v.h = account.h;
      if (account.u) v.u = account.u;
      if (account.p) v.p = account.p;
    }
    lines();
    const next = missing();
    at(next < 0 ? fields.length : next);
    // An empty answer is not asked again by itself: the user may want out.
    if (next >= 0 && next !== i) await ask(next);
  }

  async function submit(): Promise<void> {
    const gap = missing();
    if (gap >= 0) {
      toast(`Renseignez : ${fields[gap]!.label}`, "warn");
      at(gap);
      return;
    }
    popLayer(layer);
    await connect({ ...v, kind }, (e) => sourceForm(kind, v, helpFor(e)));
  }

  lines();
  const menu = layer.zone(
    "form",
    new Menu(list, { ok: (i) => void (i < fields.length ? ask(i) : submit()) }),
  );
  if (help) {
    const wrong = fields.findIndex((f) => PLACES[help].includes(f.k));
    menu.i = wrong < 0 ? fields.length : wrong;
  }
  pushLayer(layer);
  layer.focus("form");
  if (!v[fields[0]!.k])
    first = setTimeout(() => {
      if (isTop(layer) && menu.i === 0) void ask(0);
    }, 250);
}

/** Why a load failed, as a sentence. */
export function reason(e: unknown): string {
  // The dictionaries have it without capital and full stop.
  const why = asShown((e instanceof Error && e.message) || "erreur inconnue");
  return `${why.charAt(0).toUpperCase()}${why.slice(1)}.`;
}

/** What to look at again. An account that has ended has nothing wrong in its form. */
function advice(kind: SourceKind, e: unknown): Markup | false {
  const help = helpFor(e);
  if (help === "retry" && isAccount(e)) return false;
  // Some panels answer a wrong password with a status alone.
  const denied = kind === "xt" && (e as Refusal).why === "denied";
  if (help !== "password" && !denied) return html`<p>Vérifiez l'adresse (avec le port, ex. ${SERVER}).</p>`;
  return html`<p>Vérifiez ${kind === "stk" ? "l'adresse MAC" : "l'identifiant et le mot de passe"}.</p>`;
}

/** Says `done` of sources that were loaded, or else which lists didn't come. */
export function sayLoaded(sources: readonly Source[], done: string, ms?: number): void {
  const lost = sources.map(lostText).filter(Boolean).join(" · ");
  toast(lost || done, lost ? "warn" : "ok", lost ? 7000 : ms);
}

/** Loads a source, new or edited. `failed` is called once the user has read why it can't be. */
export async function connect(entry: SourceEntry, failed?: (e: unknown) => void): Promise<void> {
  const stays = here();
  const wait = busy(FORMS[entry.kind].wait);
  try {
    const src = await addSource(entry, wait.set);
    wait.done();
    const n = { live: 0, film: 0, serie: 0 };
    for (const c of S.ch) if (sourceId(c) === src.id) n[c.type ?? "live"]++;
    void C.loadGuide();
    const first = S.srcs.length === 1 && !entry.id;
    if (first && stays()) C.go(C.home());
    sayLoaded(
      [src],
      `${asIs(srcLabel(src))} · ${count(n.live)} chaîne${s(n.live)} · ${count(n.film)} film${s(n.film)} · ${count(n.serie)} série${s(n.serie)}`,
      6000,
    );
    // The questions are asked over what they are about.
    if (first && !opt("wizardDone"))
      void sleep(600)
        .then(freeMoment)
        .then(() => C.wizard());
  } catch (e) {
    wait.done();
    // It went on in the background. What was typed is offered again all the same.
    if (!stays()) await freeMoment();
    const told = info("Connexion impossible", html`<p>${reason(e)}</p>${advice(entry.kind, e)}`);
    if (!failed) refusal = top() as Layer;
    await told;
    refusal = undefined;
    failed?.(e);
  }
}

let phone: Layer | undefined;
/** What was wrong with a source from a phone, as long as it is shown. */
let refusal: Layer | undefined;

/** Shows where a phone of the same network can type the source. */
export async function phoneSetup(): Promise<void> {
  const remote = globalThis.appx?.remote;
  if (!remote?.info) {
    await info("Indisponible", html`<p>Cette fonction nécessite l'application Android.</p>`);
    return;
  }
  const stays = here();
  const wait = busy("Chargement…");
  const told = () => remote.info!().catch(() => undefined);
  await setOpt("remote", true);
  let way = await told();
  for (let i = 0; i < 6 && !(way?.on && way.urls.length); i++) {
    await sleep(400);
    way = await told();
  }
  const url = way?.urls[0]?.replace("/?k=", "/setup?k=");
  const layer = new Layer(
    "dlg",
    html`<div class="box wide">
      <header><div><h2>Depuis votre téléphone</h2></div></header>
      <div class="txt ${url && "phone"}">${
        url
          ? html`<div class="qr">${await qrCode(url)}</div><ol>
              <li>Connectez le téléphone au même Wi-Fi que la TV.</li>
              <li>Scannez ce QR code avec l'appareil photo.</li>
              <li>Remplissez le formulaire, puis « Envoyer à la TV ».</li>
            </ol>
            <p>ou tapez dans le navigateur du téléphone :<br><b>${url}</b></p>
            <p class="wait"><i class="spin sm"></i>En attente du téléphone…</p>`
          : "Réseau local introuvable : vérifiez que la TV est connectée en Wi-Fi ou Ethernet."
      }</div>
      <div class="btns"><div class="btn pri it">Fermer</div></div>
    </div>`,
  );
  layer.zone("btns", new Menu($(".btns", layer.el)!, { dir: "h", ok: () => popLayer(layer) }));
  layer.hidden = () => void (phone = undefined);
  wait.done();
  if (!stays()) return;
  phone = layer;
  pushLayer(layer);
  layer.focus("btns");
}

/** The source in a message, if there is one. */
export function entryOf(message: PhoneSource): SourceEntry | undefined {
  if (message.kind === "m3u") return { kind: "m3u", url: message.url, name: message.name };
  if (message.kind !== "xt") return undefined;
  const { h, u, p, name } = message;
  return { kind: "xt", h, u, p, name };
}

/** A source typed on a phone. */
export async function fromPhone(message?: PhoneSource): Promise<void> {
  if (!message) return;
  if (phone) popLayer(phone);
  if (refusal) popLayer(refusal);
  const entry = entryOf(message);
  if (!entry) return;
  if (C.entering) await C.entering;
  toast("Informations reçues du téléphone", "ok");
  // A phone doesn't know who watches.
  if (S.srcs.length && asks("sources")) {
    await freeMoment();
    if (!(await mayDo("sources"))) return;
  }
  await connect(entry);
}
