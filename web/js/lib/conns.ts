/**
 * Whether `n` streams that are open here leave no connection of their subscription to another one. `most`: how many it allows, 0 when nobody
 * knows. `dual`: what is learnt of a second stream on this device.
 */
export const isFull = (n: number, most: number, dual?: boolean): boolean =>
  most ? n >= (dual ? Math.max(2, most) : most) : n > 0 && dual === false;
