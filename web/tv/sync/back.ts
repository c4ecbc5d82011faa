import type { Bag } from "../../js/lib/objects";
import { profilesBack } from "../../js/lib/profile";
import { keysBy, profileBack, sharedBack, valued } from "../../js/lib/syncback";
import { gestureAt, type Options, posChanged, type State, setOpts } from "../../js/store";
import type { ProfileData } from "../../js/types/sync";
import { D, opt, S, saveNow } from "../data";
import { followed, histOf } from "../gconv";
import { OPTIONS, read } from "./own";

/** A profile's records, and the options that go with them. */
type Kept = [r: Bag, o: Bag];

function profilesOf(state: State): Map<string, Kept> {
  const parked = Object.entries((state.tvPd ?? {}) as Record<string, { o?: Bag }>);
  // Earlier versions parked no options: the dates that `revive` gives have their place there.
  const out = new Map(parked.map(([id, r]): [string, Kept] => [id, [r, (r.o ??= {})]]));
  return out.set(followed({ prof: state.o.gProf ?? "" }), [state, state.o] as unknown as Kept);
}

/** Who never shared anything has no dates of what he hid: he knows nothing of what others hid. */
function records([r, o]: Kept): ProfileData {
  const st = read(r, (k) => o[k]);
  // Earlier versions didn't note when a channel was watched.
  return {
    ...st,
    hist: histOf({ ...st, tvhT: st.tvhT ?? {} }),
    hidAt: st.hidAt ?? (st.dated ? {} : undefined),
  };
}

/** To be called when a backup has taken the place of the state `before`: the account is to keep what it brought back. */
export function revive(before: State): void {
  const now = gestureAt();
  const removed = before.o.gProfiles?.filter((p) => p.del) ?? [];
  const next: Bag = {
    gDated: opt("gDated") || before.o.gDated,
    gRenK: valued(opt("gRenK"), before.o.gRenK, now),
    gGrenK: valued(opt("gGrenK"), before.o.gGrenK, now),
    // Those of a television without an account stand in the state alone.
    ...(removed.length && {
      gProfiles: profilesBack(opt("gProfiles").length ? opt("gProfiles") : S.profiles, removed, now),
    }),
    ...(before.o.shared && { shared: sharedBack(opt("shared") ?? {}, before.o.shared, now) }),
  };
  const replaced = profilesOf(before);
  const keyOf = keysBy(before.srcs, (id) => D.byId.get(id));
  for (const [id, kept] of profilesOf(S)) {
    const was = replaced.get(id);
    if (!was) continue;
    const { pos, hist = [], ...marks } = profileBack(records(kept), records(was), now, keyOf);
    const [r, o] = kept;
    r["pos"] = pos;
    const options = (r as unknown) === S ? next : o;
    for (const [k, v] of Object.entries(marks)) options[OPTIONS[k as keyof typeof marks]] = v;
    options[OPTIONS.tvhT] = Object.fromEntries(hist.map(({ id, at }) => [id, at]));
  }
  posChanged();
  void setOpts(next as Partial<Options>);
  saveNow();
}
