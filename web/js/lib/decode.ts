const LABEL = /(?:charset|encoding)=["']?([\w-]+)/i;
const MARKS: [mark: number[], charset: string][] = [
  [[0xef, 0xbb, 0xbf], "utf-8"],
  [[0xff, 0xfe], "utf-16le"],
  [[0xfe, 0xff], "utf-16be"],
];
/** Pieces of a text that are judged together, as long as nothing in them is wrong. */
const PIECE = 1 << 16;
const NEWLINE = 10;

const strict = new TextDecoder("utf-8", { fatal: true });

function inUtf8(bytes: Uint8Array): string | undefined {
  try {
    return strict.decode(bytes);
  } catch {
    return;
  }
}

/** What the text says it is, in its media type or its first line, else what Western files of before UTF-8 are. */
export function older(type: string): TextDecoder {
  try {
    const declared = new TextDecoder(LABEL.exec(type)?.[1]);
    if (declared.encoding !== "utf-8") return declared;
  } catch {
    // No charset of that name.
  }
  return new TextDecoder("windows-1252");
}

/**
 * A text from elsewhere, which is often not what it says: its byte-order mark counts, then whether it is UTF-8
 * throughout, then the charset of its media `type`, then Windows-1252. With `lines` each line is judged by itself: one
 * broken name in a long playlist changes no other.
 */
export function decodeText(data: ArrayBuffer | Uint8Array, type = "", { lines = false } = {}): string {
  const bytes = data instanceof Uint8Array ? data : new Uint8Array(data);
  const mark = MARKS.find(([mark]) => mark.every((b, i) => bytes[i] === b))?.[1];
  if (mark && mark !== "utf-8") return new TextDecoder(mark).decode(bytes);
  const whole = inUtf8(bytes);
  if (whole !== undefined) return whole;
  // A text that says it is UTF-8 has only a broken letter.
  const old = mark ? new TextDecoder() : older(type);
  if (!lines) return old.decode(bytes);

  const out: string[] = [];
  /** The end of the line that `from` is in. */
  const end = (from: number) => bytes.indexOf(NEWLINE, from) + 1 || bytes.length;
  for (let at = 0; at < bytes.length; ) {
    const piece = bytes.subarray(at, end(at + PIECE));
    at += piece.length;
    const good = inUtf8(piece);
    if (good !== undefined) out.push(good);
    else
      for (let from = 0; from < piece.length; ) {
        const line = piece.subarray(from, piece.indexOf(NEWLINE, from) + 1 || piece.length);
        from += line.length;
        out.push(inUtf8(line) ?? old.decode(line));
      }
  }
  return out.join("");
}

/** The text of a file or an answer, which keeps what its server said of it. */
export const blobText = async (file: Blob, how?: { lines?: boolean }): Promise<string> =>
  decodeText(await file.arrayBuffer(), file.type, how);
