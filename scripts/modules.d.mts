/**
 * Gives the path of a cache folder under `root`, which the call itself makes.
 */
export function translated(root: string): string;
