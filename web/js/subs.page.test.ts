/*
 * Drives the player's subtitles through the menu, `loadFile`, `onMeta` and `tick`, and checks what
 * then stands in `#subs`. The film's tracks come from a mocked `probeInfo` and their text from a
 * mocked `fetch`, while the online search uses the injected provider. `tracks`, `ok` and
 * `player.item` are shared: a test sets them before it opens the menu or reports a title. The
 * module under test keeps its state between tests, so `subs.reset` has to run before each.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { desktop, reset, texts } from "../../test/desktop";
import { provide } from "./app/ctx";
import { player } from "./app/video";
import { service } from "./lib/opensubs";
import { S } from "./store";
import * as subs from "./subs";
import type { ProbeTrack } from "./types/playback";
import { $, $$, sleep } from "./util";

const { subtitles } = inject("provider");
const item = { id: "v1", name: "Le Film (2020)", url: "http://h/1.mkv", live: false, key: "v1" };
const track = (lang: string, more = {}): ProbeTrack => ({ lang, codec: "subrip", title: "", ...more });
let tracks: ProbeTrack[] = [];
let ok = true;
// Looks at `ok` and `tracks` when it is called, so a test may change them at any point before the
// next probe.
vi.spyOn(player, "probeInfo").mockImplementation(() => ({ ok, subs: tracks }) as never);

const shown = () => ($("#subs")!.hidden ? "" : $("#subs")!.textContent);
const choose = (label: RegExp) =>
  $$(".pop button")
    .find((b) => label.test(b.textContent!))!
    .click();
/**
 * Not a Blob, so `loadFile` takes the text as it is and no decoding is involved.
 */
const file = (text: string) => subs.loadFile({ name: "a.srt", text: async () => text });
/**
 * Whole seconds below an hour only: 900 becomes 00:15:00,000.
 */
const cue = (s: number, e: number, text: string) => {
  const at = (t: number) =>
    `00:${String(Math.floor(t / 60)).padStart(2, "0")}:${String(t % 60).padStart(2, "0")},000`;
  return `${at(s)} --> ${at(e)}\n${text}`;
};

beforeAll(async () => {
  // Without a `tx`, `canProbe` is false and no track would ever be looked for.
  vi.stubGlobal("tx", {});
  await desktop();
});
beforeEach(() => {
  reset();
  subs.reset();
  // A fresh object each time: the module tells titles apart by identity, not by id.
  player.item = { ...item };
  tracks = [];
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
  // The search lands on the cue of 10 s, the last to start before 15, but that one ended at 12.
  subs.tick(15);
  expect(shown()).toBe("");
  await subs.menu();
  choose(/Plus tard/);
  // Half a second later: 20.2 is looked up as 19.7, before the cue; 21.4 as 20.9, still inside it.
  for (const [t, text] of [
    [20.2, ""],
    [20.6, "deux"],
    [21.4, "deux"],
  ] as const) {
    subs.tick(t);
    expect(shown(), `at ${t}`).toBe(text);
  }
});

test("lines that a file has out of their order show in their time", async () => {
  await file([cue(10, 12, "un"), cue(30, 32, "trois"), cue(20, 22, "deux")].join("\n\n"));
  const said = [11, 21, 31].map((t) => {
    subs.tick(t);
    return shown();
  });
  expect(said).toEqual(["un", "deux", "trois"]);
});

test("the wanted language is taken from the film, until the user wants none", async () => {
  const asked = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(async () => new Response(`WEBVTT\n\n${cue(0, 5, "oui")}`));
  tracks = [track("eng"), track("fre", { forced: true }), track("fra")];
  // Unasked, they take no connection that the film may need.
  Object.assign(S.o, { subAuto: "fr" });
  await subs.onMeta();
  expect(asked).not.toHaveBeenCalled();
  // The look before stopped at the connection check and didn't count as made, so this one may
  // still search.
  Object.assign(S.o, { maxConn: 2 });
  await subs.onMeta();
  // Both the second and third track are French; the one that isn't forced wins.
  expect(asked.mock.lastCall![0]).toMatch(/&i=2&t=0$/);
  await vi.waitFor(() => expect(shown()).toBe("oui"));

  // Nothing is stored for the title, so what holds the next `onMeta` back is the refusal alone.
  Object.assign(S.o, { rememberTracks: false });
  await subs.menu();
  choose(/Désactivés/);
  asked.mockClear();
  await subs.onMeta();
  expect([shown(), asked.mock.calls.length]).toEqual(["", 0]);

  subs.reset();
  Object.assign(S.o, { subAuto: "forced" });
  await subs.onMeta();
  expect(asked.mock.lastCall![0]).toMatch(/&i=1&t=0$/);
  asked.mockRestore();
});

test("lines show as they are read, and reading goes on where the viewer jumps to", async () => {
  tracks = [track("fre")];
  const open: { url: string; signal: AbortSignal; add(text: string): void }[] = [];
  const asked = vi.spyOn(globalThis, "fetch").mockImplementation(async (url, how) => {
    const body = new TransformStream<Uint8Array, Uint8Array>();
    const writer = body.writable.getWriter();
    // Not awaited: a write may stay pending until the reader takes it.
    const add = (text: string) => void writer.write(new TextEncoder().encode(text));
    open.push({ url: String(url), signal: how!.signal!, add });
    return new Response(body.readable);
  });
  const at = vi.spyOn(player, "time").mockReturnValue(300);
  const shows = async (t: number, text: string) => {
    // New lines are drawn at the player's own time, so it must agree with the time given to
    // `tick`.
    at.mockReturnValue(t);
    await vi.waitFor(() => {
      subs.tick(t);
      expect(shown()).toBe(text);
    });
  };
  await subs.menu();
  choose(/^Français/);
  await vi.waitUntil(() => open.length === 1);
  // Reading starts 15 seconds early, so that a line already being said is found: 300 gives 285.
  expect(open[0]!.url).toMatch(/&t=285$/);
  open[0]!.add(`WEBVTT\n\n${cue(299, 302, "ici")}\n`);
  await shows(300, "ici");
  open[0]!.add(`\n${cue(330, 340, "plus loin")}\n`);
  await shows(331, "plus loin");
  // Networks cut anywhere.
  open[0]!.add(`\n${cue(350, 360, "entier")}\n\n${cue(370, 380, "cou")}`);
  await shows(351, "entier");
  open[0]!.add("pé\n");
  await shows(371, "coupé");
  expect(open).toHaveLength(1);

  subs.tick(900);
  await vi.waitUntil(() => open.length === 2);
  expect([open[1]!.url.slice(-6), open[0]!.signal.aborted]).toEqual(["&t=885", true]);
  open[1]!.add(`WEBVTT\n\n${cue(899, 902, "là-bas")}\n`);
  await shows(900, "là-bas");
  subs.reset();
  expect(open[1]!.signal.aborted).toBe(true);
  asked.mockRestore();
  at.mockRestore();
});

test("a refusal isn't asked for again at each jump, and a failed look is no answer", async () => {
  const asked = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(async () => new Response("", { status: 458 }));
  tracks = [track("fre")];
  Object.assign(S.o, { subAuto: "fr", maxConn: 2 });
  for (let jump = 0; jump < 3; jump++) {
    await subs.onMeta();
    // Lets the refused request end; otherwise a reading still under way could be what stops the
    // next look.
    await sleep(0);
  }
  expect(asked).toHaveBeenCalledTimes(1);
  asked.mockRestore();

  subs.reset();
  ok = false;
  await subs.menu();
  choose(/Aucune piste détectée/);
  // `beforeEach` doesn't restore this one.
  ok = true;
  await subs.menu();
  expect(texts(".pop button").join()).toContain("Français");
});

test("a track that is ready late doesn't replace what was chosen meanwhile", async () => {
  tracks = [track("fre")];
  let ready = (_: Response) => {};
  const asked = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(() => new Promise<Response>((done) => (ready = done)));
  const late = async () => {
    ready(new Response(`WEBVTT\n\n${cue(0, 5, "tard")}`));
    await sleep(0);
  };
  const pick = async (label: RegExp) => {
    await subs.menu();
    choose(label);
  };
  for (const other of [() => pick(/Désactivés/), () => file(cue(0, 5, "à moi"))]) {
    await pick(/^Français/);
    await other();
    const now = shown();
    // The late cue covers the same seconds, so it would show if it were still accepted.
    await late();
    expect(shown()).toBe(now);
  }
  asked.mockRestore();
});

test("an old file in Windows-1252 keeps its accents, and italics go on in the next line", async () => {
  const text = cue(0, 5, "<i>Voilà l'été,\ndéjà</i> fini");
  // These accents have the same codes in Windows-1252 as in Unicode, so one byte per character
  // will do.
  const bytes = Uint8Array.from(text, (c) => c.charCodeAt(0));
  await subs.loadFile(new File([bytes], "a.srt"));
  // The tag is closed at the row's end and opened again in the next, hence two elements.
  expect(texts("#subs i")).toEqual(["Voilà l'été,", "déjà"]);
});

test("subtitles found online are loaded, with the page's language for forced ones", async () => {
  service.api = subtitles.api;
  Object.assign(S.o, { subAuto: "forced" });
  provide({ openSettings: () => {} });
  await subs.menu();
  choose(/en ligne/);
  expect(texts("#toasts > *").pop()).toMatch(/^Collez d'abord votre clé/);

  Object.assign(S.o, { osKey: subtitles.key });
  await subs.menu();
  choose(/en ligne/);
  await vi.waitFor(() => expect(texts(".pop .hdr")).toEqual(["OpenSubtitles · Le Film"]));
  // "forced" names no language, so the search falls back on the page's, or French.
  choose(/^FR · /);
  await vi.waitFor(() => expect(texts("#toasts > *").pop()).toMatch(/^Sous-titres chargés/));
  subs.tick(3);
  expect(shown()).toMatch(/^Il est/);
});
