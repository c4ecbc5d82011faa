import { titleKey } from "./title";

/** Original titles learned so far, by simplified title, each with its time. */
export interface OriginalTitles {
  otit?: Record<string, unknown>;
}

/** Simplified titles of what has the query in its original title. Two letters are found everywhere. */
export function origHits({ otit }: OriginalTitles, query: string): string[] {
  const wanted = titleKey(query);
  if (!otit || wanted.length < 3) return [];
  return Object.entries(otit)
    .filter(([, known]) => Array.isArray(known) && titleKey(String(known[0] ?? "")).includes(wanted))
    .map(([title]) => title);
}
