import { readFileSync } from "node:fs";
import type { Socket } from "node:net";
import { release } from "node:os";

/** An end of a connection as the kernel prints it: the address in this machine's own order of bytes. */
function end(ip = "", port = 0): string {
  const [bytes = 0] = new Uint32Array(Uint8Array.from(ip.split("."), Number).buffer);
  return [bytes.toString(16).padStart(8, "0"), port.toString(16).padStart(4, "0")].join(":").toUpperCase();
}

function read(table: string): string {
  try {
    return readFileSync(`/proc/net/${table}`, "latin1");
  } catch {
    return "";
  }
}

/**
 * The user at the other end of a loopback connection, -1 when nobody is there any more. Nothing where the system
 * doesn't tell. Under WSL the browser is a program of Windows.
 */
function userOf(socket: Socket): number | undefined {
  if (process.platform !== "linux" || /microsoft/i.test(release())) return;
  if (!socket.remoteAddress) return -1;
  // A program may also reach an IPv4 address by IPv6.
  const table = read("tcp") + read("tcp6");
  const here = end(socket.localAddress, socket.localPort);
  // Our own listener is always in it.
  if (!table.includes(`${here} 00000000:0000`)) return;
  const there = end(socket.remoteAddress, socket.remotePort);
  const row = new RegExp(`${there} \\w*${here} .*`).exec(table)?.[0].split(/\s+/);
  const [, , , , , , user, , inode] = row ?? [];
  // The kernel gives what was let go to root.
  return user && inode !== "0" ? Number(user) : -1;
}

/** Root can read our files anyway; then the user who started this host, and the one behind `sudo`. */
function isOurs(user: number): boolean {
  const me = process.getuid?.();
  return user === 0 || user === me || (me === 0 && String(user) === process.env.SUDO_UID);
}

const welcome = new WeakSet<Socket>();

/** False for other users of this machine, whom loopback lets in like everybody. */
export function mayEnter(socket: Socket): boolean {
  if (welcome.has(socket)) return true;
  const user = userOf(socket);
  const may = user === undefined || isOurs(user);
  if (may) welcome.add(socket);
  return may;
}
