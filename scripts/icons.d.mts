/*
 * Lets TypeScript code use the icon plugin, written in plain JavaScript.
 */
import type { Plugin } from "vite";
export function icons(): Plugin;
