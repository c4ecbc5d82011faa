import "../test/markup";
import { apply, ready, set } from "../web/js/i18n";
import { $, draw, html, sleep } from "../web/js/util";
import { sampleCatalogue } from "./sample";
import { median } from "./table";

/** How long a drawing takes, until the page shows it in its language, ms. */
async function drawn(f: () => unknown): Promise<number> {
  const from = performance.now();
  f();
  // Texts are translated when the script has ended.
  await Promise.resolve();
  document.body.getBoundingClientRect();
  const ms = performance.now() - from;
  await sleep(30);
  return ms;
}

export interface Compared {
  french: number;
  first: number;
  again: number;
}

/** `f` in French, in English with texts that weren't seen yet, and once more, ms. `f` draws two things in turns. */
async function compare(f: (i: number) => unknown): Promise<Compared> {
  const times: Record<keyof Compared, number[]> = { french: [], first: [], again: [] };
  const measure = async (what: keyof Compared, i: number) => {
    f(i + 1);
    // Whatever was drawn before, and the other views after a change of language, must not count for this drawing.
    await sleep(120);
    times[what].push(await drawn(() => f(i)));
  };
  for (let i = 0; i < 32; i++) {
    set("fr");
    // The first drawing after a change has more to do.
    f(i);
    await measure("french", i);
    set("en");
    await ready();
    f(i + 1);
    await measure("first", i);
    await measure("again", i);
  }
  set("fr");
  // One of the two may take three times as long: a median of both together would be that of either, by chance.
  const [french, first, again] = [times.french, times.first, times.again].map((all) => {
    const each = [0, 1].map((turn) => median(all.slice(4).filter((_, i) => i % 2 === turn)));
    return (each[0]! + each[1]!) / 2;
  });
  return { french: french!, first: first!, again: again! };
}

/** Runs in a page, whose body it takes. */
export async function spokenTimes() {
  const { install, firstPicture } = await import("../web/js/app/install");
  const { ctx } = await import("../web/js/app/ctx");
  const { setCatalogue, st } = await import("../web/js/app/state");
  const { drawNow, tell } = await import("../web/js/changes");
  install();
  setCatalogue(sampleCatalogue());
  ctx.ensureIdx();
  st.tab = "live";
  await firstPicture();

  const tabs = ["live", "film"] as const;
  const list = await compare((i) => {
    ctx.setTab(tabs[i % 2]!);
    drawNow();
  });

  const half = 1_800_000;
  const start = Math.floor(Date.now() / half) * half - 48 * half;
  ctx.S.epgMap = {};
  for (const [n, c] of ctx.ensureIdx().live.slice(0, 3000).entries()) {
    ctx.S.epgMap[c.id] = `bench${n}`;
    ctx.E[`bench${n}`] = Array.from({ length: 100 }, (_, i) => {
      const s = start + i * half;
      return { s, e: s + half, t: `Le programme ${i % 40} de la chaîne ${n}` };
    });
  }
  tell("guide");
  ctx.openGrid!();
  while (!$(".grid-row")) await sleep(20);
  const at = $("#gSc")!;
  const grid = await compare((i) => {
    at.scrollTop = (i % 2) * 4000;
    drawNow(true);
  });
  $<HTMLDialogElement>("#dGrid")!.close();

  set("en");
  await ready();
  const box = document.body.appendChild(document.createElement("div"));
  draw(box, html`${Array.from({ length: 5000 }, (_, i) => html`<p>Encore ${i} choses à voir</p>`)}`);
  await sleep(0);
  set("nl");
  set("en");
  const from = performance.now();
  apply(box);
  return { list, grid, apply: performance.now() - from };
}
