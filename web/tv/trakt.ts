import "../css/tv/trakt.css";
import {
  askCode,
  codeTyped,
  hasApp,
  importOften,
  isOwner,
  importList as readList,
  sendSeen,
  signOut,
  traktOn,
  whyNot,
} from "../common/account/trakt";
import { type DeviceCode, seenOf } from "../js/lib/trakt";
import { html, qrCode, s } from "../js/util";
import { inCalm } from "./calm";
import { C } from "./ctx";
import { D, S } from "./data";
import { busy, info, toast } from "./ui";

/* Trakt on the television: the settings lead here. */

export { traktOn };

const failed = (e: unknown) => toast((e as Error).message, "err", 6000);

/** Waits for the code in the background, whatever the viewer does meanwhile. */
async function finish(code: DeviceCode): Promise<void> {
  try {
    if (!(await codeTyped(code))) return;
    toast("Trakt connecté", "ok");
    if (isOwner()) await importList(true);
  } catch (e) {
    failed(e);
  }
}

/** Signs in: the user types a code on Trakt's page, and this television hears of it. */
export async function connect(): Promise<void> {
  if (!hasApp())
    return toast("Renseignez d'abord l'identifiant et le secret de votre application Trakt", "warn", 7000);
  const wait = busy("Chargement…");
  try {
    const code = await askCode();
    const { user_code, verification_url } = code;
    const picture = await qrCode(verification_url);
    void finish(code);
    wait.done();
    await info(
      "Connecter Trakt",
      html`<div class="trakt">
        ${picture}
        <ol>
          <li>Sur le téléphone, ouvrez <b>${verification_url.replace(/^https?:\/\//, "")}</b> (ou scannez le code).</li>
          <li>Tapez ce code :<output>${user_code}</output></li>
        </ol>
        <p>La connexion se termine toute seule une fois le code validé.</p>
      </div>`,
    );
  } catch (e) {
    wait.done();
    failed(e);
  }
}

export function disconnect(): void {
  signOut();
  toast("Trakt déconnecté", "ok");
}

/** Brings the user's list there into "watch later". By itself it speaks only when it found something. */
export async function importList(byHand: boolean): Promise<void> {
  if (!traktOn()) return void (byHand && toast("Connectez d'abord Trakt", "warn"));
  try {
    if (D.quick) await D.fullP;
    const done = await readList([...D.film, ...D.serie], byHand);
    if (!done) return;
    const { added } = done;
    if (added) C.syncSoon?.(2500);
    if (added || byHand)
      toast(`Trakt : ${added} titre${s(added)} ajouté${s(added)} à « À voir plus tard »`, "ok");
  } catch (e) {
    if (byHand) toast(whyNot(e), "err", 6000);
  }
}

/** The series' episode in progress has to be the one that was seen. */
function episode(url: string, sid: string) {
  const marks = S.sp ?? {};
  const ep = Object.hasOwn(marks, sid) ? marks[sid]!.ep : undefined;
  return ep?.url === url ? seenOf(D.byId.get(sid), `S${ep.s}E${ep.n}`) : null;
}

export function installTrakt(): void {
  sendSeen(({ url, sid }) => (sid ? episode(url, sid) : seenOf(D.byUrl.get(url))));
  importOften(
    20_000,
    inCalm(5000, () => importList(false)),
  );
}
