/** The picture behind a title sheet, as the provider tells it: one address or a list, in one of three fields. */
export function backdropOf(info?: Record<string, unknown> | null): string {
  const told = info?.["backdrop_path"] || info?.["backdrop"] || info?.["backdropPath"];
  for (const address of Array.isArray(told) ? told : [told]) {
    if (typeof address === "string" && /^\s*https?:\/\/\S*\.\S*\s*$/i.test(address)) return address.trim();
  }
  return "";
}

/** What an episode's title says beyond the series' name and the episode's number: often nothing. */
export const ownTitle = (title = ""): string =>
  title
    .replace(/^.*\bS\d+\s*E\d+\b[\s\-–—:·.|]*/i, "")
    .trim()
    .replace(/^[ée]pisode\s+\d+$/i, "");
