/*
 * Turns the capabilities a host reports into lines of a self-test, and such lines into text.
 * `ROWS` is a table in the order of the report: `capsLines` drops the rows whose `when` says no,
 * then asks the others for verdict and detail. A verdict is true, false or null, and null marks
 * plain information, which `checkText` prints as INFO. To add a check, add a row.
 */
import type { CheckLine, DeviceCaps } from "../types/diagnosis";

/* What a device can do, as lines of a self-test, and any self-test as a text to send. */

const GB = 1024;
/** With a point in every language, as in the reports that are compared. */
const gb = (mb: number): string => `${(mb / GB).toFixed(1)} Go`;
/**
 * Drops falsy parts, so `sdk && …` leaves no trace when the value is missing or 0.
 */
const joined = (...parts: unknown[]): string => parts.filter(Boolean).join("");

/** `ok` answers what its line is. */
interface Row {
  name: string;
  /**
   * Without it the line is shown on every device. It runs before `ok` and `detail`, which may rely
   * on what it has checked.
   */
  when?(c: DeviceCaps): unknown;
  ok(c: DeviceCaps): boolean | null;
  detail(c: DeviceCaps): string;
}

/** A thing that is there or not. Of what the host doesn't know there is nothing to say. */
const has = (
  k: keyof DeviceCaps,
  name: string,
  yes: string,
  no: string,
  when: (c: DeviceCaps) => unknown = () => true,
): Row => ({
  name,
  // Undefined means the host said nothing, and the line is left out; false is a known absence and
  // gives the `no` text.
  when: (c) => c[k] !== undefined && when(c),
  ok: (c) => !!c[k],
  detail: (c) => (c[k] ? yes : no),
});
const onTv = (c: DeviceCaps) => c.tv;
/**
 * A host that doesn't say whether it is a television counts as none.
 */
const offTv = (c: DeviceCaps) => !c.tv;
/**
 * The verdict of rows that only inform, whatever they find.
 */
const tells = (): null => null;

const DECODERS = [
  ["avc", "H.264"],
  ["hevc", "HEVC / H.265"],
  ["vp9", "VP9"],
  ["av1", "AV1"],
] as const;

const ROWS: readonly Row[] = [
  {
    name: "Appareil",
    ok: () => true,
    detail: ({ model, sdk, ramMB, lowRam }) =>
      joined(
        model || "?",
        sdk && ` · Android ${sdk}`,
        ramMB && ` · ${gb(ramMB)} de mémoire`,
        lowRam && " (faible)",
      ),
  },
  {
    name: "Écran",
    when: (c) => c.dispW,
    ok: tells,
    detail: ({ dispW, dispH, hz, hdr }) => joined(`${dispW}×${dispH}`, hz && ` · ${hz} Hz`, hdr && " · HDR"),
  },
  {
    name: "Décodage vidéo matériel",
    // H.264 alone decides: a device with only HEVC fails here, though the detail still names HEVC.
    ok: (c) => !!c.avc,
    detail: (c) =>
      DECODERS.flatMap(([k, name]) => (c[k] ? name : [])).join(", ") ||
      "aucun décodeur matériel détecté (décodage logiciel, plus lent)",
  },
  {
    name: "Chaînes HEVC / 4K",
    // Also shown when the host says nothing of HEVC, unlike the rows made by `has`.
    when: (c) => !c.hevc,
    ok: tells,
    detail: () => "pas de décodeur HEVC matériel : ces chaînes peuvent saccader",
  },
  {
    name: "Son Dolby (AC3 / E-AC3)",
    ok: tells,
    detail: (c) =>
      c.ac3 || c.eac3 ? "lu par l'appareil" : "converti par le lecteur (fonctionne, un peu plus de calcul)",
  },
  has(
    "playServices",
    "Services Google",
    "présents (connexion Google, Chromecast)",
    "absents : la connexion Google et le Chromecast ne sont pas disponibles sur cet appareil",
  ),
  has("cast", "Chromecast", "disponible (bouton dans le lecteur)", "indisponible", offTv),
  has("voice", "Recherche vocale", "disponible", "aucune reconnaissance vocale sur cet appareil"),
  has(
    "watchNext",
    "Rangée « Continuer à regarder » de Google TV",
    "disponible",
    "non prise en charge par ce boîtier",
    onTv,
  ),
  has("pip", "Image dans l'image", "disponible", "non prise en charge", offTv),
  has(
    "notif",
    "Notifications",
    "autorisées (rappels, son en arrière-plan)",
    "refusées : rappels et lecture en arrière-plan sans notification — autorisez-les dans les réglages Android",
    offTv,
  ),
  has("keystore", "Coffre-fort des mots de passe", "actif", "indisponible"),
  {
    name: "Espace libre",
    // Unknown room passes and reads "inconnu"; 1024 MB fails, 1025 passes.
    ok: ({ freeMB }) => freeMB === undefined || freeMB > GB,
    detail: ({ freeMB }) => (freeMB === undefined ? "inconnu" : gb(freeMB)),
  },
  {
    name: "Réseau",
    // Only the word "aucun" fails. A missing network type passes and is written "?".
    ok: ({ net }) => net !== "aucun",
    detail: ({ net, downMbps, proxy }) =>
      joined(
        net || "?",
        downMbps && ` · ${downMbps} Mb/s annoncés`,
        proxy && proxy !== "system" && ` · proxy : ${proxy}`,
      ),
  },
];

/**
 * Takes anything, and gives no lines for what isn't an object. The functions are taken off their
 * row before the call, so a row must not use `this` in `ok` or `detail`.
 */
export function capsLines(caps: unknown): CheckLine[] {
  if (typeof caps !== "object" || !caps) return [];
  return ROWS.filter((row) => !row.when || row.when(caps)).map(({ name, ok, detail }) => ({
    ok: ok(caps),
    name,
    detail: detail(caps),
  }));
}

/** Each line with its verdict before it. */
export const checkText = (lines: readonly CheckLine[]): string[] =>
  lines.map(({ ok, name, detail }) => `${ok === null ? "INFO" : ok ? "OK  " : "NON "} ${name} – ${detail}`);
