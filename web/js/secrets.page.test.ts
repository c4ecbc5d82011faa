import { beforeAll, expect, inject, test, vi } from "vitest";
import { desktop, reset } from "../../test/desktop";
import { visit } from "../../test/outside/remote";
import { panelOf } from "../../test/panel.remote";
import { ADDRESS, fillWithSecrets, MARK, secretItem } from "../../test/secrets";
import { crashNotice } from "../common/care/incidents";
import { tel } from "../common/care/telemetryqueue";
import type { Ctx } from "./app/ctx";
import { health, selfTest, verdict } from "./diagnosis/tools";
import { getLog, log } from "./player";
import { reportText } from "./report";
import { S, setOpts } from "./store";
import { start } from "./telemetry";
import { $, html, make } from "./util";

const panel = inject("panel");
const journal: unknown[] = [];
let ctx: Ctx;

beforeAll(async () => {
  globalThis.appx = {
    webGet: visit(inject("outside"), "secrets").webGet,
    log: (lines) => {
      journal.push(...lines);
      return null;
    },
    logRead: async () => `2026-01-02 10:00:00 ffmpeg : ${ADDRESS}`,
    crashTake: async () => ({ at: Date.now(), thread: "main", msg: `GET ${ADDRESS} failed` }),
  };
  ctx = await desktop();
  await start(ctx);
});

test("no report, journal or message holds a secret, whatever breaks", async () => {
  reset();
  fillWithSecrets();
  ctx.chChanged();
  void setOpts({ panelUrl: panel.url, panelKey: panel.key });

  vi.spyOn(console, "error").mockImplementation(() => {});
  log(`Lecture de ${ADDRESS}`);
  // Nothing about these words says what they are.
  log(`Vyn TV : ${S.srcs[0]!.u} & ${S.srcs[0]!.p} refusés par ${S.tmdb}`);
  const e = new Error(`cannot read ${ADDRESS}`);
  dispatchEvent(new ErrorEvent("error", { message: e.message, error: e }));
  dispatchEvent(new PromiseRejectionEvent("unhandledrejection", { promise: Promise.resolve(), reason: e }));
  const cutting = secretItem(`x${performance.now()}`);
  for (let i = 0; i < 3; i++) ctx.noteCut(cutting);
  await crashNotice("1.0.0", reportText);
  await vi.waitUntil(() => S.reports?.length === 2);

  const { order, beats } = panelOf(panel, tel()!);
  await order("log", 5);
  await order("report");
  const pane = make(html`<div></div>`);
  await verdict(pane);
  const shown = [pane.textContent];
  health(pane);
  shown.push(pane.textContent);
  void selfTest();
  await vi.waitUntil(() => $("#dSelf .diag-end"));
  shown.push($("#dSelf")!.textContent, $("#toasts")!.textContent);

  const told = await beats();
  // What waits for the host's journal is written now.
  dispatchEvent(new Event("pagehide"));
  const all = { report: await reportText(), kept: S.reports, journal, log: getLog(), shown, told };
  expect(told.flatMap((beat) => beat.ev).map(({ k }) => k)).toEqual(
    expect.arrayContaining(["crash", "report"]),
  );
  for (const [where, what] of Object.entries(all)) {
    const text = JSON.stringify(what);
    expect(text, where).toMatch(/tv\.example|127\.0\.0\.1|Vyn TV/);
    const at = text.indexOf(MARK);
    expect(at < 0 ? "" : `${where}: ${text.slice(Math.max(0, at - 80), at + 60)}`).toBe("");
  }
});
