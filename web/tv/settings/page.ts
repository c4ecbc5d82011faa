import type { Source } from "../../js/types/catalog";
import { draw, html, ic, type Markup, make } from "../../js/util";
import { D, S, srcLabel } from "../data";
import { Page } from "../pages";
import { $, Menu } from "../ui";
import { addFlow, phoneReady } from "./sources";
import { accounts, refreshSources, sourceMenu } from "./srcmenu";

interface Row {
  icon: string;
  l: string;
  d: string;
  off?: boolean;
  ok(): unknown;
}

const KINDS = { xt: "Compte Xtream", m3u: "Liste M3U", stk: "Portail MAG (Stalker)" };

const ADD: Row[] = [
  {
    icon: "user",
    l: "Ajouter un compte Xtream",
    d: "Adresse du serveur, identifiant et mot de passe",
    ok: () => addFlow("xt"),
  },
  {
    icon: "list",
    l: "Ajouter une liste M3U",
    d: "Le lien de votre liste",
    ok: () => addFlow("m3u"),
  },
  {
    icon: "tv",
    l: "Ajouter un portail MAG (Stalker)",
    d: "Adresse du portail et adresse MAC",
    ok: () => addFlow("stk"),
  },
];
const PHONE: Row = {
  icon: "phone",
  l: "Ajouter depuis mon téléphone",
  d: "Le plus simple : tout taper sur le téléphone",
  ok: () => addFlow("phone"),
};

const n = new Intl.NumberFormat("fr-BE");

function sourceRow(src: Source, sizes: Map<string, number>): Row {
  const size = sizes.get(src.id) ?? 0;
  return {
    icon: "db",
    l: srcLabel(src),
    d: `${KINDS[src.kind]} · ${src.on === false ? "désactivée" : `${n.format(size)} titres`}`,
    off: src.on === false,
    ok: () => sourceMenu(src),
  };
}

const rowOf = ({ icon, l, d, off }: Row): Markup =>
  html`<div class="it ${off && "off"}">${ic(icon, 34)}<span><b>${l}</b><small>${d}</small></span></div>`;

/** The subscriptions of this television: the first thing a new one shows. */
export class Sources extends Page {
  private rows: Row[] = [];
  private readonly list: HTMLElement;
  private readonly menu: Menu;

  constructor() {
    super("sources", "Sources");
    this.list = $(".list", make(html`<div class="srcs"><p class="lead"></p><div class="list"></div></div>`))!;
    this.el.append(this.list.parentElement!);
    this.menu = this.zone("list", new Menu(this.list, { ok: (i) => this.rows[i]?.ok() }));
    this.entry = "list";
    this.links = { list: { left: "rail" } };
  }

  override refresh(): void {
    const sizes = new Map<string, number>();
    for (const c of D.full) sizes.set(c.s || "a", (sizes.get(c.s || "a") ?? 0) + 1);
    const add = phoneReady() ? [PHONE, ...ADD] : ADD;
    const all: Row[] = [
      { icon: "info", l: "Mon abonnement", d: "Expiration, connexions, serveur", ok: accounts },
      { icon: "refresh", l: "Tout actualiser", d: "Recharger les listes et le guide", ok: refreshSources },
    ];
    const own = S.srcs.map((s) => sourceRow(s, sizes));
    this.rows = own.length ? [...own, ...add, ...all] : add;
    $(".lead", this.el)!.textContent = own.length
      ? ""
      : "Bienvenue ! Ajoutez votre abonnement pour regarder la télévision, des films et des séries.";
    const part = (title: string, rows: Row[]) => html`<h3>${title}</h3>${rows.map(rowOf)}`;
    draw(
      this.list,
      own.length
        ? html`${part("Vos abonnements", own)}${part("Ajouter", add)}${part("Entretien", all)}`
        : html`${add.map(rowOf)}`,
    );
    this.menu.draw();
  }
}
