import type {
  CatalogSlice,
  DialogSlice,
  GuideSlice,
  LaterSlice,
  PlaySlice,
  ShellSlice,
  SourceSlice,
} from "../types/ctx";

/** What the home needs of the shell. */
export type Shell = DialogSlice &
  Pick<
    ShellSlice,
    | "byId"
    | "cur"
    | "epCtx"
    | "imgSrc"
    | "itemMenu"
    | "name"
    | "openGroup"
    | "safe"
    | "setTab"
    | "tab"
    | "version"
  > &
  Pick<CatalogSlice, "catLabel" | "ensureIdx" | "favAll" | "isNew"> &
  Pick<SourceSlice, "openSrc" | "refreshSource" | "srcLabel"> &
  Pick<GuideSlice, "eo" | "nextOf" | "nowOf" | "refreshEPG"> &
  Pick<PlaySlice, "isDeadCh" | "play" | "setEpCtx" | "stopAll"> &
  LaterSlice;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
