const ID = "enlarged";

/** A browser on a PC ignores the width that the television's page declares, so the page is enlarged to it. */
export function enlarge(width: number): void {
  const css = `body { zoom: ${innerWidth / width} }`;
  const style = document.getElementById(ID);
  if (style) style.textContent = css;
  else if (innerWidth !== width)
    document.head.append(Object.assign(document.createElement("style"), { id: ID, textContent: css }));
}
