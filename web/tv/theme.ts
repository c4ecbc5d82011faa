import { hear } from "../js/changes";
import { ACCENTS, THEMES, type Theme, themeOf } from "../js/lib/themes";
import { opt } from "../js/store";
import { onColor } from "../js/util";

export { ACCENTS, THEMES };

/** Interface sizes: id, label, factor. */
export const SIZES = [
  ["xs", "Très petite", 0.8],
  ["s", "Petite", 0.9],
  ["m", "Normale", 1],
  ["l", "Grande", 1.12],
  ["xl", "Très grande", 1.25],
] as const;

export type Season = "xmas" | "ny" | "hw";
export const SEASON_EMOJI: Record<Season, string> = { xmas: "🎄", ny: "🎉", hw: "🎃" };

/** A colour of six hexadecimal digits, with or without "#". */
export const validHex = (text: unknown): text is string =>
  typeof text === "string" && /^#?[\da-f]{6}$/i.test(text);

/** Effects are reduced, by choice or after failed starts. */
export const lite = (): boolean => opt("tvAnim") === "lite" || !!globalThis.__vynSafe;

/** A small box: pictures are asked smaller and given back early. */
export function lowMem(): boolean {
  const { deviceMemory = 4, hardwareConcurrency = 4 } = navigator as Navigator & { deviceMemory?: number };
  if (deviceMemory <= 2 || hardwareConcurrency <= 2) return true;
  try {
    return !!globalThis.android?.env().lowMem;
  } catch {
    return false;
  }
}

/** The decoration of a day, if it has one. */
export function season(date = new Date()): Season | "" {
  const day = (date.getMonth() + 1) * 100 + date.getDate();
  if (day === 1231 || day <= 106) return "ny";
  if (day >= 1201) return "xmas";
  return day === 1101 || (day >= 1025 && day <= 1031) ? "hw" : "";
}

/** The options that a theme sets: one with an accent of its own brings it along. */
export const looksOf = (tvTheme: string): { tvTheme: string; tvAccent: string } => ({
  tvTheme,
  tvAccent: themeOf(tvTheme)?.acc ?? opt("tvAccent"),
});

/** The colour that tells a theme from the others: many of the dark ones differ in their accent only. */
export const markOf = ({ acc, p3 }: Theme): string => acc ?? p3;

type Rgb = readonly number[];
const WHITE: Rgb = [255, 255, 255];
const BLACK: Rgb = [0, 0, 0];

const rgb = (color: string): Rgb => [1, 3, 5].map((i) => Number.parseInt(color.slice(i, i + 2), 16));

const mix = (a: Rgb, b: Rgb, t: number): string =>
  `#${a
    .map((x, i) =>
      Math.round(x + (b[i]! - x) * t)
        .toString(16)
        .padStart(2, "0"),
    )
    .join("")}`;

/** Colours that are only looked at, in place of the chosen ones. */
type Trial = Partial<Record<"tvTheme" | "tvAccent" | "tvFocus", string>>;

/** Writes the chosen colours on the root and the chosen effects on the body, for the style sheet. */
export function applyTheme(trial: Trial = {}): void {
  const { tvTheme = opt("tvTheme"), tvAccent: chosen = opt("tvAccent"), tvFocus = opt("tvFocus") } = trial;
  const theme = themeOf(tvTheme) ?? THEMES.nuit;
  const accent = validHex(chosen) ? `#${chosen.replace("#", "").toLowerCase()}` : ACCENTS[0]![0];
  const a = rgb(accent);
  const onAccent = onColor(accent);

  const colors: Record<string, string> = {
    "--bg": theme.bg,
    "--p1": theme.p1,
    "--p2": theme.p2,
    "--p3": theme.p3,
    "--tx": theme.tx,
    "--mu": mix(rgb(theme.mu), rgb(theme.tx), 0.22),
    "--bgr": rgb(theme.bg).join(", "),
    "--p1r": rgb(theme.p1).join(", "),
    "--a": accent,
    "--a2": mix(a, WHITE, 0.35),
    "--adk": mix(a, BLACK, 0.3),
    "--aon": onAccent,
    "--asoft": `rgba(${a.join(", ")}, .25)`,
    ...(tvFocus === "accent"
      ? {
          "--fx": accent,
          "--fxt": onAccent,
          "--fxm": onAccent === "#ffffff" ? "rgba(255,255,255,.78)" : "rgba(0,0,0,.62)",
          "--fxbar": onAccent,
          "--adk": onAccent,
        }
      : {
          "--fx": "#f4f6fb",
          "--fxt": theme.bg === "#000000" ? "#000000" : "#0b0f1a",
          "--fxm": "#4a5266",
          "--fxbar": accent,
        }),
  };
  for (const [name, value] of Object.entries(colors)) document.documentElement.style.setProperty(name, value);

  const calm = lite();
  const now = !opt("tvSeason") ? "" : season();
  const classes = {
    lite: calm,
    afull: !calm,
    lowm: lowMem(),
    hc: opt("tvContrast"),
    ctf: opt("tvTitlesFocus"),
    ffull: opt("tvFicheFull"),
    "s-xmas": now === "xmas",
    "s-ny": now === "ny",
    "s-hw": now === "hw",
  };
  for (const [name, on] of Object.entries(classes)) document.body.classList.toggle(name, on);
}

export const sizeFactor = (): number => SIZES.find(([id]) => id === opt("tvSize"))?.[2] ?? 1;

/** Has the host scale the page. */
export function applySize(): void {
  const factor = sizeFactor();
  document.body.dataset["sz"] = factor > 1.05 ? "big" : "";
  globalThis.appx?.zoom?.(factor);
}

/** The looks that the user has chosen, now and whenever he chooses others. */
export function installTheme(): void {
  applyTheme();
  applySize();
  hear("look", () => applyTheme());
  hear("option", (k) => k === "tvSize" && applySize());
}
