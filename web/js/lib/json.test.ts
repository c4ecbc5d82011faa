/*
 * Checks that JSON is found behind printed warnings and a byte order mark, and that cut or
 * enclosed JSON throws.
 */
import { expect, test } from "vitest";
import { readJson } from "./json";

/**
 * The `[x]` follows other text on its line, so it isn't tried as a start.
 */
const NOTICE = "<br />\n<b>Notice</b>:  Undefined index: [x] in <b>/api.php</b> on line <b>3</b><br />\n";

test.each([
  ['{"a":1}', { a: 1 }],
  [`${NOTICE}[{"num":1},\n{"num":2}]`, [{ num: 1 }, { num: 2 }]],
  [`<b>Notice</b>: x<br/>${NOTICE}{"a":[]}`, { a: [] }],
  [`Warning: x\n${NOTICE}  {"a":1}\n`, { a: 1 }],
  ['\ufeff{"a":1}', { a: 1 }],
  [`${NOTICE}\ufeff{"a":1}`, { a: 1 }],
  // What is left of a list is no answer.
  ['[{"num":1},\n{"num":2}', undefined],
  ['<html><script>\n{"a":1}</script></html>', undefined],
  ["", undefined],
])("%j", (text, want) => {
  if (want) expect(readJson(text)).toEqual(want);
  else expect(() => readJson(text)).toThrow();
});
