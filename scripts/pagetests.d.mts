/*
 * Types two plugins for page tests, and a wrapper that keeps its provider's type.
 */
import type { Plugin } from "vite";

export function oneProgram(root: string, define: Record<string, string>): Plugin;
export function alone(root: string, define: Record<string, string>): Plugin;
export function unfollowed<Provider extends object>(provider: Provider): Provider;
