import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { service } from "./lib/opensubs";
import { DEF_OPT, S } from "./store";
import * as subs from "./subs";
import type { MenuItem } from "./types/ctx";
import { $, draw, html, sleep } from "./util";

const { subtitles } = inject("provider");
const item = { id: "v1", name: "Le Film (2020)", url: "http://h/1.mkv", live: false, key: "v1" };
const track = (lang: string, more = {}) => ({ lang, codec: "subrip", title: "", ...more });
const player = {
  item,
  live: false,
  hls: null,
  on: () => player,
  curUrl: () => item.url,
  time: () => 0,
  probeInfo: (): unknown => null,
};
const toast = vi.fn();
let menu: MenuItem[] = [];

const shown = () => ($("#subs")!.hidden ? "" : $("#subs")!.textContent);
const choose = async (label: RegExp) => {
  const entry = menu.find((m) => "label" in m && label.test(m.label)) as { fn?(): void };
  entry.fn?.();
};
const file = (text: string) => subs.loadFile({ name: "a.srt", text: async () => text });
const cue = (s: number, e: number, text: string) => {
  const at = (t: number) =>
    `00:${String(Math.floor(t / 60)).padStart(2, "0")}:${String(t % 60).padStart(2, "0")},000`;
  return `${at(s)} --> ${at(e)}\n${text}`;
};

beforeAll(() => {
  document.documentElement.lang = "fr";
  draw(document.body, html`<video></video><div id="subs" hidden></div><button id="ccs"></button>`);
  vi.stubGlobal("tx", {});
  subs.init({
    V: $<HTMLVideoElement>("video")!,
    player,
    toast,
    connFree: () => true,
    pop: (items: MenuItem[]) => (menu = items),
  } as never);
});
beforeEach(() => {
  Object.assign(S.o, DEF_OPT);
  S.trk = {};
  subs.reset();
  player.probeInfo = () => null;
  toast.mockClear();
});

test("cues follow the time through jumps and shifts, and only their own tags are markup", async () => {
  await file(
    [cue(10, 12, "a < b & <i>c</i> <img src=x>"), cue(20, 21, "deux"), cue(900, 901, "fin")].join("\n\n"),
  );
  subs.tick(11);
  expect(shown()).toBe("a < b & c");
  expect($("#subs i")!.textContent).toBe("c");
  subs.tick(900);
  expect(shown()).toBe("fin");
  subs.tick(15);
  expect(shown()).toBe("");
  await subs.menu();
  await choose(/Plus tard/);
  for (const [t, text] of [
    [20.2, ""],
    [20.6, "deux"],
    [21.4, "deux"],
  ] as const) {
    subs.tick(t);
    expect(shown(), `at ${t}`).toBe(text);
  }
});

test("the wanted language is taken from the film, until the user wants none", async () => {
  const asked = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(async () => new Response(`WEBVTT\n\n${cue(0, 5, "oui")}`));
  player.probeInfo = () => ({ subs: [track("eng"), track("fre", { forced: true }), track("fra")] });
  Object.assign(S.o, { subAuto: "fr" });
  await subs.onMeta();
  expect(asked.mock.lastCall![0]).toMatch(/&i=2$/);
  expect(shown()).toBe("oui");

  Object.assign(S.o, { rememberTracks: false });
  await subs.menu();
  await choose(/Désactivés/);
  asked.mockClear();
  await subs.onMeta();
  expect([shown(), asked.mock.calls.length]).toEqual(["", 0]);

  subs.reset();
  Object.assign(S.o, { subAuto: "forced" });
  await subs.onMeta();
  expect(asked.mock.lastCall![0]).toMatch(/&i=1$/);
  asked.mockRestore();
});

test("a track that is ready late doesn't replace what was chosen meanwhile", async () => {
  player.probeInfo = () => ({ subs: [track("fre")] });
  let ready = (_: Response) => {};
  const asked = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(() => new Promise<Response>((done) => (ready = done)));
  const late = async () => {
    ready(new Response(`WEBVTT\n\n${cue(0, 5, "tard")}`));
    await sleep(0);
  };
  await subs.menu();
  for (const other of [() => choose(/Désactivés/), () => file(cue(0, 5, "à moi"))]) {
    await choose(/^Français/);
    await other();
    const now = shown();
    await late();
    expect(shown()).toBe(now);
  }
  asked.mockRestore();
});

test("an old file in Windows-1252 keeps its accents, and italics go on in the next line", async () => {
  const text = cue(0, 5, "<i>Voilà l'été,\ndéjà</i> fini");
  const bytes = Uint8Array.from(text, (c) => c.charCodeAt(0));
  await subs.loadFile(new File([bytes], "a.srt"));
  expect([...document.querySelectorAll("#subs i")].map((i) => i.textContent)).toEqual([
    "Voilà l'été,",
    "déjà",
  ]);
});

test("subtitles found online are loaded, with the page's language for forced ones", async () => {
  service.api = subtitles.api;
  Object.assign(S.o, { subAuto: "forced" });
  await subs.menu();
  await choose(/en ligne/);
  expect(toast.mock.lastCall![0]).toMatch(/^Collez d'abord votre clé/);

  Object.assign(S.o, { osKey: subtitles.key });
  await choose(/en ligne/);
  await vi.waitFor(() => expect(menu[0]).toEqual({ hdr: "OpenSubtitles · Le Film" }));
  await choose(/^FR · /);
  await vi.waitFor(() => expect(toast.mock.lastCall![0]).toMatch(/^Sous-titres chargés/));
  subs.tick(3);
  expect(shown()).toMatch(/^Il est/);
});
