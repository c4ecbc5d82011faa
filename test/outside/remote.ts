import { type Places, reroute } from "../../web/js/lib/reroute";
import type { HostResponse } from "../../web/js/types/host";
import { door } from "../provider/remote";
import type { OutsideFailure, OutsideInfo, Question } from "./types";

/** For the host's option `outside`: every host name that is played, and where. */
export const placesAt = ({ url, hosts }: OutsideInfo, who = "-"): Places =>
  Object.fromEntries(hosts.map((host) => [host, `${url}/${who}/${host}`]));

export interface Visit {
  places: Places;
  /** Stands in for the host's own: `globalThis.appx = { webGet }`. */
  webGet(url: string): Promise<HostResponse>;
  /** Adds a failure; it holds until `heal`. */
  fail(failure: OutsideFailure): Promise<void>;
  heal(): Promise<void>;
  /** The requests so far. */
  asked(): Promise<Question[]>;
  /**
   * Does on Google's page at `url` what somebody does there who signs in. Gives the address to which the page then
   * sends him.
   */
  consent(
    url: string,
    how?: { who?: "zoe@example.com" | "max@example.com"; drive?: boolean; no?: true },
  ): Promise<URL>;
}

/** The outside world as one test has it, from Node.js or from a page: others neither see nor disturb it. */
export function visit(info: OutsideInfo, who: string): Visit {
  const call = door(info.url);
  const places = placesAt(info, who);
  return {
    places,
    async webGet(url) {
      const answer = await fetch(reroute(url, places)).catch(() => undefined);
      if (!answer) return { ok: false, status: 0, body: "", error: "connexion coupée" };
      return { ok: answer.ok, status: answer.status, body: await answer.text() };
    },
    fail: (failure) => call("fail", [who, failure]),
    heal: () => call("heal", who),
    asked: () => call("asked", who),
    async consent(url, { who: email = "zoe@example.com", drive = true, no } = {}) {
      const to = new URL(reroute(url, places).replace("/auth?", "/consent?"));
      to.searchParams.set("who", email);
      to.searchParams.set("answer", no ? "no" : "yes");
      if (drive) to.searchParams.set("drive", "1");
      return new URL((await fetch(to)).url);
    },
  };
}
