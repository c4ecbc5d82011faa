/*
 * Connects a television whose child profile has the same id, p0, as the adult already in the
 * account. After two runs both must exist side by side, each with its own favourites, on the
 * screen as well as in the account's document.
 */
import { expect, test } from "vitest";
import { Account } from "../../../test/gsync";
import "../../../test/tvshell";
import { reindex, S } from "../data";
import { cur } from "../profiles";
import { installSync, syncNow } from "../sync";

test("a child's own television that joins its father's account stays the child's, and he stays an adult", async () => {
  const papa = { id: "p0", name: "Papa", color: "#fff", kids: false };
  const lea = { ...papa, name: "Léa", kids: true, kidsAt: 1 };
  const google = new Account();
  const doc = {
    v: 1,
    at: 1,
    app: "vyn-tv",
    profiles: [papa],
    data: { p0: { fav: ["x2"], favAt: { x2: 1 } } },
  };
  google.text = JSON.stringify(doc);
  globalThis.gsync = google.host;
  installSync();
  const channel = (id: string) => ({ id, name: id, group: "", logo: "", tvg: "", url: `http://tv/${id}` });
  Object.assign(S, {
    srcs: [{ id: "a", kind: "m3u", name: "", url: "http://tv/list", at: 1, on: true }],
    ch: [channel("x1"), channel("x2")],
    fav: ["x1"],
    profiles: [lea],
  });
  Object.assign(S.o, { gProfiles: [lea] });
  reindex();
  await syncNow();
  await syncNow();

  const { id, ...me } = cur();
  expect([me, S.fav]).toEqual([expect.objectContaining({ name: "Léa", kids: true }), ["x1"]]);
  const { profiles, data } = JSON.parse(google.text!);
  expect(profiles).toMatchObject([papa, { id, name: "Léa", kids: true }]);
  // Had she stayed p0, both entries would be one and the same and couldn't hold x2 and x1 apart,
  // so this also proves her new id.
  expect([data.p0.fav, data[id].fav]).toEqual([["x2"], ["x1"]]);
});
