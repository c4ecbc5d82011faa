import { makeGate } from "../../js/lib/tmdbgate";
import type { HostResponse } from "../../js/types/host";

/*
 * The way to the services that know titles, the weather and the like. Their addresses may hold the user's keys, and
 * what fails is shown, logged and reported: so no error here repeats an address, or what came from outside.
 */

const UNREACHED = "réseau indisponible";
const LATE = 10_000;

/** The host's own words, unless there is an address among them. */
const reason = (text?: unknown): string => {
  const said = String(text ?? "").trim();
  return said && !/[/=%]|\w\.\w/.test(said) ? said : UNREACHED;
};

/** Without a host: the service must let pages ask. */
async function direct(url: string): Promise<HostResponse> {
  const stop = new AbortController();
  const timer = setTimeout(() => stop.abort(), LATE);
  try {
    const answer = await fetch(url, { signal: stop.signal });
    return { ok: answer.ok, status: answer.status, body: await answer.text() };
  } catch {
    const error = stop.signal.aborted ? "le serveur ne répond pas" : UNREACHED;
    return { ok: false, status: 0, body: "", error };
  } finally {
    clearTimeout(timer);
  }
}

async function read(url: string): Promise<string> {
  const get = globalThis.appx?.webGet ?? direct;
  const answer = await get(url).catch((e) => ({ ok: false, status: 0, body: "", error: e?.message }));
  if (!answer?.status) throw new Error(reason(answer?.error));
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  return answer.body;
}

const TMDB_SITE = "https://www.themoviedb.org/";
/** The one way to TMDB's public pages, for the whole application. */
const gate = makeGate(read);

/** The text of a page or answer. Its errors are short and can be shown; a refusal is "HTTP " and the status. */
export const getText = (url: string): Promise<string> => (url.startsWith(TMDB_SITE) ? gate(url) : read(url));

/** The same for JSON. What it holds is anybody's guess. */
export async function getJson(url: string): Promise<unknown> {
  const text = await read(url);
  try {
    return JSON.parse(text);
  } catch {
    throw new Error("réponse illisible");
  }
}

/** How TMDB's public pages stand: ms left of a pause, requests running or waiting, refusals so far. */
export const tmdbState = (): ReturnType<typeof gate.state> => gate.state();

/** Nobody waits for TMDB's pages: work in the background may begin. */
export function tmdbIdle(): boolean {
  const { paused, busy } = gate.state();
  return !paused && !busy;
}
