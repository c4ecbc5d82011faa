/*
 * Builds the rows for using a phone with the television, and runs the remote behind them. The
 * stored "remote" option is the switch: turning it on leads straight to the QR code, whose address
 * comes from the host. The rows for the code and for a new token are there only while the option
 * is on.
 */
import { html, qrCode, sleep } from "../../js/util";
import { opt } from "../data";
import { put, type Table } from "../settingrows";
import { confirm, info, toast } from "../ui";
import { phoneSetup } from "./sources";

/* "Téléphone": the phone types, and is a remote. */

const REMOTE = "Télécommande sur le téléphone";

/**
 * A host without a remote, a failed call and a null answer all come out as undefined, so callers
 * have one case to handle.
 */
const way = async () => (await globalThis.appx?.remote?.info?.().catch(() => undefined)) ?? undefined;

/** Where a phone of the same network finds the remote. */
async function showCode(): Promise<void> {
  let told = await way();
  // The host opens its door a moment after the switch.
  for (let i = 0; i < 6 && told?.on === false; i++) {
    // At most six waits of 300 ms, 1.8 s besides the calls. An undefined answer ends the loop at
    // once, as only a reported false is worth waiting on.
    await sleep(300);
    told = await way();
  }
  // The first address is the one shown and coded; without any, the dialog says that the local
  // network was not found.
  const url = told?.urls[0];
  await info(
    REMOTE,
    url
      ? html`<div class="phone"><div class="qr">${await qrCode(url)}</div>
          <p>Scannez avec le téléphone (même Wi-Fi).</p><p><b>${url}</b></p></div>`
      : html`<p>Réseau local introuvable.</p>`,
  );
}

/** Without its code the remote is of no use: it follows the switch. */
async function toggle(): Promise<void> {
  const on = !opt("remote");
  put("remote", on);
  if (on) await showCode();
}

async function changeCode(): Promise<void> {
  const text = "Les téléphones déjà connectés devront rescanner le QR code.";
  if (!(await confirm("Changer le code d'accès ?", text, "Changer", "Annuler", true))) return;
  try {
    // The assertions rest on phone(), which offers this row only where newToken exists.
    await globalThis.appx!.remote!.newToken!();
    toast("Nouveau code créé", "ok");
  } catch (e) {
    toast(`Échec : ${(e as Error).message}`, "err", 6000);
  }
}

export function phone(): Table {
  const on = opt("remote");
  return [
    { l: "Ajouter une source depuis le téléphone", d: "QR code", icon: "phone", ok: phoneSetup },
    {
      k: "remote",
      l: REMOTE,
      d: "Contrôlez la TV depuis le navigateur du téléphone (même Wi-Fi) et envoyez des sous-titres (.srt) au film en cours",
      icon: "phone",
      on,
      ok: toggle,
    },
    on && { l: "Afficher le QR code de la télécommande", icon: "grid", ok: showCode },
    on &&
      globalThis.appx?.remote?.newToken && {
        l: "Changer le code d'accès",
        d: "Les téléphones déjà connectés devront rescanner le QR code",
        icon: "lock",
        ok: changeCode,
      },
  ];
}
