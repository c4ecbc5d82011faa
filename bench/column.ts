import "../web/css/desktop.css";
import "../web/js/app/catalog";
import { ctx, provide } from "../web/js/app/ctx";
import "../web/js/app/favs";
import { installGroups } from "../web/js/app/groups";
import { chChanged, st, touch } from "../web/js/app/state";
import { S } from "../web/js/store";
import { $, draw, html } from "../web/js/util";
import { sampleCatalogue, timed } from "./sample";

/**
 * Milliseconds of the category column with 1,500 categories: counting them, drawing them, drawing them again and
 * one more letter in the filter box. Runs in a page, whose body it takes.
 */
export function columnTimes(): { count: number; first: number; again: number; letter: number } {
  draw(document.body, html`<main id="app"><aside id="groups"><div id="gl"></div></aside></main>`);
  provide({ recentList: () => [], bar() {} });
  installGroups();
  const items = sampleCatalogue();
  for (const [i, c] of items.slice(0, 15_000).entries()) c.group = `FR | CHAÎNES ${Math.floor(i / 10)}`;
  S.ch = items;
  st.tab = "live";
  touch();
  chChanged();
  ctx.ensureIdx();

  const column = () => {
    ctx.renderGroups();
    return $("#gl")!.offsetHeight;
  };
  const times = { count: timed(ctx.groups), first: timed(column), again: timed(column) };
  $<HTMLInputElement>("#gq")!.value = "7";
  return { ...times, letter: timed(column) };
}
