/*
 * Runs parseSubs over one text for each format or oddity and compares the whole list of cues, so
 * that a cue too many fails as well as a wrong time.
 */
import { expect, test } from "vitest";
import { parseSubs } from "./subs";

// A fraction is filled up to three digits, so "01,5" is 1.5 seconds. Where empty lines are
// missing, the number above the first time makes "2" and "3" count as numbers of cues and not as
// speech, while "1999" stays, since no time follows it.
test.each([
  [
    "SRT with a byte-order mark and Windows line ends",
    "\uFEFF1\r\n00:00:01,5 --> 00:00:03,250\r\n{\\an8}<font color=red>Salut</font>\r\n<i>toi</i>\r\n\r\n\r\n2\r\nsans durée\r\n",
    [{ s: 1.5, e: 3.25, t: "Salut\n<i>toi</i>" }],
  ],
  [
    "WebVTT without hours, with settings",
    "WEBVTT\n\nNOTE rien\n\n00:01.000 --> 01:04.050 line:0\nA\n\n1:00:00.000 --> 1:00:01.000\n<c.x></c>",
    [{ s: 1, e: 64.05, t: "A" }],
  ],
  [
    "ASS with fields in another order, unsorted",
    `[Script Info]
[V4+ Styles]
Format: Name, Fontname
[Events]
Format: Layer, Text2, Start, End, Text
Dialogue: 0,x,0:00:05.00,0:00:06.00,{\\b1}Oui, bien sûr\\Nmerci
Dialogue: 0,x,0:00:01.00,0:00:02.00,Avant\\hlui
Dialogue: 0,x,jamais,0:00:02.00,Perdu`,
    [
      { s: 1, e: 2, t: "Avant lui" },
      { s: 5, e: 6, t: "Oui, bien sûr\nmerci" },
    ],
  ],
  [
    "cues without an empty line between them, and what only looks like markup",
    "1\n00:00:01,000 --> 00:00:02,000\nx < 5 et y > 3\n2\n00:00:03,000 --> 00:00:04,000\n<v Ana>AT&amp;T\n\nperdu\n3\n00:00:05,000 --> 00:00:06,000\n1999",
    [
      { s: 1, e: 2, t: "x < 5 et y > 3" },
      { s: 3, e: 4, t: "AT&T" },
      { s: 5, e: 6, t: "1999" },
    ],
  ],
  [
    "drawings, as a converter writes them",
    "WEBVTT\n\n00:01.000 --> 00:02.000\nm 0 0 l 100 0 100 100\n\n00:03.000 --> 00:04.000\nm 0 0 b 5 5.5 -1 2 c 3Texte 42\n\n00:05.000 --> 00:06.000\n&nbsp;",
    [{ s: 3, e: 4, t: "Texte 42" }],
  ],
  ["anything else", "rien du tout", []],
])("%s", (_, text, cues) => expect(parseSubs(text)).toEqual(cues));
