import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { chromium } from "./scripts/find.mjs";
import { icons } from "./scripts/icons.mjs";
import { alone, oneProgram } from "./scripts/pagetests.mjs";

const define = { __VERSION__: '"1.0.0"' };
/** A few tests that were named are there sooner than the whole program in one file. */
const few = process.argv.slice(2).some((arg) => /[./]/.test(arg) && !arg.startsWith("-"));

/** New for each project: Vitest empties what it reads. */
const common = () => ({ plugins: [icons()], define: { ...define } });

/** A busy machine is slow, not wrong. */
const patient = {
  testTimeout: 120_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 20_000 } },
  setupFiles: ["test/patient.ts"],
};

/*
 * `*.test.ts` runs in Node.js. `*.page.test.ts` runs in a real Chromium, with the sample provider on loopback.
 * `test/whole` drives the started program.
 */
export default defineConfig({
  test: {
    projects: [
      {
        ...common(),
        test: {
          ...patient,
          name: "unit",
          include: ["{web,host,test}/**/*.test.ts"],
          exclude: ["**/*.page.test.ts", "test/whole/**"],
          environment: "node",
          isolate: false,
          setupFiles: "test/unit.clean.ts",
        },
      },
      {
        ...common(),
        plugins: [
          icons(),
          alone(import.meta.dirname, define),
          ...(few ? [] : [oneProgram(import.meta.dirname, define)]),
        ],
        test: {
          ...patient,
          name: "page",
          include: ["{web,host,test}/**/*.page.test.ts"],
          globalSetup: "test/page.setup.ts",
          setupFiles: "test/page.clean.ts",
          // Once in some thousand runs, Chromium loses a request to its database.
          retry: 1,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: {
                executablePath: chromium(),
                args: [
                  "--disable-gpu",
                  "--disable-quic",
                  "--disable-background-networking",
                  "--disable-component-update",
                  "--disable-sync",
                  "--no-first-run",
                  "--autoplay-policy=no-user-gesture-required",
                ],
              },
            }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        ...common(),
        test: {
          ...patient,
          name: "whole",
          // What waits in a page has limits of its own, which say more.
          testTimeout: 240_000,
          include: ["test/whole/**/*.test.ts"],
          environment: "node",
          // Five started programs at once are enough: the others are done by then.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
