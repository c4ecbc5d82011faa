import { askTime } from "../../common/account/truetime";
import { isLast } from "../../common/people/account";
import { tell } from "../changes";
import { squarePhoto } from "../lib/google";
import { mayJoin } from "../profiles";
import { opt, setOpts } from "../store";
import type { HostOps } from "../types/host";
import type { Copy, Way } from "./shell";

/* The account of a phone or tablet: the device knows it, and its native side signs in and reaches the folder. */

type Status = ReturnType<HostOps["gd:status"]>;

/** What the device told last. */
let status: Status | undefined;

export const needsGrant = (): boolean => !!status?.need;

/** Whether the native side knows the account. */
export const onDevice = (): boolean => !!globalThis.android && !!globalThis.appx?.gdConnect;

function note(told: Status): void {
  status = told;
  const { email, name } = told;
  const news = {
    ...(email && email !== opt("gEmail") && { gEmail: email }),
    ...(name && name !== opt("gName") && { gName: name }),
  };
  if (Object.keys(news).length) void setOpts(news);
  tell("account");
}

/** Notes what the device tells. An account that nobody agreed to is signed out again; until then it isn't there. */
async function take(told: Status): Promise<boolean> {
  const { signedIn, email } = told;
  if (signedIn && email && !isLast(email)) {
    status = { ...told, signedIn: false };
    if (!(await mayJoin(email))) {
      await device.disconnect();
      tell("account");
      return false;
    }
  }
  note(told);
  return true;
}

/** Asks the device anew. When it doesn't answer, what it told before holds. */
export async function askStatus(): Promise<void> {
  const told = await globalThis.appx!.gdStatus?.().catch(() => undefined);
  if (told) await take(told);
}

/** The native side restarts the application during some sign-ins: `f` is called when one ends so. */
export function onSignedIn(f: () => void): void {
  let told = false;
  globalThis.appx?.onGdConnected?.(async ({ ok, email }) => {
    if (!ok || told) return;
    told = true;
    if (await take({ ...status, signedIn: true, email, need: false })) f();
  });
}

export const device: Way = {
  configured: () => status?.configured !== false,
  person: () =>
    status?.signedIn
      ? {
          email: status.email || opt("gEmail"),
          name: status.name || opt("gName"),
          photo: squarePhoto(status.photo) || opt("gPhoto"),
          noDrive: false,
        }
      : null,
  halted: needsGrant,
  expired: needsGrant,
  async connect() {
    const { ok, email, error } = await globalThis.appx!.gdConnect!().catch((e: Error) => ({
      ok: false,
      email: "",
      error: e.message,
    }));
    if (ok) return take({ ...status, signedIn: true, email, need: false });
    if (!/annul/i.test(error ?? ""))
      throw new Error(`Connexion Google impossible${error ? ` : ${error}` : ""}`);
    return false;
  },
  async disconnect() {
    await globalThis.appx!.gdOff?.().catch(() => {});
    status = { ...status, signedIn: false, email: "", name: "", photo: "" };
    void setOpts({ gEmail: "", gName: "", gPhoto: "" });
  },
  async ask(what) {
    const { gdName, gdPhoto } = globalThis.appx!;
    const told = await (what === "photo" ? gdPhoto : gdName)?.();
    return { [what]: what === "photo" ? squarePhoto(told) : (told ?? "") };
  },
  learn({ name, photo }) {
    if (!status?.signedIn) return;
    if (name) status.name = name;
    if (photo !== undefined) status.photo = photo;
    void setOpts({ ...(name && { gName: name }), ...(photo !== undefined && { gPhoto: photo }) });
  },
  document: {
    async read() {
      const text = await globalThis.appx!.syncRead!("gdrive");
      await askTime(globalThis.gsync?.time);
      return text;
    },
    write: async (text) => globalThis.appx!.syncWrite!("gdrive", text),
  },
  copies() {
    const { gsync } = globalThis;
    if (!gsync?.bkPut) return;
    return {
      keep: (text) => gsync.bkPut!(text),
      async list() {
        const found: unknown = await gsync.bkList?.();
        return Array.isArray(found) ? (found as Copy[]) : [];
      },
      text: async (id) => (await gsync.bkGet?.(id)) ?? null,
    };
  },
};
