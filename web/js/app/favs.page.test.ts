import { beforeEach, expect, test, vi } from "vitest";
import { S } from "../store";
import { closePop } from "../ui";
import { $$, draw, html } from "../util";
import { ctx, provide } from "./ctx";
import "./favs";
import { st } from "./state";

beforeEach(() => {
  closePop();
  draw(
    document.body,
    html`<div id="toasts"></div><div id="chs"><div data-id="x1"><button class="star"></button></div></div>`,
  );
  Object.assign(S, { fav: [], lists: [], favAt: undefined, favDel: undefined });
  st.tab = "fav";
  provide({ render: vi.fn() });
});

test("the star toggles, and both gestures are dated", async () => {
  ctx.toggleFav("x1");
  ctx.setInList("x1", "", true);
  expect([S.fav, Object.keys(S.favAt!), S.favDel]).toEqual([["x1"], ["x1"], {}]);
  expect($$(".star.f")).toHaveLength(1);
  ctx.toggleFav("x1");
  expect([S.fav, Object.keys(S.favAt!), Object.keys(S.favDel!)]).toEqual([[], ["x1"], ["x1"]]);
  expect($$(".star.f")).toHaveLength(0);
  await vi.waitFor(() => expect(ctx.render).toHaveBeenCalledOnce());
});

test("with personal lists the star asks which; the set of all favourites follows every list", () => {
  S.lists = [{ id: "l1", name: "Sport", ids: ["x9"] }];
  const all = ctx.favAll();
  expect(ctx.favAll()).toBe(all);
  ctx.toggleFav("x1");
  expect(S.fav).toEqual([]);
  $$(".pop button")
    .find((b) => b.textContent === "Sport")!
    .click();
  expect(S.lists[0]!.ids).toEqual(["x9", "x1"]);
  expect([...ctx.favAll()]).toEqual(["x9", "x1"]);
  expect([...ctx.favSetFor("F:")]).toEqual([]);
  expect(ctx.inList("x1", "inconnue")).toBe(false);
});
