/** Screens appear at once: without a graphics card, a second of fading costs half a second of the processor. */
export function standStill(): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync("*, ::before, ::after { transition: none !important; animation: none !important }");
  document.adoptedStyleSheets = [sheet];
}
