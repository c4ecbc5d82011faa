import type { Weather } from "../types/ctx";
import { dates } from "./locale";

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

const TIME = dates({ hour: "2-digit", minute: "2-digit" });
const DAY = dates({ weekday: "long", day: "numeric", month: "long" });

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
  const [hours = "", minutes = ""] = TIME.format(now).split(":");
  put("svhh", hours);
  put("svmm", minutes);
  const day = DAY.format(now);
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
  if (move && block) block.style.transform = `translate(${about(17)}vw, ${about(15)}vh)`;
}
