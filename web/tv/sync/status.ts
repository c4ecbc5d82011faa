import { isRunning } from "../../common/account/exchange";
import { isLast, noteLast, sharedWhen } from "../../common/people/account";
import type { Gsync } from "../../js/types/host";
import { mayJoin } from "../profiles";

/** How the account stands, as its host says. */
export type AccountStatus = Awaited<ReturnType<NonNullable<Gsync["status"]>>>;

/** What the screens tell of the synchronisation. */
export const SY: {
  /** Nothing before the first answer of the host, and after a failed one. */
  status: AccountStatus | undefined;
  readonly busy: boolean;
  /** End of the last run that went through; 0 since the start of the page. */
  last: number;
  /** Why the last run failed. */
  err: string;
} = {
  status: undefined,
  get busy() {
    return isRunning("gdrive");
  },
  last: 0,
  err: "",
};

/** Whether this television can have an account. */
export const syncOk = (): boolean => !!globalThis.gsync;

export const signedIn = (): boolean => !!SY.status?.signedIn;
sharedWhen(signedIn);
export const email = (): string => SY.status?.email ?? "";

/** Asks the host how the account stands. One that nobody agreed to is signed out again; until then it isn't there. */
export async function syncStatus(): Promise<AccountStatus | undefined> {
  const asked = async () => globalThis.gsync?.status?.();
  const told = (await asked().catch(() => undefined)) ?? undefined;
  const { signedIn, email } = told ?? {};
  const out = told && { ...told, signedIn: false, email: "" };
  if (signedIn && email && !isLast(email)) {
    SY.status = out;
    if (!(await mayJoin(email))) {
      await globalThis.gsync?.signOut?.().catch(() => {});
      return out;
    }
  }
  if (signedIn) noteLast(email ?? "");
  SY.status = told;
  return told;
}
