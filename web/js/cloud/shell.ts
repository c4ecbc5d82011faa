import type { Person } from "../lib/google";
import type { Offered } from "../types/ctx";
import type { SyncTransport } from "../types/sync";

export type Shell = Pick<Offered, "openSettings">;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}

/** An earlier version of the account's document. */
export interface Copy {
  id: string;
  createdTime: string;
}

/** Versions that lie beside the document, one a week. */
export interface Copies {
  keep(text: string): Promise<unknown>;
  /** The newest first. */
  list(): Promise<Copy[]>;
  text(id: string): Promise<string | null>;
}

/** What Google tells of the account's owner. */
export type Owner = Partial<Pick<Person, "name" | "photo">>;

/** How a device reaches the account. */
export interface Way {
  /** False when nobody can sign in here. */
  configured(): boolean;
  /** Who is signed in. */
  person(): Person | null;
  /** Nothing is synchronised, although somebody is signed in: he must sign in again. */
  halted(): boolean;
  /** The same, or only his name and photo lack another sign-in. */
  expired(): boolean;
  /** False when the user thought better of it. Rejects with a sentence for him. */
  connect(): Promise<boolean>;
  disconnect(): Promise<void>;
  /** Asks Google for the owner's name, or his photo. What else comes along is welcome. */
  ask(what: keyof Owner): Promise<Owner>;
  /** Keeps what was learned; an empty photo says that there is none. */
  learn(owner: Owner): void;
  /** Where the account's document lies. */
  readonly document: Pick<SyncTransport, "read" | "write">;
  /** Nothing where nobody keeps them. */
  copies(): Copies | undefined;
}
