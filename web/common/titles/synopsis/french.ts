import { hash } from "../../../js/lib/hash";
import { together } from "../../../js/lib/pending";
import { isEnglish } from "../../../js/lib/title";
import { asText, isRow } from "../../../js/lib/told";
import { opt } from "../../../js/store";
import { getJson } from "../webservices";
import { store, stored } from "./plots";

/** Longer texts are refused. */
const CHUNK = 450;

async function google(text: string): Promise<string> {
  const query = `client=gtx&sl=auto&tl=fr&dt=t&q=${encodeURIComponent(text)}`;
  const answer = await getJson(`https://translate.googleapis.com/translate_a/single?${query}`);
  const parts = Array.isArray(answer) && Array.isArray(answer[0]) ? answer[0] : [];
  return parts.map((part) => (Array.isArray(part) && typeof part[0] === "string" ? part[0] : "")).join("");
}

/** Whole sentences, as many together as one request takes. */
function chunks(text: string): string[] {
  const all: string[] = [];
  for (const sentence of text.match(/[^.!?]+[.!?]*\s*/g) ?? [text]) {
    const last = all.at(-1);
    if (last !== undefined && last.length + sentence.length <= CHUNK) all[all.length - 1] = last + sentence;
    else all.push(sentence);
  }
  return all.map((chunk) => chunk.trim()).filter(Boolean);
}

async function mymemory(text: string): Promise<string> {
  const parts: string[] = [];
  let done = false;
  for (const chunk of chunks(text)) {
    const query = `langpair=${encodeURIComponent("en|fr")}&q=${encodeURIComponent(chunk)}`;
    const answer = await getJson(`https://api.mymemory.translated.net/get?${query}`);
    const { responseStatus, responseData } = isRow(answer) ? answer : {};
    const translated = isRow(responseData) ? asText(responseData["translatedText"]) : "";
    // Refusals stand where the translation should be. This one holds for the day: half a translation would stay for ever.
    if (translated.startsWith("MYMEMORY WARNING")) return text;
    const refused = !/^(?:200)?$/.test(asText(responseStatus));
    parts.push((!refused && translated) || chunk);
    done ||= !refused && !!translated;
  }
  return done ? parts.join(" ") : text;
}

/** The text in French, or as it is when nobody translates it. */
export async function toFrench(text: string): Promise<string> {
  const translated = await google(text).catch(() => "");
  return translated.length > 20 ? translated.trim() : mymemory(text).catch(() => text);
}

const once = together<string>();

/** A provider's plot as the user reads it: in French, while the interface is. Each is translated once and for ever. */
export async function fr(plot: string): Promise<string> {
  if (opt("lang") !== "fr" || !isEnglish(plot)) return plot;
  const key = `tr:${hash(plot)}`;
  return (
    stored(key)?.plot ||
    once(key, async () => {
      const translated = await toFrench(plot);
      if (translated !== plot) store(key, { plot: translated, at: Date.now() });
      return translated;
    })
  );
}
