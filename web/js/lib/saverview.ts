import type { Weather } from "../types/ctx";
import { fullDate } from "./locale";
import { two } from "./localtime";

const node = (name: string, cls: string, ...inside: (Node | string)[]): HTMLElement => {
  const el = document.createElement(name);
  if (cls) el.className = cls;
  el.append(...inside);
  return el;
};

/** The content of a new screensaver, to be appended to its element: three drifting glows and the clock block. */
export function saverHtml(): DocumentFragment {
  const face = document.createDocumentFragment();
  const weather = node("div", "svw", node("span", "svi"), node("b", "svt"), node("span", "svp"));
  weather.hidden = true;
  face.append(
    node("div", "svbg", node("i", ""), node("i", ""), node("i", "")),
    node(
      "div",
      "svc",
      node("div", "svh", node("b", "svhh"), node("i", "", ":"), node("b", "svmm")),
      node("div", "svd"),
      weather,
    ),
  );
  return face;
}

/** A whole number from -most to most. */
const about = (most: number) => Math.round((Math.random() * 2 - 1) * most);

/**
 * Fills the face with the time, the date and the weather. With `move` the block goes to a new place, so that no
 * pixel stays lit in one spot.
 */
export function saverPaint(face: Element, weather?: Weather | null, move = false): void {
  const put = (cls: string, text: string) => {
    const el = face.querySelector(`.${cls}`);
    if (el && el.textContent !== text) el.textContent = text;
  };
  const now = new Date();
  put("svhh", two(now.getHours()));
  put("svmm", two(now.getMinutes()));
  const day = fullDate(now);
  put("svd", day.charAt(0).toUpperCase() + day.slice(1));

  const known = typeof weather?.t === "number";
  const line = face.querySelector<HTMLElement>(".svw");
  if (line) line.hidden = !known;
  if (known) {
    put("svi", weather.icon ?? "");
    put("svt", `${Math.round(weather.t!)}°`);
    put("svp", [weather.label, weather.city].filter(Boolean).join(" · "));
  }

  const block = face.querySelector<HTMLElement>(".svc");
  if (move && block)
    block.style.transform = `translate(calc(${about(17)} * var(--vw, 1vw)), calc(${about(15)} * var(--vh, 1vh)))`;
}
