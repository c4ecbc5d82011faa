import { allSilent, canTest, findDead } from "../../common/care/alive";
import { isShared } from "../../common/people/account";
import * as Synopsis from "../../common/titles/synopsis";
import { capsLines, checkText } from "../lib/capslines";
import { locale, s } from "../lib/locale";
import { isSep } from "../lib/names";
import { opt, S } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import type { CheckLine } from "../types/diagnosis";
import type { AppInfo } from "../types/host";
import { toast } from "../ui";
import { $, count, draw, html, ic, type Markup, update } from "../util";
import { VERSION } from "../version";
import { checkRow } from "./row";
import { sheet, shell } from "./shell";

/* What the user may have checked: the whole installation, and which channels no longer answer. */

const messageOf = (e: unknown): string => (e instanceof Error ? e.message : String(e));

// "Vérifier mon installation"

/** A question of the self-test. Nothing comes back where there is nothing to ask. */
type Question = () => CheckLine | CheckLine[] | undefined | Promise<CheckLine | CheckLine[] | undefined>;

const line = (ok: unknown, name: string, detail: string): CheckLine => ({
  ok: ok === null ? null : !!ok,
  name,
  detail,
});

const FORMATS = [
  ["H.264", "avc1.640028"],
  ["HEVC", "hvc1.1.6.L120.90"],
  ["VP9", "vp09.00.10.08"],
  ["AV1", "av01.0.05M.08"],
] as const;

const plays = (codec: string): boolean => MediaSource.isTypeSupported(`video/mp4; codecs="${codec}"`);

/** What an Android device is. */
async function android(info?: AppInfo): Promise<CheckLine[]> {
  const modern = CSS.supports("color", "color-mix(in srgb, red, blue)");
  const state = modern ? "à jour" : "ancien : mettez à jour « Android System WebView » dans le Play Store";
  const engine = "Moteur d'affichage (Android System WebView)";
  return [
    line(true, "Application Android", `Vyn TV ${VERSION}`),
    line(modern, engine, info?.chrome ? `version ${info.chrome} · ${state}` : state),
    ...capsLines(await globalThis.appx?.caps?.().catch(() => undefined)),
  ];
}

/** What a PC is. */
function computer(info?: AppInfo): CheckLine[] {
  const host = info && ["Vyn TV", VERSION, "·", info.node && `Node.js ${info.node} ·`, info.platform];
  const app = line(
    info,
    "Application",
    host ? host.filter(Boolean).join(" ") : "mode navigateur : fonctions de l'application indisponibles",
  );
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
  if (!ask) return;
  try {
    await ask;
    return line(true, name, detail);
  } catch (e) {
    return line(false, name, messageOf(e));
  }
}

const GB = 1e9;

async function space(): Promise<CheckLine | undefined> {
  const ask = globalThis.rec?.space?.();
  if (!ask) return;
  const free = await ask.then((r) => r.free).catch(() => undefined);
  const room =
    free === undefined ? "inaccessible" : free < 0 ? "espace inconnu" : `${Math.round(free / GB)} Go libres`;
  return line(free !== undefined && free > GB, "Dossier d'enregistrement", room);
}

function storage(): CheckLine {
  try {
    localStorage.setItem("__t", "1");
    localStorage.removeItem("__t");
    return line(true, "Stockage local", "écriture possible");
  } catch {
    return line(false, "Stockage local", "plein ou bloqué");
  }
}

const source =
  (s: Source): Question =>
  async () => {
    const [ok, detail] = await shell.srcCheck(s);
    return line(ok, `Source « ${shell.srcLabel(s)} »`, detail);
  };

function google(): CheckLine | undefined {
  const { Cloud } = shell;
  if (!Cloud?.configured()) return;
  const error = Cloud.lastError?.();
  if (!Cloud.user())
    return line(null, "Compte Google", "non connecté (facultatif : synchronise vos appareils)");
  const at = Cloud.lastSync?.();
  const time = at && new Date(at).toLocaleTimeString(locale(), { hour: "2-digit", minute: "2-digit" });
  const state = `connecté · ${Cloud.email?.() ?? ""}${time ? ` · dernière synchro ${time}` : ""}`;
  return line(!error, "Compte Google", error ? `erreur : ${error}` : state);
}

const plot =
  (title: string, year: string, serie: boolean): Question =>
  async () => {
    const from = performance.now();
    const { plot, src, why } = await Synopsis.find(title, { year, serie, fresh: true });
    const ms = Math.round(performance.now() - from);
    return line(plot, `Résumés (${title})`, plot ? `${src} · ${ms} ms` : why || "aucun résultat");
  };

const questions = (info?: AppInfo): Question[] => [
  () => (globalThis.android ? android(info) : computer(info)),
  internet,
  () => works("Configuration principale", globalThis.appx?.cfgGet?.(), "lue"),
  space,
  () => {
    const dir = opt("syncDir");
    return works("Dossier de synchronisation", dir ? globalThis.appx?.syncRead?.(dir) : undefined, dir);
  },
  storage,
  ...S.srcs.filter((s) => s.on !== false).map(source),
  () => (S.srcs.length ? undefined : line(false, "Sources", "aucune : ajoutez votre abonnement")),
  () => line(S.ch.length, "Catalogue", `${count(S.ch.length)} élément${s(S.ch.length)}`),
  () => {
    const n = shell.epgCount();
    const empty = "vide : Réglages › Chaînes et guide › Mettre à jour";
    return line(n, "Guide des programmes", n ? `${count(n)} chaîne${s(n)} avec programme` : empty);
  },
  google,
  plot("Dune", "2021", false),
  plot("Dark", "2017", true),
];

/** Checks everything that the application needs, one after the other, until the dialog is closed. */
export async function selfTest(): Promise<void> {
  const body = sheet("dSelf", "Vérifier mon installation");
  const list = document.createElement("div");
  body.replaceChildren(list);
  const lines: CheckLine[] = [];
  const going = html`<li class="idle"><i class="spin"></i><div><b>Vérification en cours…</b></div></li>`;
  const paint = (more?: Markup) => {
    draw(list, html`<ul class="diag-list">${lines.map((l) => checkRow(l))}${more}</ul>`);
    list.lastElementChild!.lastElementChild?.scrollIntoView({ block: "nearest" });
  };
  paint(going);
  const info = await globalThis.appx?.info?.().catch(() => undefined);
  for (const ask of questions(info)) {
    const found = await ask();
    // Closed, or begun anew.
    if (!list.isConnected || !list.closest("dialog")!.open) return;
    lines.push(...[found ?? []].flat());
    paint(going);
  }
  paint();
  finish(list, lines);
}

function finish(list: HTMLElement, lines: readonly CheckLine[]): void {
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

const POOLS: Record<Scope, { label: string; icon: IconName; most: number; items(): readonly CatalogItem[] }> =
  {
    fav: {
      label: "Mes chaînes favorites",
      icon: "star",
      most: 80,
      items: () => [...shell.favAll()].flatMap((id) => shell.byId.get(id) ?? []),
    },
    cur: { label: "La catégorie affichée", icon: "list", most: 300, items: () => shell.curList() },
    all: { label: "Toutes les chaînes (300 au plus)", icon: "tv", most: 300, items: () => S.ch },
  };

/** Has the user say which channels are to be checked, then tests them. Nothing is hidden unless he says so. */
export function checkFavs(scope?: Scope): void {
  if (!canTest()) return toast("Disponible dans l'application (Windows, téléphone, TV)", "warn");
  if (scope) return void checkChannels(POOLS[scope]);
  void shell.pop(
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
  const channels = items()
    .filter((c) => shell.isLive(c) && !isSep(c) && shell.visible(c))
    .slice(0, most);
  if (!channels.length) return toast("Aucune chaîne à vérifier ici", "warn");
  running?.abort();
  const stop = new AbortController();
  running = stop;
  const body = sheet("dDead", "Vérification des chaînes");
  body.closest("dialog")!.addEventListener("close", () => stop.abort(), { once: true });

  let silent: readonly CatalogItem[] = [];
  const rows = (done: boolean) =>
    html`${silent.map(
      (c) =>
        html`<li data-id="${c.id}"><div><b translate="no">${shell.name(c)}</b><span translate="no">${shell.catLabel(c.group)}</span></div>${
          done && html`<button type="button" class="btn" data-do="one">Masquer</button>`
        }</li>`,
    )}`;
  const paint = (head: Markup, done = false) =>
    draw(
      body,
      html`<div class="diag-end" role="status">${head}</div><ul class="diag-rows">${rows(done)}</ul>`,
    );
  // The button stays: a press on one that is drawn anew meanwhile would be lost.
  const told = (n: number, dead: readonly CatalogItem[]) => {
    silent = dead;
    $("p", body)!.textContent =
      `${n} / ${channels.length} chaîne${s(channels.length)} vérifiée${s(channels.length)}…`;
    $<HTMLProgressElement>("progress", body)!.value = n;
    update($("ul", body)!, rows(false));
  };
  const hide = (some: readonly CatalogItem[]) => shell.setHiddenItems([...some], true);
  body.onclick = (e) => {
    const pressed = (e.target as Element).closest<HTMLElement>("[data-do]");
    const act = pressed?.dataset["do"];
    if (act === "stop") stop.abort();
    else if (act === "one") {
      const row = pressed!.closest("li")!;
      hide(silent.filter((c) => c.id === row.dataset["id"]));
      row.remove();
    } else if (act === "all") {
      hide(silent);
      body.closest("dialog")!.close();
      toast(
        `${silent.length} chaîne${s(silent.length)} masquée${s(silent.length)}${isShared() ? " sur tous vos appareils" : ""} · Éditer › Restaurer pour ${silent.length > 1 ? "les" : "la"} réafficher`,
        "ok",
      );
    }
  };

  paint(
    html`<p></p><progress max="${channels.length}"></progress><button type="button" class="btn" data-do="stop">Arrêter</button>`,
  );
  told(0, []);
  const found = await findDead(channels, {
    most: 3,
    pause: 150,
    ours: shell.activeConns(),
    held: shell.activeConns,
    address: (c) => shell.itemFor(c).url,
    told,
    stop,
  });
  // Another check has the dialog now.
  if (running !== stop) return;
  if (!found)
    return paint(
      html`<p class="bad">Votre abonnement n'a plus de connexion libre. Arrêtez la lecture, ici ou sur l'autre appareil, puis relancez la vérification.</p>`,
    );
  const { done, dead, lost } = found;
  if (!done) return body.closest("dialog")!.close();
  silent = dead;
  if (allSilent(done, dead)) {
    silent = [];
    return paint(
      html`<p class="bad">Aucune des ${done} chaînes vérifiées ne répond : le problème vient du fournisseur ou de votre connexion, pas des chaînes.</p>`,
    );
  }
  const cut =
    lost &&
    html`<p class="bad">La vérification s'est arrêtée : votre connexion ou votre fournisseur ne répond plus.</p>`;
  if (!dead.length && cut) return paint(cut);
  if (!dead.length)
    return paint(
      html`<p class="good">${done > 1 ? `Les ${done} chaînes vérifiées répondent.` : "La chaîne vérifiée répond."}</p>`,
    );
  paint(
    html`${cut}<p class="bad">${dead.length} chaîne${s(dead.length)} sur ${done} ne ${dead.length > 1 ? "répondent" : "répond"} pas (un fournisseur qui limite les connexions peut aussi en être la cause : relancez en cas de doute).</p><button type="button" class="btn pri" data-do="all">${ic("eyeoff", 16)}Masquer les ${dead.length}</button>`,
    true,
  );
}
