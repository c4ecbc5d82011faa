/**
 * Fetches the letters and signs that the first picture doesn't wait for: the device's own stand in for them. Each new font
 * has a browser lay out the whole page again.
 */
export const moreLetters = (): void => void import("../css/webfonts.css").catch(() => {});
