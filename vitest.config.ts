import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { BaseSequencer } from "vitest/node";
import { chromium } from "./scripts/find.mjs";
import { icons } from "./scripts/icons.mjs";
import { alone, oneProgram, unfollowed } from "./scripts/pagetests.mjs";

const define = { __VERSION__: '"1.0.0"' };
/** A few tests that were named are there sooner than the whole program in one file. */
const few = process.argv.slice(2).some((arg) => /[./]/.test(arg) && !arg.startsWith("-"));

/** New for each project: Vitest empties what it reads. */
const common = () => ({ plugins: [icons()], define: { ...define } });

/** A busy machine is slow, not wrong: these limits end what hangs. */
const patient = {
  testTimeout: 300_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 60_000 } },
  setupFiles: ["test/patient.ts"],
};

type TestFile = Parameters<BaseSequencer["sort"]>[0][number];

/** These take longest, or mostly wait. */
const LONG =
  /\/(whole\/(connections|forms|languages|tvlanguages|updates)|player\/(lacking|recovery|refusal|standby|timeshift)|troubleshoot|household\.page)\./;
const rank = ({ moduleId }: TestFile) => (LONG.test(moduleId) ? 0 : moduleId.includes("/whole/") ? 2 : 1);

/**
 * The longest begin at once, beside the page tests, and those that need little fill the other workers. The rest of the
 * started programs come when the page tests are done.
 */
class Order extends BaseSequencer {
  override async sort(files: TestFile[]): Promise<TestFile[]> {
    return (await super.sort(files)).sort((a, b) => rank(a) - rank(b));
  }
}

/*
 * `*.test.ts` runs in Node.js. `*.page.test.ts` runs in a real Chromium, with the sample provider on loopback.
 * `test/whole` drives the started program.
 */
export default defineConfig({
  test: {
    sequence: { sequencer: Order },
    // Beside them page tests have workers of their own, one for each core but one.
    maxWorkers: "75%",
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
            provider: unfollowed(
              playwright({
                launchOptions: {
                  executablePath: chromium(),
                  args: [
                    "--disable-gpu",
                    // A page lives for seconds: no program in it is worth making faster.
                    "--js-flags=--no-opt --no-maglev --single-threaded-gc",
                    // The processor draws the pages: a quarter of the points is enough.
                    "--force-device-scale-factor=0.5",
                    "--disable-quic",
                    "--disable-background-networking",
                    "--disable-component-update",
                    "--disable-sync",
                    "--no-first-run",
                    "--autoplay-policy=no-user-gesture-required",
                  ],
                },
              }),
            ),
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
          testTimeout: 600_000,
          hookTimeout: 300_000,
          // Devices that share a connection race each other on a busy machine. A second try is told at the end.
          retry: 1,
          // Many a question asks a whole page: 20 times a second, they took a fifteenth of the run.
          expect: { poll: { timeout: 60_000, interval: 150 } },
          include: ["test/whole/**/*.test.ts"],
          // Files follow each other in a worker, with its browser and the modules that they share.
          isolate: false,
          environment: "./test/browser.ts",
        },
      },
    ],
  },
});
