/**
 * Types of the program lookups, which give undefined when nothing is found.
 */
export function which(...names: string[]): string | undefined;
export function chromium(): string | undefined;
