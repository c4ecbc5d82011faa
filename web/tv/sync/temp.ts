/* TEMPORARY: stands in for the engine until it is merged. */
import type { AccountCopy, AccountStatus } from "../../js/types/host";
import { toast } from "../ui";

export const SY = { status: undefined as AccountStatus | undefined, busy: false, last: 0, err: "" };
export const signedIn = (): boolean => !!SY.status?.signedIn;
export async function syncStatus(): Promise<AccountStatus | undefined> {
  // A missing host, a missing status call and a failed one all end as undefined, so signedIn then
  // answers false.
  SY.status = await globalThis.gsync?.status?.().catch(() => undefined);
  return SY.status;
}
/**
 * Goes by the status that syncStatus stored last: before that was asked, or when signed out, it
 * returns false and leaves SY.last alone.
 */
export async function syncNow(manual = false): Promise<boolean> {
  if (!signedIn()) return false;
  SY.last = Date.now();
  if (manual) toast("Synchronisé avec votre compte Google", "ok");
  return true;
}
export const resetSent = (): void => {};
export const forgetLocalMarks = (): void => {};
export const snapshots = async (): Promise<{ i: number; d: string; at: number; size: number }[]> => [];
/**
 * Falls back to an empty list without a host or after a failure, so callers can go through it
 * unchecked.
 */
export const driveCopies = async (): Promise<AccountCopy[]> =>
  (await globalThis.gsync?.bkList?.().catch(() => [])) ?? [];
export const restoreSnapshot = async (_: number | string): Promise<boolean> => false;
export const boxCopies = async (): Promise<(AccountCopy & { size: number })[]> =>
  (await globalThis.gsync?.boxList?.().catch(() => [])) ?? [];
export const boxRestore = async (_: string): Promise<boolean> => false;
