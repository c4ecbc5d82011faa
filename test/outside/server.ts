/*
 * Runs one HTTP server that plays many web hosts, so that tests can ask them and make them fail.
 * The path of a request names the visitor and the real address; its host name picks a service,
 * whose routes make the reply. The first planned failure that fits the address may delay, replace
 * or cut off that reply. Failures and recorded requests are kept per visitor, and the doors handed
 * to control change or read them while the server runs.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { bodyOf, control, listen, permit, type Served } from "../provider/base";
import { allocine } from "./allocine";
import { drive } from "./drive";
import { bing, duckduckgo } from "./engines";
import { photos, signIn, tokens } from "./google";
import { commons, itunes, tvmaze, wikipedia } from "./plots";
import { type Call, json, page, type Reply, type Service } from "./service";
import { api, pictures } from "./tmdb";
import { site } from "./tmdbsite";
import { google, mymemory } from "./translators";
import type { OutsideFailure, OutsideInfo, OutsideOptions, Question, Trouble } from "./types";
import { cities, forecast, geojs } from "./weather";
import { named, search } from "./works";
import { thumbnails, youtube } from "./youtube";

/** All who play here. One line adds a service. */
const SERVICES: Service[] = [
  api,
  site,
  pictures,
  allocine,
  itunes,
  wikipedia,
  commons,
  tvmaze,
  google,
  mymemory,
  bing,
  duckduckgo,
  youtube,
  thumbnails,
  forecast,
  cities,
  geojs,
  signIn,
  tokens,
  drive,
  photos,
];

const MAINTENANCE = page(
  "<!DOCTYPE html><html><head><title>Maintenance</title></head><body><h1>We'll be back soon</h1></body></html>",
);
const CONSENT = page(
  `<!DOCTYPE html><html lang="fr"><head><title>Avant d'accéder au site</title></head><body><form action="https://consent.youtube.com/s" method="POST"><input type="submit" value="Tout accepter"></form></body></html>`,
);
const REBUILT = page(
  `<!DOCTYPE html><html><head><script type="module" src="/app.js"></script></head><body><div id="app"></div></body></html>`,
);

/**
 * Routes are tried in order, and one that matches may still return nothing, which passes the call
 * on to the next. That lets a route act as a gate, as the key check of the film database does.
 */
function usual({ routes, refusal }: Service, call: Call): Reply {
  for (const [pattern, answer] of routes) {
    const m = pattern.exec(call.path);
    const reply = m && answer(call, ...m.slice(1));
    if (reply) return reply;
  }
  return refusal?.(404) ?? page("<h1>404</h1>", 404);
}

function replyOf(service: Service, trouble: Trouble | undefined, call: Call): Reply {
  switch (trouble?.how) {
    case "refuse": {
      const { status, retry, reason } = trouble;
      const reply = service.refusal?.(status, reason) ?? page(`<h1>${status}</h1>`, status);
      return retry ? { ...reply, headers: { "retry-after": String(retry) } } : reply;
    }
    case "page":
      return MAINTENANCE;
    case "consent":
      // Without a cookie the header becomes the text "undefined", which doesn't match, so the
      // consent page is given.
      return /\bSOCS=CAE/.test(String(call.headers.cookie)) ? usual(service, call) : CONSENT;
    case "changed":
      // The usual answer is made first to learn its type. JSON or JavaScript becomes valid JSON of
      // another shape, and the rest, pictures included, becomes a page that needs its script to
      // show anything.
      return /json|javascript/.test(usual(service, call).type) ? json({ version: 4, data: {} }) : REBUILT;
    default:
      return usual(service, call);
  }
}

/** One who asks: tests that run side by side each have their own failures and list of requests. */
interface Visitor {
  failures: OutsideFailure[];
  questions: Question[];
}

export interface Outside extends Served, OutsideInfo {}

/**
 * Starts the services of the outside world on loopback. An address there is the visitor's name, then the address
 * itself without its "https://".
 */
export async function startOutside(options: OutsideOptions = {}): Promise<Outside> {
  const visitors = new Map<string, Visitor>();
  function visitor(name: string): Visitor {
    let one = visitors.get(name);
    if (!one) visitors.set(name, (one = { failures: [], questions: [] }));
    return one;
  }

  // Without times a failure never runs out, and at 0 it is passed over: with times 2 it spoils two
  // requests, and the third goes on to the next that fits. Without at it fits any address.
  function take({ failures }: Visitor, address: string): OutsideFailure | undefined {
    const found = failures.find((f) => f.times !== 0 && (!f.at || address.includes(f.at)));
    if (found?.times) found.times--;
    return found;
  }

  async function answer(req: IncomingMessage, res: ServerResponse) {
    if (options.control) permit(req, res);
    if (req.method === "OPTIONS") return void res.writeHead(204).end();
    if (req.url === "/_ctl" && options.control) return control(doors, req, res);

    // For "/t1/host/path" the visitor is "t1" and the address "host/path". Where nothing fits,
    // both stay empty and the request ends in the 404 below, neither recorded nor using up a
    // failure.
    const [, who = "", address = ""] = /^\/([^/]*)\/(.*)$/.exec(req.url ?? "") ?? [];
    const url = URL.canParse(`https://${address}`) ? new URL(`https://${address}`) : undefined;
    const service = SERVICES.find((s) => url && s.hosts.includes(url.hostname));
    if (!url || !service) return void res.writeHead(404).end();
    const one = visitor(who);
    const { headers } = req;
    const question: Question = {
      address,
      status: 0,
      agent: headers["user-agent"] ?? "",
      language: headers["accept-language"] ?? "",
    };
    // push returns the new length: the 5001st request drops the oldest 2500 and leaves 2501,
    // itself among them.
    if (one.questions.push(question) > 5000) one.questions.splice(0, 2500);
    const trouble = take(one, address);
    // Nothing is written, so the client is left waiting, and the recorded status stays 0.
    if (trouble?.how === "silence") return;
    if (trouble?.how === "hangup") return void req.socket.destroy();
    if (trouble?.how === "slow") await new Promise((done) => setTimeout(done, trouble.ms));

    const knows = trouble?.how !== "unknown";
    const reply = replyOf(service, trouble, {
      who: one,
      method: req.method ?? "GET",
      host: url.hostname,
      path: url.pathname,
      query: url.searchParams,
      headers,
      body: await bodyOf(req),
      search: (...how) => (knows ? search(...how) : []),
      named: (...how) => (knows ? named(...how) : undefined),
      player: trouble?.how === "player" ? trouble : undefined,
    });
    // The question is already in the visitor's list, so this fills in the status there.
    question.status = reply.status ?? 200;
    res.writeHead(question.status, { ...reply.headers, "content-type": reply.type }).end(reply.body);
  }

  const doors = {
    async fail([who, failure]: [string, OutsideFailure]) {
      // Put first, so that the newest failure wins in take, and copied, because take counts times
      // down in the object itself.
      visitor(who).failures.unshift({ ...failure });
    },
    async heal(who: string) {
      visitor(who).failures = [];
    },
    asked: async (who: string) => visitor(who).questions,
  };

  const served = await listen("outside", options.port ?? 0, answer);
  return { ...served, hosts: SERVICES.flatMap((s) => s.hosts) };
}
