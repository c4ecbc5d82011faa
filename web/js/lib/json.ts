/**
 * What a provider's answer says in JSON. Many panels print their warnings in front of it. It throws where there is no
 * JSON, or only a part of one.
 */
export function readJson(text: string): unknown {
  try {
    // A mark of the byte order is no JSON, and the host's buffers keep it.
    return JSON.parse(text.trim());
  } catch (e) {
    if (/^\s*[[{]/.test(text)) throw e;
    const starts = /[>\r\n][ \t\ufeff]*[[{]/g;
    for (let left = 5; left && starts.test(text); left--) {
      try {
        return JSON.parse(text.slice(--starts.lastIndex));
      } catch {
        starts.lastIndex++;
      }
    }
    throw e;
  }
}
