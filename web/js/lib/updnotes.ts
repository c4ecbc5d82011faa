/** A run of text, plain or bold. */
export type Run = { t: string; b?: true };

export type Block = { kind: "list"; items: Run[][] } | { kind: "head" | "text"; runs: Run[] };

/** What is written for the release's page only: tables, titles of its parts, how to install. */
const SKIPPED = /^(?:$|\||## |s'installe)/i;

function runs(text: string): Run[] {
  const parts = text.replaceAll("`", "").split(/\*\*(.+?)\*\*/);
  return parts.flatMap((t, i) => (t ? [i % 2 ? { t, b: true } : { t }] : []));
}

/** The notes of a release, written in Markdown for its page, as a short list to read. */
export function updNotes(md = ""): Block[] {
  const blocks: Block[] = [];
  for (const line of md.split(/\r?\n/).map((l) => l.trim())) {
    if (SKIPPED.test(line)) continue;
    const item = /^[-*•] (.*)/.exec(line);
    const last = blocks.at(-1);
    if (item && last?.kind === "list") last.items.push(runs(item[1]!));
    else if (item) blocks.push({ kind: "list", items: [runs(item[1]!)] });
    else {
      const head = /^#{3,} +(.*)/.exec(line);
      blocks.push(head ? { kind: "head", runs: runs(head[1]!) } : { kind: "text", runs: runs(line) });
    }
  }
  return blocks;
}
