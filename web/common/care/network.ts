/** Tells the user that the network is gone, and that it is back. A little later `back` hears how long it was away, ms. */
export function followNetwork(
  toast: (text: string, kind: "warn" | "ok", ms: number) => void,
  back: (away: number) => void,
): void {
  let lostAt = 0;
  addEventListener("offline", () => {
    lostAt = Date.now();
    toast("Hors connexion : tout reprendra seul au retour d'Internet", "warn", 6000);
  });
  addEventListener("online", () => {
    if (!lostAt) return;
    const away = Date.now() - lostAt;
    lostAt = 0;
    toast("Connexion rétablie", "ok", 2500);
    setTimeout(back, 2000, away);
  });
}
