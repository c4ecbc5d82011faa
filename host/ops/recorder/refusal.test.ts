/*
 * Gives `opened` web pages that come with status 200 and expects a rejection, so the first bytes
 * must tell, also behind a byte order mark.
 */
import { Readable } from "node:stream";
import { expect, test } from "vitest";
import { opened } from "./refusal";

const answer = (text: string) => ({
  status: 200,
  headers: {},
  url: "",
  body: Readable.from([Buffer.from(text)]),
});

test.each(["<!DOCTYPE html><p>Maintenance", "\ufeff<!DOCTYPE html><p>Maintenance", "\ufeff\r\n<html>"])(
  "an error page is no film, however it begins: %j",
  async (text) => {
    await expect(opened(answer(text))).rejects.toThrow("une page à la place du flux");
  },
);
