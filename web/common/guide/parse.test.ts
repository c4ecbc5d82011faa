/*
 * Builds small XML guides as text, has them read by `parseGuide` in one go or by `guideReader`
 * block by block, and compares the programmes (`E`), names (`N`), logos (`I`) and counts that come
 * out. All times are laid out around one fixed `NOW`, which is also handed to the reader, so the
 * limits of what is kept don't depend on the clock. The first group covers sound guides and
 * filters, the second broken, mislabelled, truncated and oversized ones.
 */
import { describe, expect, it } from "vitest";
import { HOUR } from "../../js/lib/units";
import type { GuideParseRequest } from "../../js/types/guide";
import { guideReader, parseGuide } from "./parse";

/**
 * 31 January, 20:30 UTC, as months count from 0. The evening of a month's last day lets an offset
 * carry a time into February.
 */
const NOW = Date.UTC(2024, 0, 31, 20, 30);
const ask = (o: Partial<GuideParseRequest> = {}) => ({ now: NOW, off: 0, ar: [], ...o });
const bytes = (text: string) => new TextEncoder().encode(text);
const parse = (text: string, o?: Partial<GuideParseRequest>) =>
  parseGuide({ buf: bytes(text).buffer, ...ask(o) });

const gzip = (text: string) =>
  new Response(new Blob([text]).stream().pipeThrough(new CompressionStream("gzip"))).arrayBuffer();

/**
 * `NOW` gives 2024-01-31T20:30:00.000Z, then the digits 20240131203000000, of which the first 14
 * stay: "20240131203000 +0000".
 */
const stamp = (t: number) => `${new Date(t).toISOString().replace(/\D/g, "").slice(0, 14)} +0000`;
const channel = (id: string, name = id, rest = "") =>
  `<channel id="${id}"><display-name>${name}</display-name>${rest}</channel>\n`;
/** One hour, `h` hours from now. */
const show = (id: string, h: number, title: string, rest = "") =>
  `<programme start="${stamp(NOW + h * HOUR)}" stop="${stamp(NOW + (h + 1) * HOUR)}" channel="${id}">` +
  `<title lang="fr">${title}</title>${rest}</programme>\n`;
const titles = (list?: { t: string }[]) => list?.map((p) => p.t);

/**
 * The first line claims ISO-8859-1 while `bytes` writes UTF-8, so the accents only come out right
 * if the bytes outweigh the label. `tf1.FR` has to join `TF1.fr`, and `&nbsp;` is expected to stay
 * as written.
 */
const GUIDE = `<?xml version="1.0" encoding="ISO-8859-1"?>\n<tv>
${channel("TF1.fr", "|FR| TF1 HD", '<icon width="9" src="https://x.example/a&amp;b.png" />')}${channel("Arte", "Arte")}
${show("TF1.fr", 0, "L&apos;été &#233; &#xE9; &AMP; <![CDATA[<b> ]]>&nbsp;", '<desc>Un\n  soir</desc><category>Série policière</category><icon src="http://x.example/1.jpg"/>')}
${show("tf1.FR", 1, "La suite")}${show("Arte", 0, "Concert")}</tv>`;

describe("reading a guide", () => {
  it("gives programmes, names and logos, whatever the packing and wherever the blocks are cut", async () => {
    const plain = await parse(GUIDE);
    expect(plain).toEqual({
      E: {
        "tf1.fr": [
          {
            s: NOW,
            e: NOW + HOUR,
            t: "L'été é é & <b> &nbsp;",
            g: "serie",
            i: "http://x.example/1.jpg",
            d: "Un soir",
            c: "Série policière",
          },
          { s: NOW + HOUR, e: NOW + 2 * HOUR, t: "La suite" },
        ],
        arte: [{ s: NOW, e: NOW + HOUR, t: "Concert" }],
      },
      N: { tf1: "tf1.fr", arte: "arte" },
      I: { "tf1.fr": "https://x.example/a&b.png" },
      total: 3,
      kept: 3,
      skipped: 0,
    });
    // Nothing in the request says that the guide is packed: the reader has to notice it, in a
    // `Blob` as in a buffer.
    const packed = await gzip(GUIDE);
    expect(await parseGuide({ buf: new Blob([packed]), ...ask() })).toEqual(plain);
    expect(await parseGuide({ buf: packed, ...ask() })).toEqual(plain);

    const whole = bytes(GUIDE);
    // Moves the border between two blocks through the whole document, 23 bytes at a time, so that
    // tags and texts get split.
    for (let cut = 0; cut < whole.length; cut += 23) {
      const reader = guideReader(ask());
      // The reader waits for a mebibyte before it looks.
      const first = new Uint8Array((1 << 20) + cut);
      // The bytes before the cut go behind a mebibyte of zeros. The reader thus starts on a block
      // that ends exactly at the cut, and the zeros must leave no trace in the result.
      first.set(whole.subarray(0, cut), 1 << 20);
      reader.push(first);
      reader.push(whole.subarray(cut));
      expect(reader.end(), `cut at ${cut}`).toEqual(plain);
    }
  });

  // The offset is taken off the local time: 20:30 at +0100 is 19:30 UTC, and at -0330 it is
  // midnight, already 1 February. Without an offset the time counts as UTC. A time without seconds
  // loses the programme.
  it.each([
    ["20240131203000 +0100", Date.UTC(2024, 0, 31, 19, 30)],
    ["20240131203000 -0330", Date.UTC(2024, 1, 1, 0, 0)],
    ["20240131203000 +01:00", Date.UTC(2024, 0, 31, 19, 30)],
    ["20240131203000", NOW],
    ["202401312030 +0000", undefined],
  ])("reads the time %s", async (start, time) => {
    // `pdc-start` ends in the name of the attribute that is wanted, and must not be taken for it.
    const { E } = await parse(
      `<programme start="${start}" pdc-start="1" stop="20240201020000 +0000" channel="a"><title>A</title></programme>`,
    );
    expect(E["a"]?.[0]?.s).toBe(time);
  });

  it("keeps what is near enough, and programmes without an end", async () => {
    const open = (id: string, h: number, t: string) => show(id, h, t).replace(/ stop="[^"]*"/, "");
    // `a` and `old` get the same hours, so that only the archive makes a difference between them.
    // In `b`, `open` has no end and takes the start of `next`, 2 hours from now.
    const text = [
      ...[-150, -100, -3, -1, 71, 73].map((h) => show("a", h, `${h}`) + show("old", h, `${h}`)),
      open("b", -2, "gone") + open("b", 0, "open") + show("b", 2, "next"),
    ].join("");
    const { E } = await parse(text, { ar: ["old"] });
    // Here `a` counts as archived by its name: "|FR| Une HD" is reduced to "une" before it is
    // compared.
    const named = await parse(channel("a", "|FR| Une HD") + text, { arnames: ["une"] });
    expect(named.E["a"]).toEqual(E["old"]);
    expect(titles(E["a"])).toEqual(["-1", "71"]);
    // An archive reaches further back, to -100 but not to -150. Ahead, the limit is the same for
    // both: 71 stays and 73 goes.
    expect(titles(E["old"])).toEqual(["-100", "-3", "-1", "71"]);
    expect(E["b"]).toMatchObject([{ t: "open", e: NOW + 2 * HOUR }, { t: "next" }]);
    // With an offset of 3 hours the programme from -3 to -2 is kept as well, since it may be on
    // now once shifted.
    expect(titles((await parse(text, { off: 3 * HOUR })).E["a"])).toEqual(["-3", "-1", "71"]);
  });

  it("tells more of programmes that come soon", async () => {
    const text = [0, 10, 20]
      .map((h) =>
        show(
          "a",
          h,
          `${h}`,
          `<desc>${"x".repeat(300)}</desc><category>Sport ${"y".repeat(h * 4)}</category><icon src="http://x/i"/>`,
        ),
      )
      .join("");
    const [soon, later, far] = (await parse(text)).E["a"]!;
    // 300 characters become 217 and an ellipsis. With `h` at 0 no "y" follows "Sport", and the
    // space left behind is trimmed.
    expect(soon).toMatchObject({ d: `${"x".repeat(217)}…`, c: "Sport", g: "sport", i: "http://x/i" });
    // After 10 hours the description and category are dropped, after 20 the picture too. The genre
    // stays, so it has to be worked out from the category before that goes.
    expect(later).toEqual({ s: later!.s, e: later!.e, t: "10", g: "sport", i: "http://x/i" });
    expect(far).toEqual({ s: far!.s, e: far!.e, t: "20", g: "sport" });
  });

  it("takes no sign of age for a picture", async () => {
    // The icon inside `rating` looks just like a programme's own. It must be passed over even when
    // it comes first or is the only one.
    const sign = '<rating system="CSA"><value>-10</value><icon src="http://x/age"/></rating>';
    const picture = '<icon src="http://x/i"/>';
    const { E } = await parse(show("a", 0, "A", sign + sign) + show("b", 0, "B", sign + picture));
    expect([E["a"]![0]!.i, E["b"]![0]!.i]).toEqual([undefined, "http://x/i"]);
  });

  it("keeps the programmes of wanted channels only, by id or by name", async () => {
    const ids = ["one", "two", "old", "three"];
    const text =
      channel("one") +
      channel("two", "|FR| Deux FHD") +
      channel("three", "Trois", '<icon src="http://x/3"/>');
    const shows = ids.map((id) => show(id, 0, id)).join("") + show("late", 0, "late");
    // `one` is wanted by id, `two` by its name, `old` as an archive, and `late` by id although no
    // channel element announces it. Only `three` is left out: 4 kept and 1 skipped of 5. Its name
    // and logo are still noted.
    const filter = { want: ["one", "late"], wnames: ["deux"], ar: ["old"] };
    const r = await parse(text + shows, filter);
    expect(r).toMatchObject({
      kept: 4,
      skipped: 1,
      total: 5,
      I: { three: "http://x/3" },
      N: { trois: "three" },
    });
    // A channel that the guide announces has a list even when none of its programmes is kept.
    expect(r.E["three"]).toEqual([]);
    // Without any channel element nothing tells which names are meant.
    expect(await parse(shows, filter)).toMatchObject({ kept: 5, skipped: 0 });
    // An empty `want` switches the filter off, whatever `wnames` holds.
    expect(await parse(text + shows, { ...filter, want: [] })).toMatchObject({ kept: 5, skipped: 0 });
  });
});

describe("guides that are not as they should be", () => {
  it("takes any id, and no text breaks later steps", async () => {
    // On an ordinary object, assigning to `__proto__` makes no key and `constructor` is there
    // already, so the maps must not inherit anything.
    const odd = ["__proto__", "constructor", "A&amp;E"];
    // Half a surrogate pair, and 1114112, one more than the last code point there is:
    // `String.fromCodePoint` throws on the latter. Both stay as text.
    const r = await parse(odd.map((id) => channel(id) + show(id, 0, "&#xD800;&#1114112;%")).join(""));
    expect(Object.keys(r.E)).toEqual(["__proto__", "constructor", "a&e"]);
    expect(r.E["constructor"]![0]!.t).toBe("&#xD800;&#1114112;%");
    expect(r.N["constructor"]).toBe("constructor");
  });

  it("ignores what it can't read, one element at a time", async () => {
    // The elements that close themselves must not swallow what follows: `A` comes right after one
    // and has to keep its own title. Attributes in single quotes, missing ones and an empty
    // channel id each cost just their own element.
    const text =
      "<channel id='q'><display-name>Q</display-name></channel><channel id=\"e\"/>" +
      `<programme start="${stamp(NOW)}" channel="a"/>` +
      show("a", 0, "A") +
      "<programme><title>B</title></programme>" +
      show("a", 1, "C").replaceAll('"', "'") +
      show("", 2, "D");
    const r = await parse(text);
    expect(r.E).toEqual({ a: [{ s: NOW, e: NOW + HOUR, t: "A" }] });
    expect(r.N).toEqual({});
  });

  it.each([
    ["an error page", "<!doctype html><html><title>502 Bad Gateway</title></html>", { total: 0, kept: 0 }],
    ["nothing", "", { total: 0, kept: 0 }],
    ["half a guide", GUIDE.slice(0, GUIDE.indexOf("Concert")), { kept: 2, cut: true }],
  ])("tells %s", async (_, text, result) => {
    expect(await parse(text)).toMatchObject(result);
  });

  it.each([
    ["what its first line says", '<?xml version="1.0" encoding="ISO-8859-2"?>', "Journal télévisé ł"],
    ["Windows-1252", "", "Journal télévisé ³"],
    [
      "Windows-1252 where the first line says UTF-8",
      '<?xml version="1.0" encoding="UTF-8"?>',
      "Journal télévisé ³",
    ],
  ])("reads texts that aren't UTF-8 as %s, and the others as they are", async (_, first, title) => {
    // Each text is judged by itself: in one document the first falls back to another encoding
    // while the others stay UTF-8. A replacement character that was properly written, as in `b`,
    // is no reason to fall back.
    const [a, b, c] = ["Journal t?l?vis? !", "L? \ufffd", "L’été d’Éric?"];
    const doc = bytes(`${first}\n<tv>${show("a", 0, a!)}${show("a", 1, b!)}${show("a", 2, c!)}</tv>`);
    // The place is looked up in bytes, as characters before it may take several. Each "?" is one
    // byte, so overwriting it moves nothing.
    const at = Buffer.from(doc).indexOf("t?l?vis?");
    for (const i of [1, 3, 7]) doc[at + i] = 0xe9;
    // This byte tells the encodings apart: it is "ł" in ISO-8859-2 and "³" in Windows-1252, while
    // 0xE9 is "é" in both.
    doc[at + 9] = 0xb3;
    // Cut by a provider that counts bytes.
    doc[Buffer.from(doc).indexOf("ric?") + 3] = 0xc3;
    expect(titles((await parseGuide({ buf: doc.buffer, ...ask() })).E["a"])).toEqual([
      title,
      b,
      "L’été d’Éric\ufffd",
    ]);
  });

  it("fails on half a packed guide", async () => {
    // Without its last 40 bytes the gzip stream has lost its closing checksum and length. Unlike
    // plain text that breaks off, this is an error and not a result marked `cut`.
    const packed = await gzip(GUIDE.repeat(50));
    await expect(parseGuide({ buf: packed.slice(0, -40), ...ask() })).rejects.toThrow();
  });

  it("stops where a packed guide unpacks to more than there can be", async () => {
    // The spaces pack to very little but unpack to twice the limit given below, so `A` lies before
    // it and `B` behind.
    const packed = await gzip(`<tv>${show("a", 0, "A")}${" ".repeat(4_000_000)}${show("b", 0, "B")}</tv>`);
    const { E, cut } = await parseGuide({ buf: packed, ...ask() }, 2_000_000);
    expect([Object.keys(E), cut]).toEqual([["a"], true]);
  });

  it("gets past 100 MB without a closing tag", () => {
    const reader = guideReader(ask());
    // 39 bytes, 25,000 times over, make 975,000 in a block, and a hundred blocks follow without
    // one closing tag. A reader that searched to the end again from every opening would take ever
    // longer, and `B` must still be found after them.
    const opened = bytes('<programme channel="a"><title><![CDATA['.repeat(25_000));
    for (let n = 0; n < 100; n++) reader.push(opened);
    reader.push(bytes(`</programme>${show("b", 0, "B")}`));
    expect(titles(reader.end().E["b"])).toEqual(["B"]);
  });
});
