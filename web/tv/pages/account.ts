/*
 * Draws the account screen: a card with the profile, the sync state and the other devices, beside
 * a list of things to do. What is listed depends on whether somebody is signed in, so `refresh`
 * rebuilds entries, card and rows together. Pressing a row goes through `act`, which runs the
 * entry and then refreshes, as the action may have changed what the screen shows.
 */
import "../../css/tv/account.css";
import { firstName } from "../../js/lib/greet";
import { shownName } from "../../js/lib/profile";
import type { SeenEntry } from "../../js/types/sync";
import { draw, dtFr, html, ic, type Markup, make, timeFr } from "../../js/util";
import { type Act, accountDo, accountItems, googleSignIn, signedIn } from "../account";
import { opt } from "../data";
import { avHtml, cur, profiles } from "../profiles";
import { drawRows } from "../settingrows";
import { SY } from "../sync";
import { validHex } from "../theme";
import { $, type ChoiceItem, Menu } from "../ui";
import { Page } from "./base";

/** The account's other devices that are named. */
const DEVICES = 4;
/**
 * A kind that isn't listed here gets the "monitor" icon in `device`.
 */
const KINDS: Record<string, string> = { tv: "tv", pc: "monitor", phone: "phone" };

/** What somebody finds who isn't signed in. */
const alone = (): ChoiceItem<Act | "in">[] => [
  {
    l: "Se connecter avec Google",
    d: "Favoris, reprises et réglages sur tous vos appareils",
    icon: "user",
    v: "in",
  },
  { l: "Changer ma photo / mon avatar", d: "Initiales ou un dessin", icon: "camera", v: "avatar" },
  { l: `Profil : ${shownName(cur())}`, d: "Changer de profil, en créer un", icon: "users", v: "prof" },
];

const device = ({ name, kind, at }: SeenEntry): Markup =>
  html`<li>${ic(KINDS[kind] ?? "monitor", 30)}<span><b translate="no">${name}</b><small>${dtFr(at)}</small></span></li>`;

/** The devices that meet in the account, those seen last first. */
function devices(): Markup | false {
  // Takes this device out by its id. The rest is a new object, so the stored `seen` keeps its
  // entry.
  const { [opt("devId")]: _, ...others } = opt("seen");
  // Sorted before the cut to `DEVICES`, so that the oldest drop out: times 10, 30, 20 become 30,
  // 20, 10.
  const list = Object.values(others).sort((a, b) => b.at - a.at);
  return list.length > 0 && html`<h3>Vos autres appareils</h3><ul>${list.slice(0, DEVICES).map(device)}</ul>`;
}

/** Who watches, his account, and what he can do with both. */
export class AccountPage extends Page {
  /**
   * In the order of the drawn rows: `act` and `refresh` look entries up by the index of the list.
   */
  private entries: ChoiceItem<Act | "in">[] = [];
  private readonly list: Menu;
  /** Entries at work: one that asks Google first doesn't open twice. */
  private readonly acting = new Set<string>();

  constructor() {
    super("account", "Compte");
    this.el.append(
      make(
        html`<div class="cols acc"><aside class="acc-card"></aside><div class="list acc-rows"></div></div>`,
      ),
    );
    this.list = this.zone("list", new Menu($(".acc-rows", this.el)!, { ok: (i) => void this.act(i) }));
    this.links = { list: { left: "rail" } };
  }

  override tick(): void {
    this.refresh();
  }

  private async act(i: number): Promise<void> {
    const entry = this.entries[i];
    // The lock is per entry: while one waits, another can still be started.
    if (!entry || this.acting.has(entry.v)) return;
    this.acting.add(entry.v);
    try {
      await (entry.v === "in" ? googleSignIn() : accountDo(entry.v));
    } finally {
      // Also when the action fails, or the entry would stay locked for as long as the page lives.
      this.acting.delete(entry.v);
      this.refresh();
    }
  }

  private card(): Markup {
    const me = cur();
    const n = profiles().length;
    const on = signedIn();
    const { email = "", name = opt("gName") } = SY.status ?? {};
    // Whose account it is matters only where several profiles share it: with one profile this is
    // false and the heading shows the profile alone. Without a first name the address stands in.
    const owner = on && n > 1 && (firstName(name) || email);
    const state = on
      ? SY.last
        ? `Synchronisé à ${timeFr(SY.last)}`
        : "Synchronisation automatique"
      : "Connectez-vous pour retrouver favoris et reprises partout";
    // Google may have ended it: then the viewer finds out why.
    const lost = !on && SY.err;
    // The colour goes into a style attribute, so only a valid hex value gets there; otherwise the
    // theme's variable is used.
    const color = validHex(me.color) ? me.color : "var(--a)";
    return html`<div class="pf-av" style="--c:${color}">${avHtml(me, n > 1)}</div>
      <h2>${me.name ? shownName(me) : "Profil"}${owner && html` <small>· ${owner}</small>`}</h2>
      <p>${on ? email || "Compte Google connecté" : "Pas de compte Google connecté"}</p>
      <p class="mu">${lost || `${state} · ${n} profil${n > 1 ? "s" : ""}`}</p>
      ${on && devices()}`;
  }

  override refresh(): void {
    // Read before the entries are replaced, as the index means nothing in the new list. On the
    // first draw there are no entries and this is undefined.
    const on = this.entries[this.list.i]?.v;
    this.entries = signedIn() ? accountItems() : alone();
    draw($(".acc-card", this.el)!, this.card());
    // A row without `ok` is drawn as one that only tells something.
    drawRows(
      this.list.el,
      this.entries.map((entry) => ({ ...entry, ok: () => {} })),
    );
    // The same entry, wherever it stands now.
    const same = this.entries.findIndex(({ v }) => v === on);
    // If "prof" was selected at 2 and now stands at 4, the selection moves to 4. An entry that is
    // gone gives -1, and the index stays as it was.
    if (same >= 0) this.list.i = same;
    this.list.draw();
  }
}
