/*
 * Waits first, then requests up to 120 distinct logos, four at a time: favourites, recent
 * channels, then the start of the channel list. Playback is checked before each batch, so one
 * already under way still finishes.
 */
import type { CatalogItem } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { calm } from "../calm";
import { C } from "../ctx";
import { D, favs, imgSrc, recentLive } from "../data";
import { whenIdle } from "../ui";

/** Fetches the logos of the channels that the user will see first, a few at a time. */
export async function prepareLogos(): Promise<void> {
  await sleep(25_000);
  await calm(6000);
  const first: CatalogItem[] = [...favs("live"), ...recentLive(), ...D.live.slice(0, 80)];
  const logos = [...new Set(first.map((c) => c.logo).filter(Boolean))].slice(0, 120);
  for (let i = 0; i < logos.length && !C.isPlaying(); i += 4) {
    await Promise.all(
      logos.slice(i, i + 4).map(
        (url) =>
          new Promise<unknown>((done) => {
            const img = new Image();
            img.onload = img.onerror = done;
            img.src = imgSrc(url, 240);
            // A picture that neither loads nor fails holds up its batch for eight seconds at most;
            // calling `done` again has no effect.
            setTimeout(done, 8000);
          }),
      ),
    );
    await whenIdle(800);
  }
}
