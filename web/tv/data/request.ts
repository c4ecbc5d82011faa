import { ask, bytes, json } from "../../js/sources";

/** What an answer can be read as: JSON, text, or bytes that a worker reads piece by piece. */
const READ = {
  j: json,
  t: (answer: Response): Promise<string> => answer.text(),
  b: (answer: Response): Promise<Blob> => bytes(answer),
};
type As = typeof READ;

/** Asks a provider, twice when it can't be reached. The reason of a failure is a French phrase for the user. */
export const get = <T extends keyof As>(url: string, type: T, ms?: number, tries = 2): ReturnType<As[T]> =>
  ask<unknown>(url, READ[type], { voice: "tv", ms, tries }) as ReturnType<As[T]>;
