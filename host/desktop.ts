import { spawn } from "node:child_process";
import { which } from "../scripts/find.mjs";

/** Starts a program that outlives this one. False when it can't be started. */
export function launch(program: string, args: readonly string[]): Promise<boolean> {
  return new Promise<boolean>((done) => {
    const child = spawn(program, args, { detached: true, stdio: "ignore" });
    child.once("spawn", () => {
      child.unref();
      done(true);
    });
    child.once("error", () => done(false));
    // It refuses some texts at once.
  }).catch(() => false);
}

/** True where windows can be opened. */
export const hasDesktop =
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

function opener(): [string, ...string[]] | undefined {
  if (process.platform === "darwin") return ["open"];
  if (process.platform === "win32") return ["rundll32", "url.dll,FileProtocolHandler"];
  const program = hasDesktop && which("xdg-open");
  return program ? [program] : undefined;
}

const [program, ...first] = opener() ?? [];

/** Opens an address or a folder with the program that this desktop has for it. Absent without a desktop. */
export const openOutside = program
  ? (target: string): Promise<boolean> => launch(program, [...first, target])
  : undefined;
