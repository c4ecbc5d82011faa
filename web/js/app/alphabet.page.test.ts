import { expect, test } from "vitest";
import { S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { byName, learnNames } from "./alphabet";
import { col, name } from "./state";

const item = (id: string, text: string): CatalogItem => ({ id, name: text, logo: "", group: "", tvg: "" });

test("a learnt alphabet orders as the collator does, with names given since", async () => {
  const words = ["Été", "ete", "Zoé", "arte", "œuf", "Oeuf", "tf1", "TF 10", "TF 9", "中文", "+1", "l'an 2"];
  S.ch = Array.from({ length: 3000 }, (_, i) =>
    item(`x${i}`, `${words[i % 12]}${i % 7 ? ` ${(i * 37) % 500}` : ""}`),
  );
  await learnNames();
  // Its place would be the old one, if it were looked up: the user's name is not.
  S.ren["x5"] = "Avant tout";
  const items = [...S.ch, item("new", "Milieu")];
  const wanted = (sign: number) => [...items].sort((a, b) => sign * col().compare(name(a), name(b)));
  const ids = (list: CatalogItem[]) => list.map((c) => c.id).join(" ");
  expect(ids(byName(items))).toBe(ids(wanted(1)));
  expect(ids(byName(items, true))).toBe(ids(wanted(-1)));
  // Numbers are at work, not the collator: a name changed behind their back stays where it was.
  const [first] = wanted(1);
  first!.name = "zzz";
  expect(byName(items)[0]).toBe(first);
});
