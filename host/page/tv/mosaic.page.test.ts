/*
 * Puts several pictures side by side in the document and reads back which one is audible and which
 * has data. The lists from heard and played follow the order of the video elements, so an index
 * there is a picture's place. Control makes the provider slow or unwilling, and on.previews
 * collects what was told on leaving.
 */
import { expect, test } from "vitest";
import type { MvItem, PlayItem } from "../../../web/js/types/playback";
import { channel, control, on, preview, samples, soon, tv } from "./fixture";

const many = (...channels: PlayItem[]) =>
  tv.many(channels.map((c) => ({ ...c, alt: "", logo: "" }) as MvItem));
const videos = () => [...document.querySelectorAll<HTMLVideoElement>(".mosaic video")];
const heard = () => videos().map((v) => !v.muted);
const played = () => videos().map((v) => v.readyState > 2);

test("the arrows carry the sound, OK wants one channel alone, and whoever comes back hears it again", async () => {
  on.user = on.user.replace("-one", "");
  const two = [channel(), channel(samples.archive)];
  expect(many(...two)).toBe(2);
  await soon(() => played().every(Boolean));
  expect(heard()).toEqual([true, false]);
  // The page's small picture doesn't end those that cover it.
  preview(two[0]!);
  tv.previewStop();
  // With two pictures, down leaves the sound at 0, the first right takes it to 1, and the second
  // right stays there because the row ends.
  for (const key of ["down", "right", "right"]) tv.key(key, 0);
  expect([heard(), tv.open()]).toEqual([[false, true], true]);

  tv.key("ok", 0);
  expect([on.previews, tv.open()]).toEqual([[{ full: true, id: two[1]!.id }], false]);
  await soon(async () => !(await control.open(on.user)));

  // Five are asked for and four appear. The second was wanted alone just before, so its id decides
  // where the sound starts.
  many(...two, channel(3), channel(4), channel(5));
  expect(heard()).toEqual([false, true, false, false]);
  tv.back(false);
  expect([on.previews.at(-1), videos()]).toEqual([{ full: false }, []]);
});

test("the first picture has the only connection, however long its channel takes to answer", async () => {
  // The delay falls on the picture that is heard, which is first in the starting order. The other
  // must not take the connection meanwhile.
  await control.fail({ how: "slow", ms: 1000, user: on.user, path: `/${samples.live}.` });
  many(channel(), channel(samples.archive));
  await soon(() => document.querySelector(".mosaic > :last-child p")!.textContent!.includes("refuse"));
  await soon(() => played()[0]);
  expect(played()[1]).toBe(false);
});

test("a picture that the subscription has no connection for says so, and the other plays on", async () => {
  const [one, other] = [channel(), channel(samples.archive)];
  await control.fail({ how: "refuse", status: 458, user: on.user, path: `/${samples.archive}.` });
  many(one, other);
  await soon(() => document.querySelector(".mosaic > :last-child p")!.textContent!.includes("refuse"));
  await soon(() => played()[0]);
});
