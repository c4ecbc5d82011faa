import "../css/tv/grid.css";
import { hear, timesTold } from "../js/changes";
import { GENRES } from "../js/lib/genre";
import { beside, cellText, HALF_HOUR, halfHour, isOn, midnight } from "../js/lib/guidegrid";
import { longDay } from "../js/lib/locale";
import { DAY, MINUTE } from "../js/lib/units";
import type { CatalogItem } from "../js/types/catalog";
import type { Programme } from "../js/types/guide";
import { $, count, draw, hours, html, s, setText } from "../js/util";
import { atRest } from "./calm";
import { emptyIll, hm, progImg } from "./cards";
import { C } from "./ctx";
import { catLabel, D, ensureShort, epgRange, groupAsIs, nameOf, replayUrl } from "./data";
import { GAP, Lanes, SPAN } from "./grid/lanes";
import { elsewhere } from "./pages/shared";
import { isScheduled, recFromGuide, unrecord } from "./rec";
import { hasReminder, remindOf } from "./remind";
import { sizeFactor } from "./theme";
import { announce, askLater, type ChoiceItem, choose, Layer, popLayer, pushLayer, toast } from "./ui";

/** Guides know nothing beyond. */
const PAST = 5 * DAY;
const FUTURE = 3 * DAY;
/**
 * So close to the present, a mark of the ruler would lie under the time that is shown there. Marks begin at their
 * moment, the time stands over its own.
 */
const COVERED = { before: 16 * MINUTE, after: 8 * MINUTE };
/** The provider is asked about a channel once the selection rests on it. */
const REST = 500;
const ALL = "*";

/** Grows with every change of the channels or their programmes. */
const news = (): number => timesTold("index") + timesTold("guide") + timesTold("epgsync");

const MARKS = Array.from({ length: SPAN / HALF_HOUR }, (_, i) => i * HALF_HOUR);

function dayName(t: number): string {
  const now = Date.now();
  const near = ["Hier", "Aujourd'hui", "Demain"].find(
    (_, i) => t >= midnight(now, i - 1) && t < midnight(now, i),
  );
  return near ?? longDay(new Date(t));
}

const labelOf = (group: string): string =>
  group === ALL ? "Toutes les chaînes" : groupAsIs(catLabel("live", group));

/** The guide of all channels: they stand above each other, and time runs to the right. */
class GuideGrid extends Layer {
  /** The name of a category, or all channels. */
  private group = ALL;
  private channels: readonly CatalogItem[] = [];
  /** What `news` was when they were read. */
  private seen = 0;
  /** The moment that the selection holds on to from channel to channel. */
  private at = 0;
  private marked?: Element;
  private asking?: ReturnType<typeof setTimeout>;
  private readonly rows: Lanes;
  /** What each key changes, looked up once. */
  private readonly about = $(".grid-about", this.el)!;
  private readonly said = [...this.about.children];
  private readonly ruler = [...$(".grid-ruler", this.el)!.children];
  private readonly line = $(".grid-now", this.el)!;

  constructor() {
    super(
      "grid-tv",
      html`<header><h1>Guide TV</h1><span></span></header>
        <div class="grid-about"><h2 translate="no"></h2><small></small><p translate="no"></p></div>
        <div class="grid-picture"></div>
        <div class="grid-time">
          <div class="grid-ruler"><b></b>${MARKS.map(() => html`<span></span>`)}</div>
          <div class="grid-rows"></div><i class="grid-now"></i><div class="grid-empty"></div>
        </div>
        <footer><span>← → émissions · OK : regarder, revoir ou rappel · Menu : catégorie, revenir à maintenant</span>${Object.entries(
          GENRES,
        ).map(([code, label]) => html`<i class="grid-${code}">${label}</i>`)}</footer>`,
    );
    this.rows = this.zone(
      "rows",
      new Lanes($(".grid-rows", this.el)!, {
        items: () => this.channels,
        move: () => this.mark(),
        ok: (_, c) => this.act(c),
        menu: (_, c) => void this.menu(c),
      }),
    );
    const stop = hear(["minute", "shown"], () => atRest() || this.draw());
    this.hidden = () => {
      stop();
      clearTimeout(this.asking);
    };
  }

  /** Opens at the present hour, on `start` when it is given. */
  open(start?: CatalogItem): void {
    this.toNow();
    pushLayer(this);
    this.list(D.groups.live.some((g) => g.name === start?.group) ? start!.group : ALL, start);
    this.focus("rows");
  }

  /** Lists a category, on `channel` when it has it. */
  private list(group: string, channel?: CatalogItem): void {
    this.group = group;
    const at = this.find(channel);
    this.rows.reset(Math.max(0, at));
    this.drawHours();
    this.mark();
  }

  /** Reads the channels again, and finds the place of one. */
  private find(channel?: CatalogItem): number {
    this.seen = news();
    const group = D.groups.live.find((g) => g.name === this.group);
    // It may be gone since.
    if (!group) this.group = ALL;
    this.channels = group?.items ?? D.live;
    setText($("header > span", this.el)!, labelOf(this.group));
    const none = this.channels.length ? html`` : emptyIll("tv", "Aucune chaîne", elsewhere());
    draw($(".grid-empty", this.el)!, none);
    return this.channels.findIndex((c) => c.id === channel?.id);
  }

  /** The channels or their programmes have changed: what is selected stays where it is on the screen. */
  override refresh(): void {
    const { rows } = this;
    const at = this.find(this.channels[rows.i]);
    if (at >= 0) rows.i = at;
    rows.redraw();
    this.drawHours();
    this.mark();
  }

  override focusLayer(): void {
    // What changed while its menu was open.
    if (this.seen !== news()) this.refresh();
    super.focusLayer();
  }

  // Time

  private toNow(): void {
    this.at = Date.now();
    this.rows.from = halfHour(this.at - HALF_HOUR / 2);
  }

  /** To the programme before or after the selected one. The hours follow by themselves. */
  private across(c: CatalogItem, step: -1 | 1): void {
    const { rows } = this;
    const { p } = rows.find(this.at);
    const t = p ? Math.min(this.at, p.e - 1) : this.at;
    // What is further than half an hour from a programme isn't beside it. A gap may be long.
    const [since, until] = p ? [p.s - HALF_HOUR, p.e + HALF_HOUR] : [t - DAY / 2, t + DAY / 2];
    const to = beside(epgRange(c, since - MINUTE, until + MINUTE), t, step);
    const now = Date.now();
    if (to < now - PAST || to > now + FUTURE) return;
    this.at = to;
    if (to >= rows.from && to < rows.from + SPAN) return this.mark();
    rows.from = to < rows.from ? halfHour(to) : halfHour(to) - SPAN + 2 * HALF_HOUR;
    this.draw(true);
  }

  // Drawing

  /** The hours, and all that depends on them. */
  private draw(turning = false): void {
    this.drawHours();
    this.rows.fill(turning);
    this.mark();
  }

  private drawHours(): void {
    const now = Date.now();
    const { rows } = this;
    const { from } = rows;
    const [before, after] = [COVERED.before, COVERED.after].map((ms) => ms * sizeFactor()) as [
      number,
      number,
    ];
    for (const [i, part] of MARKS.entries()) {
      const t = from + part;
      const covered = t > now - before && t < now + after;
      setText(this.ruler[i + 1]!, covered ? "" : hm(t));
    }
    const { line } = this;
    line.hidden = now < from || now >= from + SPAN;
    if (line.hidden) return;
    line.style.setProperty("--at", String(rows.place(now) / 100));
    const time = hm(now);
    if (line.dataset["time"] !== time) line.dataset["time"] = time;
  }

  /** Marks the selected programme, and tells about it. */
  private mark(): void {
    clearTimeout(this.asking);
    const c = this.channels[this.rows.i];
    const { p, cell } = this.rows.find(this.at);
    this.marked?.classList.remove("sel");
    this.marked = cell;
    cell?.classList.add("sel");

    this.about.hidden = !c;
    if (!c) return;
    const [title, line, text] = this.said;
    setText(title!, p?.t ?? nameOf(c));
    setText(line!, p ? cellText(p, hours(p), Date.now()) : `${hm(this.at)} · Programme non disponible`);
    setText(text!, p?.d ?? "");
    setText(this.ruler[0]!, dayName(this.at));
    this.picture(p);
    announce(() => `${nameOf(c)} : ${title!.textContent}, ${line!.textContent}`);
    if (!p) this.asking = setTimeout(ensureShort, REST, c, () => this.draw());
  }

  private picture(p?: Programme): void {
    const box = $(".grid-picture", this.el)!;
    const src = progImg(p);
    const there = box.firstElementChild?.getAttribute("src") === src;
    if (!there) box.replaceChildren();
    askLater(box, src && !there ? () => draw(box, html`<img src="${src}" alt="">`) : undefined);
  }

  // Keys

  override onKey(k: string): boolean {
    const c = this.channels[this.rows.i];
    if (c && (k === "left" || k === "right")) this.across(c, k === "left" ? -1 : 1);
    else if (c && (k === "rec" || k === "red")) void this.record(c);
    else if (!c && k === "menu") void this.chooseGroup();
    else return false;
    return true;
  }

  private watch(c: CatalogItem): void {
    popLayer(this);
    C.playLive(c, this.channels);
  }
  private replay(c: CatalogItem, p: Programme): void {
    if (!c.arch || !replayUrl(c, p)) return toast("Replay indisponible pour cette chaîne", "warn");
    popLayer(this);
    C.playReplay(c, p);
  }
  private remind(c: CatalogItem, p: Programme): void {
    remindOf(c, p);
    this.draw();
  }
  private async record(c: CatalogItem): Promise<void> {
    const { p } = this.rows.find(this.at);
    if (!C.recPlan || !p || p.e <= Date.now()) return;
    if ((await recFromGuide(c, p)) === "play") this.watch(c);
    else this.draw();
  }

  /** What runs is watched, what is over is seen again, what comes is reminded of. */
  private act(c: CatalogItem): void {
    const { p } = this.rows.find(this.at);
    const now = Date.now();
    // In the pause between two programmes the one before is selected, but nobody asks for that.
    const pause = !!p && p.e <= Math.min(this.at, now) && now < p.e + GAP;
    if (!p || pause || isOn(p, now)) this.watch(c);
    else if (p.e <= now) this.replay(c, p);
    else this.remind(c, p);
  }

  private async menu(c: CatalogItem): Promise<void> {
    const { p } = this.rows.find(this.at);
    const now = Date.now();
    const entries: ChoiceItem<() => unknown>[] = [
      { l: `Regarder ${nameOf(c)}`, icon: "play", v: () => this.watch(c) },
    ];
    if (p && p.e <= now && c.arch)
      entries.push({ l: "Revoir cette émission", icon: "rewind", v: () => this.replay(c, p) });
    if (p && p.s > now) {
      const l = hasReminder(c, p.s) ? "Supprimer le rappel" : "Me le rappeler";
      entries.push({ l, d: hm(p.s), icon: "bell", v: () => this.remind(c, p) });
      if (isScheduled(c.id, p))
        entries.push({
          l: "Annuler l'enregistrement programmé",
          icon: "x",
          danger: true,
          v: () => unrecord(c, p).then(() => this.draw()),
        });
      else if (C.recPlan)
        entries.push({ l: "Programmer l'enregistrement", icon: "rec", v: () => this.record(c) });
    }
    entries.push(
      { l: "Changer de catégorie", d: labelOf(this.group), icon: "list", v: () => this.chooseGroup() },
      {
        l: "Maintenant",
        d: "Revenir à l'heure actuelle",
        icon: "clock",
        v: () => {
          this.toNow();
          this.draw();
        },
      },
    );
    (await choose(p?.t ?? nameOf(c), entries, undefined, { own: true }))?.();
  }

  private async chooseGroup(): Promise<void> {
    const entry = (v: string, n: number) => ({ l: labelOf(v), d: `${count(n)} chaîne${s(n)}`, v });
    const group = await choose(
      "Catégorie",
      [entry(ALL, D.live.length), ...D.groups.live.map((g) => entry(g.name, g.items.length))],
      this.group,
    );
    if (group) this.list(group);
  }
}

export function openGrid(start?: CatalogItem): void {
  // The short list of a start has few channels. The others come while the user looks.
  if (D.quick) void D.loadFull?.();
  new GuideGrid().open(start);
}
