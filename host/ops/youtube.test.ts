/*
 * Checks the host's "yt" search and "ytcc" captions calls against services that the tests start
 * themselves. One host and one `world` serve all tests: a test first sets a failure on `world`,
 * then calls the host and compares what comes back. The services must start before the host, which
 * is given their places.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { startHost, type TestHost } from "../../test/host";
import { type Outside, startOutside } from "../../test/outside";
import { type Visit, visit } from "../../test/outside/remote";
import { videoId } from "../../test/outside/tmdb";
import { byId } from "../../test/outside/works";

let services: Outside;
let world: Visit;
let host: TestHost;

beforeAll(async () => {
  services = await startOutside({ control: true });
  world = visit(services, "youtube");
  host = await startHost({ outside: world.places });
});
// A failure set without `times` would otherwise reach into the next test.
afterEach(() => world.heal());
afterAll(async () => {
  host.end();
  await services.close();
});

const film = byId(1000, false)!;
const video = (version: number) => videoId(film, version);
const search = (...texts: string[]) =>
  host.call("yt", { tt: film.title, yr: "", qs: texts.map((q) => ({ q, lang: "fr" })) }) as Promise<
    { id: string; title: string }[]
  >;

test("a search gives the videos that answer it, the first ones of all questions first", async () => {
  await world.fail({ how: "consent" });
  const hits = await search(`${film.title} bande annonce`, `${byId(1001, false)!.title} bande annonce`);
  // Answers are interleaved: the first of question one, the first of question two, then the second
  // of question one.
  expect(hits.slice(0, 3)).toEqual([
    { id: video(0), title: expect.stringContaining(`${film.title} - Bande-annonce VF`) },
    expect.objectContaining({ id: videoId(byId(1001, false)!, 0) }),
    expect.objectContaining({ id: video(1) }),
  ]);
  expect(new Set(hits.map((h) => h.id)).size).toBe(hits.length);
  // Finding nothing is an empty list, not an error.
  expect(await search("xyz")).toEqual([]);
  const [question] = await world.asked();
  expect([question?.agent, question?.language]).toEqual([
    expect.stringContaining("Chrome/"),
    expect.stringMatching(/^fr/),
  ]);
});

test("a refused question costs its own answers; when all are, the search fails and says why", async () => {
  // With `times: 1` only one of the two equal questions is refused, so the other still brings
  // hits.
  await world.fail({ how: "refuse", status: 429, times: 1 });
  expect((await search(film.title, film.title)).length).toBeGreaterThan(0);
  await world.fail({ how: "refuse", status: 429 });
  await expect(search(film.title, film.title)).rejects.toThrow("YouTube : HTTP 429");
  // A page that can't be understood must reject, or it would look like a search without hits.
  await world.fail({ how: "changed" });
  await expect(search(film.title)).rejects.toThrow("YouTube : page inattendue");
});

test("captions are known only for videos that play", async () => {
  const captions = (id: string) => host.call("ytcc", id);
  expect(await captions(video(0))).toEqual([]);
  expect(await captions(video(2))).toEqual([
    { lc: "de", asr: false },
    { lc: "en", asr: true },
    { lc: "es", asr: false },
  ]);
  await expect(captions("___________")).rejects.toThrow("YouTube : ERROR");
  // A malformed id fails with another message than a video that doesn't play.
  await expect(captions("../../etc/x")).rejects.toThrow("refusés");
});
