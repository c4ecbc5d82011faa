import { request } from "../../js/net";
import { sleep } from "../../js/util";

/** What an answer can be read as: JSON, text, or bytes that a worker reads piece by piece. */
const READ = {
  j: (answer: Response): Promise<unknown> => answer.json(),
  t: (answer: Response): Promise<string> => answer.text(),
  b: (answer: Response): Promise<Blob> => answer.blob(),
};
type As = typeof READ;

const refusal = (status: number): string => {
  if (status === 401 || status === 403) return "accès refusé (identifiants ou abonnement)";
  if (status === 404) return "adresse introuvable (vérifiez le serveur)";
  return `erreur du serveur (HTTP ${status})`;
};

/**
 * Asks a provider. A server that can't be reached or fails is asked once more; the reason of a failure is a French
 * phrase for the user.
 */
export async function get<T extends keyof As>(
  url: string,
  type: T,
  ms = 90_000,
  tries = 2,
  left = tries - 1,
): Promise<Awaited<ReturnType<As[T]>>> {
  const stop = new AbortController();
  const timer = setTimeout(() => stop.abort(), ms);
  let failure: string;
  try {
    const answer = await request(url, { signal: stop.signal });
    if (answer.ok) return (await READ[type](answer)) as Awaited<ReturnType<As[T]>>;
    failure = refusal(answer.status);
    // Another network failure before it doesn't count: a server that is busy gets one more chance, its last.
    if (answer.status < 500 || tries < 2) left = 0;
    else [left, tries] = [1, 1];
  } catch (e) {
    if (e instanceof SyntaxError) throw e;
    failure = stop.signal.aborted
      ? "le serveur ne répond pas"
      : "serveur injoignable (adresse ou connexion internet)";
  } finally {
    clearTimeout(timer);
    // Lets go of the body of a refusal: many accounts allow one connection.
    stop.abort();
  }
  if (left < 1) throw new Error(failure);
  await sleep(1500);
  return get(url, type, ms, tries, left - 1);
}
