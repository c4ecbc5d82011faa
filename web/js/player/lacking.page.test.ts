import { beforeAll, expect, vi } from "vitest";
import { S } from "../store";
import { control, item, test, until } from "./fixture";

/* A browser without H.264 in streams, such as some builds of Chromium: the MPEG-TS player can't run there. */
beforeAll(() => {
  const can = MediaSource.isTypeSupported;
  vi.spyOn(MediaSource, "isTypeSupported").mockImplementation((type) => !/avc1/.test(type) && can(type));
  Object.assign(S.o, { maxRetry: 1, infiniteRetry: false });
});

test("a channel that nothing here reads is asked for a few times, then given up", async ({ on }) => {
  const { p, user, live } = on;
  p.load(item(live()));
  await until(() => p.state === "error");
  expect(p.msg).toContain("Flux indisponible");
  expect((await control.asked(user)).length).toBeLessThan(12);
});
