import { C } from "../ctx";
import type { Search } from "../pages/search";
import { current, getPage } from "./shell";

declare module "../ctx" {
  interface TvCtx {
    /** Runs a search on the search screen. */
    search(q: string): void;
    /** Starts a search at once, by voice or text, on the search screen. */
    quickSearch(): void;
  }
}

/** Once it is there, the user may have gone elsewhere. */
async function screen(): Promise<Search> {
  C.go("search");
  return (await getPage("search")) as Search;
}

export function installSearch(): void {
  C.search = async (q) => {
    const page = await screen();
    if (current() === page && q.trim()) await page.find(q);
  };
  C.quickSearch = async () => {
    const page = await screen();
    if (current() === page) await page.quick();
  };
}
