/*
 * Runs the page's telemetry against a test panel and checks three things in turn: when it may
 * send, which orders it obeys and how it recovers from a refused delivery. Telemetry is started
 * once, so its queue and the panel's list of beats carry over from test to test, while `reset`
 * renews the state.
 */
import { beforeAll, expect, inject, test, vi } from "vitest";
import { answer, desktop, item, reset } from "../../test/desktop";
import { panelOf } from "../../test/panel.remote";
import { tel } from "../common/care/telemetryqueue";
import { st } from "./app/state";
import { S, setOpts } from "./store";
import { start } from "./telemetry";
import { $ } from "./util";

const panel = inject("panel");
let asked: string[] = [];

beforeAll(async () => {
  const { fetch } = globalThis;
  // Notes each address before passing the request on, so the panel still gets real traffic. It has
  // to be in place before `start`.
  globalThis.fetch = (to, how) => {
    asked.push(String(to instanceof Request ? to.url : to));
    return fetch(to, how);
  };
  await start(await desktop());
});

const channels = [
  item("x1", "Canal Horizon HD"),
  item("x2", "Horizon Sport"),
  item("x3", "Secret X", { group: "Adultes" }),
];

test("nothing leaves without the panel's address, nor while the user has it off", async () => {
  reset();
  for (const off of [{ panelUrl: "" }, { panelUrl: panel.url, telemetry: false }]) {
    void setOpts(off);
    asked = [];
    tel()!.ev("zap", { ms: 900 });
    await tel()!.flush();
    expect(asked).toEqual([]);
  }
  // The address still stands from the loop's last round. The one beat that then arrives is empty:
  // neither zap was kept for later.
  void setOpts({ telemetry: true, panelKey: panel.key });
  const beats = () => panelOf(panel, tel()!).beats();
  await vi.waitFor(async () => expect((await beats()).map((beat) => beat.ev)).toEqual([[]]));
});

test("the panel's orders are those of the list, and the parental lock stands above them", async () => {
  reset({ ch: channels, lock: ["Adultes"], pin: "x", profiles: [{ id: "p0", name: "A", color: "" }] });
  void setOpts({ panelUrl: panel.url, panelKey: panel.key });
  const { order } = panelOf(panel, tel()!);
  // Two names contain the word; the one that begins with it is played.
  expect(await order("play", "horizon")).toBe("lecture : Horizon Sport");
  await vi.waitUntil(() => st.cur?.id === "x2");
  expect(await order("stop")).toBe("vidéo arrêtée");
  // A locked channel gets the same answer as one that doesn't exist, by name or by id.
  // `constructor` is there because every plain object inherits a property of that name.
  for (const [cmd, arg, said] of [
    ["play", "secret", "chaîne introuvable : secret"],
    ["play", "x3", "chaîne introuvable : x3"],
    ["play", " ! ", "chaîne introuvable :  ! "],
    ["set", { k: "kidsMode", v: false }, "action inconnue"],
    ["eval", "alert(1)", "action inconnue"],
    ["constructor", "", "action inconnue"],
  ] as const)
    expect(await order(cmd, arg)).toBe(said);
  expect(st.cur).toBeNull();
  expect(await order("log", 40)).toBe("journal en direct pendant 15 min");
  expect(await order("nettest")).toMatchObject({ mb: 25, dl: expect.any(Number) });

  expect(await order("msg", `<b>${"a".repeat(400)}`)).toBe("message affiché");
  // 300 characters remain, 3 of the tag and 297 letters, and the tag shows as text.
  expect($("#askM")!.textContent).toBe(`<b>${"a".repeat(297)}`);
  await answer();
});

test("what the panel didn't take comes again with what happened since, and what it took doesn't", async () => {
  reset();
  Object.assign(S.o, { panelUrl: panel.url, panelKey: panel.key });
  const { set, beats } = panelOf(panel, tel()!);
  // Earlier tests left beats too, so only later ones are compared.
  const before = (await beats()).length;
  await set({ refuse: 500, rel: { mode: "test", released: "1.0.0" } });
  tel()!.ev("zap", { ms: 1 });
  await tel()!.flush();
  tel()!.ev("zap", { ms: 2 });
  await set({ refuse: 0 });
  await tel()!.flush();
  await tel()!.flush();
  const told = (await beats()).slice(before).map((beat) => beat.ev.map(({ d }) => d));
  expect(told).toEqual([[{ ms: 1 }, { ms: 2 }], []]);
  expect(JSON.parse(localStorage.getItem("vynRel")!)).toEqual({
    mode: "test",
    released: "1.0.0",
    tester: false,
  });
});
