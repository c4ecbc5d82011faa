import "../../js/polyfills";
import { packState } from "../../js/lib/packkeys";
import { readDoc } from "../../js/lib/syncdoc";
import type { Parcel } from "./syncdoc.client";

const send = (parcel: Parcel): void => self.postMessage(parcel);

self.onmessage = ({ data: text }: MessageEvent<string>) => {
  const { doc, accepted } = readDoc(text);
  const { data: _, ...rest } = doc;
  send({ doc: { ...rest, ...(accepted && { data: {} }) }, accepted: !!accepted });
  // One by one: a profile may have tens of thousands of marks. Compact, they arrive sooner.
  for (const [id, d] of Object.entries(accepted?.data ?? {})) send({ id, d: packState(d) });
  send(null);
};
