/*
 * Checks what was typed for one of three kinds of source and posts it as JSON to "src", while a
 * chosen backup file takes its own way to "import". The tabs set `kind`, which decides both what
 * is visible and which entry of FORMS a submit uses. A submit runs readLink first, so that the
 * check and the reading after it see the fields as the link filled them. Both ways report beside
 * their own form and explain a failed post through `failure`.
 */
import "./css/phone-add.css";
import "./js/polyfills";
import { isEncrypted } from "./js/lib/crypt";
import { MOST_BACKUP } from "./js/lib/remotelist";
import { isStale, post } from "./js/phoneapi";
import type { PhoneSource } from "./js/types/host";
import { $, $$, draw } from "./js/util";

/* The page on which a phone types a subscription for a PC or a television, or sends a television a whole backup. */

type Kind = Exclude<PhoneSource["kind"], "text">;

/**
 * Looked for anywhere in the field, so spaces around a pasted id do no harm: read() trims them.
 */
const CLIENT = ".apps.googleusercontent.com";

const { the = "" } = document.body.dataset;
const field = (id: string) => $<HTMLInputElement>(`#${id}`)!;
const typed = (id: string): string => field(id).value;
/**
 * Spaces alone count as nothing typed, although typed() hands the text over untrimmed.
 */
const filled = (...ids: string[]): boolean => ids.every((id) => typed(id).trim());

function say(at: HTMLElement, text: string, ok = false): void {
  at.hidden = !text;
  draw(at, text);
  at.classList.toggle("ok", ok);
}

/** What is typed of each kind, and what to say while something is missing. */
const FORMS: { [K in Kind]: { whole(): boolean; missing: string; read(): PhoneSource } } = {
  xt: {
    whole: () => filled("h", "u", "p"),
    missing: "Remplissez le serveur, l'identifiant et le mot de passe.",
    // The name isn't part of whole(), so it may be empty here.
    read: () => ({ kind: "xt", h: typed("h"), u: typed("u"), p: typed("p"), name: typed("name") }),
  },
  m3u: {
    whole: () => filled("url"),
    missing: "Indiquez le lien de la liste.",
    read: () => ({ kind: "m3u", url: typed("url"), name: typed("name") }),
  },
  gclient: {
    whole: () => typed("id").includes(CLIENT) && filled("secret"),
    missing: `Collez l'identifiant (…${CLIENT.slice(1)}) et le code secret.`,
    read: () => ({ kind: "gclient", id: typed("id").trim(), secret: typed("secret").trim() }),
  },
};

let kind: Kind = "xt";

function choose(next: Kind): void {
  kind = next;
  for (const tab of $$("#tabs button")) tab.ariaPressed = String(tab.dataset["kind"] === kind);
  // One part can serve several kinds: "xt m3u" stays visible for both and is hidden for "gclient".
  for (const part of $$("[data-of]")) part.hidden = !part.dataset["of"]!.split(" ").includes(kind);
}

/** A whole link pasted as the server fills the account. */
function readLink(): void {
  const text = typed("h").trim();
  try {
    // Without a scheme, `new URL` would take the host in "tv.test:8080" for one.
    const link = new URL(/^https?:/i.test(text) ? text : `http://${text}`);
    const user = link.searchParams.get("username");
    // A plain server address ends here and leaves the account's fields alone. So does a second
    // run, because the origin kept below has no query.
    if (!user) return;
    field("u").value = user;
    field("p").value = link.searchParams.get("password") ?? "";
    field("h").value = link.origin;
  } catch {}
}

const failure = (e: unknown): string =>
  isStale(e) ? "Code invalide – rescannez le QR" : `Envoi impossible (${(e as Error).message}).`;

async function send(button: HTMLButtonElement): Promise<void> {
  const at = $("#said")!;
  const { whole, missing, read } = FORMS[kind];
  say(at, "");
  if (!whole()) return say(at, missing);
  // While its submit button is disabled, a form isn't submitted by the Enter key either, so one
  // source isn't posted twice at once.
  button.disabled = true;
  try {
    await post("src", JSON.stringify(read()));
    say(at, `Envoyé ✓ Regardez ${the} : la connexion est en cours.`, true);
  } catch (e) {
    const hint = isStale(e) ? "" : ` Le téléphone est-il sur le même Wi-Fi que ${the} ?`;
    say(at, failure(e) + hint);
  } finally {
    button.disabled = false;
    at.scrollIntoView({ block: "nearest" });
  }
}

/** A backup that anyone may read. */
function isBackup(text: string): boolean {
  try {
    // The text "null" is valid JSON too, hence the `?.`.
    return !!JSON.parse(text)?.settings;
  } catch {
    return false;
  }
}

async function sendBackup(file: File): Promise<void> {
  const at = $("#kept")!;
  say(at, "");
  // The size is known before the file is read, so a huge one never fills the memory.
  if (file.size > MOST_BACKUP) return say(at, "Fichier trop gros");
  const text = await file.text();
  if (isEncrypted(text))
    return say(
      at,
      "Cette sauvegarde est chiffrée. La TV a besoin d'une sauvegarde sans mot de passe : « Exporter mes réglages ».",
    );
  if (!isBackup(text)) return say(at, "Ce fichier n'est pas une sauvegarde Vyn TV.");
  try {
    await post("import", text);
    say(at, "Envoyé ✓ Confirmez sur la TV.", true);
  } catch (e) {
    say(at, failure(e));
  }
}

$("#tabs")!.addEventListener("click", (e) => {
  const tab = (e.target as Element).closest<HTMLElement>("[data-kind]");
  if (tab) choose(tab.dataset["kind"] as Kind);
});
field("h").addEventListener("change", readLink);
$("#source")!.addEventListener("submit", (e) => {
  e.preventDefault();
  // The keyboard's own button sends a pasted link before its field is left.
  readLink();
  void send($<HTMLButtonElement>("#source [type=submit]")!);
});
$("#backup")?.addEventListener("change", (e) => {
  const input = e.target as HTMLInputElement;
  const file = input.files?.[0];
  // Emptied so that choosing the same file again is a change too. The file is taken first, since
  // this clears the list.
  input.value = "";
  if (file) void sendBackup(file);
});
$("#drive")?.setAttribute("href", `/${location.search}`);
choose(location.hash === "#google" ? "gclient" : "xt");
