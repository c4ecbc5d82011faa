/*
 * Checks how folders are grouped into drives, and how the queue of one drive goes through a
 * silence and recovers, on a faked clock.
 */
import { afterEach, expect, test, vi } from "vitest";
import { askFolder, driveOf } from "./keeper";

afterEach(() => void vi.useRealTimers());

test("folders of one drive are asked together, those of the user's own by themselves", () => {
  const drive = (folder: string) => driveOf(folder, ["/", "/proc", "/mnt", "/mnt/nas"], "/home/eva");
  // `/mnt/nasty` only shares letters with `/mnt/nas`, so it falls to `/mnt`. `/films` is under
  // `/`, as the home is, and so stands for itself.
  expect(["/mnt/nas/a/b", "/mnt/nas", "/mnt/nasty", "/home/eva/sync", "/films"].map(drive)).toEqual([
    ...["/mnt/nas", "/mnt/nas", "/mnt", "/home/eva/sync", "/films"],
  ]);
});

test("a silent drive is asked one thing, and once it answers everything again", async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  const late: string[] = [];
  let answer = (_: string) => {};
  const hangs = () => new Promise<string>((done) => (answer = done));
  const ask = (name: string, folder = "/nas", question = async () => name) =>
    askFolder(
      folder,
      () => {
        asked.push(name);
        return question();
      },
      async (what) => void late.push(what),
    ).catch((e: Error) => e.message);

  // The second waits behind the first and is given up with it, without ever being asked.
  const [first, second] = [ask("first", "/nas", hangs), ask("second")];
  expect(await ask("other", "/disk")).toBe("other");
  await vi.advanceTimersByTimeAsync(30_000);
  const silence = "Le dossier /nas ne répond pas.";
  expect([await first, await second, await ask("third")]).toEqual([silence, silence, silence]);
  answer("opened");
  // Lets the pending promise steps run: until they have, the drive still counts as silent and
  // would refuse the fourth.
  await vi.advanceTimersByTimeAsync(0);
  expect(late).toEqual(["opened"]);
  expect(await ask("fourth")).toBe("fourth");
  expect(asked).toEqual(["first", "other", "fourth"]);
});
