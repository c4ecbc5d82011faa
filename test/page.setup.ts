import type { TestProject } from "vitest/node";
import { type ProviderInfo, startProvider } from "./provider";

declare module "vitest" {
  interface ProvidedContext {
    provider: ProviderInfo;
  }
}

/**
 * Starts what page tests reach over loopback, and tells them where. They share this provider, so each test takes an
 * account of its own: `{ ...inject("provider").account, u: "demo-mytest" }`.
 */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const { close, fail, heal, cut, asked, open, ...info } = await startProvider({ cors: true, control: true });
  project.provide("provider", info);
  return close;
}
