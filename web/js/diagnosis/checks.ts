/*
 * Runs two checks that the user starts by hand, each in a dialog of its own. The installation
 * check takes its questions one after the other, draws a row for each answer and ends with a count
 * of faults and a report to copy. The channel check picks a pool, keeps what can be tested and
 * hands it to `findDead`, whose progress is drawn as it comes; the silent channels can then be
 * hidden. Both wait for slow answers, so each looks again whether its dialog is still its own
 * before it draws a result.
 */
import { type Checked, canTest, findDead } from "../../common/care/channelcheck";
import { ACCOUNT, account, caps, checkup, engine, line, space } from "../../common/care/checkup";
import { isShared } from "../../common/people/account";
import * as Synopsis from "../../common/titles/synopsis";
import { catalogue } from "../catalogue";
import { cloud } from "../devices";
import { checkText } from "../lib/capslines";
import { isLive } from "../lib/itemrules";
import { locale, s } from "../lib/locale";
import { isSep } from "../lib/names";
import { connections, playing } from "../playing";
import { opt, S } from "../store";
import { tabs } from "../tabs";
import type { CatalogItem } from "../types/catalog";
import type { CheckLine } from "../types/diagnosis";
import type { AppInfo } from "../types/host";
import { pop, toast } from "../ui";
import { $, draw, html, ic, type Markup, update } from "../util";
import { VERSION } from "../version";
import { checkRow } from "./row";
import { sheet, shell } from "./shell";

/* What the user may have checked: the whole installation, and which channels no longer answer. */

// "Vérifier mon installation"

const FORMATS = [
  ["H.264", "avc1.640028"],
  ["HEVC", "hvc1.1.6.L120.90"],
  ["VP9", "vp09.00.10.08"],
  ["AV1", "av01.0.05M.08"],
] as const;

const plays = (codec: string): boolean => MediaSource.isTypeSupported(`video/mp4; codecs="${codec}"`);

/** What a PC is. */
function computer(info?: AppInfo): CheckLine[] {
  // An entry that is missing is dropped before the join, and its dot goes with it: with Node.js 20
  // on win32 the detail ends in "· Node.js 20 · win32", without it in "· win32".
  const host = info && ["Vyn TV", VERSION, "·", info.node && `Node.js ${info.node} ·`, info.platform];
  const app = line(
    info,
    "Application",
    host ? host.filter(Boolean).join(" ") : "mode navigateur : fonctions de l'application indisponibles",
  );
  // `flatMap` keeps a name and lets an empty array vanish, so a refused codec leaves no gap. When
  // all are refused the joined text is empty and "inconnu" stands instead.
  const formats = FORMATS.flatMap(([name, codec]) => (plays(codec) ? name : []));
  const { width, height } = screen;
  return [
    app,
    ...(info
      ? [
          line(
            info.ffmpeg,
            "Moteur audio / vidéo (ffmpeg)",
            info.ffmpeg ? "présent" : "absent : conversion audio et enregistrement limités",
          ),
          line(true, "Accélération graphique", info.hw ? "activée" : "désactivée (mode logiciel)"),
        ]
      : []),
    line(null, "Décodage vidéo", formats.join(", ") || "inconnu"),
    line(null, "Écran", `${width}×${height} · ${Math.round(devicePixelRatio * 100)} %`),
  ];
}

function internet(): CheckLine {
  // Not every browser has `navigator.connection`, and destructuring `undefined` would throw, hence
  // the empty object. The speed is then left out, as it is for an estimate of 0.
  const { downlink } = (navigator as { connection?: { downlink?: number } }).connection ?? {};
  const speed = downlink ? ` · ${downlink} Mb/s estimés` : "";
  return line(navigator.onLine, "Connexion Internet", navigator.onLine ? `connecté${speed}` : "hors ligne");
}

/** Something of the host's that answers or fails, with its reason. */
async function works(
  name: string,
  ask: Promise<unknown> | undefined,
  detail: string,
): Promise<CheckLine | undefined> {
  // The host lacks this function, or no folder is chosen: that is no fault, so there is no line at
  // all.
  if (!ask) return;
  try {
    await ask;
    return line(true, name, detail);
  } catch (e) {
    // A failure becomes a line with its reason instead of an exception, so it doesn't end the
    // whole check.
    return line(false, name, e instanceof Error ? e.message : String(e));
  }
}

function google(): CheckLine | undefined {
  // Three cases: an application without this service says nothing, a user who isn't connected gets
  // a neutral line, and only a connected account is really judged.
  if (!cloud.configured()) return;
  if (!cloud.user()) return line(null, ACCOUNT, "non connecté (facultatif : synchronise vos appareils)");
  return account(cloud.email(), cloud.lastError(), cloud.lastSync());
}

/**
 * The outer call only binds the title. The search and its clock start when the returned function
 * is called, so the time shown doesn't include the questions before it.
 */
const plot = (title: string, year: string, serie: boolean) => async () => {
  const from = performance.now();
  const { plot, src, why } = await Synopsis.find(title, { year, serie, fresh: true });
  const ms = Math.round(performance.now() - from);
  return line(plot, `Résumés (${title})`, plot ? `${src} · ${ms} ms` : why || "aucun résultat");
};

/**
 * The checks are handed over as functions, so building the list starts none of them. Only the
 * count of the guide is read right here.
 */
const questions = (info?: AppInfo) =>
  checkup({
    first: [
      ...(globalThis.android
        ? [() => line(true, "Application Android", `Vyn TV ${VERSION}`), () => engine(info?.chrome), caps]
        : [() => computer(info)]),
      internet,
      () => works("Configuration principale", globalThis.appx?.cfgGet?.(), "lue"),
      () => space("Dossier d'enregistrement", "espace inconnu", "inaccessible"),
      () => {
        const dir = opt("syncDir");
        return works("Dossier de synchronisation", dir ? globalThis.appx?.syncRead?.(dir) : undefined, dir);
      },
    ],
    last: [google, plot("Dune", "2021", false), plot("Dark", "2017", true)],
    storage: "Stockage local",
    trial: true,
    guide: [catalogue.epgCount(), "vide : Réglages › Chaînes et guide › Mettre à jour"],
  });

/** Checks everything that the application needs, one after the other, until the dialog is closed. */
export async function selfTest(): Promise<void> {
  const body = sheet("dSelf", "Vérifier mon installation");
  // Each run has its own element. When a new run puts another one in the dialog, the loop of the
  // older run finds its own disconnected and ends.
  const list = document.createElement("div");
  body.replaceChildren(list);
  const lines: CheckLine[] = [];
  const going = html`<li class="idle"><i class="spin"></i><div><b>Vérification en cours…</b></div></li>`;
  const paint = (more?: Markup) => {
    draw(list, html`<ul class="diag-list">${lines.map((l) => checkRow(l))}${more}</ul>`);
    list.lastElementChild!.lastElementChild?.scrollIntoView({ block: "nearest" });
  };
  paint(going);
  // Needed before the first question, since it decides which lines there are. A host that fails to
  // answer is treated like a browser without one.
  const info = await globalThis.appx?.info?.().catch(() => undefined);
  for await (const found of questions(info)) {
    // Closed, or begun anew.
    if (!list.isConnected || !list.closest("dialog")!.open) return;
    // Added only after the test above, so an answer that comes after closing is neither kept nor
    // drawn.
    lines.push(found);
    paint(going);
  }
  // Drawn once more without the waiting row.
  paint();
  finish(list, lines);
}

function finish(list: HTMLElement, lines: readonly CheckLine[]): void {
  // Only `false` is a fault. A line whose `ok` is `null` merely informs: two failures among twelve
  // lines give "2 points à vérifier", however many are neutral.
  const faults = lines.filter(({ ok }) => ok === false).length;
  const end = document.createElement("div");
  end.className = "diag-end";
  draw(
    end,
    html`<p class="${faults ? "bad" : "good"}">${
      faults
        ? `${faults} point${s(faults)} à vérifier. Copiez ce rapport dans votre message.`
        : "Tout est en ordre."
    }</p><button type="button" class="btn">${ic("copy", 16)}Copier le rapport</button>`,
  );
  list.append(end);
  end.scrollIntoView({ block: "nearest" });
  $("button", end)!.onclick = async () => {
    const title = `Vyn TV ${VERSION} – vérification du ${new Date().toLocaleString(locale())}`;
    try {
      await navigator.clipboard.writeText([title, ...checkText(lines)].join("\n"));
      toast("Rapport copié", "ok");
    } catch {
      toast("Copie impossible", "err");
    }
  };
}

// "Repérer les chaînes mortes"

type Scope = "fav" | "cur" | "all";

/**
 * `items` is a function so that the pool is read when the check starts, not when this module
 * loads. `most` limits how many channels one check may take.
 */
const POOLS: Record<Scope, { label: string; icon: IconName; most: number; items(): readonly CatalogItem[] }> =
  {
    fav: {
      label: "Mes chaînes favorites",
      icon: "star",
      most: 80,
      // A favourite whose channel is no longer in the catalogue gives an empty array and so drops
      // out.
      items: () => [...catalogue.favAll()].flatMap((id) => catalogue.get(id) ?? []),
    },
    cur: { label: "La catégorie affichée", icon: "list", most: 300, items: () => tabs.items() },
    all: { label: "Toutes les chaînes (300 au plus)", icon: "tv", most: 300, items: () => S.ch },
  };

/** Has the user say which channels are to be checked, then tests them. Nothing is hidden unless he says so. */
export function checkFavs(scope?: Scope): void {
  if (!canTest()) return toast("Disponible dans l'application (Windows, téléphone, TV)", "warn");
  if (scope) return void checkChannels(POOLS[scope]);
  void pop(
    [
      { hdr: "Vérifier les chaînes" },
      ...Object.values(POOLS).map((pool) => ({
        label: pool.label,
        icon: pool.icon,
        fn: () => void checkChannels(pool),
      })),
    ],
    { x: innerWidth / 2 - 120, y: innerHeight / 3 },
  );
}

/** The check that runs: another one, or closing its dialog, ends it. */
let running: AbortController | undefined;

async function checkChannels({ items, most }: (typeof POOLS)[Scope]): Promise<void> {
  // Filtered before it is cut, so the limit counts only channels that can be tested: of 100
  // favourites with 30 separators or hidden ones, all 70 others are taken, though the limit is 80.
  const channels = items()
    .filter((c) => isLive(c) && !isSep(c) && catalogue.visible(c))
    .slice(0, most);
  // Comes before the abort below: an empty pool must not end a check that is running.
  if (!channels.length) return toast("Aucune chaîne à vérifier ici", "warn");
  // This matters for a check that is already over too: its listener on the dialog hangs on this
  // signal and is removed with it.
  running?.abort();
  const stop = new AbortController();
  running = stop;
  const body = sheet("dDead", "Vérification des chaînes");
  const dialog = body.closest("dialog")!;
  // Word of the last closing may come now: that was another check.
  dialog.addEventListener("close", () => dialog.open || stop.abort(), { signal: stop.signal });
  const found = await findDead(channels, {
    most: 3,
    pause: 150,
    held: connections.held,
    address: (c) => playing.itemFor(c).url,
    told: follow(body, channels.length, stop),
    stop,
  });
  // Another check has the dialog now.
  if (running !== stop) return;
  // A check stopped before it tested anything has nothing to tell, so its dialog just closes. One
  // stopped later still shows what it found so far.
  if (found.done || found.problem) result(body, found);
  else dialog.close();
}

/** Silent channels. `hide`: each with its button. */
const rows = (silent: readonly CatalogItem[], hide = false): Markup =>
  html`${silent.map(
    (c) =>
      html`<li data-id="${c.id}"><div><b translate="no">${catalogue.name(c)}</b><span translate="no">${catalogue.catLabel(c.group)}</span></div>${
        hide && html`<button type="button" class="btn" data-do="one">Masquer</button>`
      }</li>`,
  )}`;

/**
 * The `ul` is drawn even without a list, because `follow` fills it later and looks it up by its
 * tag.
 */
const paint = (body: HTMLElement, head: Markup, list?: Markup): void =>
  draw(body, html`<div class="diag-end" role="status">${head}</div><ul class="diag-rows">${list}</ul>`);

/** Shows how far a check of `all` channels is, with the button that stops it. */
function follow(body: HTMLElement, all: number, stop: AbortController) {
  paint(
    body,
    html`<p></p><progress max="${all}"></progress><button type="button" class="btn" data-do="stop">Arrêter</button>`,
  );
  $("button", body)!.onclick = () => stop.abort();
  // The button stays: a press on one that is drawn anew meanwhile would be lost.
  const told = (n: number, silent: readonly CatalogItem[]): void => {
    $("p", body)!.textContent = `${n} / ${all} chaîne${s(all)} vérifiée${s(all)}…`;
    $<HTMLProgressElement>("progress", body)!.value = n;
    update($("ul", body)!, rows(silent));
  };
  // Fills the empty paragraph at once, for example "0 / 80 chaînes vérifiées…", before the first
  // channel has answered.
  told(0, []);
  return told;
}

/** Says what was found. Nothing is hidden unless the user says so. */
function result(body: HTMLElement, { done, dead, problem }: Checked): void {
  const cut = problem && html`<p class="bad">${problem}</p>`;
  // Without silent channels the problem is shown alone if there is one: a check that was cut short
  // must not claim that all is well.
  if (!dead.length)
    return paint(
      body,
      cut ||
        html`<p class="good">${done > 1 ? `Les ${done} chaînes vérifiées répondent.` : "La chaîne vérifiée répond."}</p>`,
    );
  const n = dead.length;
  paint(
    body,
    html`${cut}<p class="bad">${n} chaîne${s(n)} sur ${done} ne ${n > 1 ? "répondent" : "répond"} pas (un fournisseur qui limite les connexions peut aussi en être la cause : relancez en cas de doute).</p><button type="button" class="btn pri" data-do="all">${ic("eyeoff", 16)}Masquer les ${n}</button>`,
    rows(dead, true),
  );
  $('[data-do="all"]', body)!.onclick = () => {
    shell.setHiddenItems([...dead], true);
    body.closest("dialog")!.close();
    toast(
      `${n} chaîne${s(n)} masquée${s(n)}${isShared() ? " sur tous vos appareils" : ""} · Éditer › Restaurer pour ${n > 1 ? "les" : "la"} réafficher`,
      "ok",
    );
  };
  // One handler serves all rows. A press on a channel's name finds no `data-do` above it and does
  // nothing.
  $("ul", body)!.onclick = ({ target }) => {
    const row = (target as Element).closest("[data-do]")?.closest("li");
    if (!row) return;
    shell.setHiddenItems(
      dead.filter((c) => c.id === row.dataset["id"]),
      true,
    );
    // Only this row goes; the dialog stays open for the others.
    row.remove();
  };
}
