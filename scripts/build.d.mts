/**
 * Prunes `folder` to the last two differing builds, remembered in `list`.
 */
export function tidy(folder: string, list: string, files: string[]): void;
