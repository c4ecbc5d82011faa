/*
 * Shows the subscriptions of the television and the ways to add one. The page holds two menus, a
 * list and a welcome, and each refresh decides by the number of sources which of them is seen. For
 * the list, sourceRows turns the shared state S into rows, which are kept in the order drawn so
 * that the index of a press finds its action. The welcome draws the same ways as large tiles, and
 * both lead to addFlow.
 */
import type { Source, SourceKind } from "../../js/types/catalog";
import { count, draw, dtFr, html, ic, type Markup, make } from "../../js/util";
import { S, srcLabel } from "../data";
import { backupRows } from "../maint";
import { Page } from "../pages";
import { $, Menu } from "../ui";
import { addFlow, phoneReady } from "./sources";
import { accounts, refreshSources, sourceMenu } from "./srcmenu";

/**
 * One line of the list, be it a subscription or an action. Those with a source are recognised by
 * it after a refresh, the others by their label, so two actions should not share one.
 */
interface Row {
  /** The source that it shows. */
  src?: Source;
  icon: string;
  l: string;
  d: string | Markup;
  off?: boolean;
  ok(): unknown;
}

interface Way {
  /**
   * Goes to addFlow as it is. "phone" is no kind of source, so it has no label in KINDS.
   */
  kind: SourceKind | "phone";
  icon: string;
  l: string;
  d: string;
  /** The same on the welcome screen, where there is room. */
  name: string;
  text: string;
}

/** The ways to add a subscription. */
const WAYS: readonly Way[] = [
  {
    kind: "xt",
    icon: "user",
    l: "Ajouter un compte Xtream",
    d: "Serveur, identifiant, mot de passe",
    name: "Compte Xtream",
    text: "Serveur, identifiant et mot de passe",
  },
  {
    kind: "m3u",
    icon: "list",
    l: "Ajouter une liste M3U",
    d: "Lien vers la liste",
    name: "Liste M3U",
    text: "Un lien vers votre liste de chaînes",
  },
  {
    kind: "stk",
    icon: "tv",
    l: "Ajouter un portail MAG (Stalker)",
    d: "Adresse du portail et adresse MAC",
    name: "Portail MAG",
    text: "Adresse du portail et adresse MAC",
  },
  {
    kind: "phone",
    icon: "phone",
    l: "Ajouter depuis mon téléphone",
    d: "QR code : saisie sur le téléphone, plus rapide",
    name: "Depuis mon téléphone",
    text: "Scannez un QR code et tapez tout sur le téléphone",
  },
];
/**
 * Asked at each call, since the phone entry depends on phoneReady at that moment. It is the last
 * of the list, so its absence does not shift the other three.
 */
const ways = (): readonly Way[] => WAYS.filter(({ kind }) => kind !== "phone" || phoneReady());

const KINDS: Record<SourceKind, string> = { xt: "Xtream", m3u: "M3U", stk: "Portail MAG" };

/**
 * A source without items has no entry in the count; the undefined then falls back to 0 and the row
 * says "0 éléments".
 */
function sourceRow(src: Source, size = 0): Row {
  const { kind, info, at } = src;
  // Only an explicit false turns a source off; one without the field counts as on.
  const off = src.on === false;
  // Absent facts are dropped before the dots are set between them, so a source without an expiry
  // date gets no empty place.
  const facts = [
    KINDS[kind],
    `${count(size)} éléments`,
    info?.exp && `expire le ${new Date(info.exp).toLocaleDateString("fr-BE")}`,
    off && html`<b>désactivée</b>`,
    at && `mise à jour ${dtFr(at)}`,
  ].filter(Boolean);
  return {
    src,
    icon: off ? "eyeoff" : "tv",
    l: srcLabel(src),
    d: html`${facts.map((fact, i) => html`${i > 0 && " · "}${fact}`)}`,
    off,
    ok: () => sourceMenu(src),
  };
}

function sourceRows(): Row[] {
  const sizes = new Map<string, number>();
  // Items that name no source count for "a". With two such items and one of "b", the map holds a:
  // 2 and b: 1. One pass serves all the sources.
  for (const { s = "a" } of S.ch) sizes.set(s, (sizes.get(s) ?? 0) + 1);
  return [
    ...S.srcs.map((src) => sourceRow(src, sizes.get(src.id))),
    {
      icon: "shield",
      l: "Mon abonnement",
      d: "Expiration, connexions utilisées, serveur joignable",
      ok: accounts,
    },
    ...ways().map(({ kind, l, d }) => ({
      icon: kind === "phone" ? kind : "plus",
      l,
      d,
      ok: () => addFlow(kind),
    })),
    { icon: "refresh", l: "Tout actualiser", d: "Recharge chaînes, films et séries", ok: refreshSources },
    ...backupRows(),
  ];
}

const rowOf = ({ icon, l, d, off }: Row): Markup =>
  html`<div class="it ${off && "off"}">${ic(icon, 34)}<span><b>${l}</b><small>${d}</small></span></div>`;

const wayOf = ({ icon, name, text }: Way): Markup =>
  html`<div class="it">${ic(icon, 56)}<b>${name}</b><small>${text}</small></div>`;

/** For a television without a subscription: the ways to add the first. */
export function welcome(): Menu {
  const el = make(html`<div class="welcome">
    <img src="${new URL("../../icon.svg", import.meta.url).href}" alt="">
    <h1>Bienvenue sur Vyn TV</h1>
    <p>Ajoutez votre abonnement pour commencer. Vous pourrez en ajouter d'autres plus tard dans Sources.</p>
    <div class="ways">${ways().map(wayOf)}</div>
  </div>`);
  return new Menu(el, { dir: "h", scroll: false, ok: (i) => addFlow(ways()[i]!.kind) });
}

/** The subscriptions of this television. One without any is welcomed with the ways to add the first. */
export class Sources extends Page {
  private rows: Row[] = [];
  private readonly list: Menu;
  private readonly welcome: Menu;

  constructor() {
    super("sources", "Sources");
    this.el.append(make(html`<div class="list srcs"></div>`));
    // Looks the row up at the time of the press, so a refresh may replace the array without
    // building the menu again.
    this.list = this.zone("list", new Menu($(".srcs", this.el)!, { ok: (i) => this.rows[i]?.ok() }));
    this.welcome = this.zone("wel", welcome());
    this.el.append(this.welcome.el);
    this.links = { list: { left: "rail" }, wel: { left: "rail" } };
  }

  override refresh(): void {
    const first = !S.srcs.length;
    $(".ph", this.el)!.hidden = first;
    this.welcome.el.hidden = !first;
    this.list.el.hidden = first;
    // The selection follows its row when others come or go above it.
    const on = this.rows[this.list.i];
    // The selected row has to be taken from the old array before this replaces it.
    this.rows = first ? [] : sourceRows();
    // With one source and the phone entry, "Tout actualiser" stands at 6; a second source moves it
    // to 7, and the selection goes with it.
    const at = this.rows.findIndex(({ src, l }) => (src ? src === on?.src : l === on?.l));
    // When the row is gone the index stays, and so falls on what took its place.
    if (at >= 0) this.list.i = at;
    draw(this.list.el, html`${this.rows.map(rowOf)}`);
    (first ? this.welcome : this.list).draw();
  }
}
