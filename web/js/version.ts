declare const __VERSION__: string;

/** The version that runs: three numbers joined by points. */
export const VERSION = __VERSION__;
