import type { ProviderControl, ProviderInfo } from "./types";

/** Page tests share the provider while they run side by side: each heals its own accounts only. */
interface SharedControl extends ProviderControl {
  heal(user: string): Promise<void>;
}

/** The control door of a test server. */
export const door = (url: string) => async (what: string, arg?: unknown) => {
  const answer = await fetch(`${url}/_ctl`, { method: "POST", body: JSON.stringify([what, arg]) });
  if (!answer.ok) throw new Error(`${url}: ${await answer.text()}`);
  return answer.json();
};

/** Drives the provider from a page. It works when the provider was started with `control`. */
export function remote({ url }: Pick<ProviderInfo, "url">): SharedControl {
  const call = door(url);
  return {
    fail: (failure) => call("fail", failure),
    heal: (user) => call("heal", user),
    cut: (user) => call("cut", user),
    asked: (user) => call("asked", user),
    open: (user) => call("open", user),
  };
}
