import { readFileSync, rmSync } from "node:fs";
import { join, relative, resolve } from "node:path";
import { Worker } from "node:worker_threads";
import { build } from "vite";
import { icons } from "./icons.mjs";
import { apart, IS_TEST } from "./pagefiles.mjs";

/**
 * Gives page tests the program in one file. As hundreds of modules, each a request anew for each test file, it took them
 * longer to arrive than to be tested. A test that names a module by its address, or comes before
 * the modules, gets them as they are.
 */
export function oneProgram(root, define) {
  const dir = `.cache/page/${process.pid}`;
  let built;

  /** In a thread of its own: this one has all the tests to begin. */
  const bundle = () =>
    new Promise((done, failed) => {
      process.once("exit", () => rmSync(join(root, dir), { recursive: true, force: true }));
      new Worker(join(root, "scripts/pagebundle.mjs"), { workerData: { root, dir, define } })
        .once("error", failed)
        .once("exit", done);
    });

  return {
    name: "vyn-one-program",
    enforce: "pre",
    config: () => ({ server: { preTransformRequests: false } }),
    /**
     * Nothing changes while tests run: what one page was given, the others get at once, and needn't ask for again with
     * their next test file. The program itself would be read once more by Vite, for what is in place already.
     */
    configureServer({ middlewares, moduleGraph }) {
      // Vitest makes several servers.
      built ??= bundle();
      // Told to the first test that needs it.
      built.catch(() => {});
      const program = new RegExp(`^/${dir}/chunks/program-[^?]*`);
      const given = new Map();
      const give = (res, { headers, body }) => {
        for (const name in headers) res.setHeader(name, headers[name]);
        res.end(body);
      };
      middlewares.use((req, res, next) => {
        if (given.has(req.url)) return give(res, given.get(req.url));
        const { end, setHeader } = res;
        res.setHeader = (name, value) =>
          setHeader.call(res, name, value === "no-cache" ? "max-age=3600" : value);
        res.end = (body, ...more) => {
          if (res.statusCode !== 200 || !body?.length || !/javascript/.test(res.getHeader("content-type")))
            return end.call(res, body, ...more);
          // Vitest finds the places of a failure without the maps, which are longer than the code.
          const code = Buffer.from(String(body).replace(/\n\/\/# sourceMappingURL=data:.*\s*$/, "\n"));
          given.set(req.url, { headers: res.getHeaders(), body: code });
          return end.call(res, code);
        };
        const [url] = program.exec(req.url) ?? [];
        if (!url) return next();
        const file = join(root, url);
        const code = readFileSync(file, "utf8");
        const module = moduleGraph.getModuleById(file);
        // Where a failure is shown, its place in the source is found by this.
        if (module) module.transformResult ??= { code: code.slice(-100), map: null };
        give(res, {
          headers: { "content-type": "text/javascript", "cache-control": "max-age=3600" },
          body: code,
        });
      });
    },
    async load(id) {
      if (!IS_TEST.test(id) || apart(id)) return;
      await built;
      return `import "/${dir}/${relative(root, id).replaceAll("\\", "/")}.js";`;
    },
  };
}

/**
 * Serves a module with all that it needs as one file, at "/alone/" and its path, to tests that load it into many frames:
 * each would ask for dozens of modules.
 */
export function alone(root, define) {
  const files = new Map();
  const make = async (path) => {
    const { output } = await build({
      configFile: false,
      root,
      logLevel: "error",
      define,
      plugins: [icons()],
      build: {
        write: false,
        minify: false,
        target: "esnext",
        modulePreload: false,
        rollupOptions: {
          input: resolve(root, path),
          preserveEntrySignatures: "strict",
          output: { codeSplitting: false },
        },
      },
    });
    return output[0].code;
  };
  return {
    name: "vyn-alone",
    configureServer({ middlewares }) {
      middlewares.use("/alone/", (req, res, next) => {
        const path = req.url.replace(/^\/|\?.*/g, "");
        if (!files.has(path)) files.set(path, make(path));
        files.get(path).then((code) => {
          res.setHeader("content-type", "text/javascript");
          res.setHeader("cache-control", "max-age=3600");
          res.end(code);
        }, next);
      });
    },
  };
}

/**
 * Playwright follows each request and each worker of a page, which is a tenth of what the tests cost, and they ask about
 * none. Only its own session can let go of them.
 */
export function unfollowed(provider) {
  return {
    ...provider,
    providerFactory(project) {
      const made = provider.providerFactory(project);
      const open = made.openBrowserPage.bind(made);
      made.openBrowserPage = async (...of) => {
        const page = await open(...of);
        const session = page._connection.toImpl(page).delegate._mainFrameSession._client;
        await session.send("Network.disable");
        await session.send("Target.setAutoAttach", {
          autoAttach: false,
          waitForDebuggerOnStart: false,
          flatten: true,
        });
        return page;
      };
      return made;
    },
  };
}
