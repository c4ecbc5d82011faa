/*
 * Says phrases to the real shell, keys and voice modules, with a host faked in `globalThis.appx`
 * and a small catalogue. A phrase enters by the voice key, where the test gives the host's answer,
 * or straight through `C.voiceGo` and `__voiceZap`. What comes of it is read from mocks on `C`,
 * the number of layers and the page shown. The tests share `S`, `C` and the document, and the last
 * table replaces the catalogue for good, so it has to stay last.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../../test/tvshell";
import "../../css/tv.css";
import { read } from "../../../test/read";
import type { CatalogItem, ItemType } from "../../js/types/catalog";
import type { Android, HostEvents } from "../../js/types/host";
import { $, draw, html } from "../../js/util";
import { C } from "../ctx";
import { D, reindex, S } from "../data";
import { depth, pushLayer } from "../ui";
import { Layer } from "../ui/screen";
import type { VoiceResult } from "../voice";
import { installKeys } from "./keys";
import { current, installShell } from "./shell";
import { installVoice } from "./voice";

type Tell = (state: HostEvents["voice:state"]) => void;

// Before the modules: they ask for the host's events while they load.
const host = vi.hoisted(() => {
  // `tell` becomes the listener given to `onVoiceState`, and `answer` settles the latest `voice()`
  // call. Both are replaced at run time, so tests have to reach them through `host`.
  const host = { tell: (() => {}) as Tell, answer: (_: VoiceResult) => {}, voiceStop: vi.fn(async () => {}) };
  globalThis.appx = {
    voice: vi.fn(() => new Promise<VoiceResult>((answer) => void (host.answer = answer))),
    voiceStop: host.voiceStop,
    onVoiceState: (f) => void (host.tell = f),
  };
  return host;
});

const item = (id: string, type: ItemType, name: string, group: string): CatalogItem => ({
  id,
  type,
  name,
  group,
  logo: "",
  tvg: id,
  url: `http://tv.test/${id}`,
});
/**
 * HD and FHD are versions of one channel, and both "Le Phare" of one film, while the two "Infos"
 * differ in language and so count as two.
 */
const [hd, fhd, news, news2, film, film4k, comedy] = [
  item("c1", "live", "FR| Canal Nord HD", "FR"),
  item("c2", "live", "FR| Canal Nord FHD", "FR"),
  item("c3", "live", "FR| Infos", "FR"),
  item("c4", "live", "UK| Infos", "UK"),
  item("f1", "film", "Le Phare (2019)", "Drames"),
  item("f2", "film", "Le Phare 4K (2019)", "Ultra HD"),
  item("f3", "film", "Vacances", "Comédies"),
] as const;

const stop = vi.fn();
const message = () => read($("#toast"));

beforeAll(() => {
  draw(
    document.body,
    html`<nav id="rail"></nav><main id="view"></main><div id="clock"></div><div id="layers"></div>
      <div id="numov"></div><div id="toast"></div>`,
  );
  globalThis.android = { stop, env: () => ({}) } as unknown as Android;
  Object.assign(C, { preview: vi.fn(), previewStop: vi.fn(), previewHold: vi.fn() });
  Object.assign(C, { playLive: vi.fn(), details: vi.fn() });
  installShell();
  installKeys();
  installVoice();
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = [hd, fhd, news, news2, film, film4k, comedy];
  reindex();
});
beforeEach(() => {
  vi.clearAllMocks();
  C.go("live");
});

test("what was heard is played, opened or shown when only one thing is called like that", async () => {
  globalThis.__tvKey("voice", 0);
  host.tell({ s: "partial", t: "mets canal" });
  expect($("#layers .vpart")!.textContent).toBe("« mets canal »");
  host.answer({ ok: true, text: "Mets Canal Nord" });
  await vi.waitUntil(() => depth() === 1);
  expect(C.playLive).toHaveBeenCalledWith(
    expect.objectContaining({ name: fhd.name }),
    D.groups.live[0]!.items,
  );

  pushLayer(new Layer("", html``));
  globalThis.__voiceZap("le phare", true);
  expect(C.details).toHaveBeenCalledWith(expect.objectContaining({ name: film.name }));
  expect([stop.mock.calls.length, depth()]).toEqual([1, 1]);

  C.voiceGo("les comédies");
  await vi.waitUntil(() => read($(".page.vis .cats"))?.includes("Genre : Comédie"));
  expect(current()?.id).toBe("film");

  // Two languages: the user chooses.
  C.search = vi.fn();
  C.voiceGo("la chaîne infos");
  // The languages FR and UK give `single` two keys, so nothing is played and the name is searched.
  // The one `playLive` call is still that for Canal Nord.
  expect(C.search).toHaveBeenCalledWith("infos");
  expect(C.playLive).toHaveBeenCalledOnce();
});

test("Back stops the listening, which ends when the host answers, without a word", async () => {
  const before = message();
  void C.voiceKey();
  globalThis.__andBack!();
  // Back only asks the host to stop: the listening layer stays, at depth 2, until the pending
  // `voice()` promise is settled.
  expect(host.voiceStop).toHaveBeenCalledOnce();
  expect(depth()).toBe(2);
  host.answer({ ok: false, error: "rien entendu" });
  await vi.waitUntil(() => depth() === 1);
  expect(message()).toBe(before);

  void C.voiceKey();
  host.answer({ ok: false, error: "pas de réseau" });
  await vi.waitUntil(() => message() === "Recherche vocale : pas de réseau");
});

test("nothing leads past the question who watches, by no key and no word", async () => {
  let answer = () => {};
  C.entering = new Promise<void>((done) => (answer = done));
  pushLayer(new Layer("", html``));
  for (const key of ["blue", "search", "guide", "voice"]) globalThis.__tvKey(key, 0);
  const heard = C.voiceGo("le phare");
  expect([depth(), current()?.id]).toEqual([2, "live"]);
  expect(C.details).not.toHaveBeenCalled();
  // `voiceGo` already waits for the old promise, so clearing the field doesn't release it;
  // `answer()` does, and then the title opens.
  C.entering = undefined;
  answer();
  await heard;
  expect(C.details).toHaveBeenCalledOnce();
});

const others = [
  ...[
    "BE| La Une",
    "ES| La 1",
    "FR| BFMTV HD",
    "FR| BFM TV FHD",
    "FR| France 2 FHD",
    "FR| TF1",
    "FR| TMC",
    "FR| CNEWS",
  ],
  ...["À nous deux (1979)", "La France à deux (2020)"],
  ...["France 24 Ⓨ", "KTO (404p) [Not 24/7]", "À nous deux [24/7]"],
].map((name, i) => item(`o${i}`, /\d{4}/.test(name) ? "film" : "live", name, "Autres"));

// "À nous deux" is a film and, without its brackets, also a channel: `named` finds the film, so
// `barelyNamed` isn't used and the channel doesn't compete.
test.each([
  ["Mets La Une", "BE| La Une"],
  ["Mets La un", "ES| La 1"],
  ["BFM TV", "FR| BFM TV FHD"],
  ["C News", "FR| CNEWS"],
  ["Mets France deux s'il te plaît", "FR| France 2 FHD"],
  ["France 2 HD", "FR| France 2 FHD"],
  ["À nous deux", "À nous deux (1979)"],
  ["Mets France 24", "France 24 Ⓨ"],
  ["Mets KTO", "KTO (404p) [Not 24/7]"],
  // Renamed: by the new name, by the old one, and that is another's by now.
  ["Ma chaîne", "FR| TF1"],
  ["TF1", "FR| TF1"],
  ["TMC", "ES| La 1"],
  // Nothing is called so: it may be a programme.
  ["Mets On part à trois", "On part à trois"],
])("%s: %s", async (said, name) => {
  S.ch = others;
  // The keys are places in `others`: o5 is TF1, o6 TMC, o1 La 1. "TMC" finds o1, which is called
  // so now, before o6, which was; nothing is called "TF1" now, so o5 is found by its old name.
  S.ren = { o5: "Ma chaîne", o6: "Autre", o1: "TMC" };
  reindex();
  if (said === "Mets La un") S.ren = {};
  C.search = vi.fn();
  await C.voiceGo(said);
  // The item's own name is compared, not the new one. Without a call to either mock, the default
  // `[]` leaves `found` undefined and the searched text counts.
  const [[found] = []] = [...vi.mocked(C.playLive).mock.calls, ...vi.mocked(C.details).mock.calls];
  expect(found?.name ?? vi.mocked(C.search).mock.calls[0]?.[0]).toBe(name);
});
