import { closeSync, openSync, readSync } from "node:fs";
import type { Socket } from "node:net";
import { release } from "node:os";

/** An end of a connection as the kernel prints it: the address in this machine's own order of bytes. */
function end(ip = "", port = 0): string {
  const [bytes = 0] = new Uint32Array(Uint8Array.from(ip.split("."), Number).buffer);
  return [bytes.toString(16).padStart(8, "0"), port.toString(16).padStart(4, "0")].join(":").toUpperCase();
}

const page = Buffer.allocUnsafe(4096);

/**
 * The row of the kernel's connections between two ends, and whether the table knows the listener `here`. The table comes
 * a page at a time, and thousands of rows are usual: read whole, each new connection would hold the host for 10 ms.
 */
function look(table: string, here: string, there: string): { row?: string; known: boolean } {
  const wanted = new RegExp(`${there} \\w*${here} .*\n`);
  let known = false;
  let file: number | undefined;
  try {
    file = openSync(`/proc/net/${table}`, "r");
    let text = "";
    for (let size = readSync(file, page); size; size = readSync(file, page)) {
      text = text.slice(text.lastIndexOf("\n") + 1) + page.toString("latin1", 0, size);
      known ||= text.includes(`${here} 00000000:0000`);
      const row = text.includes(there) ? wanted.exec(text)?.[0] : undefined;
      if (row) return { row, known: true };
    }
  } catch {
  } finally {
    if (file !== undefined) closeSync(file);
  }
  return { known };
}

/**
 * The user at the other end of a loopback connection, -1 when nobody is there any more. Nothing where the system
 * doesn't tell. Under WSL the browser is a program of Windows.
 */
function userOf(socket: Socket): number | undefined {
  if (process.platform !== "linux" || /microsoft/i.test(release())) return;
  if (!socket.remoteAddress) return -1;
  const here = end(socket.localAddress, socket.localPort);
  const there = end(socket.remoteAddress, socket.remotePort);
  let { row, known } = look("tcp", here, there);
  // A program may also reach an IPv4 address by IPv6.
  if (!row) ({ row } = look("tcp6", here, there));
  // Our own listener is always in the table.
  if (!row && !known) return;
  const [, , , , , , user, , inode] = row?.split(/\s+/) ?? [];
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
