/*
 * Plays two translation services over the same translated() texts, each in its own shape: one
 * keeps the pieces apart beside their originals, the other joins them into one string.
 */
import { json, type Service } from "./service";
import { translated } from "./texts";

export const google: Service = {
  hosts: ["translate.googleapis.com"],
  routes: [
    [
      /^\/translate_a\/single$/,
      ({ query }) => {
        const parts = translated(query.get("q") ?? "").map(([fr, en]) => [fr, en, null, null, 10]);
        return json([parts, null, "en", null, null, null, 1, [], [["en"], null, [1], ["en"]]]);
      },
    ],
  ],
};

/** Refusals come where the translation should be. The status of the answer itself may be 200 all the same. */
const notice = (text: string, responseStatus: number | string, status: number) =>
  json(
    { responseData: { translatedText: text }, responseDetails: text, responseStatus, matches: "" },
    status,
  );

export const mymemory: Service = {
  hosts: ["api.mymemory.translated.net"],
  refusal: (status) =>
    notice(
      "MYMEMORY WARNING: YOU USED ALL AVAILABLE FREE TRANSLATIONS FOR TODAY. NEXT AVAILABLE IN  14 HOURS",
      429,
      status,
    ),
  routes: [
    [
      /^\/get$/,
      ({ query }) => {
        const text = query.get("q") ?? "";
        // Exactly 500 characters still pass. Beyond that the refusal shows only in the body, where
        // its code is the text "403"; the answer itself has status 200.
        if (text.length > 500)
          return notice("QUERY LENGTH LIMIT EXCEEDED. MAX ALLOWED QUERY : 500 CHARS", "403", 200);
        // Pieces are joined with nothing between them, so any space between sentences has to come
        // from the pieces. Only the outer ends are trimmed.
        const translatedText = translated(text)
          .map(([fr]) => fr)
          .join("")
          .trim();
        return json({
          responseData: { translatedText, match: 0.85 },
          responseDetails: "",
          responseStatus: 200,
        });
      },
    ],
  ],
};
