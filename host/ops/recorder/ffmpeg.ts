/*
 * Starts ffmpeg as a child process and takes its output piece by piece: while `take` works on one
 * part, the next isn't asked for. The exit status, read after the output has ended, decides
 * whether the call succeeds.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { which } from "../../../scripts/find.mjs";

export const hasFfmpeg = (): boolean => !!which("ffmpeg");

/** Runs ffmpeg, as long as `signal` lets it, and hands over what it writes. It fails with ffmpeg's last words. */
export async function ffmpeg(
  args: readonly string[],
  signal: AbortSignal,
  take?: (part: Buffer) => Promise<void>,
): Promise<void> {
  const child = spawn(which("ffmpeg") ?? "ffmpeg", ["-hide_banner", "-v", "error", "-nostdin", ...args], {
    stdio: ["ignore", "pipe", "pipe"],
    signal,
    killSignal: "SIGKILL",
  });
  let said = "";
  child.stderr.on("data", (b: Buffer) => {
    said = (said + b).slice(-2000);
  });
  const closed = once(child, "close") as Promise<[number | null]>;
  // `closed` may reject while the loop is still reading. Without a handler by then, Node would
  // report an unhandled rejection; the await below still throws.
  closed.catch(() => {});
  try {
    for await (const part of child.stdout as AsyncIterable<Buffer>) await take?.(part);
  } catch (e) {
    child.kill("SIGKILL");
    throw e;
  }
  const [status] = await closed;
  if (status !== 0) throw new Error(said.trim().split("\n").at(-1)?.slice(0, 300) || "ffmpeg s'est arrêté");
}
