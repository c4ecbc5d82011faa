import { cutName, SHORT_NAME, UNNAMED } from "../../js/lib/profile";
import { opt, setOpt } from "../../js/store";
import type { Profile } from "../../js/types/state";

/** The first profile has another name since `before`: it is greeted by that, unless this device calls it otherwise. */
export function greetBy(now: Profile | undefined, before: Pick<Profile, "id" | "name"> | undefined): void {
  const chosen = opt("greetName");
  if (!now || now.id !== before?.id || now.name === before.name || now.name === UNNAMED) return;
  // A long one is cut in the profile.
  if (!chosen || cutName(chosen, SHORT_NAME) === before.name) void setOpt("greetName", now.name);
}
