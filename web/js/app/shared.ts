import { stillWanted } from "../../common/sources";
import { removedTwin, srcLabel } from "../lib/sources";
import { isTrying } from "../srcui";
import { newSrcId, opt, S, save } from "../store";
import type { Source } from "../types/catalog";
import type { SharedHooks } from "../types/ctx";
import { toast } from "../ui";
import { loadSrc } from "./loaders";
import { noteDown } from "./refresh";
import { removeSource } from "./sources";

/** What the account's other devices change among the sources of this one. */
export const sharedHooks: SharedHooks = {
  async addSrc(fields, secret) {
    // Recording rules and guides chosen by hand cite the id.
    const id = removedTwin(S.srcGone, S.srcs, fields)?.id ?? newSrcId();
    const more = { ...(secret && { p: secret }), id, at: 0, on: true };
    const source: Source = { name: "", ...fields, ...more };
    S.srcs.push(source);
    S.srcGone = S.srcGone?.filter((gone) => gone.id !== id);
    save();
    const isWanted = stillWanted(source);
    try {
      await loadSrc(source);
    } catch (e) {
      if (!isWanted()) return;
      noteDown(source, e);
      save();
      const why = `ajoutée depuis votre compte, mais indisponible : ${(e as Error).message}`;
      if (opt("syncMsgs")) toast(`« ${srcLabel(source)} » ${why}`, "warn");
    }
  },
  removeSrc: removeSource,
  async updateSrc(source, fields, secret) {
    Object.assign(source, fields, secret && { p: secret });
    save();
    // The next refresh tells why it failed.
    await loadSrc(source).catch(() => {});
  },
  trying: isTrying,
};
