import type { TestProject } from "vitest/node";
import { type OutsideInfo, startOutside } from "./outside";
import { type PanelInfo, startPanel } from "./panel";
import { type ProviderInfo, startProvider } from "./provider";

declare module "vitest" {
  interface ProvidedContext {
    provider: ProviderInfo;
    /** For `visit` of `outside/remote`, under a name of the test's own. */
    outside: OutsideInfo;
    /** For `panelOf` of `panel.remote`. */
    panel: PanelInfo;
  }
}

/**
 * Starts what page tests reach over loopback, and tells them where. They share this provider, so each test takes an
 * account of its own: `{ ...inject("provider").account, u: "demo-mytest" }`.
 */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const { close, fail, heal, cut, asked, open, ...info } = await startProvider({ cors: true, control: true });
  project.provide("provider", info);
  const outside = await startOutside({ control: true });
  project.provide("outside", { url: outside.url, hosts: outside.hosts });
  const panel = await startPanel();
  project.provide("panel", { url: panel.url, key: panel.key });
  return async () => {
    await panel.close();
    await close();
    await outside.close();
  };
}
