import { ask, json } from "../../common/sources";

/** Asks a provider something; the messages of its errors are for the user. */
export function apiGet(url: string, kind: "j", ms?: number): Promise<unknown>;
export function apiGet(url: string, kind?: "t", ms?: number): Promise<string>;
export function apiGet(url: string, kind?: "j" | "t", ms?: number): Promise<unknown> {
  return ask(url, kind === "j" ? json : (answer) => answer.text(), { ms });
}
