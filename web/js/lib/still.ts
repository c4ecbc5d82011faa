/** The system asks for less motion, and the user didn't say otherwise: nothing plays by itself. */
export const lessMotion = (): boolean =>
  matchMedia("(prefers-reduced-motion: reduce)").matches && !document.body.classList.contains("motion-full");

/** What moves only to please stands still, by wish or because the device is too weak. */
export const still = (): boolean => lessMotion() || document.body.matches(".noanim, .lite");
